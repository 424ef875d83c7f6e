// The cards that show a job of "json/job". Names come from the network: all values are inserted as text.
'use strict';

const part = id => document.getElementById(id);

// Of the content, strings become text.
function element(tag, className, ...content) {
  const made = document.createElement(tag);
  if (className) made.className = className;
  made.append(...content);
  return made;
}

const card = (title, ...content) => element('section', 'card', element('h2', '', title), ...content);

function inkLabel(name, colour) {
  const label = element('span', 'ink', name);
  label.style.setProperty('--colour', colour ?? 'none');
  return label;
}

// A column is [title, the cell of a row, class].
function tableCard(title, columns, rows, totals) {
  if (rows.length === 0) return card(title, 'No data.');
  const line = (tag, cellOf) =>
    element('tr', '', ...columns.map(column => element(tag, column[2], cellOf(column) ?? '')));
  const lineOf = row => line('td', ([, cell]) => cell(row));
  const table = element('table', '', element('thead', '', line('th', ([heading]) => heading)),
                        element('tbody', '', ...rows.map(lineOf)));
  if (totals) table.append(element('tfoot', '', lineOf(totals)));
  return card(title, table);
}

const millilitres = amount => amount?.toFixed(1);

// [label, member, unit]. An entry for idle time has only those of the first table.
const entryFacts = [
  ['Started', 'start_time'],
  ['Elapsed', 'elapsed_time'],
];
const printFacts = [
  ['Status', 'job_status'],
  ['Printed', 'printed_length'],
  ['Requested', 'requested_length'],
  ['Average speed', 'average_speed'],
  ['Order', 'order_number'],
  ['User', 'user_name'],
  ['Print mode', 'print_mode'],
  ['Head rows', 'active_heads'],
  ['Media', 'media_name'],
  ['Width', 'print_width'],
  ['Head gap', 'head_gap'],
  ['Pauses', 'pause_counter'],
  ['Folds detected', 'fold_detected'],
  ['Fire density', 'fire_density', ' %'],
  ['Fire count', 'fire_count'],
  ['Fire distance', 'fire_distance'],
  ['Fire pulses', 'fire_pulses'],
  ['Shaded size', 'shaded_size'],
];

const isIdleEntry = job => job.idle_entry === 'true';

function factsCard(job) {
  const facts = (isIdleEntry(job) ? entryFacts : [...entryFacts, ...printFacts])
    .filter(([, member]) => (job[member] ?? '') !== '')
    .map(([label, member, unit = '']) =>
      element('div', '', element('dt', '', label), element('dd', '', job[member] + unit)));
  return card(isIdleEntry(job) ? 'Idle time' : job.job_name || 'Job without a name', element('dl', '', ...facts));
}

function inkUsedCard(job) {
  const sums = Object.entries(job).filter(([name]) => name.startsWith('sum_'));
  const totals = Object.fromEntries(sums.map(([name, sum]) => [name.slice('sum_'.length), sum]));
  return tableCard('Ink used', [
    ['Color', ink => ink === totals ? 'Total' : inkLabel(ink.color, ink.rgbcolor)],
    ['Type', ink => ink.type],
    ['Cleanings: soft, normal, strong', ink => `${ink.clean_soft}, ${ink.clean_normal}, ${ink.clean_strong}`, 'number'],
    ['Print (ml)', ink => millilitres(ink.ink_toprint), 'number'],
    ['Clean (ml)', ink => millilitres(ink.ink_toclean), 'number'],
    ['Total (ml)', ink => millilitres(ink.ink_total), 'number'],
  ], job.inks, totals);
}

function eventsCard(job) {
  return tableCard('Events', [
    ['Time', event => event.time],
    ['Code', event => event.code],
    ['Description', event => event.description],
    ['Notes', event => event.notes],
    ['Duration', event => event.duration, 'number'],
    ['Position', event => event.position, 'number'],
  ], job.events ?? []);
}

// Leaves the cards alone while they stay the same, and with them what the user has selected or scrolled to.
function showCards(id, cards) {
  const holder = part(id);
  cards.forEach((fresh, i) => {
    const old = holder.children[i];
    if (!old) holder.append(fresh);
    else if (!old.isEqualNode(fresh)) {
      const {scrollLeft} = old;
      old.replaceWith(fresh);
      fresh.scrollLeft = scrollLeft;
    }
  });
  while (holder.children.length > cards.length) holder.lastChild.remove();
}
