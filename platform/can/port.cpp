#include "platform/can/port.h"

#include <system_error>

#include "platform/can/bus.h"
#include "platform/can/interface.h"
#include "platform/threads/real_timer.h"

namespace plat {

std::unique_ptr<CanPort> CanPort::open(std::string& error, Access access) {
  try {
    return open_or_throw(access);
  } catch (const std::system_error& failure) {
    error = failure.what();
    return nullptr;
  }
}

std::unique_ptr<CanPort> CanPort::open_or_throw(Access access) {
  const std::string channel = can_channel();
  const auto path = simulated_can_path(channel);
  return path ? open_simulated_can(*path, access) : open_can_interface(channel, access);
}

void CanPort::size_queues(std::size_t receive, std::size_t transmit) {
  receive_queue_ = receive;
  transmit_queue_ = transmit;
}

void CanPort::accept_only(std::uint32_t id) {
  accepted_id_ = id;
}

CanResult CanPort::read_within(CanFrame& frame, int ms) {
  RealTimer limit{std::chrono::milliseconds(ms)};
  CanResult result = read(frame);
  // wait_any() returns the index of the item that is ready: 0 is this port, 1 is the limit.
  while (result == CanResult::empty && wait_any({this, &limit}) == 0) result = read(frame);
  return result;
}

CanResult CanPort::write_within(const CanFrame& frame, int ms) {
  RealTimer limit{std::chrono::milliseconds(ms)};
  // A CAN interface does not tell when it has room again. So the port is offered the frame every millisecond
  // until the limit, which is item 0 of the wait.
  RealTimer retry{std::chrono::milliseconds(1)};
  CanResult result = write(frame);
  while (result == CanResult::full && wait_any({&limit, &retry}) != 0) result = write(frame);
  return result;
}

CanResult CanPort::note_error(int number) {
  error_ = number;
  return note_fault(CanResult::error);
}

CanResult CanPort::note_fault(CanResult fault) {
  fault_ = fault;
  return fault;
}

std::string CanPort::error_text() const {
  switch (fault_.load()) {
    case CanResult::disturbed:
      return "A frame was disturbed";
    case CanResult::unacknowledged:
      return "No acknowledge";
    case CanResult::bus_off:
      return "Bus off";
    default:
      // Only CanResult::error is left, because note_fault() is called for no other result. The port itself
      // has failed, and `error_` is the system's number for the reason.
      return std::generic_category().message(error_);
  }
}

}  // namespace plat
