#pragma once

#include <cstdint>
#include <limits>
#include <string>

#include "platform/threads/shared.h"

/// A request to an axis can give this number in place of a direction, a speed, a ramp or a similar value. The
/// axis then keeps the value that it already has.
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

/// Says whether a move's target is a position (`moveAbsolute`) or a distance (`moveRelative`). `moveStop` is
/// no move: it ends the jog of the axis. Most drivers take a number that is not listed here as a relative
/// move.
enum TWFmoveMode : std::uint8_t { moveAbsolute = 0, moveRelative = 1, moveStop = 3 };
/// How an axis was asked to stop. `stopWithValue` comes with a number, which TWFaxis::stopDec explains.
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
  // stops a servo drive's motor, and keeps it from turning. `unlockBrake` has a motor board open the motor's
  // brake. `externalStop` can be bound like the others, but no driver reads it.
  Word<std::uint8_t> power = 0, halt = 0, unlockBrake = 0, externalStop = 0;
  /// While this is set, a servo drive at rest begins no request. So a driver with two motors can start both
  /// together.
  Word<std::uint8_t> isHeldBack = 0;
  // Status, which the driver keeps up to date. Variables of the machine can be bound to it. `refDone` is set
  // when the axis was homed, so that its positions have a meaning. `emergency` is set while the motor has
  // no power, and `haltInput` while the motor is not ready. Only motor boards set these two. `homeInput`,
  // `negLimit` and `posLimit` are the switches of the axis.
  Word<std::uint8_t> refDone = 0, ready = 0, emergency = 0, fault = 0;
  Word<std::uint8_t> homeInput = 0, negLimit = 0, posLimit = 0, haltInput = 0;
  /// What a servo drive says of its motion. `ended` means that the motion is over, and only the LXM32 sets
  /// it. `acknowledged` is a bit of the drive whose meaning depends on the motion: in a jog it says that the
  /// motor stands, and in a move that the drive has taken the target.
  Word<std::uint8_t> ended = 0, acknowledged = 0;
  Word<std::int32_t> position = 0, speed = 0;
  /// The number of counts after which the counter of the axis's position runs over and begins anew. 0 means
  /// that the counter uses all its 32 bits.
  Word<std::int64_t> positionRange = 0;
  /// The speed that a servo drive's motor had when a halt or a fault began to stop the motion. It becomes 0
  /// again when the motion has ended.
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
  /// The highest current of the motor, in the drive's own unit. 0 means as high as the motor allows.
  Word<std::int32_t> currentLimit = 0;
  Word<std::int32_t> timeout = 0;  ///< ms that the driver waits for the device before a motion fails
  Word<std::uint8_t> option = 0;   ///< a setting to which each driver gives a meaning of its own

  /// Returns the counts from position `from` to position `to`, below 0 if the way leads down. The counter of
  /// the position runs over at its ends, so `to` can be reached upwards and downwards. The result is
  /// the shorter one of these two ways.
  [[nodiscard]] std::int64_t Way(std::int64_t from, std::int64_t to) const {
    const std::int64_t ownRange = positionRange, range = ownRange != 0 ? ownRange : std::int64_t{1} << 32;
    const std::int64_t way = (to - from) % range;
    if (way >= range / 2) return way - range;
    return way < -range / 2 ? way + range : way;
  }
};
