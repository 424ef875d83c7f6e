#include "upgrade/upgraders/file_upgrader.h"

#include "upgrade/errors.h"
#include "upgrade/replacer.h"
#include "upgrade/utils.h"

namespace tw::upgradelib {

void FileUpgrader::read_settings(const Configuration& configuration) {
  settings_.install_path = configuration.install_path();
  settings_.update_path = configuration.update_path();
  settings_.version_name_tag = configuration.version_name_tag();
  settings_.files_to_update = configuration.files_to_update();
}

void FileUpgrader::require_new_version() {
  // A missing update folder is created, so that somebody can put the new files there.
  io::create_directories(settings_.update_path);
  const std::string file = new_file(settings_.files_to_update.at(0));  // the first file tells the version
  const std::string offered = version_of(file);
  const std::string installed = installed_version();
  if (offered.empty()) throw_missing_tag(settings_.version_name_tag, file);
  // When no upgrade is due, this throws.
  conclude(is_due(utils::to_version(offered), utils::to_version(installed)), installed);
}

void FileUpgrader::install() {
  // new_file() throws when a new file is missing. Nothing has been replaced then.
  std::vector<FileReplacement> files;
  for (const std::string& entry : settings_.files_to_update) {
    files.push_back({new_file(entry), utils::path_in(settings_.install_path, entry)});
  }
  if (const auto failure = replace_all(files)) throw_error(name() + " update failed. Error: " + *failure);
  // From now on upgrade() throws until another check has found a new version. Otherwise a second upgrade
  // would replace the former version in the ".old" files by the new one.
  clear_upgrade_due();
  log_success(installed_version());
}

std::string FileUpgrader::new_file(const std::string& entry) const {
  std::string path = utils::path_in(settings_.update_path, entry);
  if (!io::exists(path)) throw_missing_file(path);
  return path;
}

std::string FileUpgrader::version_of(const std::string& path) const {
  return utils::find_value_after_tag(path.c_str(), settings_.version_name_tag.c_str());
}

std::string FileUpgrader::installed_version() const {
  return version_of(utils::path_in(settings_.install_path, settings_.files_to_update.at(0)));
}

}  // namespace tw::upgradelib
