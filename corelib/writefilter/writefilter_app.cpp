#include "corelib/writefilter/writefilter_app.h"

#include <mutex>
#include <utility>

#include "corelib/system/windows_version.h"
#include "corelib/writefilter/fbwf_filter.h"
#include "corelib/writefilter/uwf_filter.h"

namespace tw::writefilter {

void WriteFilterApp::init(const tw_writefilter_config& config) {
  // Windows 10 has the Unified Write Filter, and earlier versions have the File-Based Write Filter. This
  // program runs on Linux, so a setting names the version to assume. Each version but 10.0 counts as
  // Windows 7.
  const bool is_unified = system::is_windows10();
  if (config.log_callback) {
    config.log_callback(is_unified ? "Windows 10 version detected" : "Windows 7 version detected",
                        tw_writefilter_log_information);
  }
  if (is_unified) {
    filter_ = std::make_unique<uwf::UWFFilter>();
  } else {
    // FBWFFilter loads the filter's library by its name. Linux has no such library, so the platform offers
    // one of its own under that name, if this computer has a protected disk.
    plat::volume::offer_library();
    filter_ = std::make_unique<fbwf::FBWFFilter>();
  }
  try {
    filter_->init(config);
  } catch (...) {
    // The filter that could not be prepared is let go, so that later operations find no filter and throw.
    cleanup();
    throw;
  }
}

void WriteFilterApp::cleanup() {
  const std::scoped_lock lock(mutex_);
  IWriteFilter& leaving = filter();
  // The filter is taken out of the member first, so that it is gone even when deinit() throws.
  const auto owner = std::move(filter_);
  leaving.deinit();
}

void WriteFilterApp::enable() const {
  const std::shared_lock lock(mutex_);
  filter().enable();
}

void WriteFilterApp::disable() const {
  const std::shared_lock lock(mutex_);
  filter().disable();
}

plat::volume::State WriteFilterApp::query() const {
  const std::shared_lock lock(mutex_);
  return filter().query();
}

void WriteFilterApp::commit(const std::string& file_name) const {
  const std::shared_lock lock(mutex_);
  filter().commit(file_name);
}

IWriteFilter& WriteFilterApp::filter() const {
  if (!filter_) throw WriteFilterException("bad api call (no implementation instance)");
  return *filter_;
}

}  // namespace tw::writefilter
