#pragma once

#include <string>
#include <utility>

#include "platform/processes/service.h"

namespace tw::system {

/// The result of an operation on a service.
template <class T = unsigned long>
struct ServiceResult {
  int error = 0;        ///< 0 on success, 1 on failure
  T value{};            ///< the answer; the comment of each operation says what it means
  std::string message;  ///< says why the operation failed; empty on success
};

/// Asks for the state of one service of this computer, starts it and stops it. When a process name is given,
/// a running process of that name is the sign that the service works. One thread at a time may use an object.
/// The results hold their values as T, which is unsigned long or bool. ELKfw itself only calls getStatus().
template <class T = unsigned long>
class ServiceManager {
 public:
  /// The two states of the process, which getStatus() returns when there is a process name. Their numbers
  /// follow those of plat::ServiceState.
  static constexpr int process_not_running = 8;
  static constexpr int process_running = 9;

  /// `process_name` is the file name of the executable whose process shows that the service works. When the
  /// name is empty, the service's own state counts.
  ServiceManager(std::string service_name, std::string process_name);

  /// Asks for the service's state and returns it in `value`, as a number of plat::ServiceState. When there is
  /// a process name, `value` is `process_running` or `process_not_running` instead. After a failure `value`
  /// is the last state that was read, at first `stopped` or `process_not_running`. When T is bool, `value` is
  /// true for `running` and `process_running` only.
  [[nodiscard]] ServiceResult<T> getStatus();

  /// Starts the service and waits until it works. With a process name, the service works once that process
  /// runs. Returns at once when the service, and the process if one is named, run already. Otherwise the
  /// calling thread waits for up to about 22 s: 2 s before the request is sent, and then for its effect.
  /// `value` is 1 on success and 0 on failure.
  [[nodiscard]] ServiceResult<T> start();
  /// Stops the service and waits until it has stopped, for up to about 22 s. Returns at once when the service
  /// is stopped already. The process name plays no part. `value` is 1 on success and 0 on failure.
  [[nodiscard]] ServiceResult<T> stop();

 private:
  [[nodiscard]] static ServiceResult<T> success() { return {0, 1, {}}; }
  [[nodiscard]] static ServiceResult<T> failure(std::string message) { return {1, 0, std::move(message)}; }

  /// Returns `state_` in the form in which getStatus() answers: as a number, or when T is bool as true for a
  /// service that works.
  [[nodiscard]] T value_of_state() const;
  [[nodiscard]] bool is_process_running() const;
  /// Waits until the service is in the state `wanted`, 20 s at most. Returns the last state that was read, or
  /// 0, which is no state, when none could be read.
  [[nodiscard]] plat::ServiceState wait_for(plat::ServiceState wanted) const;

  std::string service_name_;
  std::string process_name_;
  plat::Service service_;
  int state_;  ///< the last state that getStatus() has read
};

}  // namespace tw::system
