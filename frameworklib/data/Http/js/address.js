// The addresses by which the scripts of the web pages reach the printer.
'use strict';

// Returns the full address for a path that is relative to the present page, such as "json/job". A kiosk opens
// the page by an address that holds a name and a password. A relative address would inherit both, and
// browsers refuse to fetch such an address. So the full address is made without them.
const addressOf = path => new URL(path, location.origin + location.pathname).href;
