#include "frameworklib/ui/panel/guest_page.h"

#include "frameworklib/ui/window/wnd.h"

TWFguestPage::TWFguestPage(TWFpage& page, TWFwnd& window) : page_(page), window_(window) {
  for (TWFpage* one : TWFpage::All()) owners_.emplace_back(one, one->owner);
  page.owner = &window;
  page.DeclareControls(page, false);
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
  for (TWFpage* embedded : std::vector(window_.Pages())) embedded->OnEnter();
  page_.Refresh(false);
}
