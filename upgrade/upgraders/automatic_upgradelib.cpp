#include "upgrade/upgraders/automatic_upgradelib.h"

#include "corelib/io/json_manager.h"
#include "upgrade/errors.h"
#include "upgrade/utils.h"

namespace tw::upgradelib::automatic_upgradelib {

namespace {

struct Product {
  tw_upgradelib_kind kind;
  ProductUpgrader& upgrader;
  /// True once the product's section in the file was found.
  bool is_examined = false;
  bool is_due = false;
};

/// Calls `work`. Returns false when it throws an UpgradeLibException, which is then logged as information.
/// Such an exception need not mean a failure, because check() also throws one when no upgrade is due. Other
/// exceptions reach the caller.
bool attempt(tw_upgradelib_log_callback log, const auto& work) {
  try {
    work();
    return true;
  } catch (const UpgradeLibException& error) {
    if (log) log((std::string("Error: ") + error.what()).c_str(), tw_upgradelib_level_info);
    return false;
  }
}

}  // namespace

void AutomaticUpgradeLib::init(const tw_upgradelib_config& config) {
  log_ = config.log;
  configuration_path_ = utils::configuration_file_path();
  if (!utils::is_file(configuration_path_)) {
    throw_error("Input json file not exist create it in " + configuration_path_);
  }
}

void AutomaticUpgradeLib::upgrade() {
  // The products are upgraded in this order, whatever the order of their sections in the file.
  Product products[] = {
      {tw_upgradelib_kind::PLC, plc_},
      {tw_upgradelib_kind::SHELL, shell_},
      {tw_upgradelib_kind::METEOR, meteor_},
  };
  // Only the names of the sections are used here. Each upgrader reads its own settings in init().
  const io::JsonManager document(configuration_path_);
  for (const auto& [section, settings] : document.root()) {
    for (Product& product : products) {
      // When the file has two sections of the same name, the second one is ignored.
      if (product.upgrader.section() != section || product.is_examined) continue;
      product.is_examined = true;
      product.is_due = attempt(log_, [&] {
        product.upgrader.init({product.kind, log_});
        product.upgrader.check();
      });
    }
  }
  for (const Product& product : products) {
    if (product.is_due && !attempt(log_, [&] { product.upgrader.upgrade(); })) return;
  }
}

}  // namespace tw::upgradelib::automatic_upgradelib
