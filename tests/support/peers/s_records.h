#pragma once

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "platform/processes/process.h"
#include "support/host/temporary_folder.h"

/// A firmware's bytes: always the same, and without a pattern.
[[nodiscard]] inline std::string FirmwareImage(std::size_t size) {
  std::minstd_rand random;
  std::string image(size, '\0');
  for (char& byte : image) byte = static_cast<char>(random() >> 8);
  return image;
}

/// What srecord makes of an image that lies and starts at address 0x1000: a header, records of 16 bytes with
/// addresses of 2, 3 or 4 bytes, their count and the end record, each with CR LF.
[[nodiscard]] inline std::string SRecords(const TemporaryFolder& folder, const std::string& image,
                                          int addressSize) {
  folder.write("image.bin", image);
  EXPECT_TRUE(
      plat::run({"srec_cat", "image.bin", "-binary", "-offset", "0x1000", "-output", "image.srec",
                 "-motorola", "-address-length=" + std::to_string(addressSize), "-header=test",
                 "-output-block-size=16", "-execution-start-address=0x1000", "-line-termination=crlf"})
          .succeeded());
  return folder.read("image.srec");
}
