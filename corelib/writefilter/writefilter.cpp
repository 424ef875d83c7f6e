#include "corelib/writefilter/writefilter.h"

#include <optional>

#include "corelib/writefilter/uwf_filter.h"

using tw::writefilter::WriteFilterException;
using tw::writefilter::uwf::UWFFilter;

namespace {

constexpr int log_level_error = 1;

tw_writefilter_config configuration;
std::optional<UWFFilter> the_filter;

WriteFilterException misuse(const char* message) {
  return {WriteFilterException::failed, message};
}

const UWFFilter& filter() {
  if (!the_filter) throw misuse("bad api call (library not initialized)");
  return *the_filter;
}

int fail(const std::exception& error, int code) {
  if (configuration.log_callback) configuration.log_callback(error.what(), log_level_error);
  return code;
}

/// Runs `call` and turns what it throws into a code.
template <class F>
int code_of(F&& call) {
  try {
    call();
    return 0;
  } catch (const WriteFilterException& error) {
    return fail(error, error.code());
  } catch (const std::exception& error) {
    return fail(error, WriteFilterException::failed);
  }
}

}  // namespace

int tw_writefilter_init(const tw_writefilter_config* config) {
  return code_of([&] {
    if (the_filter) throw misuse("bad api call (called init function more than once)");
    configuration = config ? *config : tw_writefilter_config{};
    UWFFilter filter;
    filter.init();
    the_filter = filter;
  });
}

int tw_writefilter_deinit() {
  if (the_filter) the_filter->deinit();
  the_filter.reset();
  return 0;
}

int tw_writefilter_enable() {
  return code_of([] { filter().enable(); });
}

int tw_writefilter_disable() {
  return code_of([] { filter().disable(); });
}

int tw_writefilter_query(bool* active_now, bool* active_after_restart) {
  return code_of([&] {
    const plat::volume::State state = filter().query();
    *active_now = state.active_now;
    *active_after_restart = state.active_after_restart;
  });
}

int tw_writefilter_commit(const char* file_name) {
  return code_of([&] {
    const UWFFilter& filter = ::filter();
    if (!file_name) throw misuse("invalid filename");
    filter.commit(file_name);
  });
}

const char* tw_writefilter_version() {
  return "1.8.3";
}
