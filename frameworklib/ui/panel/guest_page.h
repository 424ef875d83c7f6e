#pragma once

#include <utility>
#include <vector>

#include "frameworklib/ui/panel/page.h"

/// A page that another window than the panel shows while this object lives: beside the keyboard, or in a
/// frame of its own. At its end the page, and the pages embedded in it, go back to the windows that had them.
/// GUI thread.
class TWFguestPage {
 public:
  /// The page declares its controls.
  TWFguestPage(TWFpage& page, TWFwnd& window);
  ~TWFguestPage();
  TWFguestPage(const TWFguestPage&) = delete;
  TWFguestPage& operator=(const TWFguestPage&) = delete;

  /// Makes the widgets in the window and enters the page.
  void Show();

  TWFpage* operator->() const { return &page_; }
  TWFpage& operator*() const { return page_; }

 private:
  TWFpage& page_;
  TWFwnd& window_;
  std::vector<std::pair<TWFpage*, TWFwnd*>> owners_;  ///< the window that each page had before
};
