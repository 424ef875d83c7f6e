#pragma once

#include <optional>

#include "platform/can/canopen.h"

namespace plat::canopen {

/// Watches one node by guarding or by its heartbeat, and finds out when the node has failed. This class does
/// not know the bus: its owner tells it what happens, and asks it every few milliseconds what to do.
///
/// A sign of life counts only when it shows the state that the master has commanded. A node that has booted
/// again, or has left the operational state by itself, still sends signs of life, but no process data.
class Watch {
 public:
  Watch() = default;
  explicit Watch(const Supervision& supervision) : supervision_(supervision) {}

  /// To be called when the master has sent a command to the node. `network_runs` is true once the master has
  /// started all nodes at once. From then on a start begins the watch; before, the node is still being set
  /// up. A reset ends the watch.
  void commanded(Command command, bool network_runs, Clock::time_point now);
  /// To be called with the byte of a boot-up message, a heartbeat or an answer to guarding.
  void heard(std::uint8_t message, Clock::time_point now);

  /// What the owner has to do: nothing, ask the node for its state, or report that the node has failed.
  enum class Action { none, send_request, report_guarding, report_heartbeat };
  /// Returns what has to be done now. A failure is returned once, and ends the watch.
  [[nodiscard]] Action due(Clock::time_point now);

  /// Returns the state that the node has last shown or was last commanded to take. The state is unknown
  /// before that, and after a failure.
  [[nodiscard]] NodeState state() const { return state_; }

 private:
  [[nodiscard]] bool by_heartbeat() const { return supervision_.kind == Supervision::Kind::heartbeat; }

  Supervision supervision_;
  NodeState state_ = NodeState::unknown;
  /// What signs of life have to show. None while the node is not watched.
  std::optional<NodeState> expected_;
  /// Guarding: when the next request is due. Heartbeat: when the wait for the next heartbeat is over.
  Clock::time_point due_;
  int unanswered_ = 0;               ///< how many requests in a row had no answer
  std::optional<bool> last_toggle_;  ///< the toggle bit of the last answer to guarding
};

}  // namespace plat::canopen
