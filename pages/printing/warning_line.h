#pragma once

#include <cstdint>
#include <string>

/// Shows the warnings that stand in one line, each in its turn. GUI thread.
class WarningLine {
 public:
  /// Chooses among those that stand now: the one before unless `next`, or else the lowest.
  void Follow(std::uint32_t warnings, bool next);
  void Reset() { shown_ = 0; }

  /// A MachineWarning; 0 when none stands.
  [[nodiscard]] std::uint32_t Shown() const { return shown_; }
  /// To be translated.
  [[nodiscard]] std::string Text() const;

 private:
  std::uint32_t shown_ = 0;
};
