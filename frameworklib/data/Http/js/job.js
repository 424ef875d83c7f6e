// Makes the cards of the pages status.html and jobs.html. A card is a frame with a title, which holds facts
// or a table. The facts about a job have the form of the printer's answer to "json/job". Names come from the
// network and can hold any characters, so all values are inserted as text, and never as HTML.
'use strict';

const part = id => document.getElementById(id);

// Returns a new element with this class and content. The class may be empty. The content consists of strings,
// which become text, and of other elements.
function element(tag, className, ...content) {
  const made = document.createElement(tag);
  if (className) made.className = className;
  made.append(...content);
  return made;
}

const card = (title, ...content) => element('section', 'card', element('h2', '', title), ...content);

// Returns the name of an ink, with a dot in the ink's colour before it (see job.css). Without a colour, only
// the outline of the dot is drawn.
function inkLabel(name, colour) {
  const label = element('span', 'ink', name);
  label.style.setProperty('--colour', colour ?? 'none');
  return label;
}

// Returns a card with a table. Each of the `columns` is an array with the column's title, a function that
// returns the content of a cell for an element of `rows`, and a class for the cells, which may be missing.
// `totals` is one more such element for the last row of the table, or undefined.
function tableCard(title, columns, rows, totals) {
  if (rows.length === 0) return card(title, 'No data.');
  // Returns a row with one cell for each column. `cellOf` returns the content of a column's cell.
  const line = (tag, cellOf) =>
    element('tr', '', ...columns.map(column => element(tag, column[2], cellOf(column) ?? '')));
  const lineOf = row => line('td', ([, cell]) => cell(row));
  const table = element('table', '', element('thead', '', line('th', ([heading]) => heading)),
                        element('tbody', '', ...rows.map(lineOf)));
  if (totals) table.append(element('tfoot', '', lineOf(totals)));
  return card(title, table);
}

const millilitres = amount => amount?.toFixed(1);

// The facts that are shown of a job. Each is an array with the label, the name of the value in the printer's
// answer, and sometimes a unit that is put behind the value. The list of jobs also has entries for the idle
// time between two jobs. For such an idle entry only `entryFacts` are shown.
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

// Returns the card with the facts about a job. Facts that the printer's answer lacks or leaves empty are not
// shown.
function factsCard(job) {
  const facts = (isIdleEntry(job) ? entryFacts : [...entryFacts, ...printFacts])
    .filter(([, member]) => (job[member] ?? '') !== '')
    .map(([label, member, unit = '']) =>
      element('div', '', element('dt', '', label), element('dd', '', job[member] + unit)));
  return card(isIdleEntry(job) ? 'Idle time' : job.job_name || 'Job without a name', element('dl', '', ...facts));
}

// Returns the card that tells how much of each ink the job has used, and how much in all.
function inkUsedCard(job) {
  // The totals are members of the job, such as "sum_ink_total". Without "sum_" they have the same names as
  // the members of a single ink. So the functions below also make the cells of the last row.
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

// Makes these cards the content of the element with this id. The pages call this function again and again,
// with newly made cards. A card that has not changed stays in the page, so that the user does not lose what
// he has selected there. A card that has changed is replaced, and the new one is scrolled as far to the right
// as the old.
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
