#pragma once

#include <initializer_list>
#include <string>
#include <utility>

#include "support/temporary_folder.h"

/// While it lives, the program finds no commands of the system but the given stand-ins. Each notes its call
/// and goes on with its script.
class SystemCommands {
 public:
  SystemCommands(std::initializer_list<std::pair<const char*, const char*>> scripts);
  ~SystemCommands();
  SystemCommands(const SystemCommands&) = delete;
  SystemCommands& operator=(const SystemCommands&) = delete;

  /// The calls so far, a line each: the command and its arguments.
  [[nodiscard]] std::string calls() const { return folder_.read("calls"); }

 private:
  TemporaryFolder folder_;
  std::string previous_path_;
};
