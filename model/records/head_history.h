#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Every head that the machine has had ("heads.dat"). Any thread but the automation cycle. Ink channels and
// head rows count from 0.

struct HeadHistoryRecord {
  std::int32_t serial = 0;                   ///< 0 stands for the heads that gave none
  std::int32_t installed = 0, lastSeen = 0;  ///< s since 1970
  std::string inkText;                       ///< the ink's name, and may be '#' and a colour code
  std::string serialText;                    ///< "0012-3456"
  /// Bit 8 x channel + row for each place where it is installed: colours can share a head.
  std::uint64_t positions = 0;

  [[nodiscard]] std::string InkName() const;
  /// 0 when the text names no known colour.
  [[nodiscard]] int InkColourCode() const;
};

struct HeadHistory {
  std::vector<HeadHistoryRecord> records;  ///< in the order in which they were first seen

  /// The head in that place, or null.
  [[nodiscard]] const HeadHistoryRecord* At(int channel, int row) const;
  /// The heads that a listing of so many channels and rows does not show as installed.
  [[nodiscard]] std::vector<const HeadHistoryRecord*> Replaced(int channels, int rows) const;
};

void LoadHeads();
[[nodiscard]] bool IsHeadsFile(std::string_view content);
/// Never null; waits for no file.
[[nodiscard]] std::shared_ptr<const HeadHistory> GetHeadHistory();

struct FoundHead {
  int channel = 0, row = 0;
  std::int32_t serial = 0;
};
/// For the heads' start: these are installed now, with the inks of their channels, and no others. Saves.
void EnterHeads(std::span<const FoundHead> heads);
