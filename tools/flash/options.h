#pragma once

#include <cstdint>
#include <span>
#include <string>

/// The flash tool's command line: [-reset] [-log] [-node=N] FILE
struct FlashOptions {
  /// True when the board still runs its firmware. The tool then has to tell the board to start its boot
  /// loader.
  bool reset = false;
  bool log = false;       ///< true when the tool tells of each step, and waits for a key at its end
  std::int32_t node = 0;  ///< the number of the board's node on the CAN bus
  std::string file;

  /// Reads the arguments that follow the program's name. The last one is always the file, even if it looks
  /// like an option. In all other arguments an option counts wherever its text stands.
  [[nodiscard]] static FlashOptions Parse(std::span<const std::string> arguments);
};
