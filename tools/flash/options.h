#pragma once

#include <cstdint>
#include <span>
#include <string>

/// The flash tool's command line: [-reset] [-log] [-node=N] FILE
struct FlashOptions {
  bool reset = false;  ///< the board runs its firmware and has to be sent into the boot loader
  bool log = false;
  std::int32_t node = 0;
  std::string file;

  /// `arguments` are those after the program's name. The last is the file, whatever it looks like.
  [[nodiscard]] static FlashOptions Parse(std::span<const std::string> arguments);
};
