#include "corelib/writefilter/writefilter.h"

#include <memory>
#include <utility>

#include "corelib/writefilter/writefilter_app.h"
#include "platform/threads/shared.h"

using tw::writefilter::WriteFilterApp;
using tw::writefilter::WriteFilterException;

namespace {

/// The library's own copy of the configuration that tw_writefilter_init was given.
plat::Guarded<tw_writefilter_config> configuration;
/// The object that carries out the library's operations. The pointer is null while the library is not
/// initialised.
plat::Guarded<std::shared_ptr<WriteFilterApp>> instance;

/// Returns the object that carries out the library's operations. Throws while the library is not initialised.
std::shared_ptr<WriteFilterApp> app() {
  auto present = instance.get();
  if (!present) throw WriteFilterException("bad api call (library not initialized)");
  return present;
}

/// Gives the text of the error to the log callback, if there is one, and returns `code`.
int fail(const std::exception& error, int code) {
  if (const auto log = configuration.get().log_callback) log(error.what(), tw_writefilter_log_error);
  return code;
}

/// Runs `call` and returns 0. When `call` throws, returns the code of that failure instead. The log callback,
/// if there is one, gets the text of the exception. Each function of writefilter.h that can fail does its
/// work in here, because none of them may throw.
template <class F>
int code_of(F&& call) {
  try {
    call();
    return 0;
  } catch (const WriteFilterException& error) {
    return fail(error, error.code());
  } catch (const std::exception& error) {
    return fail(error, WriteFilterException::failed);
  } catch (...) {
    return WriteFilterException::failed;
  }
}

}  // namespace

int tw_writefilter_init(const tw_writefilter_config* config) {
  return code_of([&] {
    if (instance.get()) throw WriteFilterException("bad api call (called init function more than once)");
    // The configuration is stored first, because a failure of the steps below is told to its log callback.
    configuration.set(config ? *config : tw_writefilter_config{});
    auto started = std::make_shared<WriteFilterApp>();
    started->init(configuration.get());
    instance.set(std::move(started));
  });
}

int tw_writefilter_deinit() {
  return code_of([] {
    // Once `instance` is empty, new calls fail. cleanup() then waits for the calls that are under way.
    const auto leaving = instance.with([](auto& present) { return std::exchange(present, nullptr); });
    if (leaving) leaving->cleanup();
  });
}

int tw_writefilter_enable() {
  return code_of([] { app()->enable(); });
}

int tw_writefilter_disable() {
  return code_of([] { app()->disable(); });
}

int tw_writefilter_query(bool* active_now, bool* active_after_restart) {
  return code_of([&] {
    const plat::volume::State state = app()->query();
    *active_now = state.active_now;
    *active_after_restart = state.active_after_restart;
  });
}

int tw_writefilter_commit(const char* file_name) {
  return code_of([&] {
    const auto present = app();
    if (!file_name) throw WriteFilterException("invalid filename");
    present->commit(file_name);
  });
}

const char* tw_writefilter_version() {
  return "1.8.3";
}
