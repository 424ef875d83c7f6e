#include "corelib/writefilter/writefilter_app.h"

#include <mutex>
#include <utility>

#include "corelib/system/windows_version.h"
#include "corelib/writefilter/fbwf_filter.h"
#include "corelib/writefilter/uwf_filter.h"

namespace tw::writefilter {

void WriteFilterApp::init(const tw_writefilter_config& config) {
  const bool is_unified = system::is_windows10();
  if (config.log_callback) {
    config.log_callback(is_unified ? "Windows 10 version detected" : "Windows 7 version detected",
                        tw_writefilter_log_information);
  }
  if (is_unified) {
    filter_ = std::make_unique<uwf::UWFFilter>();
  } else {
    // Makes the library of the file-based write filter available, which FBWFFilter then loads.
    plat::volume::offer_library();
    filter_ = std::make_unique<fbwf::FBWFFilter>();
  }
  try {
    filter_->init(config);
  } catch (...) {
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
