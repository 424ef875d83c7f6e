#pragma once

#include <memory>

#include "upgrade/iupgradelib.h"

namespace tw::upgradelib {

/// Makes and holds the upgrader of the configured kind. With a kind that does not exist init succeeds, and
/// all else throws. One thread at a time.
class UpgradelibApp {
 public:
  void init(const tw_upgradelib_config& config);
  void check();
  void upgrade();
  /// The upgrader is gone afterwards, even when this throws.
  void cleanup();

 private:
  void require_upgrader() const;

  std::unique_ptr<IUpgradelib> upgrader_;
};

}  // namespace tw::upgradelib
