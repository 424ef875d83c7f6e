#pragma once

#include <cstdint>
#include <string>

/// To be translated; empty for none.
[[nodiscard]] std::string WarningText(std::uint32_t warning);

/// Shows the warnings that stand in one line, each in its turn. GUI thread.
class WarningLine {
 public:
  /// For Refresh. Shows one of `warnings` after the other, from the lowest on, each for up to 1.5 s. Begins
  /// anew when the shown one no longer stands.
  void Follow(std::uint32_t warnings, bool timerTick);
  void Reset() { shown_ = 0; }

  /// A MachineWarning; 0 when none stands.
  [[nodiscard]] std::uint32_t Shown() const { return shown_; }
  [[nodiscard]] std::string Text() const { return WarningText(shown_); }

 private:
  std::uint32_t shown_ = 0;
};
