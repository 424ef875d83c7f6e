#include "platform/can/port.h"

#include <system_error>

#include "platform/can/bus.h"
#include "platform/can/interface.h"
#include "platform/settings.h"

namespace plat {

std::unique_ptr<CanPort> CanPort::open(std::string& error, Access access) {
  const std::string channel = setting("can", "sim");
  constexpr std::string_view shared_bus = "unix:";
  try {
    if (channel == "sim") return open_simulated_can("", access);
    if (channel.starts_with(shared_bus) && channel != shared_bus) {
      return open_simulated_can(channel.substr(shared_bus.size()), access);
    }
    return open_can_interface(channel, access);
  } catch (const std::system_error& failure) {
    error = failure.what();
    return nullptr;
  }
}

void CanPort::size_queues(std::size_t receive, std::size_t transmit) {
  receive_queue_ = receive;
  transmit_queue_ = transmit;
}

void CanPort::accept_only(std::uint32_t id) {
  accepted_id_ = id;
}

std::string CanPort::error_text() const {
  return std::generic_category().message(error_);
}

}  // namespace plat
