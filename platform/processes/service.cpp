#include "platform/processes/service.h"

#include <array>
#include <utility>
#include <vector>

#include "platform/processes/process.h"
#include "platform/settings.h"

namespace plat {

namespace {

/// The beginning of the setting for a service that is a plain process. The name of the executable follows.
constexpr std::string_view process_prefix = "process:";

/// The lines in which the service manager tells a service's state, and what they mean here. In any other
/// state, such as "failed", the service counts as stopped.
constexpr std::array<std::pair<std::string_view, ServiceState>, 5> states = {{
    {"\nActiveState=active\n", ServiceState::running},
    {"\nActiveState=reloading\n", ServiceState::running},
    {"\nActiveState=refreshing\n", ServiceState::running},
    {"\nActiveState=activating\n", ServiceState::start_pending},
    {"\nActiveState=deactivating\n", ServiceState::stop_pending},
}};

/// Runs the tool of the service manager, systemd, with these arguments. Adds what the tool writes to
/// `answer`.
RunResult ask_manager(std::vector<std::string> request, std::string& answer) {
  constexpr int limit_ms = 30'000;
  RunOptions options;
  options.output = [&](char c) { answer += c; };
  request.insert(request.begin(), {"systemctl", "--no-ask-password"});
  return run(request, options, limit_ms);
}

/// Asks the service manager to "start" or "stop" a service, and does not wait until that is done. `unit` is
/// the name by which systemd knows the service. Returns 0, error_service_does_not_exist, or
/// error_access_denied for any other failure.
int request_change(const char* verb, const std::string& unit) {
  constexpr int exit_not_installed = 5;  // the tool's exit code for a unit that does not exist
  std::string ignored;
  const RunResult result = ask_manager({"--no-block", verb, "--", unit}, ignored);
  if (result.succeeded()) return 0;
  return result.exit_code == exit_not_installed ? error_service_does_not_exist : error_access_denied;
}

}  // namespace

Service::Service(std::string_view name) : target_(setting("service." + std::string(name))) {}

int Service::query(ServiceState& state) const {
  if (target_.empty()) return error_service_does_not_exist;
  if (target_.starts_with(process_prefix)) {
    // This service is a plain process, of which the service manager knows nothing.
    const bool runs = is_process_running(std::string_view(target_).substr(process_prefix.size()));
    state = runs ? ServiceState::running : ServiceState::stopped;
    return 0;
  }

  // Each line of the answer is looked for with the line ends around it. So the answer begins with a line end.
  std::string answer = "\n";
  const RunResult result =
      ask_manager({"show", "--property=LoadState", "--property=ActiveState", "--", target_}, answer);
  if (!result.succeeded()) return error_service_no_answer;
  const auto says = [&answer](std::string_view words) { return answer.find(words) != std::string::npos; };
  if (says("\nLoadState=not-found\n")) return error_service_does_not_exist;
  for (const auto& [words, meaning] : states) {
    if (!says(words)) continue;
    state = meaning;
    return 0;
  }
  // A unit that still runs counts as running, even if its configuration has become faulty meanwhile. So the
  // faults of the configuration come after the states.
  if (says("\nLoadState=bad-setting\n") || says("\nLoadState=error\n"))
    return error_service_bad_configuration;
  if (!says("\nActiveState=")) return error_service_state_unknown;
  state = ServiceState::stopped;
  return 0;
}

int Service::start() const {
  ServiceState state;
  if (const int error = query(state)) return error;
  if (state == ServiceState::running) return error_service_already_running;
  if (target_.starts_with(process_prefix)) return error_access_denied;
  return request_change("start", target_);
}

int Service::stop() const {
  ServiceState state;
  if (const int error = query(state)) return error;
  if (state == ServiceState::stopped) return error_service_not_running;
  if (target_.starts_with(process_prefix)) return error_access_denied;
  return request_change("stop", target_);
}

}  // namespace plat
