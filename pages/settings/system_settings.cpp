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

/// The clock's fields keep nothing.
std::int64_t TakeEntry(ParmHandle field) {
  const auto value = static_cast<std::int64_t>(Parm(field).GetDouble());
  Parm(field).SetText("");
  return value;
}

void SetClock(const char* control, std::int64_t midnight, std::int64_t timeOfDay) {
  const plat::RunResult result = plat::set_computer_clock(midnight + timeOfDay);
  if (result.succeeded()) return;
  const int error =
      result.outcome == plat::RunResult::Outcome::exited ? static_cast<int>(result.exit_code) : -1;
  TWFlogger::Printf(AutomatLog(), "%s: SetSystemTime() failed err=%d", control, error);
}

void SetDate() {
  const std::int64_t entry = TakeEntry("ClockDate");
  if (!WriteFilter_EmbeddedEdition() || entry == 0) return;
  const plat::Calendar day = plat::calendar(entry, plat::Zone::local);
  SetClock("ID_DATE", plat::seconds_of({day.year, day.month, day.day}, plat::Zone::utc),
           plat::now().seconds % secondsPerDay);
}

void SetTime() {
  // An entry that was left empty is not midnight.
  const bool isEntered = !Parm("ClockTime").GetText().empty();
  const std::int64_t entry = TakeEntry("ClockTime");
  if (!WriteFilter_EmbeddedEdition() || !isEntered) return;
  TWFlogger::Printf(AutomatLog(), "ID_TIME: %d", static_cast<int>(entry));
  SetClock("ID_TIME", plat::now().seconds / secondsPerDay * secondsPerDay, entry);
}

void RestartNetwork() {
  NETW_Start();
}

}  // namespace

void UI_PAGE_SystemSettings::Declare(PageBuilder& page) {
  int row = 0;
  const auto field = [&](ControlId id, const char* caption, int level = levelNone) {
    const double y = 0.7 * (row + 1);
    page.Add(ID_TEXT1.Named("label++")[row++], caption, UI_RIGHT | UI_FONT_MEDIUM, {1.45, y, 3, 0.55});
    page.Add(id, caption, UI_EDIT | UI_LEFT | UI_FONT_NONE | UI_LEVEL(level), {4.5, y, 2, 0.55});
  };

  page.Embed("MenuSettings", ID_SYSTEM_SETTINGS);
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
  date.pop_back();  // the blank before a time
  GetWidget(ID_DATE).ShowText(date);
  GetWidget(ID_TIME).ShowText(TIME_Format(timeOfDay, now));
}

bool UI_PAGE_SystemSettings::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {FromTo(ID_IPADDRESS, ID_NETMASK), atOnce, RestartNetwork},
      {ID_NAVIGO, atOnce, RestartNetwork},
      {ID_DATE, atOnce, SetDate},
      {ID_TIME, atOnce, SetTime},
      {ID_SKIN, atOnce, [] { ThePanel->SetSkin(Parm("Settings.Skin").GetText()); }},
  };
  return RunCommand(command, table);
}
