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

/// The port at which the dryer's program has its own web server, on the same computer.
constexpr int dryerWebPort = 8082;

/// Held while the web server is started or stopped, because the boot thread and the operator may do so at the
/// same time.
std::mutex serverMutex;
bool wasStarted = false;  ///< NETW_Start was called before

/// The address of the data port. `gateway` is empty when there is none.
struct PortAddress {
  std::string address, mask, gateway;
};

/// Returns true for an IPv4 address such as "192.168.1.10".
bool IsDotted(const std::string& text) {
  return plat::Endpoint::parse(text, 0).has_value();
}

/// Gives the data port its address from the parameters, or a fixed one if a Navigo unit is used. In both
/// cases does nothing while the parameters name no address or no mask.
void SetDataPortAddress() {
  // An operator may be typing a new value at this moment. Then the old value is read.
  const auto stored = [](ParmHandle parameter) { return Parm(parameter).Format(TWFparm::forFile); };
  PortAddress port = {stored("Settings.Network.Address"), stored("Settings.Network.SubNetMask"),
                      stored("Settings.Network.Gateway")};
  if (port.address.empty() || port.mask.empty()) return;
  // Print data can also come through a Navigo unit. The data port then has this fixed address in the unit's
  // own network.
  if (Parm("Devices.Enable.Navigo").IsOn()) port = {"4.1.1.1", "255.255.255.0", ""};

  // Browsers and backups can set any text here, so the texts are checked before the system gets them.
  if (!IsDotted(port.address) || !IsDotted(port.mask) || !(port.gateway.empty() || IsDotted(port.gateway))) {
    TWFlogger::Printf(0, "Data port: address, mask or gateway is no IPv4 address");
  } else if (!SYS_SetIpAddress(dataPortAdapter, port.address, port.mask, port.gateway)) {
    TWFlogger::Printf(0, "Data port: cannot set the address %s", port.address.c_str());
  }
}

}  // namespace

bool NETW_Start() {
  const std::scoped_lock lock(serverMutex);
  // A RIP is the software that makes print data of images. The program can't take such data, so it opens no
  // port for them. Otherwise the RIP would believe that its job has arrived.
  if (!std::exchange(wasStarted, true))
    TWFlogger::Printf(0, "No port for a RIP is opened: no print data is taken");
  // WriteFilter_EmbeddedEdition returns true on the panel computer.
  if (WriteFilter_EmbeddedEdition()) SetDataPortAddress();
  if (!StartWebServer("/", webPort)) return false;  // the paths that it answers begin with "/"
  // Browsers reach the web server of the dryer's program under this path.
  if (MODEL_GetOption() == dryerProgram) SetWebForward("/calorx/", "127.0.0.1", dryerWebPort);
  return true;
}

void NETW_Stop() {
  const std::scoped_lock lock(serverMutex);
  StopWebServer();
}
