#pragma once

#include <optional>

#include "platform/can/canopen.h"

namespace plat::canopen {

/// The supervision of one node, by guarding or by its heartbeat. It knows no bus: its owner tells it what
/// happens, and asks it every few milliseconds what to do.
///
/// A sign of life counts only when it shows the state that the master commanded. A node that booted again, or
/// left operation by itself, still answers, but its process data stand still.
class Watch {
 public:
  Watch() = default;
  explicit Watch(const Supervision& supervision) : supervision_(supervision) {}

  /// A start begins the watch, but only while the network runs: before, the node is still being set up. A
  /// reset ends it.
  void commanded(Command command, bool network_runs, Clock::time_point now);
  /// The byte of a boot-up, a heartbeat or an answer to guarding.
  void heard(std::uint8_t message, Clock::time_point now);

  enum class Action { none, send_request, report_guarding, report_heartbeat };
  /// A failure is reported once, and ends the watch.
  [[nodiscard]] Action due(Clock::time_point now);

  /// The node's state as last heard or commanded; unknown after a failure.
  [[nodiscard]] NodeState state() const { return state_; }

 private:
  [[nodiscard]] bool by_heartbeat() const { return supervision_.kind == Supervision::Kind::heartbeat; }

  Supervision supervision_;
  NodeState state_ = NodeState::unknown;
  std::optional<NodeState> expected_;  ///< none: not watched
  Clock::time_point due_;              ///< of the next request; the end of the wait for a heartbeat
  int unanswered_ = 0;
  std::optional<bool> last_toggle_;
};

}  // namespace plat::canopen
