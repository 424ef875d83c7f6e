#pragma once

#include <memory>

#include "upgrade/iupgradelib.h"

namespace tw::upgradelib {

/// Creates the upgrader of the configured kind, and passes the calls on to it. When there is no such kind,
/// init() succeeds without an upgrader, and the other functions throw UpgradeLibException. One thread at a
/// time may call.
class UpgradelibApp {
 public:
  void init(const tw_upgradelib_config& config);
  void check();
  void upgrade();
  /// Destroys the upgrader, even when the upgrader's own cleanup throws.
  void cleanup();

 private:
  /// Throws when there is no upgrader.
  void require_upgrader() const;

  std::unique_ptr<IUpgradelib> upgrader_;
};

}  // namespace tw::upgradelib
