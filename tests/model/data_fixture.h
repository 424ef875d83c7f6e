#pragma once

#include <gmock/gmock.h>

#include <cstring>
#include <string>
#include <string_view>

#include "model/parameters.h"
#include "model/records/data_file.h"
#include "platform/clock.h"
#include "support/host/temporary_folder.h"
#include "support/host/time_zone.h"
#include "support/test_app.h"

/// The bytes that a file is expected to hold: zeros, and what is put at an offset.
class Layout {
 public:
  explicit Layout(std::size_t size) : bytes_(size, '\0') {}

  template <class T>
  Layout& Number(std::size_t offset, T value) {
    std::memcpy(&bytes_.at(offset), &value, sizeof value);
    return *this;
  }
  Layout& Text(std::size_t offset, std::string_view text) {
    bytes_.replace(offset, text.size(), text);
    return *this;
  }
  [[nodiscard]] std::string Bytes() const { return bytes_; }
  [[nodiscard]] std::string Marked() { return Text(bytes_.size() - 4, "EFW1").Bytes(); }

 private:
  std::string bytes_;
};

/// An empty working folder, the machine's parameters, and a clock that stands at `start`.
class DataTest : public testing::Test {
 protected:
  static constexpr int start = 1'700'000'000;  ///< 14 November 2023, 22:13:20 UTC

  DataTest() { ERR_RegisterDataErrors(); }

  static void SetInk(int channel, std::string_view waveform, int colour) {
    Parm("InkSet.Color%d.InkWaveform", channel).SetFromText(waveform);
    Parm("InkSet.Color%d.ColorIndex", channel).SetInt(colour);
  }

  const TemporaryFolder folder;
  const TimeZone zone{"CET-1CEST,M3.5.0,M10.5.0/3"};
  plat::TestClock clock{{start, 0}};
  TestApp app;
  const ParameterCatalogue parameters;
};
