// The script of wfedit.html, on which a developer edits waveforms. A waveform is a table of 224 values, which
// gives the pulses that drive a head for one ink. The page stores waveforms on the printer and has them sent
// to the heads.
'use strict';

const part = id => document.getElementById(id);
// The printer's folders for installed waveforms, which can be chosen for an ink, and for waveforms under
// test.
const installedFolder = 'Inks/', testFolder = 'Inks/WFtest/';

// The input fields "V0" to "V223". The `value` of a field is what the user has edited, and its `defaultValue`
// is what the printer has stored. The printer stores tenths in a byte, so 25.5 is the highest value.
const inputs = Array.from({length: 224}, (_, i) => {
  const label = part('values').appendChild(document.createElement('label'));
  label.appendChild(document.createElement('span')).textContent = i;
  const field = {type: 'number', name: `V${i}`, min: 0, max: 25.5, step: 0.1, required: true, defaultValue: 0};
  return label.appendChild(Object.assign(document.createElement('input'), field));
});
for (let channel = 0; channel < 8; ++channel) part('channel').add(new Option(`Ink channel ${channel + 1}`, channel));

// A click on a value in the plot selects its input field.
const plot = makePlot('plot', {x: {title: 'Step', min: 0, max: 223}, y: {title: 'Level', min: 0, suggestedMax: 25}},
                      step => `Step ${step}`, {onClick: (_, [point]) => point && inputs[point.index].select()});

let installed = [];   // the names of the installed waveforms

const isChanged = input => Number(input.value) !== Number(input.defaultValue);

// Marks the input fields that were changed, and plots both the edited and the stored waveform.
function showValues() {
  for (const input of inputs) input.classList.toggle('changed', isChanged(input));
  const steps = key => inputs.map((input, x) => ({x, y: Number(input[key])}));
  showCurves(plot, [curve('Edited', '#0a5cad', steps('value'), {stepped: true}),
                    curve('Stored', '#9aa7b2', steps('defaultValue'), {stepped: true, borderDash: [4, 4]})]);
}

// Reads a waveform from the printer and shows it. The path is encoded twice, because the printer also decodes
// it twice.
async function load(path) {
  const {wf_data: tenths} = await askJson(`json/wf_load?file=${encodeURIComponent(encodeURIComponent(path))}`);
  inputs.forEach((input, i) => input.value = input.defaultValue = tenths[i] / 10);
  part('files').value = path;
  part('name').value = path.slice(path.lastIndexOf('/') + 1);
  showValues();
  setState('');
}

// Reads the list of all waveforms anew, and shows the waveform with this path. Without a path, shows the
// first one.
async function listAndLoad(path) {
  const {wf_list: names, wf_test: testNames} = await askJson('json/wf_list');
  const group = (label, folder, files) => {
    const element = Object.assign(document.createElement('optgroup'), {label});
    element.append(...files.map(name => new Option(name, folder + name)));
    return element;
  };
  installed = names;
  part('files').replaceChildren(group('Installed', installedFolder, names), group('Under test', testFolder, testNames));
  path ??= part('files').value;
  if (path) await load(path);
  else setState('The printer has no waveform.');
}

// Sends a command to the printer, together with all values in the input fields. `fields` is the command, as
// in {save: 'a.wf'}.
function post(fields) {
  const body = new URLSearchParams([...Object.entries(fields), ...new FormData(part('values'))]);
  return askPrinter('wfedit', {method: 'POST', body});
}

// Has a click on this button call `work` with the name that the user has entered. If the name is missing or
// one of the values is not allowed, the browser tells the user instead.
function onButton(id, work) {
  part(id).addEventListener('click', () => {
    if (part('name').reportValidity() && part('values').reportValidity()) attempt(() => work(part('name').value));
  });
}

// Saves the edited waveform on the user's computer. The printer makes the file, as text if its name ends with
// ".txt".
async function download(name) {
  const href = URL.createObjectURL(await (await post({export: name})).blob());
  Object.assign(document.createElement('a'), {href, download: name}).click();
  // The browser needs the address until it has saved the file. After a minute the memory is given back.
  setTimeout(() => URL.revokeObjectURL(href), 60000);
}

onButton('save', async name => {
  await post({save: name});
  await listAndLoad(testFolder + name);
  setState('Saved.');
});
onButton('commit', async name => {
  if (installed.includes(name) && !confirm(`Replace the installed waveform ${name}?`)) return;
  await post({commit: name});
  await listAndLoad(installedFolder + name);
  setState('Installed.');
});
onButton('export', name => download(name));
onButton('export-text', name => download(name.replace(/\.wf$/, '') + '.txt'));

// The printer only sends stored waveforms to the heads. So the edited values are first saved among the
// waveforms under test. But if an installed waveform has the same name, the printer would send that one. This
// is right only when the page shows the installed waveform without changes.
onButton('upload', async name => {
  const isInstalled = installed.includes(name);
  if (isInstalled && (inputs.some(isChanged) || part('files').value !== installedFolder + name)) {
    return setState('An installed waveform has this name: choose another, or install this one first.', true);
  }
  await post({upload: part('channel').value, name, ...(isInstalled ? {} : {save: name})});
  await listAndLoad((isInstalled ? installedFolder : testFolder) + name);
  setState('Sent to the heads.');
});

part('import').addEventListener('click', () => part('file').click());
part('file').addEventListener('change', () => attempt(async () => {
  const [file] = part('file').files;
  if (!file) return;
  const body = await file.arrayBuffer();
  // The browser reports a chosen file only if the choice has changed. So the choice is emptied, and the user
  // can choose the same file again.
  part('file').value = '';
  if (!file.name.includes('.') || file.size === 0) return setState('That is no waveform file.', true);
  await askPrinter(`wfedit?file=${encodeURIComponent(file.name)}`, {method: 'POST', body});
  // The printer has turned a waveform that was exported as text into a file with the ending ".wf".
  await listAndLoad(testFolder + file.name.replace(/\.txt$/, '.wf'));
  setState('Imported.');
}));
part('files').addEventListener('change', () => attempt(() => load(part('files').value)));
part('values').addEventListener('input', showValues);
showValues();
attempt(listAndLoad);
