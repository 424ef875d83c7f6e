#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/scaler.h"
#include "model/codes/commands.h"
#include "model/words/ink_channels.h"
#include "platform/threads/shared.h"

namespace plat {
class Event;
}

/// The machine's words, unit by unit. Any thread reads and writes them; each keeps its address for the whole
/// run, so that parameters and driver channels can be bound to it.
struct PlotterWords {
  template <class Word>
  using PerInk = std::array<Word, inkChannelLimit>;

  // Inputs.
  TWFflag emergencyHalt, thermalSwitch;
  TWFflag carriageHalt;  ///< a cover of the carriage is open
  // Outputs.
  TWFflag headsPower, waterPump;

  struct Axis {
    TWFflag power;                     ///< output
    TWFflag home, negLimit, posLimit;  ///< inputs
  };
  Axis x, y;
  struct : Axis {
    TWFflag brakeRelease;  ///< output
  } z;
  plat::Shared<std::int32_t> XEncoderPosition, YEncoderPosition, ZEncoderPosition, SEncoderPosition;

  struct {
    Scaler temperature;  ///< °C
    Scaler humidity;     ///< %
    /// Inputs, of each carriage: 1 while the trap is dry.
    std::array<TWFflag, 2> vacuumTrap, degasserTrap;
  } carriage;

  struct {
    TWFflag mediaForward, mediaReverse, speedMinus, speedPlus, pause;
    TWFflag rollPendulum, rollAuto, rollForward, rollReverse;  ///< of the moving roll
    TWFflag widenerForward, widenerReverse, centering;         ///< of the E+L unit
  } buttons;

  struct {
    TWFflag movingRoll, pressureRoll;  ///< the keypad's LEDs 2 and 10
  } leds;

  struct {
    TWFflag red, yellow, beeper;
    plat::Shared<std::int32_t> beeperOnTime, beeperOffTime;  ///< ms
  } beacon;

  struct Roll {
    plat::Shared<std::uint8_t> speed;            ///< %
    plat::Shared<double> targetTorque;           ///< %
    plat::Shared<float> maxTargetTorque;         ///< %
    plat::Shared<std::int32_t> nearEndDiameter;  ///< mm, 0 = no warning
    plat::Shared<std::int8_t> rollDirection;     ///< 1 or -1, learned from the dancer; 0 = not learned yet
    plat::Shared<std::uint8_t> selector;         ///< the winder that works: 1 winder, 2 front winder
  };
  Roll winder, unwinder, extWinder, extUnwinder;

  struct {
    plat::Shared<std::int32_t> startPos, endPos, downPos;  ///< encoder pulses
    plat::Shared<std::int32_t> toStartSpeed, toEndSpeed, toDownSpeed;
    TWFflag home;  ///< input: it is down, out of the carriage's way
    TWFflag jog;   ///< output
    // Of a wiper without a driver of its own. Whoever moves it clears the request and sets WiperEvent.
    plat::Shared<std::int32_t> moveTarget;  ///< a WiperTarget
    TWFflag moveRequest;
  } wiper;

  struct {
    plat::Shared<std::uint8_t> status;                   ///< 0 = off
    plat::Shared<std::uint8_t> waterFlow, brushSpeed;    ///< %
    plat::Shared<std::int32_t> bladeCleaningFrequency;   ///< m of media, 0 = never
    plat::Shared<std::int32_t> timeout;                  ///< s without printing or feeding, 0 = none
    plat::Shared<std::uint8_t> water1, water2, brushes;  ///< outputs
    plat::Shared<std::uint8_t> antiFoamPump;             ///< output
    plat::Shared<std::int32_t> antiFoamPulse;            ///< ms for which it is to run; 0 again when it has
    TWFflag brushStop;
    // Inputs.
    TWFflag WasherUpInput;  ///< without a sensor: where it was moved last
    TWFflag WasherInInput;  ///< its drawer is in position
    TWFflag BladeUpInput, BladeRotUpInput, BladeRotDownInput;
    TWFflag beltMove, beltSpeedLess, beltSpeedMore;  ///< its buttons
    // Outputs.
    TWFflag WasherRaiseOutput, BladeRaiseOutput, BladeRotateOutput, bladeUnlock;
    TWFflag enable;  ///< the safety controller's "EnableWasher"
  } washer;

  struct {
    plat::Shared<std::uint8_t> enable, discharge;
    plat::Shared<std::uint8_t> power;    ///< %
    plat::Shared<std::uint8_t> timeout;  ///< s without printing or feeding, 0 = none
  } electrostaticBars;

  struct {
    plat::Shared<std::uint8_t> level;  ///< of the vacuum plate, from 0
    TWFflag request;
  } vacuum;

  struct {
    TWFflag halt;  ///< a cover of the media's way is open
    TWFflag present, externalStop;
  } media;

  struct {
    TWFflag detected;
    TWFflag abortLatch, pauseLatch;  ///< inputs
    Scaler abortSensor, pauseSensor;
    plat::Shared<std::int32_t> abortThreshold, pauseThreshold;  ///< raw counts
    plat::Shared<std::int32_t> sensitivity;
  } fold;

  struct {
    TWFflag heater, exhauster, airBlade;     ///< outputs
    plat::Shared<std::uint8_t> heaterPower;  ///< %
    plat::Shared<double> speedFactor;        ///< m/s for each rpm of its motor
  } belt;

  struct {
    TWFflag request;
    plat::Shared<std::uint8_t> power;      ///< %
    plat::Shared<std::int32_t> stopDelay;  ///< s
  } dryer;

  struct {
    plat::Shared<std::uint8_t> pressureRoll;  ///< the roll presses on the media
    TWFflag lowerRequest;                     ///< 1 asks for it; 0 again when the roll is down
    TWFflag holdUp;                           ///< it went up by itself, and stays there until a lower request
    TWFflag rollUp, rollDown;                 ///< inputs
    plat::Shared<std::uint16_t> temperature;  ///< input, 0.1 °C
    TWFflag widener;                          ///< output

    // The moving roll. Its modes: 0 off, 1 pendulum, 2 automatic.
    TWFflag mode;                ///< as selected
    TWFflag activeMode;          ///< 0 unless the roll is down
    TWFflag previousMode;        ///< selected when the roll came down or at "play"; if 0, the next one
    TWFflag followStartRequest;  ///< it is to go to its start before it follows the belt; 0 again there
    plat::Shared<double> mmPerRevolution, unitsPerMm;  ///< of its motor
  } introduction;

  struct {
    plat::Shared<std::uint8_t> numberOfTanks;  ///< 0 = one for each of 8 colours, 1 = 4, each for two colours
    plat::Shared<std::uint8_t> pwmFactor;      ///< of the pumps
    plat::Shared<std::uint8_t> recirculationOnIdle;
    plat::Shared<std::uint8_t> hardwareKind;
    TWFflag ready, printing, recirculationPulse;

    PerInk<TWFflag> mainTankReserve;  ///< inputs
    PerInk<TWFflag> mainTankEmpty;
    plat::Shared<std::int32_t> mainTankEmptyDelay;                 ///< ms on reserve
    std::array<TWFflag, 2 * inkChannelLimit> levelLow, levelFull;  ///< inputs of the carriage tanks, by pump
    PerInk<TWFflag> pumpActive, channelDisabled;
    // Outputs.
    PerInk<TWFflag> valveA, valveB, positiveValve, negativeValve, atmosphericValve, purge;
  } inkSupply;

  struct {
    TWFflag enable, left, right;
    plat::Shared<std::uint8_t> power;                                     ///< %
    plat::Shared<std::int32_t> leftStart, leftEnd, rightStart, rightEnd;  ///< X encoder counts
  } uvLamps;

  /// What only the machines with a legacy motion unit have.
  struct {
    // Inputs.
    TWFflag safetyDevicesOff, pressureRollButton, extractionSensor, extractionStop;
    TWFflag cappingUp, cappingDown, cappingUpSensor, wiperHome, wiperEnd;
    // Outputs.
    TWFflag resetDrivers, keepXPosition, keepYPosition, extraction, raiseWasher, wiperWater;
    TWFflag cappingOpen, cappingEnable, cappingUnlock;
    // Requests, which the driver clears. The end of a wiper cycle sets WiperEvent.
    TWFflag wiperCycleRequest, sHomeRequest, errorResetRequest;

    plat::Shared<std::int32_t> zWipingTolerance;  ///< Z encoder counts
    plat::Shared<float> extractionFactor;
    plat::Shared<std::int32_t> measuredXSpeed;  ///< as of the driver's last ReadStatus
  } motionUnit;

  /// The same of the legacy ink-supply unit.
  struct {
    PerInk<plat::Shared<float>> negativePressure;  ///< inputs
    // Outputs.
    PerInk<TWFflag> mainTankPresent;
    PerInk<plat::Shared<std::uint8_t>> meniscusSetPoint;
    TWFflag resetEncoder, startupSignal;
    TWFflag errorResetRequest;  ///< the driver clears it
  } inkUnit;

  struct {
    plat::Shared<bool> hasSensor;  ///< machine control found one for the temperature and humidity of the room
  } climate;
};
extern PlotterWords Plotter;

/// Manual reset; set while the wiper has nothing to do. The first call makes it.
[[nodiscard]] const std::shared_ptr<plat::Event>& WiperEvent();

/// The machine puts glue on the belt: no printing, and neither washer nor pressure roll.
extern plat::Shared<std::uint8_t> GlueApplicationMode;
