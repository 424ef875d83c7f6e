// The script of remote.html. Shows the operator panel as it is now, and passes the user's touches on to it.
'use strict';

const pauseMs = 40;        // the pause between two pictures
const retryMs = 1000;      // the pause after a request that has failed
const answerMs = 5000;     // a request has failed when the panel takes longer than this to answer it

const canvas = document.getElementById('panel');
const notice = document.getElementById('notice');
const brush = canvas.getContext('2d');

const noAnswer = 'The panel does not answer. Trying again …';

// A random number, by which the panel distinguishes this browser from others that show it too. When this
// browser is gone while it holds a button of the panel, the panel notices that, and releases the button.
const viewer = 1 + Math.floor(Math.random() * 1e9);
const address = query => addressOf(`remote?viewer=${viewer}&${query}`);

const wait = ms => new Promise(resolve => setTimeout(resolve, ms));

// Sends a request to the panel and returns the reply. Throws an error with a text for the user when that
// fails.
async function ask(query) {
  const reply = await fetch(address(query), {signal: AbortSignal.timeout(answerMs), cache: 'no-store'})
    .catch(() => { throw new Error(noAnswer); });
  if (reply.status === 401) throw new Error('This view needs the login of a developer.');
  if (!reply.ok) throw new Error(noAnswer);
  return reply;
}

// Pictures

// Asks the panel for a picture and draws it. The canvas takes the size of the picture, so that a place in the
// canvas is also the place on the panel.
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

// Shows a message over the last picture, which becomes pale. An empty text removes the message.
function showNotice(text) {
  notice.textContent = text;
  notice.hidden = text === '';
  canvas.classList.toggle('old', text !== '');
}

// Shows one picture after the other, as long as the page is open. While the user does not see the page, no
// pictures are fetched.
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

// Touches

let touch = null;      // the browser's id of the finger or mouse that presses; null when none does
let place = {x: 0, y: 0};  // where the last touch was, in pixels of the panel
const waiting = [];    // touches that have not arrived yet: {kind, x, y}; `kind` is "down", "move" or "up"
let isSending = false;
let isLost = false;    // the last touch has not arrived

// Sends the waiting touches, one after the other, so that none overtakes another.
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
      // The touches that still wait are dropped, because a press that comes late would surprise whoever
      // stands at the machine. But the panel may have got an earlier press, and a held button can move an
      // axis. So a release is sent until it arrives.
      isLost = true;
      waiting.splice(0, waiting.length, {kind: 'up', x, y});
      await wait(retryMs);
    }
  }
  isSending = false;
}

// Has a touch sent at the present `place`. A move takes the place of an earlier move that still waits. The
// first touch of the queue is already being sent, so it stays.
function pass(kind) {
  const last = waiting[waiting.length - 1];
  const isOvertaken = kind === 'move' && last && last.kind === 'move' && waiting.length > 1;
  if (isOvertaken) waiting.pop();
  waiting.push({kind, ...place});
  sendTouches();
}

// Returns the place of a pointer's event in pixels of the panel. The picture keeps its proportions, so it may
// leave bars at two sides of its box. For a place on these bars the function returns null.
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

// A press is ignored while another one is held. It is also ignored while the panel does not answer, because
// the user then sees an old picture.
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
// The release is also sent when the browser takes the pointer away, and below when the user turns to another
// window.
for (const end of ['pointerup', 'pointercancel', 'lostpointercapture']) {
  canvas.addEventListener(end, event => {
    if (event.pointerId === touch) releaseTouch();
  });
}
canvas.addEventListener('contextmenu', event => event.preventDefault());
window.addEventListener('blur', releaseTouch);
document.addEventListener('visibilitychange', releaseTouch);
// When the user leaves the page, its queue of touches ends with it. So the release is sent at once. With
// `keepalive` the browser sends it even though the page is gone.
window.addEventListener('pagehide', () => {
  if (touch !== null) fetch(address(`mouse=up&x=${place.x}&y=${place.y}`), {keepalive: true});
});

showPanel();
