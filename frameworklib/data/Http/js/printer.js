// How the machine's pages ask the printer. Needs address.js, and an element "state".
'use strict';

function setState(text, isBad = false) {
  const state = document.getElementById('state');
  state.textContent = text;
  state.classList.toggle('bad', isBad);
}

// In the printer's JSON a quote is "&quot;", and each byte beyond plain ASCII is "0XE9": of UTF-8 where they
// make sense as that, else of Windows-1252. The result is for textContent, never for markup.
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

// Its message is for the user. `status` is 0 when there was no reply.
class PrinterError extends Error {
  constructor(message, status) {
    super(message);
    this.status = status;
  }
}

// The reply, if it is a good one; else throws a PrinterError.
async function askPrinter(path, options = {}) {
  const reply = await fetch(addressOf(path), {cache: 'no-store', ...options}).catch(() => {
    throw new PrinterError('The printer does not answer.', 0);
  });
  if (reply.ok) return reply;
  if (reply.status === 401) throw new PrinterError('This needs a higher login.', 401);
  if (reply.status !== 422) throw new PrinterError('No data.', reply.status);
  const page = new DOMParser().parseFromString(await reply.text(), 'text/html');
  throw new PrinterError(page.body.textContent.trim().replace(/^422: Unprocessable Content\. /, ''), 422);
}

// With all its texts decoded.
const parseJson = json => JSON.parse(json, (_, value) => typeof value === 'string' ? decodeText(value) : value);

async function askJson(path) {
  const reply = await askPrinter(path);
  try {
    return parseJson(await reply.text());
  } catch {
    throw new PrinterError('No data.', reply.status);
  }
}

// Does the work, and tells the user what went wrong.
async function attempt(work) {
  try {
    await work();
  } catch (error) {
    if (!(error instanceof PrinterError)) throw error;
    setState(error.message, true);
  }
}
