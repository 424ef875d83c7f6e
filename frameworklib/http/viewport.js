
// The head of the common frame is fixed and names no viewport. Without one a phone shows a page that is opened by
// itself as wide as a desk's, and tiny.
document.head.append(
    Object.assign(document.createElement('meta'), {name: 'viewport', content: 'width=device-width, initial-scale=1'}));
