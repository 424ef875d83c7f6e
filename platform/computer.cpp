/*
 * Starts the system's own commands for restart, power-off and clock, each only after the setting
 * allows it.
 */
#include "platform/computer.h"

#include <string>

#include "platform/settings.h"

namespace plat {

bool restart_computer() {
  return setting_is_on("panel_computer") && run({"systemctl", "reboot"}).succeeded();
}

bool power_off_computer() {
  return setting_is_on("panel_computer") && run({"systemctl", "poweroff"}).succeeded();
}

RunResult set_computer_clock(std::int64_t seconds) {
  if (!setting_is_on("panel_computer")) return {RunResult::Outcome::not_permitted};
  // The @ makes `date` read a count of seconds: @86400 is 1970-01-02 00:00 UTC.
  return run({"date", "--utc", "--set=@" + std::to_string(seconds)});
}

}  // namespace plat
