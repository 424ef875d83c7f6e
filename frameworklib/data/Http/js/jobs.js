// One entry of the list of printed jobs: "jobs.html?id=7", or without a number the newest.
'use strict';

const refreshMs = 2000;
let number = Number(new URLSearchParams(location.search).get('id') ?? Infinity);
let refresh;

async function show() {
  clearTimeout(refresh);
  refresh = setTimeout(() => attempt(show), refreshMs);
  if (number === Infinity) number = (await askJson('json/job')).jobs_count - 1;
  const asked = number;
  const job = await askJson(`json/job?id=${asked}`);
  if (!Object.is(asked, number)) return;

  // For a number that is not in the list the printer tells its current job.
  const isListed = Number.isInteger(number) && number >= 0 && number < job.jobs_count;
  const hasData = isListed && 'start_time' in job;
  part('earlier').disabled = !isListed || number === 0;
  part('later').disabled = !isListed || number === job.jobs_count - 1;
  setState(hasData ? `Job #${number}` : 'No data.', !hasData);
  showCards('job', hasData ? [factsCard(job), inkUsedCard(job), ...job.events ? [eventsCard(job)] : []] : []);
  // Only the newest entry still changes.
  if (number !== job.jobs_count - 1) clearTimeout(refresh);
}

function step(by) {
  number += by;
  history.replaceState(null, '', `?id=${number}`);
  attempt(show);
}

part('earlier').addEventListener('click', () => step(-1));
part('later').addEventListener('click', () => step(1));
attempt(show);
