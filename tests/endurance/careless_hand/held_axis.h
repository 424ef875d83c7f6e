#pragma once

#include <gtest/gtest.h>

#include <cstdint>

#include "support/test_program.h"

/// Watches at the plant what a momentary control moves, from before its press until after its release.
class HeldAxis {
 public:
  /// Before the press.
  HeldAxis(TestProgram& program, int control);

  [[nodiscard]] bool HasMoved() const;
  /// After the release: lets time pass until it stands, or something that was switched on has taken it over.
  [[nodiscard]] testing::AssertionResult ComesToStand();

 private:
  TestProgram& program_;
  const char* name_ = nullptr;  ///< of the plant's value; null: the control moves nothing on this model
  bool isRoll_ = false;
  double before_ = 0;
  std::int64_t stoppingMs_ = 0;
};
