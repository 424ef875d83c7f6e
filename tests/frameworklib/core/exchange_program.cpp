// One of two programs that exchange their objects, for the test that starts both:
//   exchange_program NODE PORT PEER_NODE PEER_PORT VALUE
// Offers a variable and a parameter with the given value and says what it sees of its peer's.

#include <cstdio>
#include <cstdlib>

#include "frameworklib/core/app.h"
#include "frameworklib/core/exchange/share.h"
#include "frameworklib/core/exchange/shared_variable.h"
#include "frameworklib/core/parameters/parm.h"
#include "platform/clock.h"
#include "platform/settings.h"

namespace {

void Say(const std::string& line) {
  std::puts(line.c_str());
  std::fflush(stdout);
}

struct Program : TWFapp {
  bool SetError(const TWFerrorEvent& event) override {
    Say("error " + std::to_string(event.code) + " " + std::to_string(event.sub1));
    return false;
  }
};

TWFvar<int> value, written, peerValue, peerWritten;

}  // namespace

int main(int count, char** arguments) {
  if (count != 6) return 2;
  const int node = std::atoi(arguments[1]);
  const int peerNode = std::atoi(arguments[3]);
  const int ownValue = std::atoi(arguments[5]);
  const plat::SettingOverride port("port." + std::to_string(51666 + node), arguments[2]);
  const plat::SettingOverride peerPort("port." + std::to_string(51666 + peerNode), arguments[4]);

  Program program;
  TWFparm setting("", 0, ownValue, 0, TWFunbound<double>, 0, "%.1lf");
  TWFparm peerSetting("", 0, 0, 0, TWFunbound<double>, 0, "%.1lf");
  TWFshare::ExportVariable("Value", value, false);
  TWFshare::ExportVariable("Written", written, true);
  TWFshare::ExportParm("Setting", setting, false);
  value.Set(ownValue);

  TWFshare server;
  if (!server.StartServer(node)) return 1;
  TWFshare client;
  client.SubscribeVariable("Value", peerValue, false);
  client.SubscribeVariable("Written", peerWritten, true);
  client.SubscribeParm("Setting", peerSetting, false);
  client.StartClient("peer", peerNode, true, 0);

  std::string said;
  for (int round = 1;; ++round) {
    // A new number each time: a value that stays the same is not sent.
    peerWritten.Set(round % 1000 * 1000 + ownValue);
    const std::string seen = "value " + std::to_string(peerValue.Value()) + " setting " +
                             peerSetting.Format(TWFparm::forDisplay) + " written " +
                             std::to_string(written.Value() % 1000);
    if (seen != said) Say(said = seen);
    plat::sleep_ms(10);
  }
}
