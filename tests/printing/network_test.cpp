/*
 * Starts the program's network part and checks which system commands it runs, which port its web
 * server keeps and where it passes requests on. The fixture records the calls of ip and
 * networkctl, so the tests read the commands as text. Settings and parameters have to be in place
 * before a start, because each test changes them first and then starts again to see the effect.
 */
#include "printing/network.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/http/web.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/settings.h"
#include "support/host/system_commands.h"

using testing::HasSubstr;
using testing::Not;

namespace {

class Network : public testing::Test {
 protected:
  // This runs before the members are destroyed, so the network stops while the application, the
  // parameters and the overrides still exist.
  ~Network() override { NETW_Stop(); }

  /// The system's commands that a start runs.
  std::string Start() {
    // The record grows with each start, so only what follows the earlier length belongs to this
    // one.
    const std::size_t before = system_.calls().size();
    EXPECT_TRUE(NETW_Start());
    return system_.calls().substr(before);
  }

 private:
  const SystemCommands system_{{"ip", "exit 0"}, {"networkctl", "exit 0"}};
  // Port 0 lets the system pick a free port, which WebServerPort() then tells.
  const plat::SettingOverride port_{"port.80", "0"};
  const plat::SettingOverride adapter_{"adapter.DataPort 1", "lo"};
  TWFapp app_;
  const ParameterCatalogue parameters_;
};

TEST_F(Network, GivesTheDataPortItsAddressOnThePanelComputerOnly) {
  EXPECT_EQ(Start(), "");
  const int port = WebServerPort();

  const plat::SettingOverride panel("panel_computer", "on");
  Parm("Settings.Network.Gateway").SetText("192.168.4.1");
  // The space after the gateway keeps a longer address with the same beginning from matching.
  EXPECT_THAT(Start(),
              testing::AllOf(HasSubstr("add 192.168.4.101/24 dev lo"), HasSubstr("via 192.168.4.1 ")));
  Parm("Devices.Enable.Navigo").SetInt(1);
  EXPECT_THAT(Start(), testing::AllOf(HasSubstr("add 4.1.1.1/24 dev lo"), Not(HasSubstr("via"))));
  EXPECT_EQ(WebServerPort(), port) << "the server goes on";
}

TEST_F(Network, HandsNothingButAddressesToTheSystem) {
  const plat::SettingOverride panel("panel_computer", "on");
  for (TWFparm* parameter : {&Parm("Settings.Network.Address"), &Parm("Settings.Network.SubNetMask"),
                             &Parm("Settings.Network.Gateway")}) {
    // Only one parameter is bad at a time, as each is reset before the next text. The texts try a
    // word, a second command, an option and an address with a part too few.
    for (const char* text : {"dhcp", "1.2.3.4; reboot", "-batch", "1.2.3"}) {
      parameter->SetText(text);
      EXPECT_THAT(Start(), testing::AllOf(Not(HasSubstr(std::string(text) + "/")), Not(HasSubstr("reboot")),
                                          Not(HasSubstr("batch")), Not(HasSubstr("networkctl"))))
          << parameter->name();
      parameter->ResetToDefault();
    }
  }
}

TEST_F(Network, PassesTheDryersPagesOnToItsProgram) {
  plat::TcpListener dryer;
  ASSERT_EQ(dryer.listen({.address = 0x7f000001, .port = 0}, 1), plat::TcpListener::Failure::none);
  // The listener got its port from the system, so the setting can be filled only after listen().
  const plat::SettingOverride dryerPort("port.8082", std::to_string(dryer.local_endpoint().port));
  Parm("Options.EnableDryer").SetInt(dryerProgram);
  Start();
  Client browser(WebServerPort());
  browser.Send("GET /calorx/info.html HTTP/1.1\r\n\r\n");
  EXPECT_THAT(Client(dryer.accept()).ReadTo("\r\n"), HasSubstr("GET /calorx/info.html"));
}

}  // namespace
