// Plots the room's climate and the heads' temperatures, day by day.
'use strict';

const [earlier, day, later] = ['earlier', 'day', 'later'].map(id => document.getElementById(id));
const secondsPerDay = 86400;
const headColours = ['#1b2732', '#0a5cad', '#c62828', '#2e7d32', '#ef6c00', '#6a1b9a', '#00838f', '#8d6e63'];

const dateOf = seconds => new Date(seconds * 1000).toISOString().slice(0, 10);
const timeOf = hours => new Date(Math.round(hours * 60) * 60000).toISOString().slice(11, 16);
const dayOf = number => dateOf(number * secondsPerDay);

const hours = () => ({title: 'Hour', min: 0, max: 24, ticks: {stepSize: 2}});
const degrees = () => ({title: 'Temperature (°C)', suggestedMin: 15, suggestedMax: 35});
const climate = () => ({
  y: degrees(),
  humidity: {title: 'Humidity (%)', position: 'right', suggestedMin: 30, suggestedMax: 70, grid: {display: false}},
});
const room = makePlot('room', {x: hours(), ...climate()}, timeOf);
const heads = makePlot('heads', {x: hours(), y: degrees()}, timeOf);
const days = makePlot(
    'days', {x: {title: 'Day', bounds: 'data', ticks: {precision: 0, maxTicksLimit: 8, callback: dayOf}}, ...climate()},
    dayOf, {onClick: (_, [point]) => point && showDay(shown.days - 1 - point.index)});

let shown;   // the printer's last answer

// A value of 0 is a gap.
const points = (values, xOf, unit = 1) => values.map((value, i) => ({x: xOf(i), y: value ? value / unit : null}));

const climateCurves = (temperature, humidity, xOf, more) => [
  curve('Temperature (°C)', '#c62828', points(temperature, xOf), more),
  curve('Humidity (%)', '#0a5cad', points(humidity, xOf), {yAxisID: 'humidity', ...more}),
];

// Each minute has 8 temperatures and then their 8 set points, in 1/100 °C.
function headCurves({headtemp, num_colors: columns}) {
  const series = place => points(headtemp.filter((_, i) => i % 16 === place), minute => minute / 60, 100);
  return headColours.slice(0, columns).flatMap((colour, column) => [
    curve(`Colour ${column + 1}`, colour, series(column)),
    curve(`Set point ${column + 1}`, colour, series(column + 8), {borderDash: [4, 4], borderWidth: 1, isUnlisted: true}),
  ]);
}

// Without an index: the last day, and the averages.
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
day.addEventListener('change', () => {
  if (day.value && day.validity.valid) showDay((day.valueAsNumber / 1000 - shown.first_day) / secondsPerDay);
});
showDay();
