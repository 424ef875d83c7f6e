#include "web/framework/monitor_pages.h"

#include <fmt/format.h>
#define JSMN_STATIC
#include <jsmn.h>

#include <array>
#include <charconv>

#include "frameworklib/core/app.h"
#include "frameworklib/http/text.h"
#include "frameworklib/ui/monitors/auto_monitor.h"
#include "frameworklib/ui/monitors/phase_monitor.h"
#include "frameworklib/ui/monitors/pid_monitor.h"
#include "platform/text.h"

// The base of all monitors' pages

TWFhttpResult TWFmonitorPage::Handle(const TWFhttpRequest& request) {
  SetHead(
      "<!DOCTYPE HTML>\r\n"
      "<html><head>\r\n"
      "<meta http-equiv='content-type' content='text/html;charset=ISO-8859-1'>\r\n"
      "<meta http-equiv='cache-control' content='no-cache'>\r\n"
      "<meta Hhttp-equiv='pragma' content='no-cache'>\r\n"
      "<script src='js/jquery-3.3.1.min.js'></script>\r\n"
      "<link href='css/hud.css' rel='stylesheet'/>\r\n");
  const Feed feed = WriteMonitor(request);
  // Every 500 ms the script asks for new values, at the address that `feed` names. Each value comes with the
  // id of the cell in which it is shown.
  Write(
      fmt::format("</body><script>\r\n"
                  "function updatePage(url)\r\n"
                  "{{\r\n"
                  "    $.ajax(url)\r\n"
                  "    .done(function(data) {{ for (var i = 0; i < data.{0}.length; ++i) "
                  "$('#' + data.{0}[i].id).{1}(data.{0}[i].val); }} );\r\n"
                  "\tsetTimeout(updatePage, 500, url);\r\n"
                  "}}\r\n"
                  "$(document).ready(updatePage('{2}'));</script>\r\n"
                  "</html>",
                  feed.array, feed.setter, feed.address));
  // This call writes the tag "</html>" once more. Browsers ignore the second one.
  EndHtml();
  return TWFhttpResult::done;
}

void TWFmonitorPage::WriteTitleBar(std::string_view htmlCells) {
  Write("<table width='100%' style='background-color:#000000; padding:1px;'>\r\n<tr>\r\n");
  Write(htmlCells);
  Write("</tr>\r\n</table>\r\n");
}

void TWFmonitorPage::WriteTitle(std::string_view monitor, std::string_view subject) {
  WriteTitleBar(fmt::format("<td style='color:white; text-align:center;'>{} monitor ({})</td>\r\n", monitor,
                            HTTP_EscapeHtml(subject)));
}

// The monitor of the automation cycle

TWFmonitorPage::Feed TWF_HTTP_HTML_AUTOmonitor::WriteMonitor(const TWFhttpRequest& /*request*/) {
  WriteTitle("TWFauto", TheApp->programName);
  TWFautoMonitor::WriteHtml(*this);
  return {"json/auto_monitor"};
}

TWFhttpResult TWF_HTTP_JSON_AUTOmonitorData::Handle(const TWFhttpRequest& /*request*/) {
  TWFautoMonitor::WriteJson(*this);
  // Before the automation cycle has run for the first time, there is no JSON, and the reply is an empty HTML
  // page. After JSON this call does nothing.
  EndHtml();
  return TWFhttpResult::done;
}

// The monitor of a PID controller

TWFmonitorPage::Feed TWF_HTTP_HTML_PIDmonitor::WriteMonitor(const TWFhttpRequest& request) {
  const int index = request.GetInt("pid_index", 0);
  const auto pid = TWFpid::CopyAt(index);
  // When no controller has this number, the title names none, and there are no rows.
  WriteTitle("TWPID", pid ? pid->name : "");
  if (pid) TWFpidMonitor::WriteHtml(*this, index);
  return {fmt::format("json/pid_monitor?pid_index={}", index)};
}

TWFhttpResult TWF_HTTP_JSON_PIDmonitorData::Handle(const TWFhttpRequest& request) {
  TWFpidMonitor::WriteJson(*this, request.GetInt("pid_index", 0));
  return TWFhttpResult::done;
}

// The monitor of the state machines

bool TWF_HTTP_HTML_PHASEmonitor::ChangesSomething(const TWFhttpRequest& request) const {
  return request.HasArgument("toggle_log");
}

TWFmonitorPage::Feed TWF_HTTP_HTML_PHASEmonitor::WriteMonitor(const TWFhttpRequest& request) {
  // Without the argument nothing is switched, because no state machine has the number -1.
  TWFphaseMonitor::ToggleLog(request.GetInt("toggle_log", -1));
  WriteTitle("TWFphase", TheApp->programName);
  TWFphaseMonitor::WriteHtml(*this);
  return {"json/phase_monitor"};
}

bool TWF_HTTP_JSON_PHASEmonitorData::ChangesSomething(const TWFhttpRequest& request) const {
  return request.IsMethod("POST");
}

TWFhttpResult TWF_HTTP_JSON_PHASEmonitorData::Handle(const TWFhttpRequest& request) {
  // A GET asks for the present states of all state machines, and a POST switches the log of one of them. The
  // POST needs a higher access level than the GET, so that level is checked here and not by the server.
  if (request.IsMethod("GET")) {
    TWFphaseMonitor::WriteJson(*this);
  } else if (request.IsMethod("POST")) {
    if (request.accessLevel < levelTWAdministrator) return TWFhttpResult::unauthorised;
    SetContentType("application/json");
    if (!request.GetBody().empty()) SetLog(request.GetBody());
  }
  // Any other method gets an empty HTML page. After JSON this call does nothing.
  EndHtml();
  return TWFhttpResult::done;
}

void TWF_HTTP_JSON_PHASEmonitorData::SetLog(const std::string& json) {
  // Names and values of the object are cut to this number of bytes. Those that this function knows are far
  // shorter.
  constexpr std::size_t longestText = 99;
  // The parser gives a flat list of tokens: first the object as a whole, then each name, followed by its
  // value.
  std::array<jsmntok_t, 128> tokens{};
  jsmn_parser parser;
  jsmn_init(&parser);
  const int count = jsmn_parse(&parser, json.data(), json.size(), tokens.data(), tokens.size());
  if (count < 0) return Printf("Failed to parse JSON: %d\n", count);
  if (count == 0 || tokens[0].type != JSMN_OBJECT) return Write("Object expected\n");

  const auto textOf = [&](int i) {
    return plat::cut(std::string_view(json).substr(tokens[i].start, tokens[i].end - tokens[i].start),
                     longestText);
  };
  std::optional<std::string_view> id, enable;
  for (int i = 1; i < count; ++i) {
    const std::string_view key = textOf(i);
    if (key != "log_id" && key != "log_enable") {
      // The reply reports an unknown name and its value as two unexpected keys. So the value is not skipped
      // here.
      WriteEscaped(fmt::format("Unexpected key: {}\n", key));
    } else if (++i < count) {
      (key == "log_id" ? id : enable) = textOf(i);
    }
  }
  if (!id || !enable) return;
  // The posted numbers count from 1, but those of the monitor from 0. `number` stays 0 when the text does not
  // begin with a number.
  int number = 0;
  std::from_chars(id->data(), id->data() + id->size(), number);
  if (number > 0) TWFphaseMonitor::SetLog(number - 1, plat::equal_ignoring_case(*enable, "true"));
}
