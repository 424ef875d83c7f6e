/*
 * Replaces PATH by a folder of generated shell scripts for the object's lifetime, and puts the old
 * one back at the end.
 */
#include "support/system_commands.h"

#include <cstdlib>
#include <filesystem>

namespace fs = std::filesystem;

SystemCommands::SystemCommands(std::initializer_list<std::pair<const char*, const char*>> scripts)
    : previous_path_(std::getenv("PATH")) {
  for (const auto& [name, script] : scripts) {
    const std::string note = "echo \"${0##*/} $*\" >>" + (folder_.path() / "calls").string();
    folder_.write(name, "#!/bin/sh\n" + note + "\n" + script + "\n");
    fs::permissions(folder_.path() / name, fs::perms::owner_all);
  }
  setenv("PATH", folder_.path().c_str(), 1);
}

SystemCommands::~SystemCommands() {
  setenv("PATH", previous_path_.c_str(), 1);
}
