// Draws line plots with named axes. A read-out shows the values under the pointer. A page that uses this file
// also has to load the library Chart.js (chart.min.js).
'use strict';

Chart.defaults.font.family = '"Liberation Sans", Arial, sans-serif';
Chart.defaults.color = '#1b2732';

// Returns the radius of the dot that marks a value, in pixels. Only a value between two gaps gets a dot. It
// has no neighbour to which a line could lead, so it would not be seen otherwise.
const radiusOf = ({dataset, dataIndex}) => {
  const isGap = index => (dataset?.data[index]?.y ?? null) === null;
  return isGap(dataIndex - 1) && isGap(dataIndex + 1) ? 2 : 0;
};

// Makes a plot without curves in the canvas with this id, and returns it. `scales` are the axes as Chart.js
// takes them, but with a plain text as their `title`. This function changes them, so every plot needs its
// own. `titleOf` returns the title of the read-out for a value of x. `options` are further options of
// Chart.js.
function makePlot(canvasId, scales, titleOf, options = {}) {
  for (const scale of Object.values(scales)) {
    Object.assign(scale, {type: 'linear', title: {display: true, text: scale.title}});
  }
  return new Chart(canvasId, {
    type: 'line',
    options: {
      scales,
      animation: false,
      maintainAspectRatio: false,
      // The read-out shows the values of all curves at the x that is nearest to the pointer.
      interaction: {mode: 'index', intersect: false},
      elements: {point: {radius: radiusOf}, line: {borderWidth: 2}},
      plugins: {
        // Curves that are marked with `isUnlisted` are left out of the legend.
        legend: {labels: {boxWidth: 14, filter: (item, data) => !data.datasets[item.datasetIndex].isUnlisted}},
        tooltip: {callbacks: {title: items => items.length ? titleOf(items[0].parsed.x) : ''}},
      },
      ...options,
    },
  });
}

// Returns a curve for showCurves. `data` are its points as {x, y}, where a `y` of null makes a gap. `more`
// are further options that Chart.js has for a curve.
const curve = (label, colour, data, more = {}) => ({label, data, borderColor: colour, backgroundColor: colour, ...more});

// Shows these curves in the plot, in place of those that it has shown.
function showCurves(plot, curves) {
  plot.data.datasets = curves;
  plot.update();
}
