#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

#include "platform/settings.h"

/// While it lives, areas of shared memory have names that no other test uses. It removes them at its end.
class OwnAreas {
 public:
  ~OwnAreas() {
    for (const auto& area : std::filesystem::directory_iterator(folder)) {
      if (area.path().filename().string().starts_with(prefix_)) std::filesystem::remove(area.path());
    }
  }

  [[nodiscard]] std::filesystem::path path(const std::string& name) const { return folder + prefix_ + name; }

 private:
  static constexpr const char* folder = "/dev/shm/";

  const std::string prefix_ = "test" + std::to_string(::getpid()) + "-";
  const plat::SettingOverride setting_{"shared_memory_prefix", prefix_};
};
