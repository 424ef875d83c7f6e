#include "frameworklib/ui/dialogs/floatpage.h"

#include <algorithm>

#include "frameworklib/ui/panel/panel.h"

TWFfloatpage::TWFfloatpage(TWFpage& page) : page_(page, *this) {
  constexpr int border = 16;  ///< pixels that stay free between the frame and the edges of the panel
  const TWFpanel::Grid& panel = ThePanel->Design();
  const double columns = page.floatingWidth, rows = page.floatingHeight;
  // A page can ask for a size of the frame, in cells of the panel's grid. With 0 the frame is as large as the
  // page's controls need. Right and Bottom say how many cells these take. Controls begin behind a margin, and
  // the same margin follows the last one.
  const double wantedWidth =
      columns != 0 ? panel.cellWidth * columns : panel.cellWidth * page.Right() + 2 * panel.marginX;
  const double wantedHeight =
      rows != 0 ? panel.cellHeight * rows : panel.cellHeight * page.Bottom() + 2 * panel.marginY;
  width_ = static_cast<int>(std::min<double>(wantedWidth, panel.width - 2 * border));
  height_ = static_cast<int>(std::min<double>(wantedHeight, panel.height - 2 * border));
  // The middle of the frame is where the operator has touched the panel, as far as the frame fits there.
  const TWFpoint touch = TWFpanel::Instance().LastPress();
  x_ = std::clamp(touch.x - width_ / 2, border, panel.width - width_ - border);
  y_ = std::clamp(touch.y - height_ / 2, border, panel.height - height_ - border);
  // The page's controls are placed from the corner of the frame. The two zeros stand for the width and height
  // of the panel's own cells.
  SetGrid(x_, y_, 0, 0);

  DrawFloatingSheet(x_, y_, width_, height_);
  page_.Show();
  RedrawWidgets();
}

void TWFfloatpage::OnButtonDown(int /*kind*/, int x, int y) {
  if (x < x_ || y < y_ || x > x_ + width_ || y > y_ + height_) EndModal(0);
}

void TWFfloatpage::OnCommand(const TWFcommand& command) {
  page_->OnCommand(command);
}

void TWFfloatpage::OnRefreshTimer() {
  // The page is not told that a timer has ticked. So it leaves out what pages do only at a tick, such as
  // letting a sign blink.
  page_->Refresh(/*timerTick=*/false);
}

void TWFpanel::OpenFloatingPage(std::string_view name, double width, double height) {
  TWFpage* const page = TWFpage::Find(name);
  if (!page || !TWFmodal::MayOpen()) return;  // only the GUI thread may open a window
  // The page keeps this size, also for later calls without a size.
  if (width != 0) page->floatingWidth = width;
  if (height != 0) page->floatingHeight = height;
  TWFfloatpage(*page).Run();  // returns when the page is closed
}
