#pragma once

#include "upgrade/upgradelib.h"

namespace tw::upgradelib {

/// An upgrader. It tells outcomes to the log callback, and failures by throwing. One thread at a time.
class IUpgradelib {
 public:
  virtual ~IUpgradelib() = default;

  /// Keeps the log callback and reads the settings.
  virtual void init(const tw_upgradelib_config& config) = 0;
  /// Forgets both.
  virtual void cleanup() = 0;
  /// Installs the new version that check has found.
  virtual void upgrade() = 0;
  /// Decides whether an upgrade is due.
  virtual void check() = 0;
};

}  // namespace tw::upgradelib
