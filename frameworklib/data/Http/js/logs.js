// The script of the page "/log.html". The program writes it into the page's head, and calls initPage at the
// end of the page (web/framework/logs.cpp). By then the page has also loaded address.js and printer.js, which
// are used here.
'use strict';

const mostRows = 4096;  // how many lines of the live log the page keeps
const pollMs = 500;     // the pause between two requests for new lines

// Gives the table the rest of the window's height, but at least 250 pixels, and the width of the page. The
// table scrolls in both directions. `rows` is the body of the table. The element "state" above it is as wide
// as the page.
function fitTable(rows) {
  const top = rows.getBoundingClientRect().top + scrollY;
  rows.style.height = Math.max(250, innerHeight - top - 15) + 'px';
  rows.style.width = document.getElementById('state').offsetWidth + 'px';
}

// Returns a row for one line of the log: its time, its channel and its text. The text of an error, which
// contains "SetError:", is red. All other texts of the automation cycle, whose channel is "A.Loop", are
// brown.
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

// Adds new lines at the end of the table, and scrolls to them. If the reader has scrolled back, by 30 pixels
// or more, the table is not scrolled.
function addLines(rows, lines) {
  if (lines.length === 0) return;
  const follows = rows.scrollHeight - rows.scrollTop - rows.clientHeight < 30;
  rows.append(...lines.map(rowOf));
  while (rows.childElementCount > mostRows) rows.firstElementChild.remove();
  if (follows) rows.scrollTop = rows.scrollHeight;
}

// Shows the program's log as it grows. Ends when the printer demands a login that the user does not have.
async function followLog(rows) {
  // The number of the next line that the page needs. The printer counts the lines since the program's start.
  let index = 0;
  for (;;) {
    try {
      const {count, log} = await askJson('json/logs/debug?index=' + index);
      // For the index 0 the printer sends its latest lines anew, so the lines in the table are removed.
      if (index === 0) rows.replaceChildren();
      addLines(rows, log);
      index = count;
      setState('');
    } catch (error) {
      if (!(error instanceof PrinterError)) throw error;
      // After any error the page begins anew with the index 0, because the program may have started again,
      // and then counts its lines anew. If the old index is higher than that count, the reply is no JSON.
      // This gives an error with the status 200, which means nothing to the user.
      index = 0;
      if (error.status !== 200) setState(error.message, true);
      if (error.status === 401) return;
    }
    await new Promise(resolve => setTimeout(resolve, pollMs));
  }
}

// Makes the page ready for its `mode`. In the mode "live" the page follows the log. In all other modes the
// program has already written the rows, and the address can name one of them, as in
// "log.html?mode=stored&file=a.log&line=12#l12". This row is scrolled into the middle of the table.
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
