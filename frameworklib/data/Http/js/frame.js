// The script of frame.html. That page has one frame for the menu and one for the page that the user has
// chosen. The script marks the link to the chosen page, and opens and closes the menu on a phone.
'use strict';

const menu = document.getElementById('menu');
const page = document.getElementById('page');
const menuButton = document.getElementById('opener');

function showMenu(isShown) {
  document.body.classList.toggle('choosing', isShown);
  menuButton.setAttribute('aria-expanded', isShown);
}

// Marks the link to the page that is shown, and unmarks all others. The links stand in the menu and in the
// bar of frame.html. A frame has no `contentDocument` if its page could not be loaded.
function markShownPage() {
  const shown = page.contentDocument?.location.pathname ?? '';
  for (const link of [...document.links, ...menu.contentDocument?.links ?? []]) {
    // After the user has changed something on a page, the page stands under a longer path than its link. The
    // path is then "/info_set" in place of "/info.html", or "/access_create_user" in place of "/access".
    const changed = link.pathname.replace(/\.html$/, '') + '_';
    link.classList.toggle('shown', shown === link.pathname || shown.startsWith(changed));
  }
}

menuButton.addEventListener('click', () => showMenu(!document.body.classList.contains('choosing')));
menu.addEventListener('load', markShownPage);
// On a phone the menu covers the page, so it closes when the chosen page has loaded.
page.addEventListener('load', () => {
  showMenu(false);
  markShownPage();
});
markShownPage();
