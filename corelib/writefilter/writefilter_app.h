#pragma once

#include <memory>
#include <shared_mutex>
#include <string>

#include "corelib/writefilter/iwritefilter.h"

namespace tw::writefilter {

/// Chooses the kind of write filter by the version of Windows that get_windows_version() returns, and passes
/// the operations on to it. An operation that fails throws a WriteFilterException. After init() any thread
/// may call.
class WriteFilterApp {
 public:
  /// Chooses the kind of write filter and prepares the filter. Throws when this computer has no such filter.
  /// The object then stays without a filter, and init() may be called again.
  void init(const tw_writefilter_config& config);
  /// Waits for the operations that are under way and lets the filter go. Later operations fail.
  void cleanup();

  void enable() const;
  void disable() const;
  [[nodiscard]] plat::volume::State query() const;
  void commit(const std::string& file_name) const;

 private:
  /// Returns the chosen filter. Throws when there is none. To be called with `mutex_` locked.
  [[nodiscard]] IWriteFilter& filter() const;

  /// Makes cleanup() wait for the operations: each of them holds the mutex shared, and cleanup() holds it
  /// alone.
  mutable std::shared_mutex mutex_;
  std::unique_ptr<IWriteFilter> filter_;
};

}  // namespace tw::writefilter
