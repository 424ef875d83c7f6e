// The pages of the panel: showing, refreshing, and building them out of sight.
#include <algorithm>
#include <utility>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// Its own pages are watched over another way, and the machine must not be disturbed while it prints.
constexpr std::string_view printingPage = "RemoteModePage";
/// Reads the log files when it is refreshed.
constexpr std::string_view slowPage = "LogsPage";

}  // namespace

TWFpage* TWFpanel::GetCurrentPage() const {
  return pages_.empty() ? nullptr : pages_.front();
}

void TWFpanel::ShowPage(std::string_view name) {
  UI_PostOrRun([this, name = std::string(name)] {
    TWFpage* const page = name.empty() ? GetCurrentPage() : TWFpage::Find(name);
    if (page) DisplayPage(page);
  });
}

void TWFpanel::LeavePages() {
  for (TWFpage* page : std::vector(pages_)) page->OnLeave();
  ClearWidgets();
  pages_.clear();
}

void TWFpanel::DisplayPage(TWFpage* page) {
  if (!UI_IsGuiThread()) return UI_Post([this, page] { DisplayPage(page); });
  if (locked_) return;

  ReleasePress();
  SetReady(false);
  LeavePages();
  if (page) {
    pages_.push_back(page);
    page->owner = this;
    page->DeclareControls(*page, false);
    page->BuildControlTable();
    std::vector<TWFcontrol>& controls = page->Controls();
    for (TWFpage* one : pages_) one->ApplyLayout(controls);
    {
      const std::scoped_lock lock(blinkLock_);
      blinking_.clear();
      for (const TWFcontrol& control : controls) {
        if ((control.style & UI_BLINK) != 0) blinking_.insert(control.id);
      }
    }
    page->Draw(*this);
    CreateControls(controls, page->presetId, true, false);
    // A page may show another one as soon as it is entered.
    const std::vector<TWFpage*> entered = pages_;
    for (TWFpage* one : entered) {
      if (pages_ == entered) one->OnEnter();
    }
  }
  RefreshPages(*this);
  RedrawWidgets();
  SetReady(true);
  Present(0, 0, 0, 0);
}

// Refreshing.

void TWFpanel::OnRefreshTimer() {
  RefreshHiddenPages();
  RefreshPages(*this, true);
}

void TWFpanel::RefreshPages(TWFwnd& window, bool timerTick) {
  if (timerTick && &window == this) {
    blinkPhase_ = !blinkPhase_;
    std::set<int> blinking;
    {
      const std::scoped_lock lock(blinkLock_);
      blinking = blinking_;
    }
    for (const int id : blinking) {
      TWFwidget& widget = Widget(id);
      if (!widget.IsVisible()) continue;
      widget.blinkOff = blinkPhase_;
      widget.Draw();
    }
  }
  // A page may show another one from its refresh.
  const std::vector<TWFpage*> pages = window.Pages();
  for (TWFpage* page : pages) {
    if (window.Pages() != pages) break;
    page->Refresh(timerTick);
  }
  window.RefreshFrame(timerTick);
  window.AfterRefresh();
}

void TWFpanel::SetBlink(bool on, std::initializer_list<int> ids) {
  for (const int id : ids) {
    TWFwidget& widget = Widget(id);
    {
      const std::scoped_lock lock(blinkLock_);
      on ? static_cast<void>(blinking_.insert(id)) : static_cast<void>(blinking_.erase(id));
    }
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

  if (!locked_.exchange(true)) {
    for (TWFpage* page : TWFpage::All()) {
      if (std::ranges::find(pages_, page) == pages_.end()) page->Refresh(true);
    }
    locked_ = false;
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
  if (locked_) return;

  ReleasePress();
  BuildHiddenPages();
  DisplayPage(current);
  if (widgetId > 0) Widget(widgetId).Draw();
  allPagesBuilt_ = true;
}

void TWFpanel::BuildHiddenPages() {
  const std::vector<TWFpage*> shown = pages_;
  locked_ = true;
  for (TWFpage* page : TWFpage::All()) {
    if (page == shown.front()) continue;
    // A page beside the keyboard, or in a frame of its own, is alive there.
    if (page->owner && page->owner != this && IsOpen(page->owner)) continue;
    pages_.clear();
    page->owner = this;
    page->DeclareControls(*page, true);
    page->BuildControlTable();
    CreateControls(page->Controls(), page->presetId, true, false);
    if (page->Name() != slowPage) page->Refresh(false);
    RefreshFrame(false);
    AfterRefresh();
    page->OnLeave();
  }
  pages_ = shown;
  locked_ = false;
}
