// A firmware's S-records: as the program checks them, as the flash tool sends them, and as they are cut into
// a gateway's blocks. With the lowest bit of the input's first byte, each line gets its right checksum.
#include "support/peers/s_records.h"

#include <fmt/format.h>

#include <numeric>
#include <sstream>
#include <utility>

#include "drivers/legacy/firmware_update.h"
#include "frameworklib/automation/gateway/gateway_firmware.h"
#include "fuzz/fuzz_target.h"
#include "support/test_app.h"
#include "tools/flash/download.h"

namespace {

namespace boot = tw::boot;
using plat::CanResult;

constexpr char asItIs = 0, repaired = 1;

std::string WithChecksums(std::string text) {
  for (std::size_t at = text.find('S'); at != text.npos; at = text.find('S', at + 1)) {
    const auto record =
        SRecord::Parse(std::string_view(text).substr(at, text.find_first_of("\r\n", at) - at));
    if (!record) continue;
    const int sum = std::accumulate(record->bytes.begin(), record->bytes.end(), int{record->count});
    text.replace(at + record->LineLength() - 4, 2, fmt::format("{:02X}", ~sum & 0xFF));
  }
  return text;
}

/// A boot loader that takes everything: it greets, and then answers with the sum of what it got.
class Loader : public plat::CanPort {
  bool set_bit_rate(int) override { return true; }
  bool start() override { return true; }
  void stop() override {}
  int wait_descriptor() const override { return -1; }

  CanResult write(const plat::CanFrame& frame) override {
    sum_ = std::accumulate(frame.data.begin(), frame.data.begin() + frame.size, sum_);
    return CanResult::done;
  }
  CanResult read(plat::CanFrame& frame) override {
    if (accepted_id_ == every_id) return CanResult::empty;
    const std::uint8_t sum = std::exchange(sum_, 0);
    frame = {.id = accepted_id_, .size = 1, .data = {greeting_.empty() ? sum : TakeByte(greeting_)}};
    return CanResult::done;
  }

  static constexpr char greeting[] = {boot::greeting, boot::mode, boot::ready};
  std::string_view greeting_{greeting, sizeof greeting};
  std::uint8_t sum_ = 0;
};

struct Unit : FieldDriver {
  Unit() : FieldDriver("Unit", 1) {}
};

class SRecordFile : public FuzzTarget {
  std::vector<std::string> Seeds() override {
    return {asItIs + SRecords(folder, FirmwareImage(20), 2),
            repaired + SRecords(folder, FirmwareImage(200), 3)};
  }

  bool Read(std::string_view bytes) override {
    const bool repairs = TakeByte(bytes) & repaired;
    folder.write("unit.mhx", repairs ? WithChecksums(std::string(bytes)) : std::string(bytes));
    static_cast<void>(IOB204_FIRMWARE::Load("unit.mhx", 0));
    const bool isSound = LEGACY_CheckSrecFile(unit_, "unit.mhx");

    std::ostringstream progress, log;
    FlashDownload download(
        {.node = 1, .file = "unit.mhx"}, [] { return std::make_unique<Loader>(); }, progress, log);
    return download.Run() == FlashResult::done && isSound;
  }

  TestApp app_;
  const Unit unit_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<SRecordFile>();
}
