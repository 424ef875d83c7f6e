#pragma once

#include <utility>
#include <vector>

#include "frameworklib/ui/panel/page.h"

/// A page that another window than the panel shows: the keyboard, which shows a page beside its keys, or a
/// frame that floats over the panel. When this object dies, the page and the pages embedded in it go back to
/// the windows that had them before. GUI thread.
class TWFguestPage {
 public:
  /// Gives the page to the window, and has the page declare its controls. So the window can ask for the
  /// page's size before it calls Show.
  TWFguestPage(TWFpage& page, TWFwnd& window);
  ~TWFguestPage();
  TWFguestPage(const TWFguestPage&) = delete;
  TWFguestPage& operator=(const TWFguestPage&) = delete;

  /// Creates the page's widgets in the window, and has the page bring them up to date.
  void Show();

  TWFpage* operator->() const { return &page_; }
  TWFpage& operator*() const { return page_; }

 private:
  TWFpage& page_;
  TWFwnd& window_;
  std::vector<std::pair<TWFpage*, TWFwnd*>> owners_;  ///< the window that each page had before
};
