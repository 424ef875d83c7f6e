// Where scripts find the printer.
'use strict';

// A kiosk opens a page by an address that holds name and password. A relative address would inherit them, and
// browsers refuse to fetch such a one.
const addressOf = path => new URL(path, location.origin + location.pathname).href;
