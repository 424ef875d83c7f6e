// Marks the link of the page that the frame shows.
'use strict';

const frame = document.querySelector('iframe');

function markShownPage() {
  const shown = frame.contentWindow.location.pathname;
  for (const link of document.querySelectorAll('nav a')) {
    link.classList.toggle('shown', link.pathname === shown);
  }
}

frame.addEventListener('load', markShownPage);
markShownPage();
