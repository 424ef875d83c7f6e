#include "pages/kit/scrolling_list.h"

namespace {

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
  window.SetBackground(nullptr);
  const auto& [left, top, right, bottom] = layout_.ground;
  window.Background().DrawSkinImage(left, top, right - left, bottom - top, 0, true);
  window.RestoreBackground(0, 0, 0, 0);
}

void ScrollingList::Show(int rowCount, const std::function<Row(int row, int line)>& rowAt) const {
  page_.SetScrollRange({.total = rowCount, .visible = layout_.lines, .position = page_.ScrollPosition()});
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
  if (shade == Shade::title) return widget.SetFillColor(200, 220, 250, 128);
  widget.SetFillColor(220, 220, 220, shade == Shade::even ? 128 : 64);
}

void ScrollingList::ShowHeader(const Row& header) const {
  Fill(page_.GetWidget(ID_LIST0), header, Shade::title);
}
