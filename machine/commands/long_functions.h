#pragma once

#include "frameworklib/core/mandate.h"

// A long function is work that a service engineer starts and may leave running for minutes or hours: the
// fill-up of the inks, the durability run of the heads' height, and every LongSequence. Before somebody else
// moves carriage, heads or wiper, the command layer ends the long functions. Any thread but the automation
// cycle.

/// Returns true until the last long function has ended. The automatic care of an idle machine waits for that.
[[nodiscard]] bool CTRL_RunsLongFunction();

/// Tells all long functions to end, and returns at once.
void CTRL_CallOffLongFunctions();
/// Ends all long functions, and waits until none of them needs the carriage or the heads any more, which
/// takes moments. Returns false when the caller's mandate has ended meanwhile, or an error is pending.
[[nodiscard]] bool CTRL_EndLongFunctions();
/// Ends all long functions, and waits until the ink is back at its pressure for printing, which takes
/// seconds. Returns false as CTRL_EndLongFunctions does.
[[nodiscard]] bool CTRL_FreeInkSupply();

/// Makes a sequence of motions a long function, for as long as this object lives. When somebody else needs
/// the carriage, the sequence is called off: the motion that runs is given up, and all later ones are
/// refused. So the sequence brings nothing back afterwards. Only one sequence runs at a time, because a new
/// one ends the other.
class LongSequence {
 public:
  /// What the sequence does at its end. The end of the program waits for a sequence that caps the heads.
  enum class AtEnd { nothing, capsHeads };
  explicit LongSequence(AtEnd atEnd = AtEnd::nothing);
  ~LongSequence();
  LongSequence(const LongSequence&) = delete;
  LongSequence& operator=(const LongSequence&) = delete;

  /// Returns true when the sequence is called off, so that all its further motions are refused.
  [[nodiscard]] static bool IsCalledOff();
  /// Returns true when the sequence has to end, because it is called off or because the program ends. At the
  /// program's end a sequence that caps the heads can still do so.
  [[nodiscard]] static bool IsToEnd();
  /// Returns true while a sequence runs that will cap the heads at its end.
  [[nodiscard]] static bool WillCapHeads();

 private:
  /// True when the other long functions have ended. They end before `scope_` is made, because its mandate is
  /// withdrawn while long functions are called off.
  const bool isFree_;
  const TWFmandate::Scope scope_;
};
