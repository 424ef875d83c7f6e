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

/// How long the flash tool waits for the board and for its own CAN interface, in milliseconds of real time.
struct FlashLimits : tw::boot::Limits {
  int send = 10'000;  ///< for room in the interface's transmit queue
};

/// One run of the flash tool, which writes one firmware file into one board. The board's boot loader gets the
/// file's records as one stream of bytes. After every 80 bytes and at the end, the boot loader answers with
/// the sum of the bytes since its last answer. This shows whether they have arrived unchanged. Only one
/// thread may use an object of this class.
class FlashDownload {
 public:
  /// `progress` gets one dot for each percent that is done, and one more for success. This class writes
  /// nothing else there, because the main program counts each character as one percent.
  FlashDownload(FlashOptions options, FlashLink::Opener open, std::ostream& progress, std::ostream& log,
                FlashLimits limits = {});

  /// Writes the file into the board, and returns how that has ended. To be called only once. The CAN
  /// interface stays in use until this object is destroyed.
  [[nodiscard]] FlashResult Run();

 private:
  /// Has the board's firmware start the boot loader, with several attempts.
  [[nodiscard]] FlashResult ResetWithRetries();
  /// Asks the board's firmware once to start the boot loader, and waits until it confirms that.
  [[nodiscard]] FlashResult Reset();
  /// Exchanges greetings with the boot loader, and waits until it is ready for the firmware.
  [[nodiscard]] FlashResult TarnFlash_OpenPipe();
  /// Sends the whole file, and checks that the board has got it unchanged.
  [[nodiscard]] FlashResult TarnFlash_Upload();
  [[nodiscard]] FlashResult SendRecord(const SRecord& record);
  /// Sends the next bytes of the stream, up to 8. At the end of a block of 80 bytes also checks the board's
  /// sum.
  [[nodiscard]] FlashResult TarnFlash_Send(std::span<const std::uint8_t> bytes);
  /// Waits up to `ms` milliseconds for the board's next frame. Returns true when it comes in time and begins
  /// with `byte`.
  [[nodiscard]] bool Expect(std::uint8_t byte, int ms);
  /// Writes as many dots as are missing until there are `total` of them.
  void ShowDots(std::size_t total);

  const FlashOptions options_;
  const FlashLimits limits_;
  std::ostream& progress_;
  std::ostream& log_;
  FlashLink link_;
  std::size_t blockCount_ = 0;  ///< the bytes that were sent since the board's last answer
  std::uint8_t blockSum_ = 0;   ///< the lowest 8 bits of the sum of these bytes
  std::size_t dots_ = 0;        ///< the dots that were written so far
};
