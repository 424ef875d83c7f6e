#include "upgrade/upgradelib.h"

#include <array>
#include <memory>
#include <utility>

#include "upgrade/errors.h"
#include "upgrade/upgradelib_app.h"

namespace tw::upgradelib {

namespace {

/// The configuration of the present or last upgrader. It is kept after the cleanup, so that a call in the
/// wrong order can still be logged.
tw_upgradelib_config stored_config;
/// Exists only between a successful tw_upgradelib_init() and tw_upgradelib_cleanup().
std::unique_ptr<UpgradelibApp> instance;

UpgradelibApp& initialised_instance() {
  if (!instance) throw_error("bad api call (upgradelib library not initialized)");
  return *instance;
}

/// Calls `work` and returns 0. When `work` throws, logs the exception and returns the code of the failure.
int logged_result_of(const auto& work) {
  try {
    work();
    return 0;
  } catch (const UpgradeLibException& error) {
    log_error(error.what());
    return error.code;
  } catch (const std::exception& error) {
    log_error(error.what());
    return failure_code;
  }
}

/// Calls `work`, and returns 0 or the code of its failure. Lets no exception out, not even one that the log
/// callback throws while it is told of the failure.
int result_of(const auto& work) noexcept {
  try {
    return logged_result_of(work);
  } catch (...) {
    return failure_code;
  }
}

}  // namespace

void log_error(const char* text) {
  if (stored_config.log) stored_config.log(text, tw_upgradelib_level_error);
}

}  // namespace tw::upgradelib

using namespace tw::upgradelib;

int tw_upgradelib_init(const tw_upgradelib_config* config) {
  return result_of([config] {
    if (instance) throw_error("bad api call (called tw_upgradelib_init function more than once)");
    stored_config = config ? *config : tw_upgradelib_config{.log = stored_config.log};
    auto app = std::make_unique<UpgradelibApp>();
    // When init() throws, `instance` is still empty, so tw_upgradelib_init() can be called again.
    app->init(stored_config);
    instance = std::move(app);
  });
}

int tw_upgradelib_check() {
  return result_of([] { initialised_instance().check(); });
}

int tw_upgradelib_upgrade() {
  return result_of([] { initialised_instance().upgrade(); });
}

int tw_upgradelib_cleanup() {
  return result_of([] {
    // `instance` is empty from here on, even when the cleanup throws.
    if (const auto app = std::move(instance)) app->cleanup();
  });
}

const char* tw_upgradelib_version() {
  return "1.0.3";
}

const char* tw_upgradelib_level_name(int level) {
  constexpr std::array names = {"Info", "Error", "Warning", "Debug"};
  return level >= 0 && level < std::ssize(names) ? names[level] : "Unknown";
}
