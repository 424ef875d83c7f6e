#include "frameworklib/ui/dialogs/popup.h"

#include <fmt/format.h>

#include <QImage>
#include <algorithm>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/controls/style.h"
#include "frameworklib/ui/dialogs/msgbox.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/panel/panel_api.h"

namespace {

// All sizes are in pixels.
constexpr int titleHeight = 25;
constexpr int usualRowHeight = 35;
constexpr int inset = 10;  ///< free at the left and right of a text in its cell
/// The part of the screen's height that a list cannot use: its title, and the free strips at the top and
/// bottom.
constexpr int heightAround = 85;
constexpr int freeBelow = 30;
constexpr int freeAtRight = 10;
/// The width of the column with the arrows that turn pages. Each arrow's field is as high as it is wide.
constexpr int pagerWidth = 40;

// Results of UI_ShowPopup. `nothingToShow` means that no list was opened, for whatever reason.
constexpr int dismissed = 0;
constexpr int nothingToShow = -1;

/// Logs why a list could not be opened, shows that to the operator, and returns `nothingToShow`. The message
/// box translates the pieces of the text that stand in angle brackets.
int Warn(std::string_view title, std::string_view problem) {
  const std::string text =
      fmt::format("<Warning!> \n[{}] \n{}", title.empty() ? "<Popup no title>" : title, problem);
  TWFlogger::Printf(0, "%s", text.c_str());
  TWFmsgbox(TWFmsgbox::Kind::info, {.text = text, .buttons = {"OK"}}).Run();
  return nothingToShow;
}

}  // namespace

TWFpopup::TWFpopup(const TWFwidget& widget, std::string_view title, const std::vector<std::string>& choices,
                   TWFparm* parameter, int rowHeight)
    : parameter_(parameter), choices_(choices), title_(TheApp->Translate(title).text) {
  setAccessibleName(QString::fromStdString(title_));  // the tests tell by this name which window is open
  for (const std::string& choice : choices) items_.push_back(TheApp->Translate(choice).text);
  // A row is never higher than the room on the screen, so that at least one row fits.
  rowHeight_ = rowHeight < 1 ? usualRowHeight : std::min(rowHeight, UI_GetScreenHeight() - heightAround);
  Place(widget);

  // The background of this window is a copy of the screen, veiled by a picture of the skin.
  DrawVeiledScreen(UI_Skin()->popupGround, /*blurRadius=*/0);
  // The shadow becomes a part of the background. Draw begins with a copy of the background, so the shadow is
  // still there when the operator turns a page. `list_` is only the rectangle of the entries. The shadow also
  // lies behind the title above them, and behind the column with the arrows at their right.
  constexpr int shadowRadius = 4;
  constexpr int shadowAlpha = 192;
  const int top = title_.empty() ? list_.top : list_.top - titleHeight;
  Background().DrawShadow(list_.left, top, list_.right - list_.left + (pages_ > 1 ? pagerWidth : 0),
                          list_.bottom - top, shadowRadius, TWFdc::downRight, shadowAlpha);
  Draw();
}

void TWFpopup::Place(const TWFwidget& widget) {
  const int screenWidth = UI_GetScreenWidth(), screenHeight = UI_GetScreenHeight();
  // A column is as wide as the widest entry or the title, each measured in its own font.
  TWFdc& dc = Composition();
  dc.SelectStyleFont(UI_FONT_SMALL);
  columnWidth_ = dc.GetTextExtent(title_).width;
  dc.SelectStyleFont(UI_FONT_MEDIUM);
  for (const std::string& item : items_) {
    columnWidth_ = std::max(columnWidth_, dc.GetTextExtent(item).width);
  }
  // Even the widest column leaves room for the arrows, and a free strip at each side of the screen.
  const int widest = screenWidth - 2 * freeAtRight - pagerWidth;
  columnWidth_ = std::min(columnWidth_ + 2 * inset, widest);

  // One column takes as many rows as the screen has room for. What is left over goes into further columns.
  rows_ = std::clamp(Count(), 1, (screenHeight - heightAround) / rowHeight_);
  columns_ = (Count() + rows_ - 1) / rows_;
  // A list that fits into one column is at least as wide as the control, if the screen has room for that.
  if (columns_ == 1) columnWidth_ = std::min(std::max(columnWidth_, widget.width), widest);
  constexpr int freeBesideColumns = 30;
  // Several columns begin at the control, and leave at least `freeBesideColumns` pixels free at the right
  // edge of the screen. Columns that would reach further are left out. When the entries then no longer fit,
  // the list gets pages with one column each. DrawPager and OnButtonDown rely on the one column.
  while (columns_ > 1 && widget.x + columns_ * columnWidth_ > screenWidth - freeBesideColumns) --columns_;
  if (rows_ * columns_ < Count()) {
    pages_ = (Count() + rows_ - 1) / rows_;
    columns_ = 1;
  }

  // The title stands at the place of the control, and the list under the title. A list without a title begins
  // just as far down. Near the lower edge of the screen title and list move up. Near the right edge a single
  // column moves to the left, until `freeAtRight` pixels are free beside it and its arrows.
  const int width = columns_ * columnWidth_, height = rows_ * rowHeight_;
  const int right = screenWidth - freeAtRight - (pages_ > 1 ? pagerWidth : 0);
  list_.left = std::min(widget.x, right - width);
  list_.top = std::min(widget.y + titleHeight, screenHeight - freeBelow - height);
  list_.right = list_.left + width;
  list_.bottom = list_.top + height;
}

void TWFpopup::Draw() {
  RestoreBackground(0, 0, 0, 0);  // the whole window
  TWFdc& dc = Composition();
  const TWFimage frame = UI_Skin()->popupFrame;
  const int width = list_.right - list_.left, height = list_.bottom - list_.top;
  dc.SetTextColor(0);
  if (pages_ > 1) DrawPager();
  if (!title_.empty()) {
    // The title also stands above the column with the arrows, and ends one pixel before the right edge of
    // this column.
    const int titleWidth = width + (pages_ > 1 ? pagerWidth - 1 : 0);
    const int top = list_.top - titleHeight;
    dc.DrawFrameImage(list_.left, top, titleWidth, titleHeight, frame, 255);
    dc.SelectStyleFont(UI_FONT_SMALL);
    dc.DrawTextBox(title_, list_.left, top, titleWidth, titleHeight, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
  }

  dc.DrawFrameImage(list_.left, list_.top, width, height, frame, 255);
  dc.SelectStyleFont(UI_FONT_MEDIUM);
  // The entries fill one column after the other, and `first_` is the first entry of the open page. The cells
  // behind the last entry stay empty. The frame of a cell is drawn faintly, and all other frames fully, with
  // an alpha of 255.
  constexpr int faintAlpha = 64;
  for (int cell = 0; cell < rows_ * columns_; ++cell) {
    const int x = list_.left + cell / rows_ * columnWidth_, y = list_.top + cell % rows_ * rowHeight_;
    dc.DrawFrameImage(x, y, columnWidth_, rowHeight_, frame, faintAlpha);
    if (first_ + cell >= Count()) continue;
    dc.DrawTextBox(items_[static_cast<std::size_t>(first_ + cell)], x + inset, y, columnWidth_ - 2 * inset,
                   rowHeight_, DT_LEFT | DT_VCENTER | DT_SINGLELINE | DT_END_ELLIPSIS);
  }
}

void TWFpopup::DrawPager() {
  TWFdc& dc = Composition();
  const auto skin = UI_Skin();
  const int x = list_.right, height = list_.bottom - list_.top;
  const auto drawArrow = [&](int y, const TWFimage& arrow) {
    dc.DrawFrameImage(x, y, pagerWidth, pagerWidth, skin->popupFrame, 255);
    if (!arrow) return;
    dc.DrawBitmap(x + (pagerWidth - arrow->width()) / 2, y + (pagerWidth - arrow->height()) / 2, arrow, 255);
  };
  drawArrow(list_.top, skin->scrollUp);
  dc.DrawFrameImage(x, list_.top + pagerWidth, pagerWidth, height - 2 * pagerWidth, skin->popupFrame, 255);
  drawArrow(list_.bottom - pagerWidth, skin->scrollDown);

  // The space between the arrows is divided into as many parts as there are pages. The mark fills the part of
  // the open page. A list with pages has one column, so a page has `rows_` entries.
  constexpr int markLeft = 9, markWidth = 20, markTop = 50;
  const int markHeight = (height - 2 * markTop) / pages_;
  dc.FillRectAlpha(x + markLeft, list_.top + markTop + markHeight * (first_ / rows_), markWidth, markHeight,
                   0x7C, 0xA4, 0xD2, 255);
}

void TWFpopup::OnButtonDown(int /*kind*/, int x, int y) {
  // `list_` is the rectangle of the entries. The title stands above it, and the column with the arrows at its
  // right.
  const bool isAboveOrBelow = y <= list_.top || y >= list_.bottom;
  const bool isOnPager = pages_ > 1 && !isAboveOrBelow && x > list_.right && x < list_.right + pagerWidth;
  if (isOnPager) {
    // A list with pages has one column, so the next page begins `rows_` entries further on.
    if (y > list_.bottom - pagerWidth) return TurnPage(rows_);
    if (y < list_.top + pagerWidth) return TurnPage(-rows_);
    return;  // a touch between the two arrows does nothing
  }
  if (isAboveOrBelow || x <= list_.left || x >= list_.right) return EndModal(dismissed);
  // The entries fill one column after the other, and `first_` is the first entry of the open page.
  const int column = (x - list_.left) / columnWidth_, row = (y - list_.top) / rowHeight_;
  const int index = first_ + column * rows_ + row;
  EndModal(index < Count() ? Choose(index) : dismissed);
}

bool TWFpopup::Pick(std::string_view item) {
  const auto found = std::ranges::find(items_, item);
  if (found != items_.end()) EndModal(Choose(static_cast<int>(found - items_.begin())));
  return found != items_.end();
}

void TWFpopup::TurnPage(int rows) {
  if (first_ + rows < 0 || first_ + rows >= Count()) return;
  first_ += rows;
  Draw();
  Present(0, 0, 0, 0);  // the whole window
}

int TWFpopup::Choose(int index) {
  if (!parameter_) return index + 1;
  // GetInt returns the number of the present choice, counted from 0.
  const bool changes = index != parameter_->GetInt();
  // A parameter with choices of its own gets the text of the choice, and finds the number of that choice by
  // itself. For this it searches its present list, which may have changed while this window was open. Any
  // other parameter gets the number of the entry, counted from 0.
  if (parameter_->choices()) {
    parameter_->SetText(choices_[static_cast<std::size_t>(index)]);
  } else {
    parameter_->SetValue(index, /*notify=*/true);
  }
  // The result is 0 when the operator has chosen the value that the parameter already had. A list that is
  // closed without a choice also gives 0.
  return changes;
}

int UI_ShowPopup(TWFwidget* widget, std::string_view title, const std::vector<std::string>& choices,
                 TWFparm* parameter, int rowHeight, TWFatStop atStop) {
  // Only the GUI thread can open a window. A call from any other thread is logged by MayOpen.
  if (!TWFmodal::MayOpen()) return nothingToShow;
  if (!widget) return Warn(title, "<Popup invalid parameters>");
  if (choices.empty()) return Warn(title, "<No items to display>");
  // With TWFatStop::closes, a stop of the machine closes the list, and Run returns -1.
  return TWFpopup(*widget, title, choices, parameter, rowHeight).Run(atStop);
}
