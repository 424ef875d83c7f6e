#include "frameworklib/ui/panel/guest_page.h"

#include "frameworklib/ui/window/wnd.h"

TWFguestPage::TWFguestPage(TWFpage& page, TWFwnd& window) : page_(page), window_(window) {
  // The present window of every page is noted, so that the destructor can give the pages back. This page may
  // embed other pages when it declares its controls, and those then get the new window too.
  for (TWFpage* one : TWFpage::All()) owners_.emplace_back(one, one->owner);
  page.owner = &window;
  // The target is the page itself, because this page is not embedded in another page here.
  page.DeclareControls(/*target=*/page, /*outOfSight=*/false);
  page.BuildControlTable();  // for a page that has its controls in a constant table
}

TWFguestPage::~TWFguestPage() {
  for (const auto& [page, owner] : owners_) {
    if (page->owner == &window_) page->owner = owner;
  }
}

void TWFguestPage::Show() {
  // The control `presetId` is shown selected.
  window_.CreateControls(page_.Controls(), {.presetId = page_.presetId});
  page_.OnEnter();
  // The window's list of pages holds only those that are embedded in this page, not the page itself. The loop
  // uses a copy, so a page may change the list when it is entered.
  for (TWFpage* embedded : std::vector(window_.Pages())) embedded->OnEnter();
  page_.Refresh(/*timerTick=*/false);
}
