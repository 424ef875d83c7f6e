// The version of a program file: in its version resource, or behind a tag.
#include "corelib/io/version_resource.h"
#include "fuzz/fuzz_target.h"
#include "support/peers/windows_files.h"
#include "upgrade/versions.h"

namespace {

namespace utils = tw::upgradelib::utils;

class ProgramVersion : public FuzzTarget {
  std::vector<std::string> Seeds() override {
    return {windows_files::program("1,2,3,4", "5.6.7"), windows_files::program("65535,0,0,1", "7.84", false),
            "InstallerVersion 4.10.2\r\n"};
  }

  bool Read(std::string_view bytes) override {
    folder.write("setup.exe", bytes);
    // The search costs more than all the rest, so it gets only the files that are no programs.
    if (!bytes.starts_with("MZ")) {
      return utils::parse_version(utils::find_value_after_tag("setup.exe", "InstallerVersion ").c_str()) != 0;
    }
    const tw::io::VersionResource resource("setup.exe");
    const auto product = resource.text("040904b0", "ProductVersion");
    static_cast<void>(utils::to_version(product.value_or("")));
    return resource.file_version() && product;
  }
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<ProgramVersion>();
}
