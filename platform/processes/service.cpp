#include "platform/processes/service.h"

#include <array>
#include <utility>
#include <vector>

#include "platform/processes/process.h"
#include "platform/settings.h"

namespace plat {

namespace {

constexpr std::string_view process_prefix = "process:";

/// The service manager's words. A unit that failed, or waits for its condition, is stopped.
constexpr std::array<std::pair<std::string_view, ServiceState>, 5> states = {{
    {"\nActiveState=active\n", ServiceState::running},
    {"\nActiveState=reloading\n", ServiceState::running},
    {"\nActiveState=refreshing\n", ServiceState::running},
    {"\nActiveState=activating\n", ServiceState::start_pending},
    {"\nActiveState=deactivating\n", ServiceState::stop_pending},
}};

RunResult ask_manager(std::vector<std::string> request, std::string& answer) {
  constexpr int limit_ms = 30'000;
  RunOptions options;
  options.output = [&](char c) { answer += c; };
  request.insert(request.begin(), {"systemctl", "--no-ask-password"});
  return run(request, options, limit_ms);
}

/// Asks for a change that goes on after the answer.
int request_change(const char* verb, const std::string& unit) {
  constexpr int exit_not_installed = 5;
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
    const bool runs = is_process_running(std::string_view(target_).substr(process_prefix.size()));
    state = runs ? ServiceState::running : ServiceState::stopped;
    return 0;
  }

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
