// The web page of the automation's monitor. WriteHtml gives each row's value cell an id with the number of
// its line, and WriteJson sends each value with the id of its cell. So both functions have to count the lines
// in the same way.
#include <fmt/format.h>

#include "frameworklib/http/resource.h"
#include "frameworklib/ui/monitors/auto_figures.h"
#include "frameworklib/ui/monitors/auto_monitor.h"
#include "frameworklib/ui/monitors/web_rows.h"

namespace {

/// The lines that the title of a group takes: an empty one and the title itself.
constexpr int headerLines = 2;

}  // namespace

void TWFautoMonitor::WriteHtml(TWFhttpresource& page) {
  const TWFautoFigures figures = TWFautoFigures::Read();
  int line = 0;
  // Writes a row with an empty value cell, which the page fills in later.
  const auto row = [&](std::string_view label) { UI_WriteMonitorRow(page, label, 90, line++); };
  const auto header = [&](const char* title) {
    page.Printf("<tr><td colspan=2>&nbsp;</td></tr>\r\n<tr><td class='title' colspan=2>%s</td></tr>\r\n",
                title);
    line += headerLines;
  };

  page.Write("<table><tbody>\r\n");
  for (const auto& figure : figures.cycle) row(figure.label);
  if (!figures.pids.empty()) header("-------------------------- PID monitor -----------------------------");
  for (const TWFpidCopy& pid : figures.pids) {
    // The two rows below a controller have ids of their own: the number of its line with 01 or 02 behind it.
    const int pidLine = line;
    row(pid.name + ":");
    page.Printf("<tr><td id='l%d01' style='width:150px;' colspan=2>Kp=%.3f Ki=%.3f Kff=%.3f</td></tr>\r\n",
                pidLine, pid.kp, pid.ki, pid.kff);
    page.Printf("<tr><td id='l%d02' style='width:150px;' colspan=2>Err=%.3f Int.=%.3f</td></tr>\r\n", pidLine,
                pid.now.error, pid.now.iTerm);
  }
  header("---------------- PDO/SDO monitor ( Tx / Rx ) ---------------------");
  for (const auto& figure : figures.bus) row(figure.label);
  for (const auto& driver : figures.drivers) row(driver.name + ":");
  header("----------------  ADS monitor ( Tx / Rx ) ---------------------");
  row(figures.plcTrafficLabel);
  row(figures.plcTimesLabel);
  page.Write("</tbody></table>\r\n");
}

void TWFautoMonitor::WriteJson(TWFhttpresource& page) {
  // From this line on the figures of the cycle are times. Their texts begin with three blanks, which a
  // browser does not show.
  constexpr int firstTime = 3;
  const TWFautoFigures figures = TWFautoFigures::Read();
  if (!figures.hasRun) return;
  TWFwebCells cells;
  int line = 0;
  // A device of the soft PLC has no traffic to show. Its cell stays empty, but its line counts.
  const auto traffic = [&](const std::string& value) {
    if (!value.empty()) cells.AddLine(line, "     " + value);
    ++line;
  };

  for (const auto& figure : figures.cycle) {
    cells.AddLine(line, (line < firstTime ? "" : "   ") + figure.value);
    ++line;
  }
  if (!figures.pids.empty()) line += headerLines;
  for (const TWFpidCopy& pid : figures.pids) {
    const TWFpidSample& now = pid.now;
    cells.AddLine(line, "   " + UI_LoopTime(pid));
    cells.Add(fmt::format("l{}01", line), fmt::format("Err:{:.3f} Out:{:.0f}%", now.error, now.control));
    cells.Add(fmt::format("l{}02", line),
              fmt::format("Prop:{:.3f} Int:{:.3f} FF:{:.3f}", now.pTerm, now.iTerm, pid.ffRaw));
    ++line;
  }
  line += headerLines;
  for (const auto& figure : figures.bus) traffic(figure.value);
  for (const auto& driver : figures.drivers) traffic(driver.traffic);
  line += headerLines;
  traffic(figures.plcTraffic);
  traffic(figures.plcs.empty() ? "" : figures.plcs.front().transmitTimes);
  // The list ends with an empty text, for which the page has no cell.
  cells.AddLine(line, "");
  cells.Write(page, "AutoMonitorData", "pair");
}
