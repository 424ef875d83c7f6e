#include "frameworklib/ui/monitors/auto_monitor.h"

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/ui/monitors/auto_figures.h"

namespace {

using LineList = std::vector<TWFautoMonitor::Line>;

// The lines fill columns of `columnLines` lines each. The widths are in pixels: from a column's left edge its
// labels reach to `labelEnd`, and its values to `valueEnd`.
constexpr int columnWidth = 250, columnLines = 37;
constexpr int labelEnd = 161, valueEnd = 244;
/// A click on a line opens a window. The windows of neighbouring lines open so many pixels apart, both to the
/// right and down.
constexpr int stagger = 20;

/// Returns the number of lines, which is also the index that the next added line will get.
int LineCount(const LineList& lines) {
  return static_cast<int>(lines.size());
}

/// Adds an empty line, and the title of a group between two rows of dashes. `dashes` is the length of each
/// row. Only the title "PID monitor" has 31. Nobody sees the difference, because the window cuts the rows
/// off.
void AddHeader(LineList& lines, std::string_view title, std::size_t dashes = 30) {
  lines.emplace_back();
  lines.push_back({.label = fmt::format("{0} {1} {0}", std::string(dashes, '-'), title), .isHeader = true});
}

void AddFigures(LineList& lines, const std::vector<TWFautoFigures::Figure>& figures) {
  for (const auto& [label, value, reset] : figures) lines.push_back({label, value, reset});
}

/// Adds the lines of all soft-PLC boards. Their transmit times are always 0, because the program does not
/// measure them. So it does not matter that a click on the times of any board resets only those of the first
/// board.
void AddPlcs(LineList& lines, const TWFautoFigures& figures) {
  for (const TWFautoFigures::Plc& plc : figures.plcs) {
    AddHeader(lines, fmt::format("Ads Monitor [{}]", plc.number));
    // The traffic is that of all boards together, so only the first board shows it.
    lines.push_back({figures.plcTrafficLabel, &plc == &figures.plcs.front() ? figures.plcTraffic : ""});
    lines.push_back({figures.plcTimesLabel, plc.transmitTimes + " us", TWFautoFigures::ResetPlcStatistics});
  }
}

}  // namespace

void TWFautoMonitor::Open() {
  if (IsOpen()) return Close();
  Update();  // works out the size
  // An x below 0 counts from the right edge of the screen.
  HUDwnd::Open({-10, 10}, Size(), "TWFauto Monitor", {});
}

LineList TWFautoMonitor::Lines() {
  const TWFautoFigures figures = TWFautoFigures::Read();
  std::vector<Line> lines;
  AddFigures(lines, figures.cycle);
  AddPids(lines, figures);
  AddHeader(lines, "PDO/SDO monitor ( Tx / Rx )");
  AddFigures(lines, figures.bus);
  AddDrivers(lines, figures);
  AddGateways(lines, figures);
  AddPlcs(lines, figures);
  if (!figures.hasRun) {
    for (Line& line : lines) line.value.clear();
  }
  return lines;
}

void TWFautoMonitor::AddPids(std::vector<Line>& lines, const TWFautoFigures& figures) {
  if (!figures.pids.empty()) AddHeader(lines, "PID monitor", /*dashes=*/31);
  for (int index = 0; const TWFpidCopy& pid : figures.pids) {
    // `corner` is both the x and the y at which the controller's window is to open. It grows by `stagger`
    // pixels with each line, so the windows need not open on top of each other. The 5 brings them nearer to
    // the corner of the screen: the first controller stands in line 8, and gets the place 60.
    const int line = LineCount(lines), corner = (line - 5) * stagger;
    // Each line has a window of its own, which is kept under the number of the line. So a second click on the
    // line finds the same window, and Open closes it. `index` tells Open which controller to show.
    lines.push_back({pid.name + " PID:", UI_LoopTime(pid),
                     [=, this] { pidMonitors_[line].Open(corner, corner, index); }});
    ++index;
  }
}

void TWFautoMonitor::AddDrivers(std::vector<Line>& lines, const TWFautoFigures& figures) {
  for (const TWFautoFigures::Driver& one : figures.drivers) {
    // `corner` is both the x and the y at which the driver's window is to open. It grows by `stagger` pixels
    // with each line, so the windows need not open on top of each other. The lines of the controllers above
    // don't count, and the 7 brings the windows nearer to the corner of the screen. So the first driver gets
    // the place 100, or 60 when there are no controllers, because then their title is missing too.
    const int line = LineCount(lines), corner = (line - static_cast<int>(figures.pids.size()) - 7) * stagger;
    // Each line has a window of its own, which is kept under the number of the line. So a second click on the
    // line finds the same window, and Open closes it. A driver of the soft PLC has no traffic to show,
    // and its label has no colon.
    lines.push_back({one.isSoftPlc ? one.name : one.name + ":", one.traffic, [=, this, driver = one.driver] {
                       drvMonitors_[line].Open(corner, corner, driver.lock());
                     }});
  }
}

void TWFautoMonitor::AddGateways(std::vector<Line>& lines, const TWFautoFigures& figures) {
  for (const TWFautoFigures::Gateway& gateway : figures.gateways) {
    AddHeader(lines, fmt::format("IOB204[{}] ({})", gateway.number, gateway.name));
    AddFigures(lines, gateway.load);
    for (const TWFautoFigures::Block& one : gateway.blocks) {
      // `corner` is both the x and the y at which the block's window is to open. It grows by `stagger` pixels
      // with each line, so the windows need not open on top of each other. The 5 brings them nearer to the
      // corner of the screen: a block in line 30 gets the place 500, and not 600.
      const int line = LineCount(lines), corner = (line - 5) * stagger;
      // Each line has a window of its own, which is kept under the number of the line. So a second click on
      // the line finds the same window, and Open closes it.
      lines.push_back({one.name + ":", "", [=, this, block = one.block] {
                         fbMonitors_[line].Open(corner, corner, block.lock());
                       }});
    }
  }
}

void TWFautoMonitor::Update() {
  lines_ = Lines();
  // The lines fill one column after the other. After the full columns comes one more, which can be empty.
  const int count = LineCount(lines_);
  Resize({(count / columnLines + 1) * columnWidth, HeightFor(std::min(count, columnLines))});
}

void TWFautoMonitor::DrawFrame(TWFdc& dc) {
  // The lines fill one column after the other, with `columnLines` lines in each. `x` is a column's left edge.
  for (int i = 0; i < LineCount(lines_); ++i) {
    const int x = i / columnLines * columnWidth, row = i % columnLines;
    if (lines_[i].isHeader) {
      // The rows of dashes are longer than the column is wide, and are cut off at both ends.
      dc.DrawText(lines_[i].label, {x + 5, RowTop(row), x + valueEnd + 1, RowTop(row + 1)}, DT_CENTER);
    } else {
      DrawCell(dc, lines_[i].label, x + 5, x + labelEnd, row, DT_RIGHT);
    }
  }
}

void TWFautoMonitor::DrawValues(TWFdc& dc) {
  for (int i = 0; i < LineCount(lines_); ++i) {
    const int x = i / columnLines * columnWidth;
    DrawCell(dc, lines_[i].value, x + labelEnd + 3, x + valueEnd, i % columnLines, DT_RIGHT);
  }
}

void TWFautoMonitor::OnClick(bool /*withControlKey*/, TWFpoint point) {
  // The lines fill one column after the other, with `columnLines` lines in each. Presses on the title bar do
  // not come here, so `row` is not negative.
  const int row = RowAt(point.y), line = point.x / columnWidth * columnLines + row;
  // Below the last row of a full column is a narrow strip. Without the first condition, a press there would
  // count as one on the first line of the next column.
  if (row < columnLines && line < LineCount(lines_) && lines_[line].action) lines_[line].action();
}
