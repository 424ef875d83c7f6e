#pragma once

#include <cstdint>

#include "platform/threads/shared.h"

/// A byte that any thread reads and writes, and that can be bound to a digital channel of a driver. It can be
/// used like a plain variable, or through the functions below. Of these the program calls only FLAG_Set,
/// which takes any whole number and stores its low byte.
using TWFflag = plat::Shared<std::uint8_t>;

/// Stores the low byte of `value` and returns that byte.
inline int FLAG_SetValue(TWFflag& flag, int value) {
  return flag = static_cast<std::uint8_t>(value);
}
inline void FLAG_Set(TWFflag& flag, int value) {
  FLAG_SetValue(flag, value);
}
inline void FLAG_Clear(TWFflag& flag) {
  flag = 0;
}
inline void FLAG_InitOne(TWFflag& flag) {
  flag = 1;
}
[[nodiscard]] inline int FLAG_Get(const TWFflag& flag) {
  return flag;
}
[[nodiscard]] inline bool FLAG_IsClear(const TWFflag& flag) {
  return flag == 0;
}
/// Returns the flag itself, to be bound by TWFdrv::BindDigitalIn or BindDigitalOut.
[[nodiscard]] inline TWFflag& FLAG_Ptr(TWFflag& flag) {
  return flag;
}

// Other names of the functions above, for a byte that holds a number and not a state.
inline constexpr auto& FLAG_ClearU8 = FLAG_Clear;
inline constexpr auto& FLAG_GetU8 = FLAG_Get;
inline constexpr auto& FLAG_PtrU8 = FLAG_Ptr;
