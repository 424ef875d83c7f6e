// The script of parms.html. Lists the program's parameters, has the printer change them, and shows the
// changes that others make. Also offers backups of the program's files.
'use strict';

const search = document.getElementById('search');
const state = document.getElementById('state');
const groups = document.getElementById('groups');
const list = document.getElementById('list');
const noAccounts = document.getElementById('no-accounts');
const rowTemplate = document.getElementById('row');

// The rows of the list, by the names of their parameters. A row has the members `parameter` (what the printer
// has told of the parameter), `element` (the row in the page), `refusal` (the place for a message below the
// value) and `input` (the input field).
const rows = new Map();
let group = '';           // the group of parameters that is shown; empty for all groups

// Returns a text without its angle brackets. These mark the pieces that the panel translates, but the web
// pages are not translated.
const plain = text => String(text).replace(/[<>]/g, '');

// Shows a text in the bar at the top. `isBad` marks a message that tells of a fault, which is shown in red.
function setState(text, isBad = false) {
  state.textContent = text;
  state.classList.toggle('bad', isBad);
}

// One parameter

// Returns what the user can read beside a parameter: its limits, and its default value.
function limitsOf({min, max, accepted_values: choices, default: normal}) {
  const parts = [];
  if (!choices && min !== undefined && max !== undefined) parts.push(`${min} to ${max}`);
  if (normal !== undefined && normal !== '') parts.push(`normally ${plain(normal)}`);
  return parts.join(', ');
}

// Puts a new input field into the row, or a list if the parameter has choices. Enter sends the value to the
// printer, and Escape drops it.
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

// Shows the parameter's value in the input field. Drops what the user has typed there.
function showValue(row) {
  const value = String(row.parameter.value);
  row.input.value = value;
  // A list can't show a value that is none of its choices. So such a value is added to the list.
  if (row.input.value !== value) {
    row.input.add(new Option(plain(value) || '–', value));
    row.input.value = value;
  }
  row.element.classList.remove('edited');
  row.refusal.textContent = '';
}

// Marks the row while the input field holds another value than the parameter. Only then does the row have its
// two buttons, "Set" and "Undo".
function markEdited(row) {
  row.element.classList.toggle('edited', row.input.value !== String(row.parameter.value));
  row.refusal.textContent = '';
}

// Has the printer set the parameter to the value in the input field. If that fails, the row tells the reason.
async function send(row) {
  const {id, value, accepted_values: choices} = row.parameter;
  // The number pads of many keyboards have a comma in place of the decimal point.
  const text = typeof value === 'number' && !choices ? row.input.value.replace(',', '.') : row.input.value;
  row.refusal.textContent = '';
  // Only a TW-Administrator or a developer may change a parameter. While the hint `noAccounts` is shown, the
  // printer does not take the user for either. If the page's address holds a name and a password, the browser
  // may not have used them yet. logIn has the browser use them.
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
    if (!noAccounts.hidden) offerBackup();   // for this change the user may have logged in
  } else if (reply.status === 401) {
    row.refusal.textContent = 'To change this, log in as TW-Administrator.';
  } else {
    // The reply is an HTML page that names its status and the reason. The user only gets to read the reason.
    const page = new DOMParser().parseFromString(await reply.text(), 'text/html');
    row.refusal.textContent = page.body.textContent.trim().replace(/^422: Unprocessable Content\. /, '');
  }
}

// Makes the row of a parameter, enters it into `rows` and returns it. The caller puts the row into the page.
// The row shows only the last part of the parameter's name, because the title of its section has the others.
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

// Returns the section of the list with this title. Makes the section if `sections` does not have it yet.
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

// Shows the parameters of this group, or those of all groups if the name is empty.
function showGroup(name) {
  group = name;
  for (const button of groups.children) button.classList.toggle('shown', button.value === name);
  filter();
  list.scrollTop = 0;
}

// Makes a button for each group, with the number of its parameters. The first button has an empty name, and
// shows all groups.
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

// Shows the parameters of the chosen group that match the search: each word of the search has to stand in the
// parameter's name or value. Sections without such a parameter are hidden.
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

// Makes the whole list. For example, "Motion.Carriage.JogSpeed" becomes the row "JogSpeed" in the section
// "Motion · Carriage".
function build(parameters) {
  const order = new Intl.Collator('en', {numeric: true});
  const sections = new Map();   // by title
  rows.clear();
  for (const parameter of parameters.sort((a, b) => order.compare(a.id, b.id))) {
    if (parameter.id === '') continue;   // a parameter without a name belongs to a page of the panel
    const title = parameter.id.split('.').slice(0, -1).join(' · ') || parameter.id;
    sectionOf(title, sections).lastChild.append(addRow(parameter).element);
  }
  list.replaceChildren(...[...sections].sort(([a], [b]) => order.compare(a, b)).map(([, section]) => section));
  buildGroups();
  showGroup(group);
}

// Takes over what the printer has told of these parameters. A row with a changed value lights up for a
// moment. If the user is just typing a new value, what he has typed stays, and the row tells him of the
// change.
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
    void row.element.offsetWidth;   // without this the browser would not begin the animation again
    row.element.classList.add('changed');
  }
}

// The changes that the event stream has told while the list is being read. They are taken over after the
// list, because the list may be older. At all other times this is null. The stream is opened before the list
// is read, so that no change gets lost in between.
let early = null;

// Reads all parameters from the printer and shows them. Called each time that the event stream opens, because
// changes may have been missed before.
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

// Opens the event stream, which tells the changes of parameters.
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
    // The browser by itself opens an interrupted stream again. When it has given up, for example because the
    // printer has refused the stream, this page tries again.
    if (stream.readyState === EventSource.CLOSED) setTimeout(follow, 3000);
  });
}

search.addEventListener('input', filter);

// Backup and restore

// Asks the printer what a backup would hold, and offers the backup. The page also tells the user what his
// backup would lack: the accounts if his login is too low, and media profiles with names that a backup can't
// hold.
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

// The page itself fetches the backup and then has the browser save it. If the browser fetched the backup, the
// user would not learn why the printer refuses it.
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
  // The file gets the name that stands behind "Backup-" in the address.
  link.download = decodeURIComponent(new URL(href).pathname.replace(/^.*\/Backup-/, ''));
  link.click();
  // The browser needs the address until it has saved the file. After a minute the memory is given back.
  setTimeout(() => URL.revokeObjectURL(link.href), 60000);
});

// Has the browser log in as a TW-Administrator, and returns when that has succeeded or failed. For this the
// function asks for a backup with the accounts, which the printer gives only to such a login. The browser
// then asks the user for name and password. If they stand in the page's address, it takes them from there,
// which it does for an XMLHttpRequest but not for `fetch`. From then on the browser sends them with every
// request.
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

// If the printer demands a login, it does so at the first request, which is that of offerBackup. The event
// stream is opened after that, when the browser has the login.
offerBackup().finally(follow);
