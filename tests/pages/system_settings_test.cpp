/*
 * Changes the clock and the network address on the system settings page and checks which system
 * commands result. SystemCommands answers for the named programs and records their calls, so the
 * computer itself isn't changed.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "pages/pages_fixture.h"
#include "printing/network.h"
#include "support/host/system_commands.h"

namespace {

TEST_F(PagesTest, DateAndTimeAreSetOneByOneOnThePanelComputerOnly) {
  const SystemCommands system{{"date", "exit 0"}};
  const auto at = [](plat::Calendar time) { return plat::seconds_of(time, plat::Zone::utc); };
  const auto call = [&](plat::Calendar time) {
    return "date --utc --set=@" + std::to_string(at(time)) + "\n";
  };
  // The clock stands at 4 March 2025, 20:15:00. Typing a time keeps that date, and typing 101226
  // as day, month and year keeps 20:15:00. The recorded command sets nothing, so the page later
  // shows the old date and one second more.
  clock.set_wall({at({2025, 3, 4, 20, 15, 0})});
  Show("SystemSettings");
  EXPECT_FALSE(IsShown(ID_SKIN));
  Tap(ID_TIME, {"073015"});
  EXPECT_EQ(system.calls(), "");

  const plat::SettingOverride panelComputer("panel_computer", "on");
  Tap(ID_TIME, {"073015"});
  Tap(ID_DATE, {"101226"});
  EXPECT_EQ(system.calls(), call({2025, 3, 4, 7, 30, 15}) + call({2026, 12, 10, 20, 15, 0}));
  Pass(1000);
  EXPECT_EQ(Widget(ID_DATE).GetValueText(), "04/03/2025");
  EXPECT_EQ(Widget(ID_TIME).GetValueText(), "20:15:01");
}

TEST_F(PagesTest, ANewAddressIsGivenToTheDataPortAndAGatewayWaitsForIt) {
  const SystemCommands system{{"ip", "exit 0"}, {"networkctl", "exit 0"}};
  const plat::SettingOverride port("port.80", "0"), adapter("adapter.DataPort 1", "lo");
  const plat::SettingOverride panelComputer("panel_computer", "on");
  Show("SystemSettings");
  // A gateway alone runs no command; it is kept until the address arrives, and then both are set.
  Tap(ID_GATEWAY, {"192.168.4.1"});
  EXPECT_EQ(system.calls(), "");
  Tap(ID_IPADDRESS, {"192.168.4.7"});
  EXPECT_THAT(system.calls(),
              testing::AllOf(testing::HasSubstr("192.168.4.7/24"), testing::HasSubstr("via 192.168.4.1")));
  NETW_Stop();
}

}  // namespace
