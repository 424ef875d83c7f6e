#include "app/updates.h"

#include <string>

#include "frameworklib/core/archives/update_package.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"
#include "model/installers.h"
#include "model/words/machine_state.h"

namespace {

constexpr const char* installedProgram = "../Calor-X/TW-CDryer64.exe";

struct Package {
  std::string path;
  std::uint32_t version = 0;
};

Package NewestPackage() {
  Package newest;
  for (const SYS_FileEntry& file : SYS_ListFiles(std::string(updatesFolder) + "TW-CalorX-*.exe")) {
    const std::string path = updatesFolder + file.name;
    TWFupdatePackage package;
    if (package.Open(path) && package.GetVersion() > newest.version) newest = {path, package.GetVersion()};
  }
  return newest;
}

}  // namespace

bool UpdateDryerProgram() {
  if (!WriteFilter_EmbeddedEdition() || MODEL_GetOption() != dryerProgram) return false;
  const Package newest = NewestPackage();
  if (newest.version == 0) return false;
  const std::uint32_t installed = SYS_FindAddressInFile(installedProgram, "InstallerVersion ");
  TWFlogger::Printf(0, "Dryer program: installed %s, package %s",
                    SYS_FormatDottedNumber(installed, true).c_str(),
                    SYS_FormatDottedNumber(newest.version, true).c_str());

  TWFupdatePackage package;
  if (newest.version <= installed || !package.Open(newest.path)) return false;
  if (package.HasMissingFiles()) return HandOverPackage(newest.path);
  if (!package.ExtractFiles(true)) TWFlogger::Printf(0, "Dryer program: the update is incomplete");
  return false;
}
