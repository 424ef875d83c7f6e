#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// A firmware package that has been checked and cut into blocks, as a gateway's bootloader takes them. The
/// package is a text file of Motorola S-records, one in each line.
class IOB204_FIRMWARE {
 public:
  /// Reads a package from a file. Returns nothing for a package that no gateway would take, and logs the
  /// reason.
  [[nodiscard]] static std::optional<IOB204_FIRMWARE> Load(const std::string& path, int logChannel);

  [[nodiscard]] int LineCount() const { return lineCount_; }
  /// The blocks in the order in which they are sent. The first byte of a block is the number of its lines.
  [[nodiscard]] const std::vector<std::string>& Blocks() const { return blocks_; }
  /// The sum of all bytes of the blocks, each taken as a signed number.
  [[nodiscard]] std::uint32_t Checksum() const { return checksum_; }

 private:
  int lineCount_ = 0;
  std::vector<std::string> blocks_;
  std::uint32_t checksum_ = 0;
};
