#include "platform/can/canopen_watch.h"

#include <utility>

namespace plat::canopen {

namespace {

constexpr std::uint8_t toggle_bit = 0x80;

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
  if (state_ == NodeState::booting || !(expected_ || begins)) {
    expected_.reset();
    return;
  }
  if (expected_ == state_) return;
  // Messages that are on their way still show the state before, so the node gets its time anew.
  expected_ = state_;
  due_ = now + supervision_.time;
  unanswered_ = 0;
  last_toggle_.reset();
}

void Watch::heard(std::uint8_t message, Clock::time_point now) {
  const auto shown = static_cast<NodeState>(message & ~toggle_bit);
  const bool toggle = (message & toggle_bit) != 0;
  state_ = shown == NodeState::booting ? NodeState::pre_operational : shown;
  if (shown != expected_) return;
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
  ++unanswered_;
  due_ = now + supervision_.time;
  return Action::send_request;
}

}  // namespace plat::canopen
