// A property of an installer package.
#include <stdexcept>

#include "fuzz/fuzz_target.h"
#include "support/peers/windows_files.h"
#include "upgrade/versions.h"

namespace {

class InstallerPackage : public FuzzTarget {
  std::vector<std::string> Seeds() override {
    // A stream of more than 4 KiB is stored in another way.
    return {windows_files::package("1.2.3"),
            windows_files::package("4.5", "<Property Id='Long' Value='" + std::string(5000, 'x') + "'/>")};
  }

  bool Read(std::string_view bytes) override {
    folder.write("setup.msi", bytes);
    try {
      return !tw::upgradelib::utils::get_msi_property("setup.msi", "ProductVersion").empty();
    } catch (const std::runtime_error&) {
      return false;
    }
  }
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<InstallerPackage>();
}
