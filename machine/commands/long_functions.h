#pragma once

#include "frameworklib/core/mandate.h"

// A long function is work that a service engineer starts and may leave running for minutes or hours: the
// fill-up of the inks, the durability run of the heads' height, and every LongSequence. Before somebody else
// moves carriage, heads or wiper, the command layer ends the long functions. Any thread but the automation
// cycle may use what stands here.

/// Returns true while a long function is under way. Also true while the rolls' diameters are measured or the
/// pressure unit is calibrated. The automatic care of an idle machine waits until this is false.
[[nodiscard]] bool CTRL_RunsLongFunction();

/// Tells all long functions to end, and returns at once.
void CTRL_CallOffLongFunctions();
/// Ends all long functions, and waits until none of them needs the carriage or the heads any more, which
/// takes moments. Returns false when they have not ended after a minute, or when the wait ends early: at an
/// error, at the end of the caller's mandate or of the cycle.
[[nodiscard]] bool CTRL_EndLongFunctions();
/// Ends all long functions, and waits until the ink is back at its pressure for printing, which takes
/// seconds. Also waits for the end of a calibration of the pressure unit, which only the operator can end.
/// Returns false in the same cases as CTRL_EndLongFunctions.
[[nodiscard]] bool CTRL_FreeInkSupply();

/// Makes a sequence of motions a long function, for as long as this object lives. When somebody else needs
/// the carriage, the sequence is called off: the motion that runs is given up, and all later ones are
/// refused. So the sequence does not bring back what it has moved. Only one sequence runs at a time, because
/// a new one first ends the other.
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
  /// True when the other long functions have ended. The wait for their end comes before `scope_` is made, and
  /// so still has the caller's mandate. With the mandate of `scope_` the wait would fail, because that
  /// mandate is withdrawn while long functions are called off.
  const bool isFree_;
  const TWFmandate::Scope scope_;
};
