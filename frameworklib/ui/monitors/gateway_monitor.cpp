#include "frameworklib/ui/monitors/gateway_monitor.h"

#include <algorithm>

#include "frameworklib/automation/gateway/gateway.h"

namespace {

using enum IOB204_GATEWAY::Statistic;

constexpr int columnWidth = 200, rowCount = 17;

/// The rows of a column. Row 0 has the gateway's name, and the rows that are missing here stay empty.
constexpr struct Figure {
  int row;
  const char* label;
  IOB204_GATEWAY::Statistic statistic;
  bool isResettable = false;  ///< a click sets the figure to 0
} figures[] = {
    {1, "Temperature:", temperature},
    {2, "Instant.Loop Time:", loopTime},
    {3, "Max Loop Time:", maxLoopTime},
    {5, "Max PDO sent/cycle:", maxPdosSent, true},
    {6, "Max PDO recv/cycle:", maxPdosReceived, true},
    {8, "Can0 Average Rate:", can0Rate},
    {9, "Can0 Counter High:", can0CounterHigh},
    {10, "Can0 Max Average Rate:", can0MaxRate},
    {11, "Can0 Max Instant.Rate:", can0MaxInstantRate},
    {13, "Can1 Average Rate:", can1Rate},
    {14, "Can1 Counter High:", can1CounterHigh},
    {15, "Can1 Max Average Rate:", can1MaxRate},
    {16, "Can1 Max Instant.Rate:", can1MaxInstantRate},
};

}  // namespace

void TWFgatewayMonitor::Open() {
  if (IsOpen()) return Close();
  Update();  // works out the size of the window
  HUDwnd::Open({100, 100}, Size(), "IOB204 Monitor", {.refreshMs = 250});
}

void TWFgatewayMonitor::Update() {
  columns_.clear();
  for (const auto& gateway : TheBus.Gateways()) {
    const auto& statistics = gateway->statistics;
    columns_.push_back({gateway->Number(), gateway->Name(), {statistics.begin(), statistics.end()}});
  }
  // Without any gateway the window still has the width of one column, so that it can be closed by its title
  // bar.
  Resize({std::max<int>(std::ssize(columns_), 1) * columnWidth, HeightFor(rowCount)});
}

void TWFgatewayMonitor::DrawFrame(TWFdc& dc) {
  DrawColumnLines(dc, columnWidth);
  for (int x = 0; const Column& column : columns_) {
    DrawCell(dc, column.name, x + 20, x + columnWidth, 0, DT_CENTER);
    for (const Figure& figure : figures) DrawCell(dc, figure.label, x + 3, x + 143, figure.row, DT_RIGHT);
    x += columnWidth;
  }
}

void TWFgatewayMonitor::DrawValues(TWFdc& dc) {
  for (int x = 0; const Column& column : columns_) {
    for (const Figure& figure : figures) {
      DrawCell(dc, std::to_string(column.statistics[figure.statistic]), x + 143, x + 195, figure.row,
               DT_RIGHT);
    }
    x += columnWidth;
  }
}

void TWFgatewayMonitor::OnClick(bool /*withControlKey*/, TWFpoint point) {
  const int column = point.x / columnWidth;
  const auto* const figure = std::ranges::find(figures, RowAt(point.y), &Figure::row);
  if (column >= std::ssize(columns_) || figure == std::end(figures) || !figure->isResettable) return;
  if (const auto gateway = TheBus.Gateway(columns_[column].gateway))
    gateway->statistics[figure->statistic] = 0;
}
