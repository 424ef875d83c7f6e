// Shows the operator panel as it is now, and passes touches on to it.
'use strict';

const pauseMs = 40;        // between two pictures
const retryMs = 1000;      // while the panel does not answer
const answerMs = 5000;     // a panel that takes longer is gone

const canvas = document.getElementById('panel');
const notice = document.getElementById('notice');
const brush = canvas.getContext('2d');

const noAnswer = 'The panel does not answer. Trying again …';

// So that the panel notices when this view is gone, though others look on.
const viewer = 1 + Math.floor(Math.random() * 1e9);
const address = query => addressOf(`remote?viewer=${viewer}&${query}`);

const wait = ms => new Promise(resolve => setTimeout(resolve, ms));

async function ask(query) {
  const reply = await fetch(address(query), {signal: AbortSignal.timeout(answerMs), cache: 'no-store'})
    .catch(() => { throw new Error(noAnswer); });
  if (reply.status === 401) throw new Error('This view needs the login of a developer.');
  if (!reply.ok) throw new Error(noAnswer);
  return reply;
}

// Pictures

async function showPicture() {
  const bytes = await (await ask('frame=1')).arrayBuffer();
  if (bytes.byteLength === 0) throw new Error('The panel is not open. Trying again …');
  const picture = await createImageBitmap(new Blob([bytes], {type: 'image/jpeg'}));
  if (canvas.width !== picture.width || canvas.height !== picture.height) {
    canvas.width = picture.width;
    canvas.height = picture.height;
  }
  brush.drawImage(picture, 0, 0);
  picture.close();
}

function showNotice(text) {
  notice.textContent = text;
  notice.hidden = text === '';
  canvas.classList.toggle('old', text !== '');
}

async function showPanel() {
  for (;;) {
    if (document.hidden) {
      await new Promise(resolve => document.addEventListener('visibilitychange', resolve, {once: true}));
      continue;
    }
    try {
      await showPicture();
      showNotice('');
      await wait(pauseMs);
    } catch (error) {
      showNotice(error.message);
      releaseTouch();
      await wait(retryMs);
    }
  }
}

// Touches. They go one after the other, so that none overtakes another.

let touch = null;      // id of the pointer that presses
let place = {x: 0, y: 0};
const waiting = [];    // {kind, x, y}
let isSending = false;
let isLost = false;    // the last touch did not arrive

async function sendTouches() {
  if (isSending) return;
  isSending = true;
  while (waiting.length > 0) {
    const {kind, x, y} = waiting[0];
    try {
      await ask(`mouse=${kind}&x=${x}&y=${y}`);
      waiting.shift();
      isLost = false;
    } catch {
      // A press that comes late would surprise whoever stands at the machine. A release must arrive.
      isLost = true;
      waiting.splice(0, waiting.length, {kind: 'up', x, y});
      await wait(retryMs);
    }
  }
  isSending = false;
}

function pass(kind) {
  const last = waiting[waiting.length - 1];
  const isOvertaken = kind === 'move' && last && last.kind === 'move' && waiting.length > 1;
  if (isOvertaken) waiting.pop();
  waiting.push({kind, ...place});
  sendTouches();
}

// The canvas is fitted into its box, with bars at two sides. Null on those.
function placeOf(event) {
  const box = canvas.getBoundingClientRect();
  const scale = Math.min(box.width / canvas.width, box.height / canvas.height);
  const x = Math.round((event.clientX - box.left - (box.width - canvas.width * scale) / 2) / scale);
  const y = Math.round((event.clientY - box.top - (box.height - canvas.height * scale) / 2) / scale);
  const isInside = x >= 0 && y >= 0 && x < canvas.width && y < canvas.height;
  return isInside ? {x, y} : null;
}

function releaseTouch() {
  if (touch === null) return;
  touch = null;
  pass('up');
}

canvas.addEventListener('pointerdown', event => {
  const pressed = placeOf(event);
  if (touch !== null || event.button !== 0 || !pressed || !notice.hidden || isLost) return;
  touch = event.pointerId;
  place = pressed;
  canvas.setPointerCapture(touch);
  pass('down');
});
canvas.addEventListener('pointermove', event => {
  if (event.pointerId !== touch) return;
  const moved = placeOf(event);
  if (!moved || (moved.x === place.x && moved.y === place.y)) return;
  place = moved;
  pass('move');
});
for (const end of ['pointerup', 'pointercancel', 'lostpointercapture']) {
  canvas.addEventListener(end, event => {
    if (event.pointerId === touch) releaseTouch();
  });
}
canvas.addEventListener('contextmenu', event => event.preventDefault());
window.addEventListener('blur', releaseTouch);
document.addEventListener('visibilitychange', releaseTouch);
// The page goes, and its queue with it.
window.addEventListener('pagehide', () => {
  if (touch !== null) fetch(address(`mouse=up&x=${place.x}&y=${place.y}`), {keepalive: true});
});

showPanel();
