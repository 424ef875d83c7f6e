#pragma once

#include <cstdint>
#include <string>

/// Returns the text that tells the operator of a MachineWarning. The text still has to be translated. It is
/// empty when `warning` is 0.
[[nodiscard]] std::string WarningText(std::uint32_t warning);

/// Chooses which warning a page shows, when there is room for only one and several warnings stand. They take
/// turns. To be used on the GUI thread.
class WarningLine {
 public:
  /// Chooses the warning that is to be shown now. `warnings` are the warnings that stand now, with a bit for
  /// each. Every 1.5 s the next one has its turn, from the lowest bit to the highest. When the chosen warning
  /// no longer stands, the turns begin anew with the lowest. To be called in the page's Refresh, with the
  /// `timerTick` that Refresh gets.
  void Follow(std::uint32_t warnings, bool timerTick);
  /// Forgets the chosen warning. The next call of Follow begins with the lowest.
  void Reset() { shown_ = 0; }

  /// Returns the warning that is to be shown now, as a MachineWarning, or 0 when none stands.
  [[nodiscard]] std::uint32_t Shown() const { return shown_; }
  /// Returns the text of the warning that is to be shown now, as WarningText does.
  [[nodiscard]] std::string Text() const { return WarningText(shown_); }

 private:
  std::uint32_t shown_ = 0;
};
