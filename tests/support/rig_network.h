#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/fieldbus.h"
#include "platform/clock.h"
#include "simulation/bus/node.h"

/// The CAN buses of a Rig: simulated nodes right behind the drivers' devices, without a thread or a socket.
/// It stands where the CANopen interface and the gateways do, and starts, watches and stops nodes as they do.
class RigNetwork {
 public:
  explicit RigNetwork(plat::TestClock& clock);
  ~RigNetwork();

  /// The program's kinds of bus, with this network in place of those two.
  [[nodiscard]] std::vector<ACC_BUSKIND> Kinds();
  void Attach(std::string_view address, std::shared_ptr<sim::Node> node);
  /// Moves the clock, lets each node work once, and delivers what it says.
  void Pass(int ms);

  /// Stands for the transfer of a firmware package to a node; false lets it fail.
  std::function<bool(sim::Node& node, const std::string& path)> onFirmware;

 private:
  class Bus;
  class Device;
  struct Station;

  [[nodiscard]] Station& At(std::string_view address);

  plat::TestClock& clock_;
  std::map<std::string, std::unique_ptr<Station>, std::less<>> stations_;  ///< by address
};
