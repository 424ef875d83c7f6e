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

/// Returns the number that the next added line will get.
int NextLine(const LineList& lines) {
  return static_cast<int>(lines.size());
}

/// Adds an empty line, and the title of a group between two rows of dashes.
void AddHeader(LineList& lines, std::string_view title, std::size_t dashes = 30) {
  lines.emplace_back();
  lines.push_back({.label = fmt::format("{0} {1} {0}", std::string(dashes, '-'), title), .isHeader = true});
}

void AddFigures(LineList& lines, const std::vector<TWFautoFigures::Figure>& figures) {
  for (const auto& [label, value, reset] : figures) lines.push_back({label, value, reset});
}

/// Adds the lines of all soft-PLC boards.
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
  Update();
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
  if (!figures.pids.empty()) AddHeader(lines, "PID monitor", 31);
  for (int index = 0; const TWFpidCopy& pid : figures.pids) {
    // `corner` is the x and the y of the window's corner. The first controller stands in line 8, and gets 60.
    const int line = NextLine(lines), corner = (line - 5) * stagger;
    lines.push_back({pid.name + " PID:", UI_LoopTime(pid),
                     [=, this] { pidMonitors_[line].Open(corner, corner, index); }});
    ++index;
  }
}

void TWFautoMonitor::AddDrivers(std::vector<Line>& lines, const TWFautoFigures& figures) {
  for (const TWFautoFigures::Driver& one : figures.drivers) {
    // The first driver's window opens at 100, or at 60 on a machine without controllers.
    const int line = NextLine(lines), corner = (line - static_cast<int>(figures.pids.size()) - 7) * stagger;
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
      // `corner` is the x and the y of the window's corner, as for a controller.
      const int line = NextLine(lines), corner = (line - 5) * stagger;
      lines.push_back({one.name + ":", "", [=, this, block = one.block] {
                         fbMonitors_[line].Open(corner, corner, block.lock());
                       }});
    }
  }
}

void TWFautoMonitor::Update() {
  lines_ = Lines();
  // All columns are full, except the last one.
  const int count = NextLine(lines_);
  Resize({(count / columnLines + 1) * columnWidth, HeightFor(std::min(count, columnLines))});
}

void TWFautoMonitor::DrawFrame(TWFdc& dc) {
  for (int i = 0; i < NextLine(lines_); ++i) {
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
  for (int i = 0; i < NextLine(lines_); ++i) {
    const int x = i / columnLines * columnWidth;
    DrawCell(dc, lines_[i].value, x + labelEnd + 3, x + valueEnd, i % columnLines, DT_RIGHT);
  }
}

void TWFautoMonitor::OnClick(bool /*withControlKey*/, TWFpoint point) {
  const int row = RowAt(point.y), line = point.x / columnWidth * columnLines + row;
  if (row < columnLines && line < NextLine(lines_) && lines_[line].action) lines_[line].action();
}
