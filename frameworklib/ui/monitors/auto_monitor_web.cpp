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
  // The number of the next line. The id of a value cell holds the number of its line, and WriteJson sends
  // each value with that id. So both functions have to count the lines in the same way, titles included.
  int line = 0;
  // Writes a row whose value cell is empty and 90 pixels wide. The page fills the cell in later.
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
    // Below the row of each controller stand two more rows. They show its gains, error and integral until
    // WriteJson sends other texts for them. Their ids are made of the number of the controller's line, with
    // 01 or 02 behind it. So these two rows need no numbers of their own, and do not count as lines.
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
  // This group tells of the soft PLC.
  header("----------------  ADS monitor ( Tx / Rx ) ---------------------");
  row(figures.plcTrafficLabel);
  row(figures.plcTimesLabel);
  page.Write("</tbody></table>\r\n");
}

void TWFautoMonitor::WriteJson(TWFhttpresource& page) {
  // The first three figures of the cycle are a threshold and two counts, and the others are times. The text
  // of a time begins with three blanks. A browser does not show them, but other clients may rely on the exact
  // text.
  constexpr int firstTime = 3;
  const TWFautoFigures figures = TWFautoFigures::Read();
  // Before the automation cycle has run for the first time, the figures mean nothing, so none are sent.
  if (!figures.hasRun) return;
  TWFwebCells cells;
  int line = 0;
  // Adds the text of one line, with five blanks before it. Other clients than a browser may rely on these
  // blanks, too. Without a text, as for a device of the soft PLC, the line's cell stays empty, but the line
  // counts.
  const auto traffic = [&](const std::string& value) {
    if (!value.empty()) cells.AddLine(line, "     " + value);
    ++line;
  };

  for (const auto& figure : figures.cycle) {
    cells.AddLine(line, (line < firstTime ? "" : "   ") + figure.value);
    ++line;
  }
  // The titles of the groups have no values, but their lines on the page count, too.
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
  // The soft PLC can have several boards, but the page has only one line for their transmit times. That line
  // shows the times of the first board.
  traffic(figures.plcs.empty() ? "" : figures.plcs.front().transmitTimes);
  // The response ends with an empty text for one more line. The page has no cell for that line, so nothing
  // shows. But other clients may rely on this end.
  cells.AddLine(line, "");
  // The page's script finds the texts by the name "pair".
  cells.Write(page, "AutoMonitorData", "pair");
}
