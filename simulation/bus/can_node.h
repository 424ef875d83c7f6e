#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/can/port.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"
#include "simulation/bus/node.h"

namespace sim {

/// Puts nodes onto the CAN bus of the setting `can`, where they follow CANopen: network management, boot-up,
/// heartbeat or guarding, object transfers, process data on change, on sync and on request, emergencies.
/// A node that has been guarded leaves the operational state when its master does not ask for it any more
/// during its life time. The nodes live on a thread of their own until this object is destroyed, in real time
/// also while a test holds the clock. They do not hear each other.
class CanNodes {
 public:
  /// Throws std::runtime_error when there is no such bus.
  explicit CanNodes(const std::vector<std::shared_ptr<Node>>& nodes);
  ~CanNodes();

  /// The nodes take what is on the bus and have a pass, on the caller's thread. For whoever moves the clock
  /// and cannot wait for their own passes, which go on.
  void turn();

  /// A fault switch: sees each frame that a node is about to send, in a pass of the nodes. It may change the
  /// frame, hold the nodes up, or drop the frame by returning false. Empty: no fault. Any thread may call.
  using Tampering = std::function<bool(plat::CanFrame& frame)>;
  void tamper(Tampering tampering) { tampering_.set(std::move(tampering)); }

 private:
  class Station;

  void live();
  // These want pass_mutex_ held.
  void run_stations();
  void take_frames();
  void send(plat::CanFrame frame);
  [[nodiscard]] std::optional<plat::CanFrame> next_frame();

  std::mutex pass_mutex_;
  std::unique_ptr<plat::CanPort> port_;
  plat::Guarded<Tampering> tampering_;
  std::vector<std::unique_ptr<Station>> stations_;
  plat::Event end_{plat::Event::Reset::manual};
  plat::Thread thread_;
};

}  // namespace sim
