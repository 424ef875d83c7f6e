#pragma once

#include <string>
#include <utility>

#include "platform/processes/service.h"

namespace tw::system {

template <class T = unsigned long>
struct ServiceResult {
  int error = 0;  ///< 0 success, 1 failure
  T value{};
  std::string message;  ///< why it failed
};

/// Asks for, starts and stops one service of this computer. Where a process name is given, a running process
/// of that name is the sign that the service works. Used by one thread at a time. The results hold
/// their values as T: unsigned long or bool.
template <class T = unsigned long>
class ServiceManager {
 public:
  /// States beside those of plat::ServiceState, read when there is a process name.
  static constexpr int process_not_running = 8;
  static constexpr int process_running = 9;

  ServiceManager(std::string service_name, std::string process_name);

  /// `value` is the present state, or on failure the last one that was read: at first `stopped` or
  /// `process_not_running`. As a bool: whether that state is a running one.
  [[nodiscard]] ServiceResult<T> getStatus();

  /// These block up to about 22 s; `value` is 1 on success.
  [[nodiscard]] ServiceResult<T> start();
  [[nodiscard]] ServiceResult<T> stop();

 private:
  [[nodiscard]] static ServiceResult<T> success() { return {0, 1, {}}; }
  [[nodiscard]] static ServiceResult<T> failure(std::string message) { return {1, 0, std::move(message)}; }

  [[nodiscard]] T value_of_state() const;
  [[nodiscard]] bool is_process_running() const;
  /// Waits until the service is in that state, 20 s at most; returns the last state seen.
  [[nodiscard]] plat::ServiceState wait_for(plat::ServiceState wanted) const;

  std::string service_name_;
  std::string process_name_;
  plat::Service service_;
  int state_;
};

}  // namespace tw::system
