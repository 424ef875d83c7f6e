#pragma once

#include <cstddef>
#include <cstdint>
#include <ostream>
#include <span>

#include "corelib/boot_protocol.h"
#include "tools/flash/link.h"
#include "tools/flash/options.h"
#include "tools/flash/result.h"
#include "tools/flash/s_record.h"

/// Milliseconds of real time.
struct FlashLimits : tw::boot::Limits {
  int send = 10'000;  ///< for room in the transmit queue
};

/// One run of the flash tool: one file into one board. The records go through the boot loader's pipe as a
/// stream of bytes, which the board answers with a sum after every 80 and at the end. For one thread.
class FlashDownload {
 public:
  /// `progress` gets a dot for each percent and one more for success, and nothing else.
  FlashDownload(FlashOptions options, FlashLink::Opener open, std::ostream& progress, std::ostream& log,
                FlashLimits limits = {});

  /// Once. The interface is released with this object.
  [[nodiscard]] FlashResult Run();

 private:
  [[nodiscard]] FlashResult ResetWithRetries();
  [[nodiscard]] FlashResult Reset();
  [[nodiscard]] FlashResult TarnFlash_OpenPipe();
  [[nodiscard]] FlashResult TarnFlash_Upload();
  [[nodiscard]] FlashResult SendRecord(const SRecord& record);
  /// Up to 8 bytes of the stream.
  [[nodiscard]] FlashResult TarnFlash_Send(std::span<const std::uint8_t> bytes);
  /// Whether the board's next frame comes in time and begins with `byte`.
  [[nodiscard]] bool Expect(std::uint8_t byte, int ms);
  void ShowDots(std::size_t total);

  const FlashOptions options_;
  const FlashLimits limits_;
  std::ostream& progress_;
  std::ostream& log_;
  FlashLink link_;
  std::size_t blockCount_ = 0;  ///< bytes since the board's last sum
  std::uint8_t blockSum_ = 0;
  std::size_t dots_ = 0;
};
