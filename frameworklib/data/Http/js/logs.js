// The script of the page of the logs, which holds it in its head. Needs printer.js once the page has loaded.
'use strict';

const mostRows = 4096;
const pollMs = 500;

// The table takes the rest of the window, and scrolls in both directions.
function fitTable(rows) {
  const top = rows.getBoundingClientRect().top + scrollY;
  rows.style.height = Math.max(250, innerHeight - top - 15) + 'px';
  rows.style.width = document.getElementById('state').offsetWidth + 'px';
}

function rowOf({time, mod, msg}) {
  const row = document.createElement('tr');
  for (const text of [time, mod, msg]) row.insertCell().textContent = text;
  if (msg.includes('SetError:')) {
    row.lastChild.style.color = 'red';
  } else if (mod === 'A.Loop') {
    row.lastChild.style.color = 'brown';
  }
  return row;
}

// The view follows the log, unless the reader has scrolled back.
function addLines(rows, lines) {
  if (lines.length === 0) return;
  const follows = rows.scrollHeight - rows.scrollTop - rows.clientHeight < 30;
  rows.append(...lines.map(rowOf));
  while (rows.childElementCount > mostRows) rows.firstElementChild.remove();
  if (follows) rows.scrollTop = rows.scrollHeight;
}

async function followLog(rows) {
  let index = 0;
  for (;;) {
    try {
      const {count, log} = await askJson('json/logs/debug?index=' + index);
      if (index === 0) rows.replaceChildren();
      addLines(rows, log);
      index = count;
      setState('');
    } catch (error) {
      if (!(error instanceof PrinterError)) throw error;
      // The program may have started again, and then counts its lines anew.
      index = 0;
      if (error.status !== 200) setState(error.message, true);
      if (error.status === 401) return;
    }
    await new Promise(resolve => setTimeout(resolve, pollMs));
  }
}

function initPage(mode) {
  const rows = document.getElementById('log_tbody');
  fitTable(rows);
  addEventListener('resize', () => fitTable(rows));
  if (mode === 'live') {
    followLog(rows);
  } else if (rows.childElementCount === 0) {
    rows.insertRow().insertCell().textContent = 'No data.';
  } else {
    document.getElementById(location.hash.slice(1))?.scrollIntoView({block: 'center', inline: 'nearest'});
  }
}
