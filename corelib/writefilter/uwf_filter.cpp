#include "corelib/writefilter/uwf_filter.h"

#include <fmt/format.h>

#include <cerrno>

#include "corelib/text.h"
#include "corelib/writefilter/volume_path.h"

namespace tw::writefilter::uwf {

namespace {

/// The error number in the messages that tell that the filter was not found. On Windows this is the answer to
/// a search for the filter that has found nothing.
constexpr int nothing_found = 1;

/// Returns the exception for a filter that was not found. `code` is `no_filter` when the computer has no such
/// filter, and `failed` when the protected disk cannot be reached at the moment.
WriteFilterException no_filter_object(int code) {
  return WriteFilterException(
      fmt::format("could not retrieve UWF Filter Object through query (error code = 0x{:x})", nothing_found),
      code);
}

}  // namespace

void UWFFilter::init(const tw_writefilter_config& /*config*/) {
  if (!plat::volume::exists()) throw no_filter_object(WriteFilterException::no_filter);
  initialised_ = true;
}

void UWFFilter::deinit() {
  initialised_ = false;
}

plat::volume::State UWFFilter::query() const {
  require_init();
  if (!plat::volume::is_reachable()) throw no_filter_object(WriteFilterException::failed);
  return plat::volume::query();
}

void UWFFilter::enable() const {
  exec_filter_method("Enable", true);
}

void UWFFilter::disable() const {
  exec_filter_method("Disable", false);
}

void UWFFilter::commit(const std::string& file_name) const {
  require_init();
  const auto [volume, path] = split_volume_path(make_absolute_path(text::utf8_to_wide(file_name)));
  // The path is split only to refuse a path without a root, such as "C:file". plat::volume::commit() takes
  // the whole path, so both parts are put together again.
  const int error = plat::volume::commit(text::wide_to_utf8(volume + path));
  // ENODEV means that the protected disk cannot be reached. The message speaks of WMI, because that is the
  // interface through which programs on Windows reach this filter.
  if (error == ENODEV) throw WriteFilterException("no WMI UWF Volume object to be retrieved");
  throw_on_error(error, "cannot commit file '" + file_name + "'");
}

void UWFFilter::require_init() const {
  if (!initialised_) throw WriteFilterException("WMI services not initialized");
}

void UWFFilter::exec_filter_method(std::string_view method, bool on) const {
  require_init();
  if (!plat::volume::is_reachable()) {
    throw WriteFilterException(
        fmt::format("could not retrieve UWF Filter object (error code = 0x{:x}, while executing method '{}')",
                    nothing_found, method));
  }
  throw_on_error(plat::volume::set_active_after_restart(on), "could not execute method");
}

}  // namespace tw::writefilter::uwf
