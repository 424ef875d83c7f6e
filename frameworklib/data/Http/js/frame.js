// Marks the link of the page that the frame shows, and opens the menu on a phone.
'use strict';

const menu = document.getElementById('menu');
const page = document.getElementById('page');
const menuButton = document.getElementById('opener');

function showMenu(isShown) {
  document.body.classList.toggle('choosing', isShown);
  menuButton.setAttribute('aria-expanded', isShown);
}

// A frame whose page did not load has no document that could be read.
function markShownPage() {
  const shown = page.contentDocument?.location.pathname ?? '';
  for (const link of [...document.links, ...menu.contentDocument?.links ?? []]) {
    // A page that has just changed something stands under a longer path: "info_set", "access_logout".
    const changed = link.pathname.replace(/\.html$/, '') + '_';
    link.classList.toggle('shown', shown === link.pathname || shown.startsWith(changed));
  }
}

menuButton.addEventListener('click', () => showMenu(!document.body.classList.contains('choosing')));
menu.addEventListener('load', markShownPage);
page.addEventListener('load', () => {
  showMenu(false);
  markShownPage();
});
markShownPage();
