#pragma once

#include <cstdint>
#include <limits>
#include <string>

#include "platform/threads/shared.h"

/// Stands in a request for a direction, speed, ramp or another such value, and leaves the axis the value that
/// it already has.
inline constexpr std::int32_t keepValue = std::numeric_limits<std::int32_t>::min();

/// What an axis does, as TWFdrv::GetAxisState tells it.
enum TWFaxisState {
  axisFault = -1,
  axisIdle = 0,
  axisHoming = 2,
  axisJogging = 3,
  axisMoving = 4,
  axisUnderTorque = 5,
};

/// How a move's target is meant. `moveStop` is no move: it ends the jog of the axis. Most drivers take every
/// other number as a relative move.
enum TWFmoveMode : std::uint8_t { moveAbsolute = 0, moveRelative = 1, moveStop = 3 };
/// How an axis was asked to stop. `stopWithValue` comes with a number, the axis's `stopDec`.
enum TWFstopMode : std::uint8_t { stopNone = 0, stopPlain = 1, stopWithValue = 2 };
/// The direction of a jog or a torque.
enum TWFdirection : std::uint8_t { directionReverse = 0, directionForward = 1 };

/// The words of one axis of a driver: commands, status, the values of the last requests, and settings. Any
/// thread may read and write them, and machine control binds its variables to some. Positions, speeds and
/// ramps are in the driver's own units.
struct TWFaxis {
  template <class T>
  using Word = plat::Shared<T>;

  std::string name;  ///< what errors call the axis

  // Commands. Variables of the machine can be bound to them. `power` keeps the motor powered at rest. `halt`
  // stops a servo drive's motor, and keeps it from turning. No driver reads `externalStop`.
  Word<std::uint8_t> power = 0, halt = 0, unlockBrake = 0, externalStop = 0;
  /// While this is set, a servo drive at rest begins no request. So a driver with two motors can start both
  /// together.
  Word<std::uint8_t> waits = 0;
  // Status, which the driver keeps up to date. Variables of the machine can be bound to it. `refDone` is set
  // when the axis was homed, so that its positions have a meaning. The second line holds the axis's switches.
  Word<std::uint8_t> refDone = 0, ready = 0, emergency = 0, fault = 0;
  Word<std::uint8_t> homeInput = 0, negLimit = 0, posLimit = 0, haltInput = 0;
  /// What a servo drive says of its motion. `ended` (LXM32 only): the motion is over. `acknowledged`: in a
  /// jog the motor stands, and in a move the drive has taken the target.
  Word<std::uint8_t> ended = 0, acknowledged = 0;
  Word<std::int32_t> position = 0, speed = 0;
  /// Counts until the position's counter runs over and begins anew. 0: the counter uses all its 32 bits.
  Word<std::int64_t> positionRange = 0;
  /// The speed that a servo drive had when a halt or a fault began to stop its motion. 0 again when the
  /// motion has ended.
  Word<std::int32_t> stopSpeed = 0;
  /// The last error of the axis, or 0. A new request clears it. To be written only through
  /// TWFdrv::SetAxisError, SetError, StoreError and Finish, because these also tell whoever waits for the
  /// axis.
  Word<std::int32_t> errorCode = 0;
  Word<std::int32_t> errorWord = 0;  ///< the device's own number for the error; cleared with `errorCode`

  // What was requested last. The machine's configuration also writes some of these values beforehand, for
  // requests that give `keepValue`.
  Word<std::uint8_t> jogDirection = directionReverse, torqueDirection = directionReverse;
  Word<std::int32_t> jogSpeed = 0, jogAcc = 0, jogDec = 0;
  /// A servo drive follows `torqueSetPoint`, which a task of the machine keeps up to date while the motor
  /// pulls. No driver reads the requested `torqueValue`.
  Word<std::int32_t> torqueValue = 0, torqueRamp = 0, torqueSetPoint = 0;
  /// `homeValue1` is the slow speed of a homing and `homeValue2` the fast one. The legacy motion unit takes
  /// them as its speeds forward and in reverse.
  Word<std::int32_t> homeValue1 = 0, homeValue2 = 0, homeAcc = 0, homeDec = 0;
  Word<std::uint8_t> moveMode = moveAbsolute;
  /// `moveExtra` is a distance before the target. At this distance some drivers already let go whoever waits
  /// for the move.
  Word<std::int32_t> moveTarget = 0, moveSpeed = 0, moveAcc = 0, moveDec = 0, moveExtra = 0;
  Word<TWFstopMode> stopRequest = stopNone;
  /// The number that came with `stopWithValue`. The MKT drives take it as the position to stop at.
  Word<std::int32_t> stopDec = 0;
  Word<std::uint8_t> resetRequest = 0;  ///< set by TWFdrv::RequestAxisReset, cleared by the driver

  // Settings of the machine's configuration.
  Word<std::int32_t> encoderRefresh = 0;  ///< ms between two positions that the device sends
  /// Where the axis may go, and how fast it may jog. Two equal positions stand for no limits.
  Word<std::int32_t> minPosition = 0, maxPosition = 0, minJogSpeed = 0, maxJogSpeed = 0;
  Word<std::int32_t> currentLimit = 0;  ///< in the drive's own unit; 0: as high as the motor allows
  Word<std::int32_t> timeout = 0;       ///< ms that the driver waits for the device before a motion fails
  Word<std::uint8_t> option = 0;        ///< each driver gives it a meaning of its own

  /// Returns the counts from position `from` to position `to`, below 0 if the way leads down. Where the
  /// counter runs over, this is the shorter of the two ways.
  [[nodiscard]] std::int64_t Way(std::int64_t from, std::int64_t to) const {
    const std::int64_t ownRange = positionRange, range = ownRange != 0 ? ownRange : std::int64_t{1} << 32;
    const std::int64_t way = (to - from) % range;
    if (way >= range / 2) return way - range;
    return way < -range / 2 ? way + range : way;
  }
};
