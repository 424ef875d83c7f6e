// The script of status.html. Shows what the machine is doing, which the event stream tells, and sends the
// user's commands to the machine.
'use strict';

const main = document.querySelector('main');
const faultStates = ['Emergency', 'Error', 'Halt'];  // these states are shown in red
// The commands that this page can send, each with the question that the user has to answer first. The name of
// a command is its path on the printer, and also the id of its button. The status that the printer tells has
// a member of the same name, which says whether the button is "enabled", "disabled" or "hidden".
const questions = {
  pause_job: 'Pause the job and park the carriage? It can only be continued at the printer.',
  abort_job: 'Abort the job?',
  power_off: 'Switch the printer off?',
};

// Codes of the event log. An error is shown until one of the other three events follows it.
const eventCodes = {initializing: 120, machineReady: 121, jobStart: 130, error: 200};

let job, inks = [], heads = [], error;  // what the printer has told last; `error` is an event
let webColours = new Map();  // the colour in which an ink is shown, by the name of the ink's colour

// Lists the inks that run out, the error that has ended the last job, and the last error of the machine.
function showWarnings() {
  const warnings = inks.filter(ink => ink.LowLevel).map(ink => `${ink.Color}: the ink is low or empty.`);
  if (job?.job_status?.startsWith('Terminated with error')) warnings.push(`${job.job_name}: ${job.job_status}`);
  if (error) {
    // The notes are the error's text, in which a '|' separates two parts. The description names the error by
    // its code.
    const texts = [...(error.Notes ?? '').split('|'), error.Description].filter(Boolean);
    warnings.push(`${error.Date}: ${texts.join(' – ')}`);
  }
  showCards('warnings', warnings.map(text => element('li', '', text)));
}

// Shows the state of the machine and its job, and enables the buttons of the commands that the machine would
// take now.
function showJob() {
  part('machine').textContent = job.machine_status;
  part('machine').classList.toggle('bad', faultStates.includes(job.machine_status));
  // The command "abort_job" is enabled exactly while a job runs.
  part('progress').hidden = job.abort_job !== 'enabled';
  part('progress').value = job.job_progress ?? 0;
  for (const command of Object.keys(questions)) {
    part(command).hidden = job[command] === 'hidden';
    part(command).disabled = job[command] !== 'enabled';
  }
  showCards('job', 'start_time' in job && !isIdleEntry(job) ? [factsCard(job)] : []);
  showWarnings();
  // The message "Loading …", or that the printer does not answer, is removed now. Any other message stays,
  // because it may tell why a command was refused.
  if (main.hidden || main.classList.contains('stale')) setState('');
  main.hidden = false;
  main.classList.remove('stale');
}

// Shows the tables of the inks and the heads.
function showInksAndHeads() {
  const colour = ['Color', row => inkLabel(row.Color, webColours.get(row.Color))];
  const litres = amount => (amount / 1000).toFixed(3);
  showCards('inks', [tableCard('Inks', [
    colour,
    ['Type', ink => ink.Type],
    ['Level', ink => ink.LowLevel ? 'Low' : 'OK'],
    ['Used (l)', ink => litres(ink.Usage.ToPrint + ink.Usage.ToClean), 'number'],
  ], inks)]);
  showCards('heads', [tableCard('Heads', [
    colour,
    ['Column', head => head.Column],
    ['Row', head => head.Row],
    ['Serial', head => head.Serial],
    ['Installed', head => new Date(head.Installed * 1000).toLocaleDateString('en-GB')],
  ], heads)]);
  showWarnings();
}

// Reads in which colour each ink is shown, because the event stream only tells the names of the colours.
async function readColours() {
  webColours = new Map((await askJson('json/inkconfig')).inks.map(ink => [ink.color, ink.rgbcolor]));
  showInksAndHeads();
}

// Finds the last error of the machine in the event log, because the status does not tell of an error that has
// stopped a drive.
async function readError() {
  const codes = Object.values(eventCodes);
  // The printer tells its latest events, beginning with the newest. If none of them has one of the codes, ten
  // times as many are asked for, until the log has no more.
  for (let last = 30; ; last *= 10) {
    const events = await askJson(`json/events?dates=1&last=${last}`);
    const newest = events.find(event => codes.includes(event.Code));
    if (!newest && events.length === last) continue;
    error = newest?.Code === eventCodes.error ? newest : undefined;
    return showWarnings();
  }
}

// Looks for a new error every 3 s. While the event stream is interrupted, the printer is not asked.
async function followErrors() {
  try {
    if (!main.classList.contains('stale')) await readError();
  } catch (fault) {
    if (!(fault instanceof PrinterError)) throw fault;  // the event stream tells when the printer is gone
  }
  setTimeout(followErrors, 3000);
}

// Opens the event stream, and shows what it tells.
function follow() {
  const stream = new EventSource(addressOf('sse'));
  // Has `take` called with each new text of a channel. The text is still empty when the printer has not made
  // it yet.
  const on = (channel, take) => stream.addEventListener(channel, ({data}) => {
    if (data !== '') take(parseJson(data));
  });
  on('Status', told => {
    job = told;
    showJob();
  });
  on('InksStatus', told => {
    inks = told;
    showInksAndHeads();
    if (inks.some(ink => !webColours.has(ink.Color))) attempt(readColours);
  });
  on('HeadsStatus', told => {
    heads = told.Installed;
    showInksAndHeads();
  });
  stream.addEventListener('error', () => {
    setState('The printer does not answer. Trying again …', true);
    main.classList.add('stale');
    for (const command of Object.keys(questions)) part(command).disabled = true;
    // The browser by itself opens an interrupted stream again. When it has given up, for example because the
    // printer has refused the stream, this page tries again.
    if (stream.readyState === EventSource.CLOSED) setTimeout(follow, 3000);
  });
}

for (const [command, question] of Object.entries(questions)) {
  part(command).addEventListener('click', () => attempt(async () => {
    if (!confirm(question)) return;
    await askPrinter(command);
    setState('');
  }));
}
follow();
followErrors();
