#pragma once

#include <cstdlib>
#include <filesystem>
#include <initializer_list>
#include <string>
#include <utility>

#include "support/host/temporary_folder.h"

/// While it lives, the program finds no commands of the system but the given stand-ins. Each notes its call
/// and goes on with its script. They lie in a temporary folder, which is the working folder meanwhile.
class SystemCommands {
 public:
  SystemCommands(std::initializer_list<std::pair<const char*, const char*>> scripts) {
    for (const auto& [name, script] : scripts) {
      const std::string note = "echo \"${0##*/} $*\" >>" + (folder_.path() / "calls").string();
      folder_.write(name, "#!/bin/sh\n" + note + "\n" + script + "\n");
      std::filesystem::permissions(folder_.path() / name, std::filesystem::perms::owner_all);
    }
    setenv("PATH", folder_.path().c_str(), 1);
  }
  ~SystemCommands() { setenv("PATH", previous_path_.c_str(), 1); }
  SystemCommands(const SystemCommands&) = delete;
  SystemCommands& operator=(const SystemCommands&) = delete;

  /// The calls so far, a line each: the command and its arguments.
  [[nodiscard]] std::string calls() const { return folder_.read("calls"); }

 private:
  TemporaryFolder folder_;
  std::string previous_path_ = std::getenv("PATH");
};
