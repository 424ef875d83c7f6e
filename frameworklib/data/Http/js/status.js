// What the machine does now, from the event stream, and the commands for it.
'use strict';

const main = document.querySelector('main');
const faultStates = ['Emergency', 'Error', 'Halt'];
// By the path of the command, which is also its button's id and the member that says whether it is offered.
const questions = {
  pause_job: 'Pause the job and park the carriage? It can only be continued at the printer.',
  abort_job: 'Abort the job?',
  power_off: 'Switch the printer off?',
};

// Of the event log: an error counts until one of the others follows.
const eventCodes = {initializing: 120, machineReady: 121, jobStart: 130, error: 200};

let job, inks = [], heads = [], error;
let webColours = new Map();  // by the colour's name

function showWarnings() {
  const warnings = inks.filter(ink => ink.LowLevel).map(ink => `${ink.Color}: the ink is low or empty.`);
  if (job?.job_status?.startsWith('Terminated with error')) warnings.push(`${job.job_name}: ${job.job_status}`);
  if (error) {
    const texts = [...(error.Notes ?? '').split('|'), error.Description].filter(Boolean);
    warnings.push(`${error.Date}: ${texts.join(' – ')}`);
  }
  showCards('warnings', warnings.map(text => element('li', '', text)));
}

function showJob() {
  part('machine').textContent = job.machine_status;
  part('machine').classList.toggle('bad', faultStates.includes(job.machine_status));
  part('progress').hidden = job.abort_job !== 'enabled';
  part('progress').value = job.job_progress ?? 0;
  for (const command of Object.keys(questions)) {
    part(command).hidden = job[command] === 'hidden';
    part(command).disabled = job[command] !== 'enabled';
  }
  showCards('job', 'start_time' in job && !isIdleEntry(job) ? [factsCard(job)] : []);
  showWarnings();
  if (main.hidden || main.classList.contains('stale')) setState('');
  main.hidden = false;
  main.classList.remove('stale');
}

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

// The stream names the colours only.
async function readColours() {
  webColours = new Map((await askJson('json/inkconfig')).inks.map(ink => [ink.color, ink.rgbcolor]));
  showInksAndHeads();
}

// The status does not tell of an error that has stopped a drive.
async function readError() {
  const codes = Object.values(eventCodes);
  for (let last = 30; ; last *= 10) {
    const events = await askJson(`json/events?dates=1&last=${last}`);
    const newest = events.find(event => codes.includes(event.Code));
    if (!newest && events.length === last) continue;
    error = newest?.Code === eventCodes.error ? newest : undefined;
    return showWarnings();
  }
}

async function followErrors() {
  try {
    if (!main.classList.contains('stale')) await readError();
  } catch (fault) {
    if (!(fault instanceof PrinterError)) throw fault;  // the stream tells of a printer that is gone
  }
  setTimeout(followErrors, 3000);
}

function follow() {
  const stream = new EventSource(addressOf('sse'));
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
