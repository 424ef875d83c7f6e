#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The history of the print heads: every head that the machine has had ("heads.dat"). Any thread may call
// these functions, but not the automation cycle. Ink channels and rows of heads count from 0.

/// What is known of one head.
struct HeadHistoryRecord {
  /// The serial number. 0 = this record stands for all heads that have not told their serial number.
  std::int32_t serial = 0;
  /// When the head was first found, and when it was last found or was found missing. In s since 1970.
  std::int32_t installed = 0, lastSeen = 0;
  /// The name of the head's ink, followed by '#' and the ink's colour code. Empty for the serial number 0.
  std::string inkText;
  std::string serialText;  ///< the serial number as pages show it: "0012-3456"
  /// The places where the head is installed now, with bit 8 x channel + row for each. A head that several
  /// colours share has a place for each colour. 0 = the head is not installed any more.
  std::uint64_t positions = 0;

  /// Returns the name of the head's ink, without the colour code.
  [[nodiscard]] std::string InkName() const;
  /// Returns the colour code of the head's ink, or 0 when `inkText` names no known colour.
  [[nodiscard]] int InkColourCode() const;
};

struct HeadHistory {
  std::vector<HeadHistoryRecord> records;  ///< in the order in which the heads were first found

  /// Returns the head that is installed in this place, or null.
  [[nodiscard]] const HeadHistoryRecord* At(int channel, int row) const;
  /// Returns the heads that are not installed in any of the first `channels` channels and `rows` rows. Pages
  /// show these heads as replaced. The record with the serial number 0 is left out, because it stands for no
  /// single head.
  [[nodiscard]] std::vector<const HeadHistoryRecord*> Replaced(int channels, int rows) const;
};

/// Reads "heads.dat".
void LoadHeads();
/// Returns true when `content` is that of an undamaged "heads.dat".
[[nodiscard]] bool IsHeadsFile(std::string_view content);
/// Returns the history as it is now, and never null. Waits for no file.
[[nodiscard]] std::shared_ptr<const HeadHistory> GetHeadHistory();

/// A head that was found in a place on the carriage.
struct FoundHead {
  int channel = 0, row = 0;
  std::int32_t serial = 0;  ///< 0 = the head has not told its serial number
};
/// Notes that exactly these heads are installed now, with the inks of their channels. Saves the history. To
/// be called at each start of the heads.
void EnterHeads(std::span<const FoundHead> heads);
