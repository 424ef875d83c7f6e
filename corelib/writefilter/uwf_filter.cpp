#include "corelib/writefilter/uwf_filter.h"

#include <fmt/format.h>

namespace tw::writefilter::uwf {

namespace {

/// The system's number for a query that found nothing.
constexpr int nothing_found = 1;

}  // namespace

void UWFFilter::init() {
  if (!plat::volume::exists()) {
    throw WriteFilterException(
        WriteFilterException::no_filter,
        fmt::format("could not retrieve UWF Filter Object through query (error code = 0x{:x})",
                    nothing_found));
  }
  initialised_ = true;
}

void UWFFilter::deinit() {
  initialised_ = false;
}

plat::volume::State UWFFilter::query() const {
  require_init();
  plat::volume::State state;
  if (!plat::volume::query(state)) {
    throw WriteFilterException(WriteFilterException::failed, "could not retrieve current UWF Filter state");
  }
  return state;
}

void UWFFilter::enable() const {
  switch_filter(true);
}

void UWFFilter::disable() const {
  switch_filter(false);
}

void UWFFilter::commit(const std::string& file_name) const {
  require_init();
  if (const int error = plat::volume::commit(file_name)) {
    throw WriteFilterException(
        WriteFilterException::failed,
        fmt::format("cannot commit file '{}' (error code = 0x{:x})", file_name, error));
  }
}

void UWFFilter::require_init() const {
  if (!initialised_) {
    throw WriteFilterException(WriteFilterException::failed, "WMI services not initialized");
  }
}

void UWFFilter::switch_filter(bool on) const {
  require_init();
  if (const int error = plat::volume::set_active_after_restart(on)) {
    throw WriteFilterException(WriteFilterException::failed,
                               fmt::format("could not execute method (error code = 0x{:x})", error));
  }
}

}  // namespace tw::writefilter::uwf
