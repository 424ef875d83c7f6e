#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "platform/can/port.h"

/// The first steps of a firmware update over CAN. The node, which still runs its old firmware, is asked to
/// start its boot loader, and then the boot loader is greeted. These steps are the same for the boards, which
/// the main program updates, and for the legacy units, which the flash tool updates. How the new firmware is
/// then sent differs between the two.
namespace tw::boot {

// The CAN identifiers of the messages to and from a node's firmware and its boot loader. The node's id is
// added to each of them.
inline constexpr std::uint32_t toFirmware = 0x600;
inline constexpr std::uint32_t fromFirmware = 0x580;
inline constexpr std::uint32_t toLoader = 0x640;
inline constexpr std::uint32_t fromLoader = 0x5C0;

/// The message that asks the running firmware to end and to start the boot loader. It is a CANopen request
/// that writes one byte, the value 40 (0x28), into the node's object 0x4800.
inline constexpr std::array<std::uint8_t, 8> request{0x2F, 0x00, 0x48, 0x00, 0x28, 0x00, 0x00, 0x00};

// The bytes of the greeting, each sent in a message of its own. The boot loader begins with `greeting`. The
// program answers with `greeting` and `mode`, the only mode of the boot loader that is in use. Then the boot
// loader repeats `mode`, and sends `ready` as soon as it can take the firmware.
inline constexpr std::uint8_t greeting = 'k';
inline constexpr std::uint8_t mode = 'M';
inline constexpr std::uint8_t ready = 'h';

/// How long the program waits for each message of a node, in milliseconds of real time.
struct Limits {
  int confirmation = 3'000;  ///< for the firmware's confirmation of `request`
  int greeting = 10'000;     ///< for the boot loader's first greeting
  int ready = 20'000;        ///< for the boot loader's `ready`
  int answer = 2'000;        ///< for any other answer of the boot loader
};

/// Returns a CAN frame with the identifier `id` and the first 8 of the bytes. A frame has no room for more.
[[nodiscard]] inline plat::CanFrame Frame(std::uint32_t id, std::span<const std::uint8_t> bytes) {
  plat::CanFrame frame{.id = id};
  frame.size = static_cast<std::uint8_t>(std::min(bytes.size(), frame.data.size()));
  std::copy_n(bytes.begin(), frame.size, frame.data.begin());
  return frame;
}

[[nodiscard]] inline bool BeginsWith(const plat::CanFrame& frame, std::initializer_list<std::uint8_t> bytes) {
  return frame.size >= bytes.size() && std::equal(bytes.begin(), bytes.end(), frame.data.begin());
}

/// Returns true when the frame is the firmware's answer that `request` was carried out. The answer names the
/// object 0x4800 again.
[[nodiscard]] inline bool ConfirmsRequest(const plat::CanFrame& frame) {
  return BeginsWith(frame, {0x60, 0x00, 0x48, 0x00});
}

/// The moment at which a wait for a certain frame ends. Other frames may come first, so the wait can take
/// several reads, and each read gets only the time that is left.
class Deadline {
 public:
  explicit Deadline(int ms) : end_(Clock::now() + std::chrono::milliseconds(ms)) {}

  /// Returns the milliseconds of real time that are left, rounded up. So 0 means that the deadline has
  /// passed.
  [[nodiscard]] int MsLeft() const {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end_ - Clock::now());
    return std::max(0, static_cast<int>(left.count()));
  }

 private:
  using Clock = std::chrono::steady_clock;
  Clock::time_point end_;
};

}  // namespace tw::boot
