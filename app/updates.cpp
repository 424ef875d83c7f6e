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

/// An update package. `version` has one byte for each part of a version like 2.1.0.5, with the first part in
/// the highest byte.
struct Package {
  std::string path;
  std::uint32_t version = 0;
};

/// Returns the newest package for the dryer's program. Its version is 0 when there is no package.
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
  // Only the panel computer installs updates, and only some dryers have a program of their own.
  if (!WriteFilter_EmbeddedEdition() || MODEL_GetOption() != dryerProgram) return false;
  const Package newest = NewestPackage();
  if (newest.version == 0) return false;
  // The file of the dryer's program holds its version right behind the text "InstallerVersion ". A version
  // has the form of an IP address, so the function that finds addresses can read it.
  const std::uint32_t installed = SYS_FindAddressInFile(installedProgram, "InstallerVersion ");
  TWFlogger::Printf(0, "Dryer program: installed %s, package %s",
                    SYS_FormatDottedNumber(installed, /*dropTrailingZeros=*/true).c_str(),
                    SYS_FormatDottedNumber(newest.version, /*dropTrailingZeros=*/true).c_str());

  TWFupdatePackage package;
  if (newest.version <= installed || !package.Open(newest.path)) return false;
  // The package expects some files to be installed already. When one of them is missing, it is not enough to
  // extract the package: its own installer has to run. So the package is handed over to whoever has started
  // this program. But if an earlier run has handed it over and nobody has installed it, this start takes the
  // package back and goes on with the old version. Otherwise the program would end at each start.
  if (package.HasMissingFiles()) return !TakeBackPackage(newest.path) && HandOverPackage(newest.path);
  // With `commit` the new files also last on a write-protected disk.
  if (!package.ExtractFiles(/*commit=*/true)) TWFlogger::Printf(0, "Dryer program: the update is incomplete");
  return false;
}
