#pragma once

#include <memory>
#include <shared_mutex>
#include <string>

#include "corelib/writefilter/iwritefilter.h"

namespace tw::writefilter {

/// Chooses the kind of write filter that this computer has and passes the operations on to it. Failures are
/// thrown as WriteFilterException. After init() any thread may call.
class WriteFilterApp {
 public:
  void init(const tw_writefilter_config& config);
  /// Waits for operations that are under way; later ones fail.
  void cleanup();

  void enable() const;
  void disable() const;
  [[nodiscard]] plat::volume::State query() const;
  void commit(const std::string& file_name) const;

 private:
  /// Under the lock.
  [[nodiscard]] IWriteFilter& filter() const;

  mutable std::shared_mutex mutex_;  ///< shared by the operations
  std::unique_ptr<IWriteFilter> filter_;
};

}  // namespace tw::writefilter
