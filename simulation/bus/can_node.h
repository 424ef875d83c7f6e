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

/// Puts nodes onto the CAN bus that the host setting `can` names. The nodes follow CANopen there: they obey
/// commands, report that they have booted, send heartbeats or answer their master's guarding, let their
/// objects be read and written, and exchange process data and emergencies.
///
/// A master guards a node by asking for its state again and again. When the master stops asking, the node
/// leaves the operational state after a time that the master has set, the life time. The nodes live on a
/// thread of their own until this object is destroyed. Their heartbeats and the guarding follow real time,
/// even while a test holds the program's clock. The nodes do not hear each other.
class CanNodes {
 public:
  /// Throws std::runtime_error when the bus cannot be had.
  explicit CanNodes(const std::vector<std::shared_ptr<Node>>& nodes);
  ~CanNodes();

  /// Lets all nodes take what is on the bus, and then work once, on the caller's thread. This is for whoever
  /// moves the clock in steps, and cannot wait after each step until the nodes' own thread has run. That
  /// thread goes on all the same.
  void turn();

  /// A function that plays a fault. It sees each frame that a node is about to send, on the thread that lets
  /// the nodes work. It may change the frame, hold the nodes up, or return false to drop the frame.
  using Tampering = std::function<bool(plat::CanFrame& frame)>;
  /// Begins a fault, or ends it with an empty function. Any thread may call.
  void tamper(Tampering tampering) { tampering_.set(std::move(tampering)); }

 private:
  class Station;

  /// The body of the nodes' thread, which lets the nodes work about every millisecond.
  void live();
  // Whoever calls one of the next four functions must hold pass_mutex_.
  /// Lets each node work once, and sends what the nodes have to say.
  void run_stations();
  /// Hands all frames that are on the bus to the nodes.
  void take_frames();
  /// Sends a frame of a node, unless the function given to tamper() drops the frame.
  void send(plat::CanFrame frame);
  /// Returns the next frame on the bus, or nothing when there is none.
  [[nodiscard]] std::optional<plat::CanFrame> next_frame();

  std::mutex pass_mutex_;  ///< held while the nodes work
  std::unique_ptr<plat::CanPort> port_;
  plat::Guarded<Tampering> tampering_;
  std::vector<std::unique_ptr<Station>> stations_;
  plat::Event end_{plat::Event::Reset::manual};
  plat::Thread thread_;
};

}  // namespace sim
