
// Gives a viewport to the pages that the program writes itself, because their common head has none. Without a
// viewport a phone lays out a page for the width of a desktop screen, and shows it tiny. The build appends
// this file to the script bootstrap.min.js, which the common head loads.
document.head.append(
    Object.assign(document.createElement('meta'), {name: 'viewport', content: 'width=device-width, initial-scale=1'}));
