#include "frameworklib/ui/panel/guest_page.h"

#include "frameworklib/ui/window/wnd.h"

TWFguestPage::TWFguestPage(TWFpage& page, TWFwnd& window) : page_(page), window_(window) {
  // All pages are noted, because the page may embed others when it declares its controls.
  for (TWFpage* one : TWFpage::All()) owners_.emplace_back(one, one->owner);
  page.owner = &window;
  page.DeclareControls(page, /*outOfSight=*/false);
  page.BuildControlTable();
}

TWFguestPage::~TWFguestPage() {
  for (const auto& [page, owner] : owners_) {
    if (page->owner == &window_) page->owner = owner;
  }
}

void TWFguestPage::Show() {
  window_.CreateControls(page_.Controls(), {.presetId = page_.presetId});
  page_.OnEnter();
  // The window's list holds only the embedded pages, not the page itself.
  for (TWFpage* embedded : std::vector(window_.Pages())) embedded->OnEnter();
  page_.Refresh(false);
}
