// Line plots with named axes and a read-out under the pointer. Needs chart.min.js.
'use strict';

Chart.defaults.font.family = '"Liberation Sans", Arial, sans-serif';
Chart.defaults.color = '#1b2732';

// Without a dot, a value between two gaps would not be seen: a line needs two.
const radiusOf = ({dataset, dataIndex}) => {
  const isGap = index => (dataset?.data[index]?.y ?? null) === null;
  return isGap(dataIndex - 1) && isGap(dataIndex + 1) ? 2 : 0;
};

// `scales` as Chart.js takes them, with `title` a plain text. `titleOf` names the x of a read-out.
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
      interaction: {mode: 'index', intersect: false},
      elements: {point: {radius: radiusOf}, line: {borderWidth: 2}},
      plugins: {
        legend: {labels: {boxWidth: 14, filter: (item, data) => !data.datasets[item.datasetIndex].isUnlisted}},
        tooltip: {callbacks: {title: items => items.length ? titleOf(items[0].parsed.x) : ''}},
      },
      ...options,
    },
  });
}

const curve = (label, colour, data, more = {}) => ({label, data, borderColor: colour, backgroundColor: colour, ...more});

function showCurves(plot, curves) {
  plot.data.datasets = curves;
  plot.update();
}
