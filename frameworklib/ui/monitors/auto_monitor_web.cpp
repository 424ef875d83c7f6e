// The automation's monitor as a web page. Table and JSON count their lines alike: that is how the page finds
// the cell of a value.
#include <fmt/format.h>

#include "frameworklib/http/resource.h"
#include "frameworklib/ui/monitors/auto_figures.h"
#include "frameworklib/ui/monitors/auto_monitor.h"
#include "frameworklib/ui/monitors/web_rows.h"

namespace {

/// A blank line and the title.
constexpr int headerLines = 2;

}  // namespace

void TWFautoMonitor::WriteHtml(TWFhttpresource& page) {
  const TWFautoFigures figures = TWFautoFigures::Read();
  int line = 0;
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
    const int own = line;
    row(pid.name + ":");
    page.Printf("<tr><td id='l%d01' style='width:150px;' colspan=2>Kp=%.3f Ki=%.3f Kff=%.3f</td></tr>\r\n",
                own, pid.kp, pid.ki, pid.kff);
    page.Printf("<tr><td id='l%d02' style='width:150px;' colspan=2>Err=%.3f Int.=%.3f</td></tr>\r\n", own,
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
  constexpr int firstTime = 3;
  const TWFautoFigures figures = TWFautoFigures::Read();
  if (!figures.hasRun) return;
  TWFwebCells cells;
  int line = 0;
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
  cells.AddLine(line, "");
  cells.Write(page, "AutoMonitorData", "pair");
}
