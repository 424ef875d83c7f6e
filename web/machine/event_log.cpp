#include "web/machine/event_log.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "frameworklib/core/utilities.h"
#include "frameworklib/http/text.h"
#include "model/parameters.h"
#include "model/records/events.h"
#include "platform/clock.h"
#include "web/machine/time_range.h"

namespace {

constexpr const char* style = "tr td { padding: 5px !important; }";
constexpr int dateAndMinutes = timeDate | timeHourMinute;

/// Calls `use` for each event of the log, beginning with the newest. Ends before the first event that is
/// older than `since` (seconds since 1970), or after `most` events. Returns how often it has called `use`.
int ForEachEvent(std::int64_t since, int most, const auto& use) {
  const EventLog log = ReadEventLog();
  int count = 0;
  for (std::size_t i = log.size(); i > 0 && count < most; --i, ++count) {
    const EventLogRecord event = log[i - 1];
    if (event.time < since) break;
    use(event);
  }
  return count;
}
/// With this value of `most`, ForEachEvent does not limit the number of events.
constexpr int allEvents = std::numeric_limits<int>::max();

/// The options that the settings page offers, with their labels.
constexpr struct Option {
  ParmHandle parameter;
  const char* label;
  const char* unit = nullptr;  ///< unit of a number; null for an option that is on or off
} options[] = {
    {"Settings.EventLog.EnableLog", "Enable Idle Time Event Log"},
    {"Settings.EventLog.RequestPowerOffReason", "Compute power off time"},
    {"Settings.EventLog.CreateIdlePrintJob", "Create #IDLE# print job entry during pause time"},
    {"Settings.EventLog.RemoteModeTimeout", "Return to Local Mode after", "minutes (0=never)"},
    {"Settings.EventLog.MinimumPauseTime", "Ignore pause time less than", "seconds"},
    {"Settings.EventLog.EnableAdvancedMaintenanceLog",
     "Enable custom logging reasons for every button pressed"},
};

/// Returns true when the argument is a field of the form on the settings page.
bool IsFormField(const TWFhttpRequest::Argument& argument) {
  return std::ranges::any_of(std::array{"Settings.EventLog.", "CODE_", "DESCRIPTION_", "REMARKS_REQUIRED_"},
                             [&](const char* start) { return argument.name.starts_with(start); });
}

/// Stores what an administrator has entered in the form of the settings page: the options of the event log,
/// and the reasons from which the operator chooses when he is asked why the machine has stood still. Returns
/// false when the reasons could not be saved. The options are parameters, which are saved a little later by a
/// thread of their own.
bool StoreForm(const TWFhttpRequest& request) {
  for (const Option& option : options) {
    TWFparm& parameter = Parm(option.parameter);
    // An option without a unit is a tick box. The browser sends nothing for a box that is not ticked, so a
    // missing argument means "off". All other options are numbers. A number outside the limits is ignored, so
    // the parameter keeps its value.
    if (!option.unit) {
      parameter.SetFromText(request.GetString(parameter.name(), "off"));
    } else if (const int value = request.GetInt(parameter.name(), parameter.GetInt());
               value >= parameter.min() && value <= parameter.max()) {
      parameter.SetInt(value);
    }
  }

  constexpr bool stripQuotes = true;
  EventList::Reasons reasons;
  for (int i = 0; i < EventList::reasonCount; ++i) {
    reasons[i] = {.code = static_cast<std::uint8_t>(request.GetInt(fmt::format("CODE_{}", i), 0)),
                  .remarksRequired = request.GetString(fmt::format("REMARKS_REQUIRED_{}", i)) == "on",
                  .description = request.GetString(fmt::format("DESCRIPTION_{}", i), {}, stripQuotes)};
  }
  TheEventList.SetReasons(reasons);
  return SaveEventList();
}

/// The hidden field by which the form tells which values it was opened with.
constexpr const char* openedWith = "OPENED_WITH";

/// Returns a number that stands for all values that the form shows now. When one of them changes, the number
/// becomes another.
std::string PresentValues() {
  std::string values;
  for (const Option& option : options) values += Parm(option.parameter).Format(TWFparm::forFile) + '\n';
  for (const EventReason& reason : TheEventList.GetReasons()) {
    values += fmt::format("{} {} {}\n", reason.code, reason.remarksRequired, reason.description);
  }
  return std::to_string(CRC32_Compute(values));
}

/// Returns the HTML attribute that ticks a box, or an empty text when the option is off.
const char* CheckedIf(bool isOn) {
  return isOn ? " checked" : "";
}

}  // namespace

TWFhttpResult TWF_HTTP_HTML_EventLog::Handle(const TWFhttpRequest& request) {
  const std::string labels[] = {"Last week", "Last month", "Last three months", "Last six months"};
  constexpr std::int64_t days[] = {7, 31, 90, 180};
  const int range = ChosenTimeRange(request, std::size(days), 0);
  const std::int64_t since = plat::now().seconds - days[range] * 24 * 3600;

  SetStyle(style);
  Body("root", "fluid");
  Navbar("Event log", {}, "name='filter' action='eventlog' method='GET'");
  WriteTimeRangeField(*this, labels, range);
  Write(
      "<button type='button' class='btn btn-default' name='EventsSetup' "
      "onclick=\"location.href='setup_eventlog'\">Settings</button>\r\n");
  EndNavbar();

  // The title of the table is put in at the end, when the number of events is known.
  Write("<div style='overflow-x: auto'>\r\n");
  PanelTable("<span id='table_caption'>Events since </span>");
  Write(
      "<tr><th>Date</th><th class='text-right'>Duration</th><th "
      "class='text-center'>Code</th><th>Description</th>"
      "<th>Notes</th><th class='text-right'>Position</th></tr>\r\n");
  // The position of an event is the media counter at that moment.
  const int count = ForEachEvent(since, allEvents, [this](const EventLogRecord& event) {
    Write(fmt::format(
        "<tr><td>{}</td>\r\n<td class='text-right'>{}</td>\r\n<td class='text-center'>{:02}</td>\r\n"
        "<td>{}</td>\r\n<td>{}</td>\r\n<td class='text-right'>{}</td>\r\n</tr>\r\n",
        TIME_Format(dateAndMinutes, event.time),
        event.duration != 0 ? TIME_Format(timeDuration, event.duration) : "", event.code,
        HTTP_EscapeHtml(event.description), HTTP_EscapeHtml(event.notes),
        event.position != 0 ? fmt::format("{:.2f} m", event.position) : ""));
  });
  EndPanelTable();
  Printf("</div>\r\n<script>$('#table_caption').text('Showing %d events since %s');</script>\r\n", count,
         TIME_Format(dateAndMinutes, since).c_str());
  EndBody();
  EndHtml();
  return TWFhttpResult::done;
}

bool TWF_HTTP_HTML_EventLog_Settings::ChangesSomething(const TWFhttpRequest& request) const {
  // The form is sent to "/setup_eventlog_apply". A request with this path but without any field of the form
  // must change nothing. Otherwise it would switch off options and delete all reasons.
  return request.path.find("apply") != std::string::npos &&
         std::ranges::any_of(request.arguments, IsFormField);
}

TWFhttpResult TWF_HTTP_HTML_EventLog_Settings::Handle(const TWFhttpRequest& request) {
  const bool isApplied = ChangesSomething(request);
  // The form sends all values, also those that its reader has not touched. So if somebody else has changed
  // one of them since the form was opened, the form would take that change back. The request of a script can
  // lack the field for this check, and is then always obeyed.
  const std::string present = PresentValues();
  const bool isOutdated = isApplied && request.GetString(openedWith, present) != present;
  const bool isUnsaved = isApplied && !isOutdated && !StoreForm(request);
  SetStyle(style);
  Body("root", "fluid");
  Navbar("Event log settings");
  EndNavbar();
  if (isOutdated) {
    Alert(
        "warning", "Nothing was changed!",
        "Somebody else has changed these settings since you opened the page. It now shows them as they are.");
  }
  if (isUnsaved) Alert("danger", "Not saved!", "The reasons could not be written to their file.");
  Printf("<form name='setup_eventlog_apply' action='setup_eventlog_apply' method='POST' %s>\r\n",
         formCharset);
  Write(fmt::format("<input type='hidden' name='{}' value='{}'>\r\n", openedWith, PresentValues()));
  Write("<div class='row'><div class='col-xs-6'>\r\n");
  WriteOptions();
  Write("</div><div class='col-xs-6'>\r\n");
  WriteReasons();
  Write("</div></div></form>\r\n");
  EndBody();
  EndHtml();
  return TWFhttpResult::done;
}

void TWF_HTTP_HTML_EventLog_Settings::WriteOptions() {
  Panel("Options");
  Write("<div class='panel-body'>\r\n");
  for (const Option& option : options) {
    const TWFparm& parameter = Parm(option.parameter);
    if (option.unit) {
      Write(
          fmt::format("<p><label style='font-weight: normal'>{} <input type='text' name='{}' size='3' "
                      "maxlength='2' value='{}'> {}</label></p>\r\n",
                      option.label, parameter.name(), parameter.GetInt(), option.unit));
    } else {
      Write(
          fmt::format("<div class='checkbox'><label><input type='checkbox' name='{}'{}> {}</label></div>\r\n",
                      parameter.name(), CheckedIf(parameter.IsOn()), option.label));
    }
  }
  Write("<input type='submit' class='btn btn-primary' value='Apply'>\r\n</div>\r\n");
  EndPanel();
}

void TWF_HTTP_HTML_EventLog_Settings::WriteReasons() {
  PanelTable("Reasons");
  Write("<tr><th>Code</th><th style='width: 100%'>Description</th><th>Notes</th></tr>\r\n");
  // The page also has rows for reasons that are not in use yet. These have the code 0, which is shown as an
  // empty field.
  for (int i = 0; const EventReason& reason : TheEventList.GetReasons()) {
    Write(fmt::format(
        "<tr><td><input type='text' name='CODE_{0}' size='2' maxlength='2' value='{1}'></td>\r\n"
        "<td><input type='text' name='DESCRIPTION_{0}' style='width: 100%' maxlength='40' "
        "value='{2}'></td>\r\n"
        "<td class='text-center'><input type='checkbox' name='REMARKS_REQUIRED_{0}'{3}></td></tr>\r\n",
        i++, reason.code != 0 ? fmt::format("{:02}", reason.code) : "", HTTP_EscapeHtml(reason.description),
        CheckedIf(reason.remarksRequired)));
  }
  EndPanelTable();
}

TWFhttpResult TWF_HTTP_XJ_EventsLog::Handle(const TWFhttpRequest& request) {
  SetContentTypeByPath(request);
  // With the argument "dates", each event also has its time as the panel shows it. A client can't work this
  // out, because only the printer knows the time zone of its panel.
  const bool tellsDates = request.GetInt("dates", 0) != 0;
  BeginArray("TWevents");
  // The client can tell from which time on it wants events, and how many it wants at most.
  ForEachEvent(request.GetInt("from_time", 0), request.GetInt("last", allEvents),
               [&](const EventLogRecord& event) {
                 BeginObject("Event");
                 WriteInt("Time", event.time);
                 if (tellsDates) WriteText("Date", TIME_Format(dateAndMinutes, event.time));
                 WriteInt("Code", event.code);
                 if (event.duration != 0) WriteInt("Duration", event.duration);
                 // The position is the media counter at the event.
                 if (event.position != 0) WriteDouble("Meters", event.position);
                 if (!event.description.empty()) WriteText("Description", event.description);
                 if (!event.notes.empty()) WriteText("Notes", event.notes);
                 EndNode();
               });
  EndNode();
  return TWFhttpResult::done;
}
