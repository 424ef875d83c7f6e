#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// A firmware package (Motorola S-records in text lines), checked and cut into the blocks in which a
/// gateway's bootloader takes it.
class IOB204_FIRMWARE {
 public:
  /// None, after a line in the log, for a file that no gateway would take.
  [[nodiscard]] static std::optional<IOB204_FIRMWARE> Load(const std::string& path, int logChannel);

  [[nodiscard]] int LineCount() const { return lineCount_; }
  /// Each begins with a byte that counts its lines.
  [[nodiscard]] const std::vector<std::string>& Blocks() const { return blocks_; }
  /// The sum of all that the blocks hold, taken as signed bytes.
  [[nodiscard]] std::uint32_t Checksum() const { return checksum_; }

 private:
  int lineCount_ = 0;
  std::vector<std::string> blocks_;
  std::uint32_t checksum_ = 0;
};
