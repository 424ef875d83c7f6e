// How the panel shows and refreshes its pages, and how it builds hidden pages for web clients.
#include <algorithm>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// The page of remote mode, in which the machine prints. While this page is shown, no other page is built or
/// refreshed out of sight, so that this work does not disturb the print.
constexpr std::string_view printingPage = "RemoteModePage";
/// The page that shows the program's log. When it is built out of sight, it is not refreshed at once, but
/// at the next tick of the refresh timer.
constexpr std::string_view unrefreshedPage = "LogsPage";

/// Makes the page declare its controls anew.
void Declare(TWFpage& page, TWFpanel& panel, bool outOfSight) {
  page.owner = &panel;
  page.DeclareControls(/*target=*/page, outOfSight);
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
  // The loop uses a copy of the list, because a page may change the list when it is left.
  for (TWFpage* page : std::vector(Pages())) page->OnLeave();
  ClearWidgets();
  SetPages({});
}

void TWFpanel::MakeCurrent(TWFpage& page) {
  currentPage_ = &page;
  SetPages({&page});
  Declare(page, *this, /*outOfSight=*/false);
}

/// Shows `page` in place of the current page. Null leaves the panel without a page.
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
    page->Draw(*this);  // what lies behind the controls
    // A page's layout comes from the layout editor, and changes the places and styles of controls. It changes
    // only a copy of them here. So a control that is taken out of the layout goes back to its declared place.
    std::vector<TWFcontrol> controls = page->Controls();
    for (TWFpage* one : Pages()) one->ApplyLayout(controls);
    {
      const auto drawing = LockDrawing();
      blinking_.clear();
      NoteBlinking(controls);
      // The control `presetId` is shown selected. It is, for example, the button for this page in a menu that
      // the page embeds.
      CreateControls(controls, {.presetId = page->presetId});
    }
    // A page may show another page as soon as it is entered. Then the remaining pages are no longer shown,
    // and must not be entered. The steps after the loop then refresh and draw the other page once more.
    const std::vector<TWFpage*> entered = Pages();
    for (TWFpage* one : entered) {
      if (Pages() == entered) one->OnEnter();
    }
  } else {
    currentPage_ = nullptr;
  }
  RefreshShownPages(/*timerTick=*/false);
  RedrawWidgets();
  SetReady(true);
  Present(0, 0, 0, 0);  // the whole window
}

void TWFpanel::BuildPage(std::string_view name) {
  // RefreshAllPages switches the refreshes of hidden pages on again.
  refreshesHiddenPages_ = false;
  TWFpage* const page = name.empty() ? GetCurrentPage() : TWFpage::Find(name);
  if (!page) return;

  // A button that is held gets its release before its widget is made anew.
  ReleasePress();
  // While the window is not ready, nothing that is drawn appears on the screen.
  const bool wasReady = IsReady();
  SetReady(false);
  MakeCurrent(*page);
  // Only DisplayPage empties `blinking_`, so controls of the former page can go on blinking.
  NoteBlinking(page->Controls());
  CreateControls(page->Controls(), {.presetId = page->presetId});
  RefreshShownPages(/*timerTick=*/false);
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
  RefreshPages(/*timerTick=*/true);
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
  blinkPhase_ = !blinkPhase_;  // true while the blinking controls are dark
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
    // Without an id the widget belongs to no control. Either no page has declared the control yet, or Widget
    // has returned the blank widget: for an id out of range, or for a control that a hidden page must not
    // change.
    if (widget.id == 0) continue;
    // Blink finds the control in `blinking_`. The widget itself sees by its style that it blinks.
    on ? static_cast<void>(blinking_.insert(id)) : static_cast<void>(blinking_.erase(id));
    if (!on) widget.blinkOff = false;
    widget.ModifyStyle(on ? UI_BLINK : 0, on ? 0 : UI_BLINK);
  }
}

// Hidden pages. Web clients that follow the panel read the widgets of all pages, not only of those that are
// shown.

void TWFpanel::RefreshHiddenPages() {
  const TWFpage* const current = GetCurrentPage();
  // Hidden pages are refreshed for web clients alone. RefreshAllPages sets `refreshesHiddenPages_`, and
  // BuildPage resets it.
  if (!hasWebClient || !current || !refreshesHiddenPages_) return;
  // Web clients are told to read the machine's status again, also while the machine prints. But the hidden
  // pages are not refreshed then, so that this work does not disturb the print.
  SSE_NotifyChannel(sseStatus);
  if (current->Name() == printingPage) return;

  // The Refresh of a hidden page may open an event loop of its own, in which the timer ticks again. The
  // hidden pages are being refreshed then, so this tick leaves them alone.
  if (!worksOutOfSight_) {
    {
      // Another thread may be drawing at this moment. The lock lets its picture reach the screen first,
      // because nothing is presented while `worksOutOfSight_` is true.
      const auto drawing = LockDrawing();
      worksOutOfSight_ = true;
    }
    for (TWFpage* page : TWFpage::All()) {
      if (Shows(*page)) continue;
      hiddenPage_ = page;  // now Widget gives the page no widgets of other pages
      page->Refresh(/*timerTick=*/true);
    }
    hiddenPage_ = nullptr;
    worksOutOfSight_ = false;
  }
  SSE_NotifyChannel(sseWidgets);
  SSE_NotifyChannel(sseParameters);
}

/// Builds the hidden pages for the web clients, and then shows the current page again. `widgetId` is the id
/// of a control to be drawn once more at the end, or -1 for none.
void TWFpanel::RefreshAllPages(int widgetId) {
  if (!UI_IsGuiThread()) return UI_Post([this, widgetId] { RefreshAllPages(widgetId); });
  TWFpage* const current = GetCurrentPage();
  if (!hasWebClient || !current) return;
  // While the page of remote mode is shown, nothing is built, so that this work does not disturb the print.
  // The web's event stream is only told that controls may have changed. Once another page is shown, the
  // refresh timer goes on with the hidden pages. But a page that was never built has no widgets yet. Web
  // clients see nothing of it until a later call of this function has built the page.
  if (current->Name() == printingPage) {
    SSE_NotifyChannel(sseWidgets);
    refreshesHiddenPages_ = true;
    return;
  }
  // A hidden page that is being built or refreshed may call this function. The work is under way then.
  if (worksOutOfSight_) return;

  // A button that is held gets its release now, because a hidden page may take over the button's widget.
  ReleasePress();
  BuildHiddenPages();
  // The hidden pages have taken over widgets that the current page shows under the same ids. Displaying the
  // current page takes them back.
  DisplayPage(current);
  if (widgetId > 0) Widget(widgetId).Draw();
  refreshesHiddenPages_ = true;
}

void TWFpanel::BuildHiddenPages() {
  const std::vector<TWFpage*> shown = Pages();
  // From now on the panel presents nothing, so what another thread is just drawing may miss the screen. That
  // does no harm, because RefreshAllPages draws and presents the whole page afterwards.
  worksOutOfSight_ = true;
  // While the list of the shown pages is empty, TWFpage::IsShown returns false for the pages that are built
  // here. Pages ask this before they draw.
  SetPages({});
  for (TWFpage* page : TWFpage::All()) {
    // The list of the shown pages begins with the current page, which RefreshAllPages shows again afterwards.
    // The pages embedded in the current page are built here like all others.
    if (page == shown.front()) continue;
    // The keyboard or a frame over the panel may be showing this page. Then the page's controls belong to
    // that window.
    if (page->owner && page->owner != this && IsOpen(page->owner)) continue;
    Declare(*page, *this, /*outOfSight=*/true);
    CreateControls(page->Controls(), {.presetId = page->presetId});
    // From now on Widget gives this page only its own widgets. CreateControls had to get those of other pages
    // too, because it makes them the widgets of this page.
    hiddenPage_ = page;
    // The page of the logs is left to the refresh timer, which refreshes hidden pages anyway.
    if (page->Name() != unrefreshedPage) page->Refresh(/*timerTick=*/false);
    // The program's panel now brings those controls up to date that many pages have in common.
    // RefreshShownPages makes the same two calls for the pages that are shown.
    RefreshFrame(/*timerTick=*/false);
    AfterRefresh();
    // OnLeave is also called for a page that was only built. IsShown returns false then, so the page can tell
    // this from the end of a visit.
    page->OnLeave();
    hiddenPage_ = nullptr;
  }
  SetPages(shown);
  worksOutOfSight_ = false;
}
