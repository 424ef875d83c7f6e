#pragma once

#include "upgrade/upgradelib.h"

namespace tw::upgradelib {

/// The interface of all upgraders. An upgrader installs new versions of one product, or of several. It
/// reports to the log callback what it has done. Most failures are thrown. Some are only reported to the log
/// callback, such as the failure of an installer. One thread at a time may call.
class IUpgradelib {
 public:
  virtual ~IUpgradelib() = default;

  /// Keeps the log callback. The upgrader of a single product also reads its settings.
  virtual void init(const tw_upgradelib_config& config) = 0;
  /// Forgets the log callback. The upgrader of a single product also forgets its settings.
  virtual void cleanup() = 0;
  /// Installs the new version that check() has found. The upgrader of several products first looks for new
  /// versions here, because its check() does nothing.
  virtual void upgrade() = 0;
  /// Looks for a new version. The upgrader of a single product throws when there is none.
  virtual void check() = 0;
};

}  // namespace tw::upgradelib
