#include "frameworklib/ui/monitors/phase_monitor.h"

#include <algorithm>

#include "frameworklib/http/resource.h"
#include "frameworklib/http/text.h"
#include "frameworklib/ui/monitors/web_rows.h"

namespace {

constexpr int columnWidth = 250;

/// Returns all state machines that are registered, with their present states.
std::vector<TWFstateList::Copy> AllLists() {
  std::vector<TWFstateList::Copy> lists;
  while (auto list = TWFstateList::CopyAt(static_cast<int>(lists.size()))) lists.push_back(std::move(*list));
  return lists;
}

}  // namespace

void TWFphaseMonitor::Open() {
  if (IsOpen()) return Close();
  Update();  // works out the size of the window
  HUDwnd::Open({10, 10}, Size(), "TWFphase Monitor", {.refreshMs = 100});
}

void TWFphaseMonitor::Update() {
  lists_ = AllLists();
  const int count = static_cast<int>(lists_.size());
  // 50 pixels of the screen's height are left for the title bar and the distance to the screen's edges.
  const int mostRows = std::max((ScreenSize().height - 50) / rowHeight, 1);
  const int columns = std::max((count + mostRows - 1) / mostRows, 1);
  // When one column is too small, all columns get about the same number of rows. That is the average, rounded
  // down, and one row more, so that there is room for all.
  rows_ = columns > 1 ? (count + columns) / columns : count;
  Resize({columns * columnWidth + 10, HeightFor(rows_)});
}

void TWFphaseMonitor::DrawFrame(TWFdc& dc) {
  DrawColumnLines(dc, columnWidth);
  for (int i = 0; i < std::ssize(lists_); ++i) {
    const int x = i / rows_ * columnWidth, row = i % rows_;
    // In the row before, DrawSwitch has left a smaller font selected.
    dc.SelectFont(TitleFont());
    DrawCell(dc, lists_[i].title, x + 5, x + 100, row, DT_RIGHT);
    DrawSwitch(dc, {"LOG", lists_[i].log}, {x + 220, RowTop(row) + 1});
  }
}

void TWFphaseMonitor::DrawValues(TWFdc& dc) {
  for (int i = 0; i < std::ssize(lists_); ++i) {
    const int x = i / rows_ * columnWidth;
    DrawCell(dc, lists_[i].current, x + 105, x + 220, i % rows_, DT_LEFT);
  }
}

void TWFphaseMonitor::OnClick(bool /*withControlKey*/, TWFpoint point) {
  if (const int row = RowAt(point.y); row < rows_) ToggleLog(point.x / columnWidth * rows_ + row);
}

void TWFphaseMonitor::WriteHtml(TWFhttpresource& page) {
  page.Write("<table><tbody>\r\n");
  // The id of each state's cell holds the number of its row, and WriteJson sends the state with that id.
  for (int i = 0; const TWFstateList::Copy& list : AllLists()) {
    page.Printf(
        "<tr>\r\n"
        "<td style='width:150px;'>%s</td>\r\n"
        "<td style='width:130px; text-align:left;' id='l%d'></td>\r\n"
        "<td class='%s' onclick='location.replace(\"phase_monitor?toggle_log=%d\")'>&nbsp;LOG&nbsp;</td>\r\n"
        "</tr>\r\n",
        HTTP_EscapeHtml(list.title).c_str(), i, list.log ? "on" : "off", i);
    ++i;
  }
  page.Write("</tbody></table>\r\n");
}

void TWFphaseMonitor::WriteJson(TWFhttpresource& page) {
  TWFwebCells cells;
  int line = 0;
  for (const TWFstateList::Copy& list : AllLists()) cells.AddLine(line++, HTTP_EscapeScript(list.current));
  // The response ends with an empty text for one more line. The page has no cell for that line, so nothing
  // shows. But other clients may rely on this end.
  cells.AddLine(line, "");
  // The page's script finds the texts by the name "pair".
  cells.Write(page, "PhaseMonitorData", "pair");
}
