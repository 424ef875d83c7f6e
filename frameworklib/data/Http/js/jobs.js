// The script of jobs.html, which shows one entry of the list of printed jobs. "jobs.html?id=7" shows the
// entry with the number 7, counted from 0. Without a number the page shows the newest entry.
'use strict';

const refreshMs = 2000;
// The number of the entry that is shown. Infinity stands for the newest entry until the printer has told its
// number. An "id" that is no number gives NaN.
let number = Number(new URLSearchParams(location.search).get('id') ?? Infinity);
let refresh;  // the timer that calls `show` again

// Asks the printer for the entry, and shows it.
async function show() {
  clearTimeout(refresh);
  // The timer is started before the printer is asked, so that the page tries again when the printer does not
  // answer.
  refresh = setTimeout(() => attempt(show), refreshMs);
  if (number === Infinity) number = (await askJson('json/job')).jobs_count - 1;
  const asked = number;
  const job = await askJson(`json/job?id=${asked}`);
  // The user may have gone on to another entry while the printer answered. Object.is, unlike `===`, takes NaN
  // for equal to NaN.
  if (!Object.is(asked, number)) return;

  // When the list has no entry with this number, the printer's answer is about the job that it prints now or
  // has printed last. This page does not show that job. The list can also have blank entries, which have no
  // start time.
  const isListed = Number.isInteger(number) && number >= 0 && number < job.jobs_count;
  const hasData = isListed && 'start_time' in job;
  part('earlier').disabled = !isListed || number === 0;
  part('later').disabled = !isListed || number === job.jobs_count - 1;
  setState(hasData ? `Job #${number}` : 'No data.', !hasData);
  showCards('job', hasData ? [factsCard(job), inkUsedCard(job), ...job.events ? [eventsCard(job)] : []] : []);
  // Only the newest entry can still change, so the printer is not asked again for any other.
  if (number !== job.jobs_count - 1) clearTimeout(refresh);
}

// Goes on by this number of entries, or back if it is negative. The address in the browser gets the new
// number, so that the page still shows the same entry after it was loaded again.
function step(by) {
  number += by;
  history.replaceState(null, '', `?id=${number}`);
  attempt(show);
}

part('earlier').addEventListener('click', () => step(-1));
part('later').addEventListener('click', () => step(1));
attempt(show);
