#pragma once

#include <optional>

#include "platform/can/canopen.h"

namespace plat::canopen {

/// Watches one node, and finds out when the node has failed. Either the master guards the node, which means
/// that it asks the node for its state again and again. Or the node has a heartbeat, which means that it
/// sends its state by itself. This class does not know the bus: its owner tells it what happens, and asks it
/// every few milliseconds what to do.
///
/// A sign of life counts only when it shows the state that the master has commanded. A node that has booted
/// again, or has left the operational state by itself, still sends signs of life, but no process data. So
/// such a node counts as failed.
class Watch {
 public:
  Watch() = default;
  explicit Watch(const Supervision& supervision) : supervision_(supervision) {}

  /// To be called when the master has sent a command to the node. `network_runs` is true once the master has
  /// started all nodes together, by one command. Only from then on does the command `start` begin the watch,
  /// because before that the node is still being set up. A reset ends the watch.
  void commanded(Command command, bool network_runs, Clock::time_point now);
  /// To be called when the node has given a sign of life: a boot-up message, a heartbeat or an answer to
  /// guarding. `message` is its only byte, which holds the node's state.
  void heard(std::uint8_t message, Clock::time_point now);

  /// What the owner has to do: nothing, ask the node for its state, or report that the node has failed.
  enum class Action { none, send_request, report_guarding, report_heartbeat };
  /// Returns what has to be done now. A failure is returned once, and ends the watch.
  [[nodiscard]] Action due(Clock::time_point now);

  /// Returns the state that the node has last shown or was last commanded to take. Returns `unknown` as long
  /// as neither has happened. A failure makes the state unknown again.
  [[nodiscard]] NodeState state() const { return state_; }

 private:
  [[nodiscard]] bool by_heartbeat() const { return supervision_.kind == Supervision::Kind::heartbeat; }

  Supervision supervision_;
  NodeState state_ = NodeState::unknown;
  /// The state that signs of life have to show. None while the node is not watched.
  std::optional<NodeState> expected_;
  /// Guarding: when the next request is due. Heartbeat: when the wait for the next heartbeat is over.
  Clock::time_point due_;
  int unanswered_ = 0;  ///< how many requests in a row had no answer
  /// The toggle bit of the last answer to guarding. An answer with the same bit again does not count.
  std::optional<bool> last_toggle_;
};

}  // namespace plat::canopen
