#pragma once

#include "frameworklib/core/mandate.h"

// What a service engineer starts and may leave running for minutes or hours: the fill-up of the inks, the
// durability run of the heads' height, and every LongSequence. They give way to whoever else moves carriage,
// heads or wiper: the command layer ends them before each such command. Any thread but the cycle.

/// Also while one comes to its end. What is automatic has its turn afterwards.
[[nodiscard]] bool CTRL_RunsLongFunction();

/// Has them all end, without waiting for it.
void CTRL_CallOffLongFunctions();
/// Ends them all, and returns when none is in the carriage's way any more, which takes moments. False when
/// the caller's mandate has ended meanwhile, or an error is pending.
[[nodiscard]] bool CTRL_EndLongFunctions();
/// The same for whoever needs the ink too: its pressure is that of a print again, which takes seconds.
[[nodiscard]] bool CTRL_FreeInkSupply();

/// Lives for a sequence of motions that takes minutes. When somebody else needs the carriage, the motion that
/// runs is given up and all others are refused: nothing goes back. One at a time; a second one ends the
/// first.
class LongSequence {
 public:
  enum class AtEnd { nothing, capsHeads };
  explicit LongSequence(AtEnd atEnd = AtEnd::nothing);
  ~LongSequence();
  LongSequence(const LongSequence&) = delete;
  LongSequence& operator=(const LongSequence&) = delete;

  [[nodiscard]] static bool IsCalledOff();
  /// It is called off, or the program ends: then one that caps the heads goes on with that.
  [[nodiscard]] static bool IsToEnd();
  /// One runs that will cap the heads.
  [[nodiscard]] static bool WillCapHeads();

 private:
  const bool isFree_;  ///< first: the others end before it begins
  const TWFmandate::Scope scope_;
};
