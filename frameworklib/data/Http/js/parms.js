// Lists the parameters, changes them, and follows the changes that others make.
'use strict';

const search = document.getElementById('search');
const state = document.getElementById('state');
const groups = document.getElementById('groups');
const list = document.getElementById('list');
const noAccounts = document.getElementById('no-accounts');
const rowTemplate = document.getElementById('row');

const rows = new Map();   // by name: {parameter, element, refusal, input}
let group = '';           // the one shown; empty: all

// Texts of the program are keys in angle brackets.
const plain = text => String(text).replace(/[<>]/g, '');

function setState(text, isBad = false) {
  state.textContent = text;
  state.classList.toggle('bad', isBad);
}

// One parameter

function limitsOf({min, max, accepted_values: choices, default: normal}) {
  const parts = [];
  if (!choices && min !== undefined && max !== undefined) parts.push(`${min} to ${max}`);
  if (normal !== undefined && normal !== '') parts.push(`normally ${plain(normal)}`);
  return parts.join(', ');
}

function putInput(row) {
  const {id, type, accepted_values: choices} = row.parameter;
  const input = document.createElement(choices ? 'select' : 'input');
  for (const choice of choices || []) input.add(new Option(plain(choice), choice));
  if (!choices && type !== 'string') input.inputMode = 'decimal';
  input.autocomplete = 'off';
  input.id = id;
  input.addEventListener('input', () => markEdited(row));
  input.addEventListener('keydown', event => {
    if (event.key === 'Enter' && row.element.classList.contains('edited')) send(row);
    if (event.key === 'Escape') showValue(row);
  });
  row.element.querySelector('.value').replaceChildren(input);
  row.input = input;
}

function showValue(row) {
  const value = String(row.parameter.value);
  row.input.value = value;
  // A value beside the choices is shown all the same.
  if (row.input.value !== value) {
    row.input.add(new Option(plain(value) || '–', value));
    row.input.value = value;
  }
  row.element.classList.remove('edited');
  row.refusal.textContent = '';
}

function markEdited(row) {
  row.element.classList.toggle('edited', row.input.value !== String(row.parameter.value));
  row.refusal.textContent = '';
}

async function send(row) {
  const {id, value, accepted_values: choices} = row.parameter;
  // Many keyboards have a decimal comma only.
  const text = typeof value === 'number' && !choices ? row.input.value.replace(',', '.') : row.input.value;
  row.refusal.textContent = '';
  if (!noAccounts.hidden && new URL(document.URL).username !== '') await logIn();
  let reply;
  try {
    reply = await fetch(addressOf(`set_parm?${id}=${encodeURIComponent(text)}`), {cache: 'no-store'});
  } catch {
    row.refusal.textContent = 'The printer does not answer. Nothing was changed.';
    return;
  }
  if (reply.ok) {
    row.element.classList.remove('edited');
    take([await reply.json()]);
    if (!noAccounts.hidden) offerBackup();   // the change may have brought a login
  } else if (reply.status === 401) {
    row.refusal.textContent = 'To change this, log in as TW-Administrator.';
  } else {
    const page = new DOMParser().parseFromString(await reply.text(), 'text/html');
    row.refusal.textContent = page.body.textContent.trim().replace(/^422: Unprocessable Content\. /, '');
  }
}

function addRow(parameter) {
  const element = rowTemplate.content.firstElementChild.cloneNode(true);
  const part = name => element.querySelector('.' + name);
  const row = {parameter, element, refusal: part('refusal')};
  part('name').htmlFor = parameter.id;
  part('name').textContent = parameter.id.slice(parameter.id.lastIndexOf('.') + 1);
  part('limits').textContent = limitsOf(parameter);
  part('set').addEventListener('click', () => send(row));
  part('undo').addEventListener('click', () => showValue(row));
  putInput(row);
  showValue(row);
  rows.set(parameter.id, row);
  return row;
}

// The list

function sectionOf(title, sections) {
  if (!sections.has(title)) {
    const section = document.createElement('section');
    const heading = document.createElement('h2');
    heading.textContent = title;
    const box = document.createElement('div');
    box.className = 'rows';
    section.append(heading, box);
    sections.set(title, section);
  }
  return sections.get(title);
}

function showGroup(name) {
  group = name;
  for (const button of groups.children) button.classList.toggle('shown', button.value === name);
  filter();
  list.scrollTop = 0;
}

function buildGroups() {
  const counts = new Map([['', rows.size]]);
  for (const {parameter} of rows.values()) {
    counts.set(parameter.group, (counts.get(parameter.group) || 0) + 1);
  }
  groups.replaceChildren(...[...counts].sort().map(([name, count]) => {
    const button = document.createElement('button');
    const number = document.createElement('small');
    button.type = 'button';
    button.value = name;
    number.textContent = count;
    button.append(name || 'All', number);
    button.addEventListener('click', () => showGroup(name));
    return button;
  }));
}

// Shows what belongs to the group and holds all words of the search, in name or value.
function filter() {
  const words = search.value.toLowerCase().split(/\s+/);
  for (const {parameter, element} of rows.values()) {
    const text = `${parameter.id} ${plain(parameter.value)}`.toLowerCase();
    element.hidden = (group !== '' && parameter.group !== group) || !words.every(word => text.includes(word));
  }
  let found = 0;
  for (const section of list.children) {
    const count = section.querySelectorAll('.row:not([hidden])').length;
    section.hidden = count === 0;
    found += count;
  }
  setState(found === 1 ? '1 parameter' : `${found} parameters`);
}

function build(parameters) {
  const order = new Intl.Collator('en', {numeric: true});
  const sections = new Map();   // by title
  rows.clear();
  for (const parameter of parameters.sort((a, b) => order.compare(a.id, b.id))) {
    if (parameter.id === '') continue;   // values of the panel's pages, which have no names
    const title = parameter.id.split('.').slice(0, -1).join(' · ') || parameter.id;
    sectionOf(title, sections).lastChild.append(addRow(parameter).element);
  }
  list.replaceChildren(...[...sections].sort(([a], [b]) => order.compare(a, b)).map(([, section]) => section));
  buildGroups();
  showGroup(group);
}

// Takes over what changed, but never what somebody is typing here.
function take(parameters) {
  for (const parameter of parameters) {
    const row = rows.get(parameter.id);
    if (!row) continue;
    const isNew = row.parameter.value !== parameter.value;
    const hasNewChoices = String(row.parameter.accepted_values) !== String(parameter.accepted_values);
    const isEdited = row.element.classList.contains('edited');
    row.parameter = parameter;
    row.element.querySelector('.limits').textContent = limitsOf(parameter);
    if (isEdited) {
      if (isNew) row.refusal.textContent = `It is ${plain(parameter.value)} now.`;
      continue;
    }
    if (hasNewChoices) putInput(row);
    showValue(row);
    if (!isNew) continue;
    row.element.classList.remove('changed');
    void row.element.offsetWidth;   // begins the animation again
    row.element.classList.add('changed');
  }
}

// The event stream brings changes from its opening on, and the list is read after that. What comes while it is
// read waits for it.
let early = null;

async function readList() {
  early = [];
  try {
    const reply = await fetch(addressOf('json/parms'), {cache: 'no-store'});
    if (!reply.ok) throw new Error(reply.statusText);
    const {parms} = await reply.json();
    if (rows.size === 0) build(parms);
    else take(parms);
    take(early);
    filter();
  } catch {
    setState('The list can\'t be read.', true);
  }
  early = null;
}

function follow() {
  const stream = new EventSource(addressOf('sse'));
  stream.addEventListener('open', readList);
  stream.addEventListener('Parameters', event => {
    if (event.data === '') return;
    const {parms} = JSON.parse(event.data);
    if (early) early.push(...parms);
    else take(parms);
  });
  stream.addEventListener('error', () => {
    setState('The printer does not answer. Trying again …', true);
    if (stream.readyState === EventSource.CLOSED) setTimeout(follow, 3000);
  });
}

search.addEventListener('input', filter);

// Backup and restore

async function offerBackup() {
  const reply = await fetch(addressOf('json/backupname?accounts=1'), {cache: 'no-store'});
  const {name, extension, accounts, left_out: leftOut} = await reply.json();
  const link = document.getElementById('backup');
  link.href = addressOf(`Backup-${name}${accounts ? '?accounts=1' : ''}`);
  link.download = '';
  link.hidden = false;
  noAccounts.hidden = accounts;
  file.accept = extension;

  const note = document.getElementById('left-out');
  const names = leftOut.map(profile => decodeURIComponent(profile.name)).join(', ');
  note.textContent = `A backup lacks these media profiles until they get shorter, plain names: ${names}`;
  note.hidden = leftOut.length === 0;
}

// A browser says nothing of a download that the printer refuses, so the page fetches it.
document.getElementById('backup').addEventListener('click', async event => {
  const {href} = event.currentTarget;
  event.preventDefault();
  const reply = await fetch(href, {cache: 'no-store'}).catch(() => null);
  if (!reply?.ok) {
    const page = new DOMParser().parseFromString(await reply?.text() ?? '', 'text/html');
    setState(`No backup was made. ${page.body.textContent.trim()}`, true);
    return;
  }
  const link = document.createElement('a');
  link.href = URL.createObjectURL(await reply.blob());
  link.download = decodeURIComponent(new URL(href).pathname.replace(/^.*\/Backup-/, ''));
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 60000);
});

// Makes the printer demand a TW-Administrator. The browser then asks for name and password, or takes those of
// the page's address, which only this kind of request may inherit. It sends them from then on.
function logIn() {
  return new Promise(resolve => {
    const request = new XMLHttpRequest();
    request.addEventListener('loadend', resolve);
    request.open('HEAD', 'Backup-?accounts=1');
    request.send();
  });
}

noAccounts.querySelector('button').addEventListener('click', () => logIn().then(offerBackup));

const file = document.getElementById('file');
document.querySelector('#restore button').addEventListener('click', () => file.click());
file.addEventListener('change', () => file.form.submit());

// Where the printer asks for a login, it does so here, and the event stream finds it given.
offerBackup().finally(follow);
