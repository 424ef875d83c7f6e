#include "platform/can/canopen_watch.h"

#include <utility>

namespace plat::canopen {

namespace {

/// The bit that a node has to change with each answer to guarding.
constexpr std::uint8_t toggle_bit = 0x80;

/// Returns the state that the command leads to.
NodeState state_after(Command command) {
  switch (command) {
    case Command::start:
      return NodeState::operational;
    case Command::stop:
      return NodeState::stopped;
    case Command::enter_pre_operational:
      return NodeState::pre_operational;
    default:
      // Both resets make the node boot.
      return NodeState::booting;
  }
}

}  // namespace

void Watch::commanded(Command command, bool network_runs, Clock::time_point now) {
  state_ = state_after(command);
  // A `time` of 0 means that the node is not to be watched. For guarding, a `life_time_factor` of 0 means the
  // same.
  const bool is_wanted =
      supervision_.time.count() > 0 && (by_heartbeat() || supervision_.life_time_factor > 0);
  const bool begins = command == Command::start && network_runs && is_wanted;
  const bool was_reset = state_ == NodeState::booting;
  // `expected_` holds the state that a watched node has to show, and is empty for any other node. A node that
  // is already watched stays watched, unless this command resets the node.
  const bool is_watched = begins || expected_.has_value();
  if (was_reset || !is_watched) {
    expected_.reset();  // the node is not watched from now on
    return;
  }
  // A command that changes nothing gives the node no more time. Otherwise a node that has failed could go
  // unnoticed while the command is repeated again and again.
  if (expected_ == state_) return;
  // Messages that are still on their way show the former state. So the node gets its full time anew.
  expected_ = state_;
  due_ = now + supervision_.time;
  unanswered_ = 0;
  last_toggle_.reset();
}

void Watch::heard(std::uint8_t message, Clock::time_point now) {
  const auto shown = static_cast<NodeState>(message & ~toggle_bit);
  const bool toggle = (message & toggle_bit) != 0;
  // After its boot-up message a node enters the pre-operational state by itself.
  state_ = shown == NodeState::booting ? NodeState::pre_operational : shown;
  // `expected_` is the state that the master has commanded. A watched node that shows another state counts as
  // silent. For a node that is not watched `expected_` is empty, so the function ends here, too.
  if (shown != expected_) return;
  // A heartbeat begins the wait for the next heartbeat. As the CANopen standard demands, an answer to
  // guarding counts only when its toggle bit has changed since the last answer.
  if (by_heartbeat()) {
    due_ = now + supervision_.time;
  } else if (std::exchange(last_toggle_, toggle) != toggle) {
    unanswered_ = 0;
  }
}

Watch::Action Watch::due(Clock::time_point now) {
  if (!expected_ || now < due_) return Action::none;
  // A missing heartbeat is a failure at once. A guarded node fails only when `life_time_factor` requests in a
  // row had no answer.
  if (by_heartbeat() || unanswered_ >= supervision_.life_time_factor) {
    expected_.reset();
    state_ = NodeState::unknown;
    return by_heartbeat() ? Action::report_heartbeat : Action::report_guarding;
  }
  // The request counts as unanswered until heard() gets the answer.
  ++unanswered_;
  due_ = now + supervision_.time;
  return Action::send_request;
}

}  // namespace plat::canopen
