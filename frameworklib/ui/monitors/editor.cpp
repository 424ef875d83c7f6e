#include "frameworklib/ui/monitors/editor.h"

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"

struct UIeditor::Option {
  const char* name;
  plat::Shared<bool> UIeditor::*isOn;
};
const UIeditor::Option UIeditor::options[] = {
    {"SHOW_IDS", &UIeditor::showIds_},
    {"SHOW_BORDERS", &UIeditor::showBorders_},
    {"SHOW_AUTH_LEVEL", &UIeditor::showAuthLevel_},
    {"CHECK_TRANSLATION", &UIeditor::checkTranslation_},
    {"SHOW_ALL_WIDGETS", &UIeditor::showAllWidgets_},
};

namespace {

constexpr TWFsize windowSize{260, 389};

/// The rows of the editor's window. Those from `widgetRow` on tell of the selected widget. Each of the
/// `flags` below has a row, from `firstFlagRow` on.
enum Row {
  pageRow = 0,
  firstOptionRow = 1,
  widgetRow = 7,
  fontRow = 12,
  alignmentRow = 13,
  firstFlagRow = 14,
  removeRow = 23,
  saveRow = 25
};
/// The style flags that a click switches on and off.
constexpr std::uint32_t flags[] = {UI_SMALL, UI_ALTERNATE_SKIN, UI_FILLED,     UI_SHADOW,
                                   UI_BLINK, UI_ICON_LEFT,      UI_ICON_RIGHT, UI_LED_ROUND};

constexpr TWFcolour yellow = UI_RGB(255, 255, 0), red = UI_RGB(200, 0, 0), blue = UI_RGB(0, 70, 160);

/// Returns the widget's place on the panel.
TWFrect RectOf(const TWFwidget& widget) {
  return {widget.x, widget.y, widget.x + widget.width, widget.y + widget.height};
}

/// Returns the style with the next value in the bits of `mask`. The value 0 follows after `last`.
std::uint32_t WithNext(std::uint32_t style, std::uint32_t mask, std::uint32_t last) {
  // The lowest bit of the mask is the difference between two values.
  const std::uint32_t step = mask & -mask, now = style & mask;
  return (style & ~mask) | (now >= last ? 0 : now + step);
}

/// Returns the style after a click on this row: with the next font or alignment, or with a flag changed.
/// Other rows change nothing.
std::uint32_t Restyled(std::uint32_t style, int row) {
  if (row == fontRow) return WithNext(style, UI_FONT_MASK, UI_FONT_NONE);
  if (row == alignmentRow) return WithNext(style, UI_ALIGN_MASK, UI_LEFT_FIT);
  const int flag = row - firstFlagRow;
  return flag >= 0 && flag < std::ssize(flags) ? style ^ flags[flag] : style;
}

/// Moves one edge of a control, or two opposite edges together: those that the pointer holds. `begin` is the
/// left or upper edge, and `end` the right or lower one. The edges move by `by` pixels, to the right or down
/// when `by` is positive. The move can end earlier, at a border of the panel or at the opposite edge. `limit`
/// is the width or height of the panel.
void ShiftSide(int& begin, int& end, bool holdsBegin, bool holdsEnd, int by, int limit) {
  // `begin` can go from 0 to the last pixel before `end`. In a control that moves as a whole, `begin` can go
  // to the last pixel of the panel, so the control may stand out of the panel at the right or below.
  if (holdsBegin) by = std::max(std::min(by, (holdsEnd ? limit : end) - 1 - begin), -begin);
  // When `end` moves alone, it can go from 1 pixel behind `begin` to the end of the panel. If it lies beyond
  // the panel already, it can't move further out.
  if (holdsEnd && !holdsBegin) by = std::max(std::min(by, std::max(limit - end, 0)), begin + 1 - end);
  if (holdsBegin) begin += by;
  if (holdsEnd) end += by;
}

}  // namespace

void UIeditor::Open() {
  if (IsOpen()) return Close();
  isActive_ = true;
  showBorders_ = true;
  selectedId_ = 0;
  // With the empty name the panel builds the current page anew, now with borders around its widgets.
  panel_.ShowPage("");
  // The editor's window is to stand to the right of the panel. UI_GetScreenWidth returns the panel's width.
  HUDwnd::Open({UI_GetScreenWidth() + 10, 10}, windowSize, "UI Editor", {});
}

void UIeditor::Close() {
  EndDrag();
  // The page is built anew, without what the editor has drawn over its widgets.
  if (isActive_.exchange(false)) panel_.ShowPage("");
  HUDwnd::Close();
}

void UIeditor::Reset() {
  Close();
  for (const Option& option : options) this->*option.isOn = false;
}

TWFwidget* UIeditor::Selected() const {
  return isActive_ && selectedId_ != 0 ? panel_.FindWidget(selectedId_) : nullptr;
}

void UIeditor::Press(TWFwidget& widget, TWFpoint point) {
  if (widget.id == selectedId_) {
    drag_ = Grip{widget.HitEdges(point.x, point.y), point, RectOf(widget)};
    return;
  }
  selectedId_ = widget.id.load();
  ShowChange();
}

void UIeditor::Drag(TWFpoint point) {
  if (drag_) Shift(drag_->rect, drag_->edges, point.x - drag_->point.x, point.y - drag_->point.y);
}

void UIeditor::MoveSelected(int dx, int dy) {
  if (const TWFwidget* widget = Selected()) Shift(RectOf(*widget), TWFwidget::allEdges, dx, dy);
}

void UIeditor::SizeSelected(int dx, int dy) {
  if (const TWFwidget* widget = Selected()) {
    Shift(RectOf(*widget), TWFwidget::rightEdge | TWFwidget::bottomEdge, dx, dy);
  }
}

void UIeditor::Shift(const TWFrect& from, int edges, int dx, int dy) {
  const TWFwidget* const widget = Selected();
  if (!widget) return;
  // UI_GetScreenWidth and UI_GetScreenHeight return the size of the panel.
  TWFrect to = from;
  ShiftSide(to.left, to.right, edges & TWFwidget::leftEdge, edges & TWFwidget::rightEdge, dx,
            UI_GetScreenWidth());
  ShiftSide(to.top, to.bottom, edges & TWFwidget::topEdge, edges & TWFwidget::bottomEdge, dy,
            UI_GetScreenHeight());
  Override(*widget, to, widget->style);
  ShowChange();
}

void UIeditor::Override(const TWFwidget& widget, const TWFrect& rect, std::uint32_t style) {
  if (!widget.ownerPage) return;
  // The page takes a number of pixels with `TWFwndApi::pixels` added to it. Smaller numbers stand for cells
  // of the page's grid.
  const auto pixels = [](int count) { return TWFwndApi::pixels + std::max(count, 0); };
  const int width = rect.right - rect.left;
  // Some lamps begin left of their declared place (see TWFwidget::Overhang). The page takes the declared
  // place, so the overhang is added to the left edge.
  widget.ownerPage->SetLayoutOverride(widget.id, pixels(rect.left + TWFwidget::Overhang(style, width)),
                                      pixels(rect.top), pixels(width), pixels(rect.bottom - rect.top), style);
}

void UIeditor::OnClick(bool /*withControlKey*/, TWFpoint point) {
  const int row = RowAt(point.y);
  if (const int option = row - firstOptionRow; option >= 0 && option < std::ssize(options)) {
    plat::Shared<bool>& isOn = this->*options[option].isOn;
    isOn = !isOn;
  }
  // Without a selected widget the rows below the options are not drawn, so a click there means nothing.
  if (const TWFwidget* widget = Selected()) {
    if (row == saveRow) {
      SaveLayouts();
    } else if (row != removeRow) {
      // A click on any other row enters the widget into its page's layout, with its present place and the new
      // style. A row that stands for no style, such as "POS X" or an option, leaves the style as it is, but
      // enters the widget all the same. "REMOVE_OVERRIDE" takes the widget out of the layout again.
      Override(*widget, RectOf(*widget), Restyled(widget->style, row));
    } else if (widget->ownerPage) {
      widget->ownerPage->RemoveLayoutOverride(widget->id);
    }
  }
  ShowChange();
}

void UIeditor::SaveLayouts() {
  for (const TWFpage* page : panel_.Pages()) {
    if (!page->SaveLayout())
      TWFlogger::Printf(0, "Layout of page '%s' could not be written", page->Name().c_str());
  }
}

void UIeditor::ShowChange() {
  // The finger may still drag the widget while the page is built anew. So the press must not end with the old
  // page.
  panel_.KeepPressDuring([this] { panel_.ShowPage(""); });
  Repaint();
}

void UIeditor::DrawRow(TWFdc& dc, int row, const std::string& text, bool isOn) {
  dc.SetTextColor(isOn ? white : black);
  DrawCell(dc, text, 5, Size().width - 5, row, DT_LEFT);
}

void UIeditor::DrawFrame(TWFdc& dc) {
  const TWFwidget* const widget = Selected();
  // The first row names the page whose layout a change concerns. That is the page which has declared the
  // selected widget, and it can be embedded in the current page.
  const TWFpage* const page =
      widget && widget->ownerPage ? widget->ownerPage.load() : panel_.GetCurrentPage();
  DrawRow(dc, pageRow, "Page: " + (page ? page->Name() : ""));
  for (int row = firstOptionRow; const Option& option : options) {
    DrawRow(dc, row++, option.name, this->*option.isOn);
  }
  if (widget) DrawSelection(dc, *widget);
}

void UIeditor::DrawSelection(TWFdc& dc, const TWFwidget& widget) {
  const std::uint32_t style = widget.style;
  // OnClick tells the rows apart by their numbers in `Row`. So these texts have to stand in that order, and
  // the last one right above `firstFlagRow`, where the flags begin.
  int row = widgetRow;
  for (const std::string& text :
       {"Widget: " + widget.name, fmt::format("POS X: {}", widget.x), fmt::format("POS Y: {}", widget.y),
        fmt::format("WIDTH: {}", widget.width), fmt::format("HEIGHT: {}", widget.height),
        UI_StyleName(style, UI_FONT_MASK), UI_StyleName(style, UI_ALIGN_MASK)}) {
    DrawRow(dc, row++, text);
  }
  for (const std::uint32_t flag : flags) DrawRow(dc, row++, UI_StyleName(flag, flag), (style & flag) != 0);
  DrawRow(dc, removeRow, "REMOVE_OVERRIDE",
          widget.ownerPage && widget.ownerPage->HasLayoutOverride(widget.id));
  DrawRow(dc, saveRow, "SAVE_LAYOUT");
}

void UIeditor::Decorate(TWFdc& dc, const TWFwidget& widget) const {
  if (!isActive_) return;
  const TWFrect rect = RectOf(widget);
  const TWFfont before = dc.Font();
  dc.SelectFont(SmallFont());
  dc.SetTextColor(white);
  // The tags stand side by side, beginning in the widget's upper left corner.
  int left = rect.left;
  const auto tag = [&](const std::string& text, TWFcolour ground) {
    const TWFsize size = dc.GetTextExtent(text);
    const TWFrect place{left, rect.top, std::min(left + size.width + 4, rect.right),
                        std::min(rect.top + size.height + 1, rect.bottom)};
    Fill(dc, place, ground);
    dc.DrawText(text, {place.left + 2, place.top, place.right, place.bottom}, DT_SINGLELINE | DT_VCENTER);
    left = place.right;
  };
  if (showIds_) tag(std::to_string(widget.id), black);
  const std::uint32_t level = (widget.style & UI_LEVEL_MASK) >> UI_LEVEL_SHIFT;
  // An access level of 0 means that everybody may use the widget.
  if (showAuthLevel_ && level != 0) tag(fmt::format("level {}", level), blue);
  if (checkTranslation_ && !TheApp->IsTranslated(widget.GetRawCaption())) tag("not translated", red);
  dc.SelectFont(before);
  // The selected widget gets a yellow border, and any other widget a black one.
  if (showBorders_) dc.DrawOutline(rect, {widget.id == selectedId_ ? yellow : 0});
}
