#include "platform/can/canopen_watch.h"

#include <utility>

namespace plat::canopen {

namespace {

/// A node changes this bit from one answer to guarding to the next.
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
      return NodeState::booting;
  }
}

}  // namespace

void Watch::commanded(Command command, bool network_runs, Clock::time_point now) {
  state_ = state_after(command);
  const bool is_wanted =
      supervision_.time.count() > 0 && (by_heartbeat() || supervision_.life_time_factor > 0);
  const bool begins = command == Command::start && network_runs && is_wanted;
  const bool was_reset = state_ == NodeState::booting;
  if (was_reset || !(expected_ || begins)) {
    expected_.reset();
    return;
  }
  // A command that changes nothing gives the node no more time.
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
  if (shown != expected_) return;
  // An answer to guarding counts only when its toggle bit has changed since the last one.
  if (by_heartbeat()) {
    due_ = now + supervision_.time;
  } else if (std::exchange(last_toggle_, toggle) != toggle) {
    unanswered_ = 0;
  }
}

Watch::Action Watch::due(Clock::time_point now) {
  if (!expected_ || now < due_) return Action::none;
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
