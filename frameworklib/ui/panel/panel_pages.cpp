// The pages of the panel: showing, refreshing, and building them out of sight.
#include <algorithm>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// While this page is shown no other is built or refreshed out of sight: the machine must not be disturbed
/// while it prints.
constexpr std::string_view printingPage = "RemoteModePage";
/// Reads the log files when it is refreshed.
constexpr std::string_view slowPage = "LogsPage";

void Declare(TWFpage& page, TWFpanel& panel, bool outOfSight) {
  page.owner = &panel;
  page.DeclareControls(page, outOfSight);
  page.BuildControlTable();
  page.SkipUnusableControls();
}

}  // namespace

bool TWFpanel::Shows(const TWFpage& page) {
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
  for (TWFpage* page : std::vector(Pages())) page->OnLeave();
  ClearWidgets();
  SetPages({});
}

/// Makes the page the current one, and has it declare its controls and embed its pages.
void TWFpanel::MakeCurrent(TWFpage& page) {
  currentPage_ = &page;
  SetPages({&page});
  Declare(page, *this, false);
}

void TWFpanel::DisplayPage(TWFpage* page) {
  if (!UI_IsGuiThread()) return UI_Post([this, page] { DisplayPage(page); });
  if (worksOutOfSight_) return;

  ReleasePress();
  SetReady(false);
  LeavePages();
  if (page) {
    MakeCurrent(*page);
    page->Draw(*this);
    // A copy: a control whose override is removed goes back to its declared place.
    std::vector<TWFcontrol> controls = page->Controls();
    for (TWFpage* one : Pages()) one->ApplyLayout(controls);
    {
      const auto drawing = LockDrawing();
      blinking_.clear();
      NoteBlinking(controls);
      CreateControls(controls, {.presetId = page->presetId});
    }
    // A page may show another one as soon as it is entered.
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
  // Without the lock, a control that stops blinking meanwhile would stay dark.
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
    if (widget.id == 0) continue;
    on ? static_cast<void>(blinking_.insert(id)) : static_cast<void>(blinking_.erase(id));
    if (!on) widget.blinkOff = false;
    widget.ModifyStyle(on ? UI_BLINK : 0, on ? 0 : UI_BLINK);
  }
}

// Pages out of sight, for the web clients that follow the panel.

void TWFpanel::RefreshHiddenPages() {
  const TWFpage* const current = GetCurrentPage();
  if (!hasWebClient || !current || !allPagesBuilt_) return;
  SSE_NotifyChannel(sseStatus);
  if (current->Name() == printingPage) return;

  if (!worksOutOfSight_) {
    {
      // What another thread is drawing now still gets to the screen.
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
  if (current->Name() == printingPage) {
    SSE_NotifyChannel(sseWidgets);
    allPagesBuilt_ = true;
    return;
  }
  if (worksOutOfSight_) return;

  ReleasePress();
  BuildHiddenPages();
  DisplayPage(current);
  if (widgetId > 0) Widget(widgetId).Draw();
  allPagesBuilt_ = true;
}

void TWFpanel::BuildHiddenPages() {
  const std::vector<TWFpage*> shown = Pages();
  worksOutOfSight_ = true;
  SetPages({});
  for (TWFpage* page : TWFpage::All()) {
    if (page == shown.front()) continue;
    // A page beside the keyboard, or in a frame of its own, is alive there.
    if (page->owner && page->owner != this && IsOpen(page->owner)) continue;
    Declare(*page, *this, true);
    CreateControls(page->Controls(), {.presetId = page->presetId});
    hiddenPage_ = page;
    if (page->Name() != slowPage) page->Refresh(false);
    RefreshFrame(false);
    AfterRefresh();
    page->OnLeave();
    hiddenPage_ = nullptr;
  }
  SetPages(shown);
  worksOutOfSight_ = false;
}
