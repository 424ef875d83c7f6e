// How the panel shows and refreshes its pages, and how it builds hidden pages for web clients.
#include <algorithm>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// The page of remote mode, in which the machine prints. While this page is shown, no other page is built or
/// refreshed out of sight, so that this work does not disturb the print.
constexpr std::string_view printingPage = "RemoteModePage";
/// This page is not refreshed when it is built out of sight. The next timed refresh brings it up to date.
constexpr std::string_view unrefreshedPage = "LogsPage";

/// Has the page declare its controls anew.
void Declare(TWFpage& page, TWFpanel& panel, bool outOfSight) {
  page.owner = &panel;
  page.DeclareControls(page, outOfSight);
  page.BuildControlTable();
  page.SkipUnusableControls();
}

}  // namespace

bool TWFpanel::Shows(const TWFpage& page) {
  // Other threads may ask too, and the lock keeps the list of the shown pages from changing meanwhile.
  const auto drawing = LockDrawing();
  return std::ranges::find(Pages(), &page) != Pages().end();
}

void TWFpanel::ShowPage(std::string_view name) {
  UI_PostOrRun([this, name = std::string(name)] {
    TWFpage* const page = name.empty() ? GetCurrentPage() : TWFpage::Find(name);
    if (page) DisplayPage(page);
  });
}

void TWFpanel::LeavePages() {
  // A copy, because a page may change the list when it is left.
  for (TWFpage* page : std::vector(Pages())) page->OnLeave();
  ClearWidgets();
  SetPages({});
}

void TWFpanel::MakeCurrent(TWFpage& page) {
  currentPage_ = &page;
  SetPages({&page});
  Declare(page, *this, /*outOfSight=*/false);
}

void TWFpanel::DisplayPage(TWFpage* page) {
  if (!UI_IsGuiThread()) return UI_Post([this, page] { DisplayPage(page); });
  // A hidden page that is being built or refreshed must not change what the panel shows.
  if (worksOutOfSight_) return;

  // A button of the old page that is held gets its release before the page goes. Nothing appears on the
  // screen until the new page is complete.
  ReleasePress();
  SetReady(false);
  LeavePages();
  if (page) {
    MakeCurrent(*page);
    page->Draw(*this);
    // The layouts change a copy of the controls. So a control that is taken out of the layout goes back to
    // its declared place.
    std::vector<TWFcontrol> controls = page->Controls();
    for (TWFpage* one : Pages()) one->ApplyLayout(controls);
    {
      const auto drawing = LockDrawing();
      blinking_.clear();
      NoteBlinking(controls);
      CreateControls(controls, {.presetId = page->presetId});
    }
    // A page may show another page as soon as it is entered. Then the remaining pages are no longer shown,
    // and must not be entered.
    const std::vector<TWFpage*> entered = Pages();
    for (TWFpage* one : entered) {
      if (Pages() == entered) one->OnEnter();
    }
  } else {
    currentPage_ = nullptr;
  }
  RefreshShownPages(false);
  RedrawWidgets();
  SetReady(true);
  Present(0, 0, 0, 0);
}

void TWFpanel::BuildPage(std::string_view name) {
  allPagesBuilt_ = false;
  TWFpage* const page = name.empty() ? GetCurrentPage() : TWFpage::Find(name);
  if (!page) return;

  ReleasePress();
  const bool wasReady = IsReady();
  SetReady(false);
  MakeCurrent(*page);
  NoteBlinking(page->Controls());
  CreateControls(page->Controls(), {.presetId = page->presetId});
  RefreshShownPages(false);
  SetReady(wasReady);
}

void TWFpanel::HidePageControls(std::string_view name) {
  TWFpage* const page = TWFpage::Find(name);
  if (!page) return;
  for (const TWFcontrol& control : page->Controls()) Widget(control.id).ClearVisible();
}

// Refreshing.

void TWFpanel::OnRefreshTimer() {
  refreshTicks_.fetch_add(1);
  RefreshHiddenPages();
  RefreshPages(true);
}

void TWFpanel::RefreshPages(bool timerTick) {
  if (!UI_IsGuiThread()) return UI_Post([this, timerTick] { RefreshPages(timerTick); });
  if (worksOutOfSight_) return;
  if (timerTick) Blink();
  RefreshShownPages(timerTick);
}

void TWFpanel::NoteBlinking(const std::vector<TWFcontrol>& controls) {
  const auto drawing = LockDrawing();
  for (const TWFcontrol& control : controls) {
    if ((control.style & UI_BLINK) != 0) blinking_.insert(control.id);
  }
}

void TWFpanel::Blink() {
  blinkPhase_ = !blinkPhase_;
  // The lock is held throughout. Otherwise a control that another thread stops from blinking in this moment
  // could stay dark.
  const auto drawing = LockDrawing();
  for (const int id : blinking_) {
    TWFwidget& widget = Widget(id);
    if (!widget.IsVisible()) continue;
    widget.blinkOff = blinkPhase_;
    widget.Draw();
  }
}

void TWFpanel::SetBlink(bool on, std::initializer_list<int> ids) {
  const auto drawing = LockDrawing();
  for (const int id : ids) {
    TWFwidget& widget = Widget(id);
    // The blank widget stands in for a control that a hidden page may not change.
    if (widget.id == 0) continue;
    on ? static_cast<void>(blinking_.insert(id)) : static_cast<void>(blinking_.erase(id));
    if (!on) widget.blinkOff = false;
    widget.ModifyStyle(on ? UI_BLINK : 0, on ? 0 : UI_BLINK);
  }
}

// Hidden pages. Web clients that follow the panel read the widgets of all pages, not only of those that are
// shown.

void TWFpanel::RefreshHiddenPages() {
  const TWFpage* const current = GetCurrentPage();
  if (!hasWebClient || !current || !allPagesBuilt_) return;
  // Web clients get the machine's status again, also while the machine prints.
  SSE_NotifyChannel(sseStatus);
  if (current->Name() == printingPage) return;

  // The panel is at work out of sight already when the timer ticks within the Refresh of a hidden page. That
  // happens when the Refresh waits in an event loop of its own.
  if (!worksOutOfSight_) {
    {
      // Another thread may be drawing at this moment. The lock lets its picture reach the screen first.
      const auto drawing = LockDrawing();
      worksOutOfSight_ = true;
    }
    for (TWFpage* page : TWFpage::All()) {
      if (Shows(*page)) continue;
      hiddenPage_ = page;
      page->Refresh(true);
    }
    hiddenPage_ = nullptr;
    worksOutOfSight_ = false;
  }
  SSE_NotifyChannel(sseWidgets);
  SSE_NotifyChannel(sseParameters);
}

void TWFpanel::RefreshAllPages(int widgetId) {
  if (!UI_IsGuiThread()) return UI_Post([this, widgetId] { RefreshAllPages(widgetId); });
  TWFpage* const current = GetCurrentPage();
  if (!hasWebClient || !current) return;
  // In remote mode nothing is built. The web clients are only told to read the widgets again.
  if (current->Name() == printingPage) {
    SSE_NotifyChannel(sseWidgets);
    allPagesBuilt_ = true;
    return;
  }
  // True when a hidden page that is being built or refreshed has led here.
  if (worksOutOfSight_) return;

  ReleasePress();
  BuildHiddenPages();
  // The hidden pages have taken over widgets that the current page shows under the same ids. Displaying the
  // current page takes them back.
  DisplayPage(current);
  if (widgetId > 0) Widget(widgetId).Draw();
  allPagesBuilt_ = true;
}

void TWFpanel::BuildHiddenPages() {
  const std::vector<TWFpage*> shown = Pages();
  worksOutOfSight_ = true;
  SetPages({});
  for (TWFpage* page : TWFpage::All()) {
    // This is the current page, which RefreshAllPages shows again afterwards. The pages embedded in it are
    // built here like all others.
    if (page == shown.front()) continue;
    // The keyboard or a frame over the panel may be showing this page. Then the page's controls belong to
    // that window.
    if (page->owner && page->owner != this && IsOpen(page->owner)) continue;
    Declare(*page, *this, /*outOfSight=*/true);
    CreateControls(page->Controls(), {.presetId = page->presetId});
    hiddenPage_ = page;
    if (page->Name() != unrefreshedPage) page->Refresh(false);
    // The program's panel now brings those controls up to date that many pages have in common.
    // RefreshShownPages makes the same two calls for the pages that are shown.
    RefreshFrame(false);
    AfterRefresh();
    page->OnLeave();
    hiddenPage_ = nullptr;
  }
  SetPages(shown);
  worksOutOfSight_ = false;
}
