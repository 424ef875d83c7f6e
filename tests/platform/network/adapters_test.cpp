/*
 * Checks how adapter names lead to network interfaces through "adapter." settings, and which
 * system commands setting an address runs. SystemCommands puts scripts in place of the real
 * commands and records their calls, so no interface is changed.
 */
#include "platform/network/adapters.h"

#include <gtest/gtest.h>

#include "platform/settings.h"
#include "support/host/system_commands.h"

TEST(Adapter, IsFoundByNameOrBeginning) {
  const plat::SettingOverride unplugged("adapter.DataPort 1", "no-such-if");
  const plat::SettingOverride present("adapter.DataPort 2", "lo");
  // Without a star the whole name must match, and a matching name is still not found while its
  // interface is absent. The star search passes over "DataPort 1" for that reason.
  EXPECT_FALSE(plat::find_adapter("DataPort"));
  EXPECT_FALSE(plat::find_adapter("DataPort 1"));
  EXPECT_FALSE(plat::find_adapter("Other*"));
  const auto adapter = plat::find_adapter("DataPort*");
  ASSERT_TRUE(adapter);
  EXPECT_EQ(adapter->name, "DataPort 2");
  EXPECT_EQ(adapter->interface, "lo");
}

TEST(Adapter, GetsACheckedAddressOnThePanelComputer) {
  const plat::Adapter adapter{.name = "DataPort", .interface = "eth7"};
  const SystemCommands system({{"ip", "exit 0"}, {"networkctl", "exit 3"}});
  EXPECT_FALSE(plat::set_adapter_address(adapter, "4.1.1.1", "255.255.255.0", ""));
  const plat::SettingOverride panel("panel_computer", "on");
  // An incomplete address, extra words that would reach the command line, a mask with a gap, and
  // missing or malformed parts. Each must be turned down before a command runs.
  const char* const refused[][3] = {
      {"4.1.1", "255.255.255.0", ""},       {"4.1.1.1 dev lo", "255.255.255.0", ""},
      {"4.1.1.1", "255.0.255.0", ""},       {"4.1.1.1", "", ""},
      {"4.1.1.1", "255.255.255.0", "none"}, {"", "", ""},
  };
  for (const auto& [address, mask, gateway] : refused)
    EXPECT_FALSE(plat::set_adapter_address(adapter, address, mask, gateway)) << address << mask << gateway;
  EXPECT_EQ(system.calls(), "");

  EXPECT_TRUE(plat::set_adapter_address(adapter, "4.1.1.1", "255.255.252.0", "4.1.1.9"));
  // False because the networkctl script exits with 3.
  EXPECT_FALSE(plat::set_adapter_address(adapter, "dhcp", "", ""));
  EXPECT_EQ(system.calls(),
            "ip -4 address flush dev eth7\n"
            "ip address add 4.1.1.1/22 dev eth7\n"
            "ip link set dev eth7 up\n"
            "ip route replace default via 4.1.1.9 dev eth7 metric 2000\n"
            "networkctl reconfigure eth7\n");
}
