#pragma once

#include <string>
#include <string_view>

namespace plat {

/// States of a service, by the numbers that Windows gives them.
enum class ServiceState : int {
  stopped = 1,
  start_pending,
  stop_pending,
  running,
  continue_pending,
  pause_pending,
  paused
};

/// Windows' numbers for what service operations report.
inline constexpr int error_access_denied = 5;
inline constexpr int error_service_not_running = 1062;
inline constexpr int error_service_already_running = 1056;
inline constexpr int error_service_does_not_exist = 1060;
inline constexpr int error_service_no_answer = 1053;    ///< from the service manager
inline constexpr int error_service_state_unknown = 13;  ///< its answer tells no state
inline constexpr int error_service_bad_configuration = 1610;

/// A service of this computer, found through the setting "service.NAME": a systemd unit, or "process:NAME"
/// for a service that is a plain process. Each operation returns 0 or an error number. Any thread may call.
class Service {
 public:
  explicit Service(std::string_view name);

  [[nodiscard]] int query(ServiceState& state) const;
  [[nodiscard]] int start() const;
  [[nodiscard]] int stop() const;

 private:
  std::string target_;
};

}  // namespace plat
