#pragma once

#include <cstdint>
#include <limits>
#include <string>

#include "platform/threads/shared.h"

/// In a request: leave the value that the axis already has.
inline constexpr std::int32_t keepValue = std::numeric_limits<std::int32_t>::min();

enum TWFaxisState {
  axisFault = -1,
  axisIdle = 0,
  axisHoming = 2,
  axisJogging = 3,
  axisMoving = 4,
  axisUnderTorque = 5,
};

/// Drivers take every other number as a relative move.
enum TWFmoveMode : std::uint8_t { moveAbsolute = 0, moveRelative = 1, moveStop = 3 };
/// `stopWithValue`: with the axis's deceleration `stopDec`.
enum TWFstopMode : std::uint8_t { stopNone = 0, stopPlain = 1, stopWithValue = 2 };
/// The direction of a jog or a torque.
enum TWFdirection : std::uint8_t { directionReverse = 0, directionForward = 1 };

/// The words of one axis of a driver. They are shared: machine control binds its variables to them and any
/// thread may look at them. Positions, speeds and ramps are in the driver's own units.
struct TWFaxis {
  template <class T>
  using Word = plat::Shared<T>;

  std::string name;  ///< as errors call it

  // Commands, bound outputs.
  Word<std::uint8_t> power = 0, halt = 0, unlockBrake = 0, externalStop = 0;
  Word<std::uint8_t> waits = 0;  ///< a servo drive at rest takes no request yet
  // Status, bound inputs.
  Word<std::uint8_t> refDone = 0, ready = 0, emergency = 0, fault = 0;
  Word<std::uint8_t> homeInput = 0, negLimit = 0, posLimit = 0, haltInput = 0;
  Word<std::uint8_t> ended = 0, acknowledged = 0;  ///< as the drive itself says of its motion
  Word<std::int32_t> position = 0, speed = 0;
  Word<std::int64_t> positionRange = 0;  ///< counts until the position runs over; 0: it has all its 32 bits
  Word<std::int32_t> stopSpeed = 0;      ///< at which a servo drive's halt began, until its motion has ended
  /// The last error; a new request clears it. Only to be read: a code reaches those who wait through
  /// TWFdrv::SetAxisError, SetError, StoreError and Finish.
  Word<std::int32_t> errorCode = 0;
  Word<std::int32_t> errorWord = 0;  ///< the device's own number for that error, cleared with errorCode

  // What was requested last.
  Word<std::uint8_t> jogDirection = directionReverse, torqueDirection = directionReverse;
  Word<std::int32_t> jogSpeed = 0, jogAcc = 0, jogDec = 0;
  Word<std::int32_t> torqueValue = 0, torqueRamp = 0, torqueSetPoint = 0;
  Word<std::int32_t> homeValue1 = 0, homeValue2 = 0, homeAcc = 0, homeDec = 0;
  Word<std::uint8_t> moveMode = moveAbsolute;
  Word<std::int32_t> moveTarget = 0, moveSpeed = 0, moveAcc = 0, moveDec = 0, moveExtra = 0;
  Word<TWFstopMode> stopRequest = stopNone;
  Word<std::int32_t> stopDec = 0;
  Word<std::uint8_t> resetRequest = 0;

  // Settings of the machine's configuration.
  Word<std::int32_t> encoderRefresh = 0;  ///< ms
  Word<std::int32_t> minPosition = 0, maxPosition = 0, minJogSpeed = 0, maxJogSpeed = 0;
  Word<std::int32_t> currentLimit = 0;  ///< 0: the motor's own
  Word<std::int32_t> timeout = 0;       ///< ms
  Word<std::uint8_t> option = 0;        ///< its meaning is the driver's

  /// The counts from one position to another: the short way round, where the counter runs over between them.
  [[nodiscard]] std::int64_t Way(std::int64_t from, std::int64_t to) const {
    const std::int64_t ownRange = positionRange, range = ownRange != 0 ? ownRange : std::int64_t{1} << 32;
    const std::int64_t way = (to - from) % range;
    if (way >= range / 2) return way - range;
    return way < -range / 2 ? way + range : way;
  }
};
