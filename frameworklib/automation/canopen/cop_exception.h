#pragma once

#include <array>
#include <cstdint>
#include <exception>
#include <optional>
#include <string_view>

/// A failure of the CANopen wrapper, or of the library that it calls. The text is stored in the object
/// itself, so that the automation cycle can make such an object without taking memory.
class CopLibException : public std::exception {
 public:
  /// The wrapper's own codes: a wrong call, and a library that can't be loaded. Any other code is a status of
  /// the library.
  static constexpr std::int32_t badCall = -1, noLibrary = -2;

  /// Keeps as much of the text as there is room for.
  explicit CopLibException(std::string_view text, std::int32_t code = badCall) : code_(code) {
    text.copy(text_.data(), text_.size() - 1);
  }

  [[nodiscard]] const char* what() const noexcept override { return text_.data(); }
  [[nodiscard]] std::int32_t Code() const { return code_; }

 private:
  std::array<char, 128> text_{};
  std::int32_t code_;
};

/// The failure of a call; empty after a success.
using CopFailure = std::optional<CopLibException>;
