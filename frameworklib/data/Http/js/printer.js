// The functions by which the scripts of the web pages ask the printer. A page that uses them also has to load
// address.js, and to have an element with the id "state", which shows messages to the user.
'use strict';

// Shows a message to the user. `isBad` marks a message that tells of a fault, which the style page.css shows
// in red. An empty text removes the last message.
function setState(text, isBad = false) {
  const state = document.getElementById('state');
  state.textContent = text;
  state.classList.toggle('bad', isBad);
}

// Returns a text from the printer's JSON as the user has to see it. In that JSON a quote is written as
// "&quot;". Control characters, "~" and all bytes above it are written as "0X" and two hexadecimal digits,
// such as "0XE9". The bytes are UTF-8, or Windows-1252 if they make no sense as UTF-8. The result can hold
// characters such as "<", so a page has to insert it as text, and never as HTML.
function decodeText(text) {
  const byteOf = (_, hex) => String.fromCharCode(parseInt(hex, 16));
  const plain = text.replaceAll('&quot;', '"').replace(/0X([01][0-9A-F]|7[EF]|[89A-F][0-9A-F])/g, byteOf);
  const bytes = Uint8Array.from(plain, c => c.charCodeAt(0));
  try {
    return new TextDecoder('utf-8', {fatal: true}).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

// Tells that the printer has not answered a request, has refused it, or has no data for it. `message` is a
// text for the user. `status` is the HTTP status of the reply, or 0 when there was no reply.
class PrinterError extends Error {
  constructor(message, status) {
    super(message);
    this.status = status;
  }
}

// Sends a request to the printer and returns the reply. Throws a PrinterError when there is no reply, or when
// the reply has the status of an error. `path` is relative to the present page. `options` are those of
// `fetch`.
async function askPrinter(path, options = {}) {
  const reply = await fetch(addressOf(path), {cache: 'no-store', ...options}).catch(() => {
    throw new PrinterError('The printer does not answer.', 0);
  });
  if (reply.ok) return reply;
  if (reply.status === 401) throw new PrinterError('This needs a higher login.', 401);
  if (reply.status !== 422) throw new PrinterError('No data.', reply.status);
  // A reply with the status 422 is an HTML page that says why the printer has refused the request. The user
  // only gets to read the reason, without the name of the status before it.
  const page = new DOMParser().parseFromString(await reply.text(), 'text/html');
  throw new PrinterError(page.body.textContent.trim().replace(/^422: Unprocessable Content\. /, ''), 422);
}

// Returns what the printer's JSON stands for, with all its texts decoded.
const parseJson = json => JSON.parse(json, (_, value) => typeof value === 'string' ? decodeText(value) : value);

// Asks the printer for JSON, and returns what it stands for. Throws a PrinterError like askPrinter, and also
// when the reply is no JSON.
async function askJson(path) {
  const reply = await askPrinter(path);
  try {
    return parseJson(await reply.text());
  } catch {
    throw new PrinterError('No data.', reply.status);
  }
}

// Calls `work` and waits for its end. If it throws a PrinterError, the user gets to read the error's message.
// Any other error is a fault of the script, and is not handled here.
async function attempt(work) {
  try {
    await work();
  } catch (error) {
    if (!(error instanceof PrinterError)) throw error;
    setState(error.message, true);
  }
}
