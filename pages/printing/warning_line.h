#pragma once

#include <cstdint>
#include <string>

/// To be translated; empty for none.
[[nodiscard]] std::string WarningText(std::uint32_t warning);

/// Shows the warnings that stand in one line, each in its turn. GUI thread.
class WarningLine {
 public:
  /// For Refresh. Chooses among those that stand now: the one before for 1.5 s, or else the lowest.
  void Follow(std::uint32_t warnings, bool timerTick);
  void Reset() { shown_ = 0; }

  /// A MachineWarning; 0 when none stands.
  [[nodiscard]] std::uint32_t Shown() const { return shown_; }
  [[nodiscard]] std::string Text() const { return WarningText(shown_); }

 private:
  std::uint32_t shown_ = 0;
};
