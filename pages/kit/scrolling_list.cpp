#include "pages/kit/scrolling_list.h"

namespace {

/// Shows a row in the control of its line. A row without a shade of its own gets the shade `otherwise`.
void Fill(TWFwidget& widget, const ScrollingList::Row& row, ScrollingList::Shade otherwise) {
  widget.SetColumns(row.columns);
  ScrollingList::SetShade(widget, row.shade.value_or(otherwise));
  widget.ShowText(row.text);
}

}  // namespace

void ScrollingList::Declare(PageBuilder& builder) const {
  for (int line = 0; line < layout_.lines; ++line) {
    builder.Add(layout_.ids[line], "", layout_.style, PlaceOnLine(line, layout_.x, layout_.width));
  }
  builder.Add(ID_SCROLL, "", UI_SCROLLBAR, layout_.scrollBar);
}

void ScrollingList::Draw(TWFwndApi& window) const {
  const auto drawing = window.LockDrawing();
  // Null stands for the skin's background, and the four zeros below for the whole window.
  window.SetBackground(nullptr);
  const auto& [left, top, right, bottom] = layout_.ground;
  window.Background().DrawSkinImage(left, top, right - left, bottom - top, /*bevel=*/0, /*filled=*/true);
  window.RestoreBackground(0, 0, 0, 0);
}

void ScrollingList::Show(int rowCount, const std::function<Row(int row, int line)>& rowAt) const {
  page_.SetScrollRange({.total = rowCount, .visible = layout_.lines, .position = page_.ScrollPosition()});
  // SetScrollRange has lowered the position if the list has become too short for it. So the position is read
  // only now.
  const int first = page_.ScrollPosition();
  for (int line = 0; line < layout_.lines; ++line) {
    const int row = first + line;
    Fill(page_.GetWidget(layout_.ids[line]), row < rowCount ? rowAt(row, line) : Row{}, Stripe(line));
  }
}

PagePlace ScrollingList::PlaceOnLine(int line, double x, double width) const {
  return {x, Pixels(layout_.top + line * layout_.lineHeight), width, Pixels(layout_.lineHeight)};
}

void ScrollingList::SetShade(TWFwidget& widget, Shade shade) {
  // The numbers are red, green, blue and opacity, each from 0 to 255.
  if (shade == Shade::title) return widget.SetFillColor(200, 220, 250, 128);
  widget.SetFillColor(220, 220, 220, shade == Shade::even ? 128 : 64);
}

void ScrollingList::ShowHeader(const Row& header) const {
  Fill(page_.GetWidget(ID_LIST0), header, Shade::title);
}
