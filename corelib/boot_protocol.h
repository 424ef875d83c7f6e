#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "platform/can/port.h"

/// How a CAN node is brought into its boot loader and greeted there: the same for the boards, which the
/// program updates itself, and for the legacy units, which the flash tool updates. Only what follows differs.
namespace tw::boot {

// Identifiers, to which the node's id is added.
inline constexpr std::uint32_t toFirmware = 0x600;
inline constexpr std::uint32_t fromFirmware = 0x580;
inline constexpr std::uint32_t toLoader = 0x640;
inline constexpr std::uint32_t fromLoader = 0x5C0;

/// Writes 40 into object 0x4800, upon which the firmware makes way for the boot loader.
inline constexpr std::array<std::uint8_t, 8> request{0x2F, 0x00, 0x48, 0x00, 0x28, 0x00, 0x00, 0x00};

// The loader greets; it gets the greeting back and the mode, repeats the mode, and says when it is ready.
inline constexpr std::uint8_t greeting = 'k';
inline constexpr std::uint8_t mode = 'M';
inline constexpr std::uint8_t ready = 'h';

/// How long a node may take, in milliseconds of real time.
struct Limits {
  int confirmation = 3'000;  ///< of the request
  int greeting = 10'000;
  int ready = 20'000;
  int answer = 2'000;  ///< any other
};

/// Of the first 8 bytes.
[[nodiscard]] inline plat::CanFrame Frame(std::uint32_t id, std::span<const std::uint8_t> bytes) {
  plat::CanFrame frame{.id = id};
  frame.size = static_cast<std::uint8_t>(std::min(bytes.size(), frame.data.size()));
  std::copy_n(bytes.begin(), frame.size, frame.data.begin());
  return frame;
}

[[nodiscard]] inline bool BeginsWith(const plat::CanFrame& frame, std::initializer_list<std::uint8_t> bytes) {
  return frame.size >= bytes.size() && std::equal(bytes.begin(), bytes.end(), frame.data.begin());
}

[[nodiscard]] inline bool ConfirmsRequest(const plat::CanFrame& frame) {
  return BeginsWith(frame, {0x60, 0x00, 0x48, 0x00});
}

/// One limit for a wait in which frames are skipped.
class Deadline {
 public:
  explicit Deadline(int ms) : end_(Clock::now() + std::chrono::milliseconds(ms)) {}

  [[nodiscard]] int MsLeft() const {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end_ - Clock::now());
    return std::max(0, static_cast<int>(left.count()));
  }

 private:
  using Clock = std::chrono::steady_clock;
  Clock::time_point end_;
};

}  // namespace tw::boot
