#pragma once

// One table of cases for every driver that moves something (motions_test.cpp). A driver takes part with an
// adapter and one line in its own test file:
//
//   INSTANTIATE_TEST_SUITE_P(IOB196, Motions, MotionCasesOf<Wiper>(), MotionCaseName);

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "support/rig.h"

/// What happens to a motion. All but the first two strike once the motor turns.
enum class Trouble {
  none,
  newRequest,  ///< each kind of request, in each state that the motion passes
  halt,
  fault,
  blocked,
  abandoned,  ///< blocked, and nobody waits any more
  cable,
  cycleEnds,
};

/// One axis of a driver with its simulated motor. The constructor takes the Rig&, attaches the nodes, adds
/// and configures the driver and does not start the rig. An adapter also has
///
///     static constexpr TWFmotion motions[] = {...};  // those that the axis can do
class MotionAdapter {
 public:
  virtual ~MotionAdapter() = default;

  // The simulated motor.
  /// In any unit; above 0 in a forward jog, 0 while it stands.
  [[nodiscard]] virtual double Speed() const = 0;
  /// In the units of a move's target. Only asked of an axis that can move.
  [[nodiscard]] virtual double Place() const { return 0; }
  virtual void Fault() = 0;
  virtual void Block(bool blocked) = 0;
  virtual void PullCable() = 0;

  virtual void Halt(bool on) { driver->axes[axis].halt = on; }
  /// After the start, before the axis is homed and moved to `start`, where it can.
  virtual void Prepare() {}

  /// How a motion ends that meets a trouble: 0 or its error code. Without a row it is 0, and `letGo` for a
  /// pulled cable and the cycle's end.
  struct Result {
    TWFmotion motion;
    Trouble trouble;
    int code;
  };
  static constexpr int letGo = -1;       ///< the wait fails without a code
  static constexpr int impossible = -2;  ///< the case is skipped, as for a homing that turns no motor
  std::vector<Result> results;

  TWFdrvPtr driver;
  int axis = 0;

  // The requests' values. The way from `start` to `target`, and home, should take some 100 ms.
  std::int32_t homeValue1 = keepValue, homeValue2 = keepValue;
  std::int32_t speed = keepValue, acceleration = keepValue, deceleration = keepValue;
  std::int32_t torque = keepValue;
  std::int32_t start = 2000, target = 5000, secondTarget = 1000;
  double tolerance = 1;  ///< of Place

  // In ms.
  int holdTime = 100;     ///< of a jog or torque, from when the motor turns
  int coastTime = 50;     ///< from the end of a motion until the motor stands
  int longest = 120'000;  ///< of any motion, its time-outs included
};

struct MotionCase {
  std::unique_ptr<MotionAdapter> (*make)(Rig& rig);
  std::span<const TWFmotion> motions;  ///< that the axis can do
  TWFmotion motion;
  Trouble trouble;
};
class Motions : public testing::TestWithParam<MotionCase> {};

[[nodiscard]] std::vector<MotionCase> MotionCases(decltype(MotionCase::make) make,
                                                  std::span<const TWFmotion> motions);
[[nodiscard]] std::string MotionCaseName(const testing::TestParamInfo<MotionCase>& info);
void PrintTo(const MotionCase& row, std::ostream* out);

template <class Adapter>
[[nodiscard]] auto MotionCasesOf() {
  const auto make = [](Rig& rig) -> std::unique_ptr<MotionAdapter> { return std::make_unique<Adapter>(rig); };
  return testing::ValuesIn(MotionCases(make, Adapter::motions));
}
