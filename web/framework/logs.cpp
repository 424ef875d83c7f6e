#include "web/framework/logs.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <ranges>
#include <utility>

#include "corelib/utils.h"
#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/file_names.h"
#include "frameworklib/core/log/log_index.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/http/text.h"
#include "frameworklib/ui/monitors/io_view.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "platform/blanks.h"
#include "platform/clock.h"
#include "platform/text.h"

namespace {

/// What the page of the logs can show. Each row has the value of the argument "mode", and the text by which
/// the reader chooses it.
constexpr std::pair<std::string_view, std::string_view> views[] = {
    {"live", "Debug log"},
    {"errors", "Error log"},
    {"history", "Log history"},
};
/// The mode in which the page shows a single log file. The field for the choice of a view offers this mode
/// only while such a file is shown.
constexpr std::string_view storedView = "stored";

/// Returns the mode that the request asks for, or "live" for an unknown mode or none.
std::string ModeOf(const TWFhttpRequest& request) {
  const std::string mode = request.GetString("mode", {}, /*stripQuotes=*/true);
  const auto names = std::views::keys(views);
  return mode == storedView || std::ranges::find(names, mode) != names.end() ? mode : "live";
}

/// Cuts the first field off the front of a line and returns the field. The field reaches up to the character
/// `end`, which is cut off as well. Any characters `end` in front of the field are skipped.
std::string_view TakeField(std::string_view& line, char end) {
  line.remove_prefix(std::min(line.find_first_not_of(end), line.size()));
  const std::string_view field = line.substr(0, line.find(end));
  line.remove_prefix(std::min(field.size() + 1, line.size()));
  return field;
}

/// The parts of a line "DATE TIME CHANNEL: TEXT" of a log file. `text` is empty when the line has another
/// form. The parts are views into the line, so the line has to outlive them.
struct LogLine {
  explicit LogLine(std::string_view line)
      : date(TakeField(line, ' ')), time(TakeField(line, ' ')), channel(TakeField(line, ':')), text(line) {
    // Blanks can stand in front of the channel's name.
    channel = plat::trimmed_front(channel);
  }
  [[nodiscard]] std::string HtmlTime() const { return HTTP_EscapeHtml(fmt::format("{} {}", date, time)); }

  // The order of these members matters, because the constructor cuts them off the line one after the other.
  std::string_view date, time, channel, text;
};

/// Returns true when the name, which a client has sent, is that of a log file. Such a name can't lead out of
/// the folder "Logs".
bool IsLogFileName(std::string_view name) {
  return IsPortableFileName(name) && name.ends_with(".log");
}

/// Returns an item of the menu "Debug windows". A click on the item opens the page `path` in a browser window
/// with the name `window`. Width and height are in pixels.
std::string WindowItem(std::string_view path, std::string_view window, std::size_t width, std::size_t height,
                       std::string_view label) {
  return fmt::format(
      "<li><a href='#' onclick='window.open(\"{}\", \"{}\", \"width={},height={},scrollbar=0,location\")'>"
      "{}</a></li>",
      path, HTTP_EscapeScript(window), width, height, HTTP_EscapeHtml(label));
}

}  // namespace

TWFhttpResult TWF_HTTP_HTML_Log_Activity::Handle(const TWFhttpRequest& request) {
  const bool mayDebug = request.accessLevel >= levelTWAdministrator;
  // The button "Login" below asks for this page with the argument "auth". The server then demands a login, so
  // the browser asks the user for name and password.
  if (!mayDebug && !request.GetString("auth").empty()) return TWFhttpResult::unauthorised;
  const std::string mode = ModeOf(request);

  SetScript(HTTP_LoadContent("js/logs.js"));
  SetStyle(
      "tr td { margin:0px; padding-right:15px; padding-top:0px; padding-bottom:0px; white-space:nowrap; }\r\n"
      "a { color:black; }\r\n.dropdown > .btn { margin:4px 0; }\r\n");
  Body("root", "fluid");
  Navbar("Activity logs", {}, "name='view_mode' action='log.html' method='GET'");
  Write("<div class='dropdown'>");
  WriteViewChoice(mode, request);
  WriteDownloads();
  if (mayDebug) {
    WriteDebugWindows(request.accessLevel);
  } else {
    Write("<a class='btn btn-default' href='log.html?auth=yes'>Login</a>\r\n");
  }
  Write(" </div>");
  EndNavbar();

  // The page's script writes into this line, for example that the printer does not answer.
  Write("<div id='state' class='text-danger' role='status'></div>\r\n");
  Write(
      "<table id='log_table' style='width: 100%;'>"
      "<tbody id='log_tbody' style='display: block; height: 250px; overflow-y: scroll'>\r\n");
  // In the mode "live" the page's script fills the table.
  if (mode == "errors") WriteErrors();
  if (mode == "history") WriteHistory();
  if (mode == storedView) {
    WriteStoredLog(request.GetString("file", {}, /*stripQuotes=*/true), request.GetInt("line", -1));
  }
  Write("</tbody></table>\r\n");
  Write("<script src='js/address.js'></script>\r\n<script src='js/printer.js'></script>\r\n");
  EndBody();
  Write(fmt::format("<script>\r\n$(document).ready(initPage('{}'));</script>\r\n", mode));
  EndHtml();
  return TWFhttpResult::done;
}

void TWF_HTTP_HTML_Log_Activity::WriteViewChoice(std::string_view mode, const TWFhttpRequest& request) {
  const auto option = [&](std::string_view value, std::string_view label) {
    Write(fmt::format("<option {} value='{}'>{}</option>\r\n", value == mode ? "selected" : "", value,
                      HTTP_EscapeHtml(label)));
  };
  Write("<label class='control-label'>View:</label>\r\n");
  Write("<select class='form-control' id='mode' name='mode' onChange='document.view_mode.submit()'>\r\n");
  for (const auto& [value, label] : views) option(value, label);
  // While the page shows a single log file, the field also has an item with the name of that file.
  if (mode == storedView) option(storedView, request.GetString("file", "Stored.log", /*stripQuotes=*/true));
  Write("</select>\r\n");
}

void TWF_HTTP_HTML_Log_Activity::WriteDownloads() {
  // The downloads are named like a backup, so their names also tell the machine's model.
  std::string name, extensions;
  TheApp->GetBackupName(name, extensions);
  const auto button = [&](std::string_view prefix, std::string_view label) {
    // The name in the link is the one under which the browser saves the file. The server looks only at the
    // prefix.
    Write(fmt::format("<a class='btn btn-default' href='{}-{}-{}.zip'>{}</a>\r\n", prefix,
                      HTTP_UrlEncode(name), TIME_Format(timeFileDate, plat::now().seconds), label));
  };
  button("Logs", "Download Logs");
  if (TheApp->engineReport) button("Meteor", "Meteor Report");
}

void TWF_HTTP_HTML_Log_Activity::WriteDebugWindows(int level) {
  constexpr std::string_view divider = "<li class='divider'></li>";
  // The width of a monitor's column and the height of its rows, in pixels.
  constexpr std::size_t columnWidth = 185, rowHeight = 18;
  // Returns the name of a browser window, such as "AUTOmon (ELKfw)". The monitors of single drivers and
  // controllers have windows with the name of their driver or controller.
  const auto named = [](std::string_view window) {
    return fmt::format("{} ({})", window, TheApp->programName);
  };

  Write("<button class='btn btn-primary dropdown-toggle' type='button' data-toggle='dropdown'>Debug windows");
  Write("<span class='caret'></span></button><ul class='dropdown-menu'>");
  Write(WindowItem("auto_monitor", named("AUTOmon"), 260, 800, "TWFauto monitor"));
  Write(WindowItem("phase_monitor", named("PHASEmon"), 320, 800, "TWFphase monitor"));
  if (level == levelDeveloper) {
    const TWFpanelApi::Grid panel = ThePanel ? ThePanel->Design() : TWFpanelApi::Grid();
    // The window gets a little more room than the panel in it.
    Write(WindowItem("remote", named("Rpanel"), panel.width + 40, panel.height + 40, "Remote Panel"));
  }
  Write(divider);
  // Each driver with process data gets an item. Its monitor has one column for each group of the data.
  for (int id = 0; TheAutomation && id < TWFauto::maxDrivers; ++id) {
    const TWFdrvPtr driver = TheAutomation->GetDriver(id);
    const std::vector<TWFioGroup> groups = driver ? UI_ReadIo(*driver) : std::vector<TWFioGroup>();
    if (groups.empty()) continue;
    const std::size_t rows = std::ranges::max_element(groups, {}, &TWFioGroup::size)->size();
    // The 20 pixels are for the title bar of the monitor.
    Write(WindowItem(fmt::format("pdo_monitor?id={}", id), driver->Name(), columnWidth * groups.size(),
                     rowHeight * rows + 20, driver->Name()));
  }
  // Each PID controller gets an item as well.
  if (TWFpid::Count() > 0) Write(divider);
  for (int index = 0; const auto pid = TWFpid::CopyAt(index); ++index) {
    Write(WindowItem(fmt::format("pid_monitor?pid_index={}", index), pid->name, columnWidth, 300, pid->name));
  }
  Write("</ul>");
}

void TWF_HTTP_HTML_Log_Activity::WriteErrors() {
  const TWFtextFile index(logErrorIndexPath);
  // The index has a line "FILE;LINE NUMBER;LOG LINE" for each error, and the newest is the last. The text of
  // the log line begins with "SetError:", which is not shown. Each row has a link to the error's line in its
  // log file. StripBrackets removes the angle brackets, which mark parts of a text for translation.
  for (const std::string& stored : std::views::reverse(index.lines)) {
    const std::string plain = TWFapp::StripBrackets(stored);
    std::string_view rest = plain;
    const std::string_view file = TakeField(rest, ';');
    const std::string_view number = TakeField(rest, ';');
    LogLine line(rest);
    TakeField(line.text, ':');  // this is "SetError"
    if (line.text.empty()) continue;
    Write(fmt::format(
        "<tr>\r\n<td><a href='log.html?mode=stored&file={0}&line={1}#l{1}'>{2} &nbsp;"
        "<span class='glyphicon glyphicon-circle-arrow-right'></span></a></td><td>{3}</td></tr>\r\n",
        HTTP_UrlEncode(file), HTTP_UrlEncode(number), line.HtmlTime(), HTTP_EscapeHtml(line.text)));
  }
}

void TWF_HTTP_HTML_Log_Activity::WriteHistory() {
  const TWFtextFile index(logHistoryPath);
  // The index has a line "FILE;SIZE IN BYTES;NUMBER OF ERRORS;START TEXT" for each finished log file, and the
  // newest is the last. The start text names the program's version, or says that the file continues an
  // earlier one.
  for (const std::string& line : std::views::reverse(index.lines)) {
    tw::utils::StringVector fields;
    if (tw::utils::split(line, fields, ";") != 4) continue;
    const std::string file = HTTP_EscapeHtml(fields[0]);
    const long long size = std::strtoll(fields[1].c_str(), nullptr, 10);
    const long long errors = std::strtoll(fields[2].c_str(), nullptr, 10);
    if (size == 0) {
      Printf("<tr>\r\n<td style='color:lightgray;'colspan=4>%s Empty log</td></tr>\r\n", file.c_str());
      continue;
    }
    Write(fmt::format("<tr>\r\n<td><a href='log.html?mode=stored&file={}'>{}</a></td>\r\n",
                      HTTP_UrlEncode(fields[0]), file));
    Printf("<td class='text-right'>%lld KB</td>\r\n", size / 1024);
    if (errors > 0) {
      Printf("<td style='color:red;'>%lld error%s</td>\r\n", errors, errors > 1 ? "s" : "");
    } else {
      Write("<td>No errors</td>\r\n");
    }
    Write(fmt::format("<td>{}</td>\r\n</tr>\r\n", HTTP_EscapeHtml(fields[3])));
  }
}

void TWF_HTTP_HTML_Log_Activity::WriteStoredLog(std::string_view file, int markedRow) {
  // The length in bytes at which a line is cut. The lines that the program writes are shorter, so this only
  // concerns damaged files.
  constexpr std::size_t longestLine = 199;
  if (!IsLogFileName(file)) return;
  int row = 0;
  const TWFtextFile log(fmt::format("Logs/{}", file));
  for (const std::string& stored : log.lines) {
    // The angle brackets, which mark parts of a text for translation, are not shown.
    const std::string plain = TWFapp::StripBrackets(plat::cut(stored, longestLine));
    const LogLine line(plain);
    // A line that does not have the form of a log line, such as a damaged one, is left out.
    if (line.text.empty()) continue;
    // The marked row has a yellow background. In all other rows the text of an error is red. A text of the
    // automation, whose channel is "A.Loop", is brown if it tells of no error. A brown text has no yellow
    // background, even in the marked row.
    const std::string_view style = row == markedRow ? "style='background-color:yellow;'" : "";
    std::string_view textStyle = style;
    if (line.text.find("SetError:") == line.text.npos) {
      if (line.channel == "A.Loop") textStyle = "style='color:brown;'";
    } else if (row != markedRow) {
      textStyle = "style='color:red;'";
    }
    // The text of each row has an id, such as "l12", to which the links of the error list lead. These links
    // have the numbers of the file's lines. The rows have the same numbers, unless a line was left out.
    Write(fmt::format("<tr>\r\n<td {0}>{1}</td><td {0}>{2}</td><td {3} id=l{4}>{5}</td>\r\n</tr>\r\n", style,
                      line.HtmlTime(), HTTP_EscapeHtml(line.channel), textStyle, row++,
                      HTTP_EscapeHtml(line.text)));
  }
}

TWFhttpResult TWF_HTTP_JSON_Log_Debug::Handle(const TWFhttpRequest& request) {
  constexpr std::int64_t mostLines = 2048;  // in one reply
  const TWFlogger& logger = TWFlogger::Instance();
  const std::int64_t count = logger.LineCount(), index = std::max(request.GetInt("index", 0), 0);
  // A client whose index is above the number of lines has followed an earlier run of the program, which had
  // written more lines. The client gets an empty HTML page, because a reply that is no JSON makes the page's
  // script begin anew with line 0.
  if (index > count) {
    EndHtml();
    return TWFhttpResult::done;
  }

  SetContentType("application/json");
  BeginObject("DebugLog");
  WriteInt("count", count);
  BeginArray("log");
  for (std::int64_t number = std::max(index, count - mostLines); number < count; ++number) {
    TWFlogLine line;
    // Only the latest lines are kept in memory. A line that newer ones have overwritten meanwhile is left
    // out.
    if (!logger.ReadLine(static_cast<std::uint32_t>(number), line)) continue;
    BeginObject("entry");
    WriteText("time", TIME_Format(timeDate | timeOfDay | timeMillis, line.time, line.millis));
    WriteText("mod", logger.ChannelName(line.channel));
    // The angle brackets, which mark parts of a text for translation, are not shown.
    WriteText("msg", TWFapp::StripBrackets(line.text));
    EndNode();
  }
  EndNode();
  EndNode();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_BINARY_Log_Download::Handle(const TWFhttpRequest& request) {
  // Making the archive can take two minutes, so it is given up when the server is being closed.
  std::optional<std::string> archive =
      TWFlogger::Instance().ZipLogs([&request] { return request.IsCalledOff(); });
  if (!archive) return TWFhttpResult::failed;
  SetContentType("application/octet-stream");
  SetContent(std::move(*archive));
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_BINARY_Meteor_report::Handle(const TWFhttpRequest& /*request*/) {
  SetContentType("application/octet-stream");
  SetContent(TheApp->GetEngineReport());
  return TWFhttpResult::done;
}
