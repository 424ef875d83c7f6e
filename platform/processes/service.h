#pragma once

#include <string>
#include <string_view>

namespace plat {

/// The states of a service. Their numbers are those that Windows gives them.
enum class ServiceState : int {
  stopped = 1,
  start_pending,
  stop_pending,
  running,
  continue_pending,
  pause_pending,
  paused
};

/// The errors that the operations of Service return. Their numbers are those that Windows gives them.
inline constexpr int error_access_denied = 5;
inline constexpr int error_service_not_running = 1062;
inline constexpr int error_service_already_running = 1056;
inline constexpr int error_service_does_not_exist = 1060;
inline constexpr int error_service_no_answer = 1053;    ///< the service manager has not answered
inline constexpr int error_service_state_unknown = 13;  ///< the service manager's answer tells no state
inline constexpr int error_service_bad_configuration = 1610;

/// A service of this computer. The setting "service.NAME" tells what stands behind the service NAME: a
/// systemd unit, or "process:EXECUTABLE" for a plain process, whose state can be asked for, but which can't
/// be started or stopped here. Each operation returns 0 or one of the errors above. Any thread may call.
class Service {
 public:
  explicit Service(std::string_view name);

  /// Writes the service's state to `state`, which stays as it is when that fails.
  [[nodiscard]] int query(ServiceState& state) const;
  /// Asks the service manager to start the service, and does not wait until the service runs. Returns
  /// error_service_already_running for a service that runs, but not for one that is still starting.
  [[nodiscard]] int start() const;
  /// Asks the service manager to stop the service, and does not wait until the service has stopped.
  [[nodiscard]] int stop() const;

 private:
  std::string target_;  ///< the value of the setting; empty when there is no such service
};

}  // namespace plat
