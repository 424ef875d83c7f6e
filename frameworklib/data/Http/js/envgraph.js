// The script of envgraph.html. Plots the climate of the room and the temperatures of the heads for a day that
// the user chooses, and the room's averages for each day.
'use strict';

const [earlier, day, later] = ['earlier', 'day', 'later'].map(id => document.getElementById(id));
const secondsPerDay = 86400;
const headColours = ['#1b2732', '#0a5cad', '#c62828', '#2e7d32', '#ef6c00', '#6a1b9a', '#00838f', '#8d6e63'];

// The printer tells a day by the midnight (UTC) at which its date begins, in seconds since 1970. So these
// functions format dates and times in UTC, and the browser's time zone plays no part. `hours` are hours since
// midnight, and `number` is the number of a day since 1970.
const dateOf = seconds => new Date(seconds * 1000).toISOString().slice(0, 10);
const timeOf = hours => new Date(Math.round(hours * 60) * 60000).toISOString().slice(11, 16);
const dayOf = number => dateOf(number * secondsPerDay);

// The axes of the plots. Each is made by a function, because makePlot changes the axes that it gets.
const hours = () => ({title: 'Hour', min: 0, max: 24, ticks: {stepSize: 2}});
const degrees = () => ({title: 'Temperature (°C)', suggestedMin: 15, suggestedMax: 35});
const climate = () => ({
  y: degrees(),
  humidity: {title: 'Humidity (%)', position: 'right', suggestedMin: 30, suggestedMax: 70, grid: {display: false}},
});
const room = makePlot('room', {x: hours(), ...climate()}, timeOf);
const heads = makePlot('heads', {x: hours(), y: degrees()}, timeOf);
// A click on a day in this plot shows that day above. The first point of its curves is the last day of the
// log, so the points count backwards.
const days = makePlot(
    'days', {x: {title: 'Day', bounds: 'data', ticks: {precision: 0, maxTicksLimit: 8, callback: dayOf}}, ...climate()},
    dayOf, {onClick: (_, [point]) => point && showDay(shown.days - 1 - point.index)});

let shown;   // the printer's last answer, which is about the day that the page shows

// Returns the points of a curve. `xOf` returns the x for the index of a value. `unit` is the number by which
// the printer has multiplied the values. A value of 0 means that there is no sample, so it becomes a gap.
const points = (values, xOf, unit = 1) => values.map((value, i) => ({x: xOf(i), y: value ? value / unit : null}));

// Returns the curves of the room's temperature and humidity. `more` are further options of both curves.
const climateCurves = (temperature, humidity, xOf, more) => [
  curve('Temperature (°C)', '#c62828', points(temperature, xOf), more),
  curve('Humidity (%)', '#0a5cad', points(humidity, xOf), {yAxisID: 'humidity', ...more}),
];

// Returns the curves of the heads' temperatures and set points. `headtemp` has 16 values for each minute: the
// temperatures of 8 columns of heads and then their 8 set points, in 1/100 °C. A column without heads has no
// temperatures, and gets no curves. The answer's `num_colors` does not tell how many columns have heads:
// where colours share a head, that number is higher.
function headCurves({headtemp}) {
  const series = place => points(headtemp.filter((_, i) => i % 16 === place), minute => minute / 60, 100);
  return headColours.flatMap((colour, column) => {
    const temperatures = series(column);
    if (temperatures.every(({y}) => y === null)) return [];
    return [
      curve(`Colour ${column + 1}`, colour, temperatures),
      curve(`Set point ${column + 1}`, colour, series(column + 8), {borderDash: [4, 4], borderWidth: 1, isUnlisted: true}),
    ];
  });
}

// Shows the day with this index, which is 0 for the first day of the log. Without an index, shows the last
// day, and also the averages of each day: only this answer of the printer has them.
const showDay = index => attempt(async () => {
  shown = await askJson(index === undefined ? 'json/envlog' : `json/envlog?index=${index}`);
  document.querySelector('main').hidden = false;
  Object.assign(day, {
    disabled: false, value: dateOf(shown.current_date), min: dateOf(shown.first_day), max: dateOf(shown.last_day),
  });
  earlier.disabled = shown.day_index === 0;
  later.disabled = shown.day_index === shown.days - 1;
  setState(shown.temperature.some(Boolean) ? '' : 'No data of this day.');

  showCurves(room, climateCurves(shown.temperature, shown.humidity, quarter => quarter / 4));
  showCurves(heads, headCurves(shown));
  const lastDay = shown.last_day / secondsPerDay;
  if (shown.average_t) showCurves(days, climateCurves(shown.average_t, shown.average_h, ago => lastDay - ago, {pointRadius: 1.5}));
});

earlier.addEventListener('click', () => showDay(shown.day_index - 1));
later.addEventListener('click', () => showDay(shown.day_index + 1));
// The index of the chosen day is the number of days from the first day of the log to that day.
day.addEventListener('change', () => {
  if (day.value && day.validity.valid) showDay((day.valueAsNumber / 1000 - shown.first_day) / secondsPerDay);
});
showDay();
