#pragma once

#include <gtest/gtest.h>

#include <cstdint>

#include "support/test_program.h"

/// Watches at the plant what a momentary control moves, from before its press until after its release.
class HeldAxis {
 public:
  struct Row;

  /// Before the press.
  HeldAxis(TestProgram& program, int control);

  [[nodiscard]] bool HasMoved() const;
  /// After the release: lets time pass until it stands, or something that was switched on has taken it over.
  [[nodiscard]] testing::AssertionResult ComesToStand();

 private:
  [[nodiscard]] bool IsTakenOver() const;

  TestProgram& program_;
  const Row* row_ = nullptr;  ///< null: the control moves nothing on this model
  bool wasFed_ = false;       ///< the belt ran already, and by a touch that may let it run on
  double before_ = 0;
};
