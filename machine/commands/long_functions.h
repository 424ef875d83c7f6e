#pragma once

#include "frameworklib/core/mandate.h"

// What a service engineer starts and may leave running for minutes or hours: the fill-up of the inks, the
// durability run of the heads' height, and every LongSequence. They give way to whoever else moves carriage,
// heads or wiper: the command layer ends them before each such command. Any thread but the cycle.

/// True until the last long function has come to its end, for which the care of an idle machine waits.
[[nodiscard]] bool CTRL_RunsLongFunction();

/// Has all long functions end, without waiting for it.
void CTRL_CallOffLongFunctions();
/// Ends all long functions, and returns when none is in the carriage's way any more, which takes moments.
/// False when the caller's mandate has ended meanwhile, or an error is pending.
[[nodiscard]] bool CTRL_EndLongFunctions();
/// Ends all long functions, and returns when the ink has the pressure of a print again, which takes seconds.
[[nodiscard]] bool CTRL_FreeInkSupply();

/// Lives for a sequence of motions that takes minutes. When somebody else needs the carriage, the sequence is
/// called off: its running motion is given up and its later ones are refused, so nothing goes back. One at a
/// time; a second sequence ends the first.
class LongSequence {
 public:
  enum class AtEnd { nothing, capsHeads };
  explicit LongSequence(AtEnd atEnd = AtEnd::nothing);
  ~LongSequence();
  LongSequence(const LongSequence&) = delete;
  LongSequence& operator=(const LongSequence&) = delete;

  [[nodiscard]] static bool IsCalledOff();
  /// True when the sequence is called off, or the program ends. At the program's end a sequence that caps the
  /// heads still does so.
  [[nodiscard]] static bool IsToEnd();
  /// True while a sequence runs that will cap the heads.
  [[nodiscard]] static bool WillCapHeads();

 private:
  const bool isFree_;  ///< the other long functions have ended; before `scope_`, as they end first
  const TWFmandate::Scope scope_;
};
