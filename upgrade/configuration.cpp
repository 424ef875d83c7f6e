#include "upgrade/configuration.h"

#include "corelib/io/json_manager.h"
#include "upgrade/errors.h"
#include "upgrade/utils.h"

namespace tw::upgradelib {

Configuration::Configuration(std::string_view product, std::string_view section,
                             const std::vector<DefaultSetting>& defaults)
    : product_(product), key_prefix_(std::string(section) + '.'), path_(utils::configuration_file_path()) {
  using Tree = io::JsonManager::Tree;
  Tree tree;
  for (const DefaultSetting& setting : defaults) {
    Tree& node = tree.put_child(key_prefix_ + setting.key, Tree(setting.text));
    // The elements of a JSON list are children without a name.
    for (const std::string& element : setting.list) node.push_back({"", Tree(element)});
  }
  // This reads the file, or creates it with the defaults in `tree`.
  document_ = std::make_unique<io::JsonManager>(tree, path_);
}

Configuration::~Configuration() = default;

std::string Configuration::text(std::string_view key) const {
  return document_->get<std::string>(key_prefix_ + std::string(key)).value;
}

std::string Configuration::required(std::string_view key, std::string_view meaning) const {
  std::string value = text(key);
  if (value.empty()) throw_error(empty_message(meaning));
  return value;
}

std::string Configuration::empty_message(std::string_view meaning) const {
  return product_ + ' ' + std::string(meaning) + " is empty. Check file: " + path_;
}

std::vector<std::string> Configuration::files_to_update() const {
  auto files = document_->get<std::vector<std::string>>(key_prefix_ + "files_to_update").value;
  if (files.empty()) throw_error(empty_message("files to update"));
  return files;
}

}  // namespace tw::upgradelib
