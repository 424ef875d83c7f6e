#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "support/host/temporary_folder.h"

/// The way into one reader of outside bytes. A program holds one target, and either the fuzzer
/// (fuzzer_main.cpp, run by scripts/fuzz) or the suite's short form (short_main.cpp).
class FuzzTarget {
 public:
  virtual ~FuzzTarget() = default;

  /// Sound inputs to start from.
  [[nodiscard]] virtual std::vector<std::string> Seeds() = 0;
  /// Hands the bytes to the reader, and uses what it made of them as the program would. True when the reader
  /// took them for sound, as it must every seed.
  virtual bool Read(std::string_view bytes) = 0;

 protected:
  const TemporaryFolder folder;
};

/// Each target's file defines it.
[[nodiscard]] std::unique_ptr<FuzzTarget> MakeTarget();

/// For what must hold whatever the bytes are. Ends the process, which is how a fuzzer learns of a fault.
void Require(bool holds, std::string_view what);

/// Takes so many bytes off the front, or all that are left.
std::string_view Take(std::string_view& bytes, std::size_t count);
/// 0 when none is left.
std::uint8_t TakeByte(std::string_view& bytes);
