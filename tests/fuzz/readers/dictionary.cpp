// A device's dictionary, in both of its forms.
#include <algorithm>

#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/app.h"
#include "fuzz/fuzz_target.h"

namespace {

// TakeSample refuses 0x2000, so the last entry provides a write that fails.
constexpr TWFsdoName objects[] = {{0x6060, 1, "Mode"},
                                  {0x305D, 2, "Gain"},
                                  {0x607F, 4, "Speed"},
                                  {0x1008, 16, "Name"},
                                  {0x2000, 0, "Missing"}};

/// The length of each object is its sub-index.
int ReadSample(int subIndex, std::span<std::uint8_t> buffer) {
  // The whole buffer is filled, but the length returned stops at the sub-index: 4 gives 4 bytes,
  // and 20 in a buffer of 15 gives 15.
  std::ranges::fill(buffer, 0xA5);
  return std::min<int>(subIndex, static_cast<int>(buffer.size()));
}

// Both ways of writing, SendSDO and WriteObject, end here, so index, sub-index and length are
// checked whichever one the driver takes.
bool TakeSample(int index, int subIndex, std::span<const std::uint8_t> data) {
  Require(index >= 0 && index <= 0xFFFF && subIndex >= 0 && subIndex <= 0xFF, "the object can exist");
  Require(!data.empty() && data.size() <= ACC_DEV::longestObject, "the value can be sent");
  return index != 0x2000;
}

struct Device : ACC_DEV {
  bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) override {
    return TakeSample(index, subIndex, data);
  }
  int ReadSDO(int, int subIndex, std::span<std::uint8_t> buffer, Failure) override {
    return ReadSample(subIndex, buffer);
  }
};

struct Driver : TWFdrv {
  Driver() : TWFdrv("Drive", 1) {
    device = std::make_shared<Device>();
    device->connected = true;
    AddSdoTable(objects, "dic");
  }
  int ReadObject(int, int subIndex, std::span<std::uint8_t> buffer) override {
    // first(15) needs a buffer of at least 15 bytes from the caller, and limits higher sub-indexes
    // to 15.
    return ReadSample(subIndex, buffer.first(15));
  }
  bool WriteObject(int index, int subIndex, std::span<const std::uint8_t> data) override {
    return TakeSample(index, subIndex, data);
  }
};

class Dictionary : public FuzzTarget {
  std::vector<std::string> Seeds() override {
    std::vector<std::string> seeds = {"// Decimal\r\n0x6060, 0x00, 4, -70000\r\n"};
    // Each bus type gets its own driver, and the dump is read back before the next one overwrites
    // Drive.dic.
    for (const ACC_BUSTYPE bus : {busCanopen, busSoftPlc}) {
      Driver driver;
      driver.device->busType = bus;
      driver.DumpDictionaries();
      seeds.push_back(folder.read("Drive.dic"));
    }
    return seeds;
  }

  bool Read(std::string_view bytes) override {
    folder.write("Drive.dic", bytes);
    Driver driver;
    bool changed = false;
    driver.DownloadDictionary("Drive.dic", TWFdrv::Download::differences, &changed);
    // Braces evaluate from left to right, so the full download comes before WriteDictionaryFile is
    // given the same name. The input counts as sound when at least one of the two gives initReady;
    // the result of the differences run is not counted.
    const int results[] = {driver.DownloadDictionary("Drive.dic"), driver.WriteDictionaryFile("Drive.dic")};
    return std::ranges::count(results, initReady) != 0;
  }

  TWFapp app_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<Dictionary>();
}
