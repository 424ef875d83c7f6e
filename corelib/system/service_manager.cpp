#include "corelib/system/service_manager.h"

#include <fmt/format.h>

#include <type_traits>
#include <utility>

#include "platform/clock.h"
#include "platform/processes/process.h"

namespace tw::system {

using plat::ServiceState;

namespace {

/// Milliseconds that start() and stop() pause before they send their request to the service. The pause always
/// has this length, and nothing is checked meanwhile.
constexpr int pause_before_request_ms = 2000;
/// Milliseconds that start() and stop() wait at most until their request has had its effect.
constexpr int request_timeout_ms = 20'000;
/// Milliseconds between two looks at the service, and at its process, while start() and stop() wait.
constexpr int service_poll_ms = 100;
constexpr int process_poll_ms = 500;

/// Returns the message that tells why the service's state could not be read. `error` is the result of
/// plat::Service::query. `purpose` is "open" or "stop", the verb of the message about a service that does not
/// exist.
std::string query_failure(int error, std::string_view service, std::string_view purpose) {
  switch (error) {
    case plat::error_access_denied:
      return "Access denied. Make sure to run the application as an administrator.";
    case plat::error_service_does_not_exist:
      return fmt::format("Failed to {} the '{}'. It does not exist.", purpose, service);
    case plat::error_service_no_answer:
      return fmt::format("Failed to open service manager. Error code: {}", error);
    case plat::error_service_state_unknown:
      return fmt::format("Error to get status of service '{}'. Error code: {}", service, error);
    default:
      return fmt::format("Failed to open service '{}'. Error code: {}", service, error);
  }
}

}  // namespace

template <class T>
ServiceManager<T>::ServiceManager(std::string service_name, std::string process_name)
    : service_name_(std::move(service_name)),
      process_name_(std::move(process_name)),
      service_(service_name_),
      state_(process_name_.empty() ? static_cast<int>(ServiceState::stopped) : process_not_running) {}

template <class T>
ServiceResult<T> ServiceManager<T>::getStatus() {
  // The service itself is asked even when there is a process name. So a service that does not exist counts as
  // a failure, whether the process runs or not.
  ServiceState state{};
  if (const int error = service_.query(state)) {
    return {1, value_of_state(), query_failure(error, service_name_, "open")};
  }
  // When there is a process name, a running process is the sign that the service works. So the state of the
  // process takes the place of the service's own state.
  if (process_name_.empty()) {
    state_ = static_cast<int>(state);
  } else {
    state_ = is_process_running() ? process_running : process_not_running;
  }
  return {0, value_of_state(), {}};
}

template <class T>
ServiceResult<T> ServiceManager<T>::start() {
  ServiceState state{};
  if (const int error = service_.query(state)) return failure(query_failure(error, service_name_, "open"));
  // When there is a process name, a running process of that name is the sign that the service works. So a
  // service whose process is missing is not at work, even if its state is `running`.
  const bool is_at_work = state == ServiceState::running && (process_name_.empty() || is_process_running());
  if (is_at_work) return success();

  const auto start_failure = [this](int error) {
    return failure(fmt::format("Failed to start service '{}'. Error code: {}", service_name_, error));
  };
  plat::sleep_ms(pause_before_request_ms);
  const int error = service_.start();
  // A service that runs cannot be started again. So when the service runs but its process is missing, start()
  // cannot bring the process back, and fails. It also fails when the service has come up since its state was
  // read.
  if (error == plat::error_service_already_running) return failure("Service is already running.");
  if (error) return start_failure(error);

  const std::int64_t requested = plat::ticks_ms();
  state = wait_for(ServiceState::running);
  // Any state but `running` and `stopped` means that the start has not come to an end in time.
  if (state != ServiceState::running && state != ServiceState::stopped) {
    return failure(fmt::format("Service '{}' start timeout.", service_name_));
  }
  if (process_name_.empty()) {
    // A service that is still stopped has failed to start.
    return state == ServiceState::running ? success() : start_failure(plat::error_service_not_running);
  }
  // With a process name, only the process counts from here on, even if the service's state is `stopped`. The
  // process has to appear within the same 20 s since the request. If the 20 s are over already, the process
  // has to be running now.
  while (!is_process_running()) {
    if (plat::ticks_ms() - requested >= request_timeout_ms) {
      return failure(fmt::format("Process '{}' start timeout.", process_name_));
    }
    plat::sleep_ms(process_poll_ms);
  }
  return success();
}

template <class T>
ServiceResult<T> ServiceManager<T>::stop() {
  ServiceState state{};
  if (const int error = service_.query(state)) return failure(query_failure(error, service_name_, "stop"));
  if (state == ServiceState::stopped) return success();

  plat::sleep_ms(pause_before_request_ms);
  if (const int error = service_.stop()) {
    return failure(fmt::format("Failed to stop service '{}'. Error code: {}", service_name_, error));
  }
  if (wait_for(ServiceState::stopped) != ServiceState::stopped) {
    return failure(fmt::format("Service '{}' not stopped in timeout", service_name_));
  }
  return success();
}

template <class T>
T ServiceManager<T>::value_of_state() const {
  if constexpr (std::is_same_v<T, bool>) {
    return state_ == static_cast<int>(ServiceState::running) || state_ == process_running;
  } else {
    return static_cast<T>(state_);
  }
}

template <class T>
bool ServiceManager<T>::is_process_running() const {
  return plat::is_process_running(process_name_);
}

template <class T>
ServiceState ServiceManager<T>::wait_for(ServiceState wanted) const {
  const std::int64_t begin = plat::ticks_ms();
  ServiceState state{};
  // A state that could not be read counts as one that is not reached yet.
  while (service_.query(state) != 0 || state != wanted) {
    if (plat::ticks_ms() - begin >= request_timeout_ms) break;
    plat::sleep_ms(service_poll_ms);
  }
  return state;
}

template class ServiceManager<unsigned long>;
template class ServiceManager<bool>;

}  // namespace tw::system
