// The monitor of the process data of one device. The classes are declared in monitor_pages.h.
#include <fmt/format.h>

#include "frameworklib/automation/automation.h"
#include "frameworklib/core/app.h"
#include "frameworklib/http/text.h"
#include "frameworklib/ui/monitors/io_view.h"
#include "frameworklib/ui/monitors/web_rows.h"
#include "web/framework/monitor_pages.h"

namespace {

/// The highest log level for which the title bar has a button. Drivers have levels up to 7.
constexpr int highestLevelShown = 5;

/// Returns the driver whose number is the argument "id", or null when there is no such driver.
TWFdrvPtr DriverOf(const TWFhttpRequest& request) {
  return TheAutomation ? TheAutomation->GetDriver(request.GetInt("id", 0)) : nullptr;
}

/// Returns the id of the page's element that shows the value of this cell, such as "c1r3".
std::string IdOf(const TWFioCell& cell) {
  return fmt::format("c{}r{}", cell.group, cell.entry);
}

/// Changes what the driver and its device log, as far as the request asks for it.
void ChangeLogging(TWFdrv& driver, const TWFhttpRequest& request) {
  if (const int level = request.GetInt("log_level", -1); level >= 0) driver.debugLevel = level;
  if (!driver.device) return;
  const std::string toggle = request.GetString("toggle", {}, /*stripQuotes=*/true);
  if (toggle.starts_with('r')) driver.device->logRx = !driver.device->logRx;
  if (toggle.starts_with('t')) driver.device->logTx = !driver.device->logTx;
}

/// Returns the HTML cells of the title bar: the driver's name, and buttons that change what is logged. The
/// driver has to have a device. `id` is the driver's number.
std::string TitleCells(const TWFdrv& driver, int id) {
  std::string html = fmt::format("<td id='dev-name' style='color:white;'>{}</td>\r\n<td width=100%></td>\r\n",
                                 HTTP_EscapeHtml(driver.Name()));
  const auto button = [&](std::string_view label, bool isOn, std::string_view argument) {
    html += fmt::format(
        "<td class='{}' onclick='location.replace(\"pdo_monitor?id={}&{}\")'>&nbsp;{}&nbsp;</td>\r\n",
        isOn ? "on" : "off", id, argument, label);
  };
  // The level says how much the driver logs. The button "LOG" sets the lowest level, 0, and is lit at every
  // higher one.
  const int level = driver.debugLevel;
  button("LOG", level != 0, "log_level=0");
  for (int offered = 1; offered <= highestLevelShown; ++offered) {
    button(std::to_string(offered), offered == level, fmt::format("log_level={}", offered));
  }
  // These two buttons switch the logs of the sent and of the received process data on or off.
  button("TX", driver.device->logTx, "toggle=tx");
  button("RX", driver.device->logRx, "toggle=rx");
  return html;
}

/// Returns the HTML row for one line of the driver's table. The line is a title, a whole process-data object,
/// a single bit or a number. A filled circle stands for a bit that is set, and an empty circle for a bit that
/// is not.
std::string RowOf(const TWFioCell& cell) {
  const std::string name = HTTP_EscapeHtml(cell.name);
  if (cell.kind == TWFioCell::title) return fmt::format("<tr><td class='left' colspan=3>{}</td></tr>", name);
  if (cell.kind == TWFioCell::pdo) {
    return fmt::format("<tr><td id={} class='left' colspan=3>{}</td></tr>\r\n", IdOf(cell), cell.text);
  }
  if (cell.IsBit()) {
    return fmt::format(
        "<tr><td class='item'>{}</td><td class='bit' id={} width='15px'>{}</td>"
        "<td width='65px'>bit {}</td></tr>\r\n",
        name, IdOf(cell), cell.value != 0 ? "&#x2B24" : "&#x25EF", cell.bits.offset);
  }
  return fmt::format("<tr><td class='item'>{}</td><td colspan=2 id={} width='80px'>{}</td></tr>\r\n", name,
                     IdOf(cell), cell.text);
}

/// Returns the value of the cell as it stands between the quotes of a JSON text. The page inserts values as
/// HTML. So the text of a title, which is a name from the driver's table, is escaped for HTML too, although
/// the page has no cell for it.
std::string JsonOf(const TWFioCell& cell) {
  if (cell.kind == TWFioCell::title) return HTTP_EscapeScript(HTTP_EscapeHtml(cell.text));
  if (cell.IsBit()) return cell.value != 0 ? "\\u2B24" : "\\u25EF";
  return cell.text;
}

}  // namespace

bool TWF_HTTP_HTML_PDOmonitor::ChangesSomething(const TWFhttpRequest& request) const {
  return request.HasArgument("log_level") || request.HasArgument("toggle");
}

TWFmonitorPage::Feed TWF_HTTP_HTML_PDOmonitor::WriteMonitor(const TWFhttpRequest& request) {
  const int id = request.GetInt("id", 0);
  const TWFdrvPtr driver = DriverOf(request);
  if (driver) ChangeLogging(*driver, request);
  const std::vector<TWFioGroup> groups = driver ? UI_ReadIo(*driver) : std::vector<TWFioGroup>();
  // A driver without a device or without process data has no groups. Its page has neither title bar nor rows.
  // The tags that end the table are still written, and browsers ignore them.
  if (!groups.empty()) {
    SetTitle(fmt::format("PDOmonitor: {} ({})", driver->Name(), TheApp->programName));
    WriteTitleBar(TitleCells(*driver, id));
    Write("<table><tr>\r\n");
  }
  for (const TWFioGroup& group : groups) {
    // A white line, 1 pixel wide, parts the columns of two groups.
    if (&group != &groups.front()) {
      Write("</tbody></table></td>\r\n");
      Write("<td style='background-color: white; padding:0; border: none;' width='1px'></td>\r\n");
    }
    Write("<td style='vertical-align:top;'><table width='180px'><tbody>\r\n");
    for (const TWFioCell& cell : group) Write(RowOf(cell));
  }
  Write("</tbody></table></td>\r\n</tr></table>");
  return {fmt::format("json/pdo_monitor?id={}", id), "bits", "html"};
}

TWFhttpResult TWF_HTTP_JSON_PDOmonitorData::Handle(const TWFhttpRequest& request) {
  TWFwebCells cells;
  if (const TWFdrvPtr driver = DriverOf(request)) {
    for (const TWFioGroup& group : UI_ReadIo(*driver)) {
      for (const TWFioCell& cell : group) cells.Add(IdOf(cell), JsonOf(cell));
    }
  }
  cells.Write(*this, "PDOmonitorData", "bits");
  return TWFhttpResult::done;
}
