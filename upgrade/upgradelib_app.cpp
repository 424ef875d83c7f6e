#include "upgrade/upgradelib_app.h"

#include <utility>

#include "upgrade/errors.h"
#include "upgrade/upgraders/automatic_upgradelib.h"
#include "upgrade/upgraders/hmi_upgradelib.h"
#include "upgrade/upgraders/meteor_upgradelib.h"
#include "upgrade/upgraders/plc_upgradelib.h"
#include "upgrade/upgraders/rte_upgradelib.h"
#include "upgrade/upgraders/shell_upgradelib.h"

namespace tw::upgradelib {

namespace {

/// Returns null for a number that is no kind.
std::unique_ptr<IUpgradelib> make_upgrader(tw_upgradelib_kind kind) {
  switch (kind) {
    case tw_upgradelib_kind::PLC:
      return std::make_unique<plc_upgradelib::PlcUpgradeLib>();
    case tw_upgradelib_kind::METEOR:
      return std::make_unique<meteor_upgradelib::MeteorUpgradeLib>();
    case tw_upgradelib_kind::SHELL:
      return std::make_unique<shell_upgradelib::ShellUpgradeLib>();
    case tw_upgradelib_kind::RTE:
      return std::make_unique<rte_upgradelib::RteUpgradeLib>();
    case tw_upgradelib_kind::HMI:
      return std::make_unique<hmi_upgradelib::HmiUpgradeLib>();
    case tw_upgradelib_kind::AUTOMATIC:
      return std::make_unique<automatic_upgradelib::AutomaticUpgradeLib>();
  }
  return nullptr;
}

}  // namespace

void UpgradelibApp::init(const tw_upgradelib_config& config) {
  upgrader_ = make_upgrader(config.kind);
  if (!upgrader_) return;  // check() and upgrade() report that there is no upgrader
  try {
    upgrader_->init(config);
  } catch (...) {
    // This destroys the upgrader that could not be initialised, so check() and upgrade() will throw.
    cleanup();
    throw;
  }
}

void UpgradelibApp::check() {
  require_upgrader();
  upgrader_->check();
}

void UpgradelibApp::upgrade() {
  require_upgrader();
  upgrader_->upgrade();
}

void UpgradelibApp::cleanup() {
  require_upgrader();
  // The upgrader leaves `upgrader_` first, so it is destroyed even when its cleanup throws.
  std::exchange(upgrader_, nullptr)->cleanup();
}

void UpgradelibApp::require_upgrader() const {
  if (!upgrader_) throw_error("bad api call (upgradelib no implementation instance)");
}

}  // namespace tw::upgradelib
