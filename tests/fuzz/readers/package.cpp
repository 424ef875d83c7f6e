// An update package, from its trailer to the files that it leaves.
#include <filesystem>

#include "frameworklib/core/archives/packages.h"
#include "frameworklib/core/archives/update_package.h"
#include "fuzz/fuzz_target.h"

namespace {

namespace fs = std::filesystem;

// Opens the input as an update package, asks it what the program would ask, and extracts it twice,
// the second time after a target folder was set. Whatever paths the package names, nothing new may
// appear beside the install folder.
class Package : public FuzzTarget {
  std::vector<std::string> Seeds() override {
    constexpr int expected = 5, member = 7;
    return {package({{member, "C:\\Install\\program.exe", compressed("program")},
                     {expected, "C:/Install/library.dll", ""}}),
            package({{member, "Install/Sub/../large", compressed(std::string(70'000, 'x'))}}, "71")};
  }

  bool Read(std::string_view bytes) override {
    folder.write("update.pkg", bytes);
    // Removes what the last input extracted. Sub has to exist, so that a path such as
    // Install/Sub/../large can be resolved.
    fs::remove_all("Install");
    fs::create_directories("Install/Sub");

    TWFupdatePackage package;
    if (!package.Open("update.pkg")) return false;
    static_cast<void>(package.GetVersion());
    static_cast<void>(package.HasMissingFiles());
    const bool extracted = package.ExtractFiles(true);
    package.SetTargetFolder("C:/Install");
    static_cast<void>(package.ExtractFiles(false));

    // Looks at the direct entries of the working folder and does not descend, so files inside
    // Install are free to have any name.
    for (const fs::path& path : fs::directory_iterator(".")) {
      Require(path == "./Install" || path == "./Logs" || path == "./update.pkg",
              path.string() + " is an install folder");
    }
    return extracted;
  }

  const plat::SettingOverride folders_{"install_folders", "C:/Install"};
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<Package>();
}
