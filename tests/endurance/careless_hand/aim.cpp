/*
 * Chooses at random where the next press falls and tells what lies there. Open monitor windows get
 * at least half of the aims; the rest go to the log, when it covers the panel, or else to the
 * window on top, whose kind decides which places are likely. Only that last way can name a
 * control, so only there is the caller asked whether it may be hit, and the aim is taken anew if
 * not. Every choice draws from the one Dice, so adding or dropping a draw shifts all later ones.
 */
#include "aim.h"

#include <algorithm>
#include <functional>

#include "frameworklib/ui/answered.h"
#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/dialogs/keyboard.h"
#include "frameworklib/ui/dialogs/popup.h"
#include "frameworklib/ui/monitors/editor.h"
#include "frameworklib/ui/panel/logwnd.h"
#include "frameworklib/ui/panel/page.h"

namespace {

constexpr int enterKey = 10000, escapeKey = 10001;

QPoint AnyPlaceIn(const QRect& rect, Dice& dice) {
  // A QRect of width 0 has its right edge one left of its left edge; the max then gives the left
  // edge instead of a reversed range.
  return {dice.Between(rect.left(), std::max(rect.left(), rect.right())),
          dice.Between(rect.top(), std::max(rect.top(), rect.bottom()))};
}

QPoint AnyPlaceOn(const TWFwidget& widget, Dice& dice) {
  return AnyPlaceIn(QRect(widget.x, widget.y, widget.width, widget.height).adjusted(1, 1, 0, 0), dice);
}

QRect Screen() {
  return {0, 0, UI_GetScreenWidth(), UI_GetScreenHeight()};
}

// The service engineer's windows.

std::vector<QWidget*> OpenMonitors() {
  std::vector<QWidget*> monitors;
  for (QWidget* child : TWFpanel::Instance().findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
    if (child->isWindow() && child->isVisible()) monitors.push_back(child);
  }
  return monitors;
}

QPoint PlaceOnMonitor(const QWidget& monitor, Dice& dice) {
  constexpr QPoint closeCircle(8, 8);
  // One aim in 15 is at the close circle. Of the others a quarter is kept to the strip above the
  // first row.
  if (dice.OneIn(15)) return closeCircle;
  return AnyPlaceIn({0, 0, monitor.width(), dice.OneIn(4) ? HUDwnd::firstRowTop : monitor.height()}, dice);
}

/// Null unless it lies over the panel.
const QWidget* OverlaidLog() {
  return dynamic_cast<TWFlogwnd*>(TWFpanel::Instance().childAt(1, 1));
}

QPoint PlaceOnLog(const QWidget& log, Dice& dice) {
  if (dice.OneIn(2)) return AnyPlaceIn(Screen(), dice);
  return AnyPlaceIn(dice.AnyOf(log.findChildren<QWidget*>())->geometry(), dice);
}

// The panel, and the windows that open in it.

/// The first has the controls of all.
std::vector<TWFpage*> PagesOf(TWFwnd& window) {
  std::vector<TWFpage*> pages = window.Pages();
  if (&window == &TWFpanel::Instance()) return pages;
  const auto guest =
      std::ranges::find_if(TWFpage::All(), [&](TWFpage* page) { return page->owner == &window; });
  // The window's own page goes in front, because ControlsInSight reads the controls of the first
  // page only.
  if (guest != TWFpage::All().end()) pages.insert(pages.begin(), *guest);
  return pages;
}

/// Of the window's pages. Labels are many, and most do nothing.
std::vector<const TWFwidget*> ControlsInSight(TWFwnd& window, bool withLabels) {
  std::vector<const TWFwidget*> widgets;
  const std::vector<TWFpage*> pages = PagesOf(window);
  if (pages.empty()) return widgets;
  for (const TWFcontrol& control : pages.front()->Controls()) {
    const TWFwidget* const widget = window.FindWidget(control.id);
    if (!widget || !widget->IsVisible()) continue;
    if (withLabels || (widget->style & UI_KIND_MASK) != UI_LABEL) widgets.push_back(widget);
  }
  return widgets;
}

/// Few controls move an axis while they are held. Keeps all when there is none.
void KeepHeldOnes(std::vector<const TWFwidget*>& controls) {
  const auto isHeld = [](const TWFwidget* widget) { return (widget->style & UI_MOMENTARY) != 0; };
  // Without the check a window that has no such control would be left with an empty list.
  if (std::ranges::any_of(controls, isHeld)) std::erase_if(controls, std::not_fn(isHeld));
}

QPoint PlaceOnAnyWidget(const TWFwnd& window, Dice& dice) {
  QPoint at;
  for (int tries = 0; tries < 100; ++tries) {
    at = AnyPlaceIn(Screen(), dice);
    // After 100 misses the last place is used, though nothing is there.
    if (window.FindHit(at.x(), at.y())) break;
  }
  return at;
}

QPoint PlaceOnWindow(TWFwnd& window, Dice& dice) {
  if (dice.OneIn(10)) return AnyPlaceIn(Screen(), dice);
  if (dynamic_cast<TWFpopup*>(&window)) {
    // The list is sought around the last press: for one at 400, 300 that is x 320 to 479 and y 200
    // to 499, cut to the screen.
    const TWFpoint opener = TWFpanel::Instance().LastPress();
    return AnyPlaceIn(QRect(opener.x - 80, opener.y - 100, 160, 300) & Screen(), dice);
  }
  if (dynamic_cast<TWFkeyboard*>(&window)) {
    const bool hasPage = !PagesOf(window).empty();
    // Two thirds of these are enter, one third escape. What neither this nor the next line takes
    // goes on to the controls below.
    if (dice.OneIn(hasPage ? 10 : 3))
      return AnyPlaceOn(window.GetWidget(dice.OneIn(3) ? escapeKey : enterKey), dice);
    if (dice.OneIn(2)) return PlaceOnAnyWidget(window, dice);
  }
  std::vector<const TWFwidget*> controls = ControlsInSight(window, dice.OneIn(3));
  if (dice.OneIn(5)) KeepHeldOnes(controls);
  return controls.empty() ? PlaceOnAnyWidget(window, dice) : AnyPlaceOn(*dice.AnyOf(controls), dice);
}

Aim AimAtTopWindow(Dice& dice) {
  TWFpanel& panel = TWFpanel::Instance();
  TWFwnd& top = TopWindow();
  Aim aim;
  // The press is given to the panel even when another window is on top; `isOnPanel` keeps the
  // difference.
  aim.window = &panel;
  aim.at = PlaceOnWindow(top, dice);
  aim.isOnPanel = &top == &panel;
  aim.isEdited = aim.isOnPanel && panel.Editor()->IsActive();
  if (aim.isEdited) {
    aim.pages = {"(edited page)"};
    return aim;
  }
  for (const TWFpage* page : PagesOf(top)) aim.pages.push_back(page->Name());
  if (dynamic_cast<TWFkeyboard*>(&top)) aim.pages.emplace_back("(keyboard)");
  if (dynamic_cast<TWFpopup*>(&top)) aim.pages.emplace_back("(list)");
  if (aim.pages.empty()) aim.pages.emplace_back("(box)");
  // A disabled control is not reported, so such a place looks like an empty one.
  if (const TWFwidget* const hit = top.FindHit(aim.at.x(), aim.at.y()); hit && hit->IsEnabled()) {
    aim.control = hit->id;
    aim.style = hit->style;
    aim.caption = hit->GetCaption();
  }
  return aim;
}

}  // namespace

Aim TakeAim(Dice& dice, const std::function<bool(const Aim&)>& mayHit) {
  Aim aim;
  const UIeditor& editor = *TWFpanel::Instance().Editor();
  // With the layout editor active half of the aims go past the monitors, otherwise a quarter.
  const int panelsShare = editor.IsActive() ? 2 : 4;
  if (const std::vector<QWidget*> monitors = OpenMonitors(); !monitors.empty() && !dice.OneIn(panelsShare)) {
    aim.window = dice.AnyOf(monitors);
    aim.at = PlaceOnMonitor(*aim.window, dice);
    aim.pages = {aim.window == editor.Window() ? "(layout editor)" : "(monitor)"};
  } else if (const QWidget* const log = OverlaidLog()) {
    aim.window = &TWFpanel::Instance();
    aim.at = PlaceOnLog(*log, dice);
    aim.pages = {"(log)"};
  } else {
    // A place without a control ends the loop without asking `mayHit`.
    do aim = AimAtTopWindow(dice);
    while (aim.control != 0 && !mayHit(aim));
  }
  return aim;
}
