#include "printing/network.h"

#include <mutex>
#include <string>
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"
#include "frameworklib/http/server.h"
#include "model/machine_info.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/network/socket.h"

namespace {

constexpr int dryerWebPort = 8082;

std::mutex serverMutex;  ///< the boot thread and the operator may start it at the same time
bool wasStarted = false;

struct PortAddress {
  std::string address, mask, gateway;  ///< the last may be empty
};

bool IsDotted(const std::string& text) {
  return plat::Endpoint::parse(text, 0).has_value();
}

void SetDataPortAddress() {
  // The stored values, not what an operator is still typing.
  const auto stored = [](ParmHandle parameter) { return Parm(parameter).Format(TWFparm::forFile); };
  PortAddress port = {stored("Settings.Network.Address"), stored("Settings.Network.SubNetMask"),
                      stored("Settings.Network.Gateway")};
  if (port.address.empty() || port.mask.empty()) return;
  if (Parm("Devices.Enable.Navigo").IsOn()) port = {"4.1.1.1", "255.255.255.0", ""};

  // Browsers and backups can set these texts.
  if (!IsDotted(port.address) || !IsDotted(port.mask) || !(port.gateway.empty() || IsDotted(port.gateway))) {
    TWFlogger::Printf(0, "Data port: address, mask or gateway is no IPv4 address");
  } else if (!SYS_SetIpAddress(dataPortAdapter, port.address, port.mask, port.gateway)) {
    TWFlogger::Printf(0, "Data port: cannot set the address %s", port.address.c_str());
  }
}

}  // namespace

bool NETW_Start() {
  const std::scoped_lock lock(serverMutex);
  // A port that accepts would look to its sender like a job that was delivered.
  if (!std::exchange(wasStarted, true))
    TWFlogger::Printf(0, "No port for a RIP is opened: no print data is taken");
  if (WriteFilter_EmbeddedEdition()) SetDataPortAddress();
  if (!StartWebServer("/", webPort)) return false;
  if (MODEL_GetOption() == dryerProgram) SetWebForward("/calorx/", "127.0.0.1", dryerWebPort);
  return true;
}

void NETW_Stop() {
  const std::scoped_lock lock(serverMutex);
  StopWebServer();
}
