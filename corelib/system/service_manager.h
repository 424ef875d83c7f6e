#pragma once

#include <string>
#include <utility>

#include "platform/processes/service.h"

namespace tw::system {

/// The result of an operation on a service.
template <class T = unsigned long>
struct ServiceResult {
  int error = 0;        ///< 0 on success, 1 on failure
  T value{};            ///< each operation says what it means
  std::string message;  ///< says why the operation failed; empty on success
};

/// Asks for the state of one service of this computer, starts it and stops it. When a process name is given,
/// a running process of that name is the sign that the service works. One thread at a time may use an object.
/// The results hold their values as T, which is unsigned long or bool.
template <class T = unsigned long>
class ServiceManager {
 public:
  /// The two states of the process, which getStatus() returns when there is a process name. Their numbers
  /// follow those of plat::ServiceState.
  static constexpr int process_not_running = 8;
  static constexpr int process_running = 9;

  /// `process_name` may be empty.
  ServiceManager(std::string service_name, std::string process_name);

  /// Asks for the service's state and returns it in `value`, as a number of plat::ServiceState or as one of
  /// the two numbers above. After a failure `value` is the last state that was read, at first `stopped` or
  /// `process_not_running`. As a bool, `value` is true for `running` and `process_running` only.
  [[nodiscard]] ServiceResult<T> getStatus();

  /// Both return at once when the service already is as wanted. Otherwise the calling thread waits for up to
  /// about 22 s: 2 s before the request is sent, and then for its effect. `value` is 1 on success and 0 on
  /// failure.
  [[nodiscard]] ServiceResult<T> start();
  [[nodiscard]] ServiceResult<T> stop();

 private:
  [[nodiscard]] static ServiceResult<T> success() { return {0, 1, {}}; }
  [[nodiscard]] static ServiceResult<T> failure(std::string message) { return {1, 0, std::move(message)}; }

  /// Returns `state_` as the `value` of getStatus().
  [[nodiscard]] T value_of_state() const;
  [[nodiscard]] bool is_process_running() const;
  /// Waits until the service is in the state `wanted`, 20 s at most. Returns the last state that was read.
  [[nodiscard]] plat::ServiceState wait_for(plat::ServiceState wanted) const;

  std::string service_name_;
  std::string process_name_;
  plat::Service service_;
  int state_;  ///< the last state that getStatus() has read
};

}  // namespace tw::system
