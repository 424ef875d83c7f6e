#include "frameworklib/ui/monitors/pid_monitor.h"

#include <fmt/format.h>

#include "frameworklib/automation/automation.h"
#include "frameworklib/http/resource.h"
#include "frameworklib/ui/monitors/web_rows.h"
#include "platform/clock.h"

namespace {

constexpr TWFsize windowSize{520, 207}, plotSize{370, 182};

/// The labels of the legend. "FFREF" is the value that the feed-forward answers to, and "FF" is what the
/// feed-forward adds to the output.
constexpr const char* labels[] = {
    "SET:", "IN:", "FFREF:", "ERR:", "OUT:", "P:", "I:", "D:", "FF:", "Kp:", "Ki:", "Kd:", "Kff:"};

/// The curves, in the order of the legend. The first row of the legend has the set point, which has no curve.
constexpr struct {
  double TWFpidSample::*value;
  TWFcolour colour;
  bool isDrawnAtFirst = false;
} traces[TWFchart::traceCount] = {
    {&TWFpidSample::input, 0x4A82AA},       {&TWFpidSample::ff, 0x0080FF},
    {&TWFpidSample::error, 0x0000FF, true}, {&TWFpidSample::control, 0xFF0000, true},
    {&TWFpidSample::pTerm, 0x00FF00},       {&TWFpidSample::iTerm, 0x00FFFF},
    {&TWFpidSample::dTerm, 0xFF00FF},       {&TWFpidSample::ffTerm, 0xFFFF00},
};

}  // namespace

std::string UI_LoopTime(const TWFpidCopy& pid) {
  return fmt::format("{:.2f} ms", 1000.0 * static_cast<double>(pid.period) / plat::ticks_per_second);
}

TWFpidMonitor::TWFpidMonitor() : TWFchart(plotSize, {10, 50, 100, 200, 500, 1000}, 100) {}

void TWFpidMonitor::Open(int x, int y, int pid) {
  if (IsOpen()) return Close();
  const auto controller = TWFpid::CopyAt(pid);
  if (!controller) return;
  name_ = controller->name;
  index_ = pid;
  isRunning_ = true;
  // The plot reaches from -25 to 25 percent at first.
  zoom_ = 25;
  period_ = 100;  // ms between two points of the history
  for (int i = 0; i < traceCount; ++i) isDrawn_[i] = traces[i].isDrawnAtFirst;
  HUDwnd::Open({x, y}, windowSize, name_ + " PID Monitor", {.refreshMs = 100, .titleFormat = DT_LEFT});
}

void TWFpidMonitor::FindController() {
  // Reads the controller at this index, and returns true when it has the right name.
  const auto isAt = [this](int index) {
    pid_ = TWFpid::CopyAt(index);
    return pid_ && pid_->name == name_;
  };
  if (isAt(index_)) return;
  for (index_ = 0; index_ < TWFpid::Count(); ++index_) {
    if (isAt(index_)) return;
  }
  pid_.reset();  // `isAt` may have left the values of another controller here
}

void TWFpidMonitor::Update() {
  FindController();
  if (!pid_) return;
  // An interval of 0 stops the recording. The interval is set at every refresh, so the new controller after
  // a restart of the machine gets it, too.
  TWFpid::SetHistoryIntervalAt(index_, isRunning_ ? period_.load() : 0);
  history_ = TWFpid::HistoryAt(index_);
}

std::vector<std::string> TWFpidMonitor::Values(const TWFpidCopy& pid) {
  std::vector<std::string> values = {fmt::format("{:.3f} %", pid.setpoint)};
  for (const auto& trace : traces) values.push_back(fmt::format("{:.3f} %", pid.now.*trace.value));
  for (const double gain : {pid.kp, pid.ki, pid.kd, pid.kff}) values.push_back(fmt::format("{:.5f}", gain));
  return values;
}

void TWFpidMonitor::DrawFrame(TWFdc& dc) {
  DrawTitleButtons(dc, ChartButtons());
  DrawScale(dc);
  for (int row = 0; const char* label : labels) DrawCell(dc, label, 20, 55, row++, DT_RIGHT);
  // The first row of the legend shows the set point, which has no curve. So the first box is in the row
  // below.
  for (int i = 0; i < traceCount; ++i) {
    DrawLegendBox(dc, i + 1, isDrawn_[i] ? std::optional(traces[i].colour) : std::nullopt);
  }
}

void TWFpidMonitor::DrawValues(TWFdc& dc) {
  if (!pid_) return;
  for (int row = 0; const std::string& value : Values(*pid_)) DrawLegendValue(dc, row++, value);

  // Each point of the history takes one pixel, and the newest point stands at the right edge of the plot.
  const int first = plot_.width - static_cast<int>(history_.size());
  for (int x = first; const TWFpidSample& sample : history_) {
    if (sample.wholeSecond) DrawMark(dc, x, grey);
    ++x;
  }
  for (int i = 0; i < traceCount; ++i) {
    if (!isDrawn_[i]) continue;
    std::vector<TWFpoint> points;
    for (int x = first; const TWFpidSample& sample : history_) {
      points.push_back({x++, YOf(sample.*traces[i].value)});
    }
    DrawCurve(dc, points, traces[i].colour);
  }
}

void TWFpidMonitor::OnClick(bool /*withControlKey*/, TWFpoint point) {
  // A click on the box or the label of a row switches the row's curve on or off. The first row has no curve.
  const int trace = RowAt(point.y) - 1;
  if (point.x < 50 && trace >= 0 && trace < traceCount) isDrawn_[trace] ^= true;
}

void TWFpidMonitor::WriteHtml(TWFhttpresource& page, int /*pid*/) {
  // The labels are the same for all controllers, so the index plays no part. The cells for the values are 120
  // pixels wide.
  page.Write("<table><tbody>\r\n");
  for (int line = 0; const char* label : {"Set point:", "IN %:", "Error:", "OUT %:", "Prop.:", "Integr.:",
                                          "Feed forward:", "Kp:", "Ki:", "Kff:", "Loop ms:"}) {
    UI_WriteMonitorRow(page, label, 120, line++);
  }
  page.Write("</tbody></table>\r\n");
}

void TWFpidMonitor::WriteJson(TWFhttpresource& page, int pid) {
  // Before the first cycle no value means anything, so the response stays empty.
  if (!TheAutomation || TheAutomation->statistics.cycles == 0) return page.SetContentType("application/json");
  TWFwebCells cells;
  if (const auto copy = TWFpid::CopyAt(pid)) {
    const auto plain = [](double value) { return fmt::format("{:.3f}", value); };
    const TWFpidSample& now = copy->now;
    // The values have to stand in the order of the labels in WriteHtml. The raw ones, set point and
    // feed-forward, are shown as the controller was given them, and not in percent.
    const std::string values[] = {plain(copy->setpointRaw), fmt::format("{:.1f}%", now.input),
                                  plain(now.error),         fmt::format("{:.0f}%", now.control),
                                  plain(now.pTerm),         plain(now.iTerm),
                                  plain(copy->ffRaw),       plain(copy->kp),
                                  plain(copy->ki),          plain(copy->kff),
                                  UI_LoopTime(*copy)};
    // Each text begins with three blanks. A browser does not show them, but other clients may rely on the
    // exact text.
    for (int line = 0; const std::string& value : values) cells.AddLine(line++, "   " + value);
  }
  // The page's script finds the texts by the name "pair".
  cells.Write(page, "PIDMonitorData", "pair");
}
