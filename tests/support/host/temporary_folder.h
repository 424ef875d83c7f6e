#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "platform/settings.h"

/// A new empty folder that is the working folder, and drive C:, while the object lives.
class TemporaryFolder {
 public:
  TemporaryFolder();
  ~TemporaryFolder();
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  [[nodiscard]] const std::filesystem::path& path() const { return path_; }

  /// Writes a file below the folder, with the folders on its way.
  void write(std::string_view name, std::string_view content) const;
  /// The file's whole content; empty when there is none.
  [[nodiscard]] std::string read(std::string_view name) const;

 private:
  std::filesystem::path previous_;
  std::filesystem::path path_;
  plat::SettingOverride drive_c_;
};
