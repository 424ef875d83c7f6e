#include "pages/settings/system_settings.h"

#include "frameworklib/core/accounts.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/core/write_filter.h"
#include "machine/log_channels.h"
#include "platform/clock.h"
#include "platform/computer.h"
#include "platform/processes/process.h"
#include "printing/network.h"

namespace {

constexpr std::int64_t secondsPerDay = 24 * 3600;

/// Returns what the operator has typed into the field of the date or the time. A date is returned as the
/// moment at which this day begins in local time, in seconds since 1970, and a time as the seconds since
/// midnight. Also empties the field's parameter, because the field shows the running clock and keeps no
/// entry.
std::int64_t TakeEntry(ParmHandle field) {
  const auto value = static_cast<std::int64_t>(Parm(field).GetDouble());
  Parm(field).SetText("");
  return value;
}

/// Sets the computer's clock, and logs a failure. `control` is the name of the edited field, for the log.
/// `midnight` is the beginning of the day in UTC, in seconds since 1970. `timeOfDay` is in seconds too.
void SetClock(const char* control, std::int64_t midnight, std::int64_t timeOfDay) {
  const plat::RunResult result = plat::set_computer_clock(midnight + timeOfDay);
  if (result.succeeded()) return;
  const int error =
      result.outcome == plat::RunResult::Outcome::exited ? static_cast<int>(result.exit_code) : -1;
  TWFlogger::Printf(AutomatLog(), "%s: SetSystemTime() failed err=%d", control, error);
}

/// Answers the field of the date: changes the day, and keeps the time of day.
void SetDate() {
  const std::int64_t entry = TakeEntry("ClockDate");
  // The program sets only the clock of the machine's own panel computer. WriteFilter_EmbeddedEdition returns
  // true there. An entry of 0 means that the field was left empty.
  if (!WriteFilter_EmbeddedEdition() || entry == 0) return;
  // TakeEntry returns the beginning of the day in local time. But the panel computer's clock holds the
  // operator's local time as if that were UTC, so the same day is set as a day in UTC.
  const plat::Calendar day = plat::calendar(entry, plat::Zone::local);
  SetClock("ID_DATE", plat::seconds_of({day.year, day.month, day.day}, plat::Zone::utc),
           plat::now().seconds % secondsPerDay);
}

/// Answers the field of the time: changes the time of day, and keeps the day.
void SetTime() {
  // An empty entry also counts 0 seconds, but must not set the clock to midnight.
  const bool isEntered = !Parm("ClockTime").GetText().empty();
  const std::int64_t entry = TakeEntry("ClockTime");
  // The program sets only the clock of the machine's own panel computer. WriteFilter_EmbeddedEdition returns
  // true there.
  if (!WriteFilter_EmbeddedEdition() || !isEntered) return;
  TWFlogger::Printf(AutomatLog(), "ID_TIME: %d", static_cast<int>(entry));
  // The panel computer's clock holds the operator's local time as if that were UTC. So the time that he has
  // entered is set as it is.
  SetClock("ID_TIME", plat::now().seconds / secondsPerDay * secondsPerDay, entry);
}

/// Answers a change of the network's settings. On the machine's own panel computer, the network port for
/// print data then gets its new address.
void RestartNetwork() {
  NETW_Start();
}

}  // namespace

void UI_PAGE_SystemSettings::Declare(PageBuilder& page) {
  int row = 0;
  // Adds a row with a caption and a field. `level` is the access level that the operator needs for the field.
  const auto field = [&](ControlId id, const char* caption, int level = levelNone) {
    const double y = 0.7 * (row + 1);
    // Layout files know the captions by the name "label++".
    page.Add(ID_TEXT1.Named("label++")[row++], caption, UI_RIGHT | UI_FONT_MEDIUM, {1.45, y, 3, 0.55});
    page.Add(id, caption, UI_EDIT | UI_LEFT | UI_FONT_NONE | UI_LEVEL(level), {4.5, y, 2, 0.55});
  };

  page.Embed("MenuSettings", ID_SYSTEM_SETTINGS);  // the menu, with this page's button selected
  field(ID_LANGUAGE, "<Language>");
  field(ID_PRINTERNAME, "<Printer name>");
  field(ID_IPADDRESS, "<IP address>");
  field(ID_NETMASK, "<Network mask>");
  field(ID_GATEWAY, "<Gateway>");
  field(ID_NAVIGO, "<Connection type>", levelAdministrator);
  field(ID_DATE, "<Current date>");
  field(ID_TIME, "<Current time>");
  if (UserLevel() == levelDeveloper) field(ID_SKIN, "<User interface skin>");
}

void UI_PAGE_SystemSettings::Refresh(bool /*timerTick*/) {
  const std::int64_t now = plat::now().seconds;
  std::string date = TIME_Format(timeDateLongYear, now);
  date.pop_back();  // TIME_Format puts a blank behind the date, for a time that could follow
  GetWidget(ID_DATE).ShowText(date);
  GetWidget(ID_TIME).ShowText(TIME_Format(timeOfDay, now));
}

bool UI_PAGE_SystemSettings::OnCommand(const TWFcommand& command) {
  // The field of the gateway has no row here. A new gateway takes effect only with the next change of the
  // address, the mask or the connection type, or with the program's next start.
  const CommandTable table = {
      {FromTo(ID_IPADDRESS, ID_NETMASK), atOnce, RestartNetwork},
      {ID_NAVIGO, atOnce, RestartNetwork},
      {ID_DATE, atOnce, SetDate},
      {ID_TIME, atOnce, SetTime},
      {ID_SKIN, atOnce, [] { ThePanel->SetSkin(Parm("Settings.Skin").GetText()); }},
  };
  return RunCommand(command, table);
}
