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

/// The machine's words, unit by unit. Any thread reads and writes them. Each word keeps its address for the
/// whole run, so that parameters and driver channels can be bound to it.
///
/// An *input* holds what a sensor, a switch or a key of the machine tells. An *output* is what a driver sends
/// to the machine. Flags are 1 while what their name says is so, unless their comment says otherwise.
struct PlotterWords {
  /// One word for each ink channel.
  template <class Word>
  using PerInk = std::array<Word, inkChannelLimit>;

  // These three are inputs. `thermalSwitch` tells that something is too hot, on the VX3 the dryer.
  TWFflag emergencyHalt, thermalSwitch;
  TWFflag carriageHalt;  ///< a cover of the carriage is open
  // These two are outputs. The pump gives the wiper its water.
  TWFflag headsPower, waterPump;

  struct Axis {
    TWFflag power;                     ///< output
    TWFflag home, negLimit, posLimit;  ///< inputs: the home switch and the two limit switches
  };
  Axis x, y;  ///< the carriage, and the belt
  /// The height of the heads.
  struct : Axis {
    TWFflag brakeRelease;  ///< output
  } z;
  /// Positions in encoder counts. S is the moving roll.
  plat::Shared<std::int32_t> XEncoderPosition, YEncoderPosition, ZEncoderPosition, SEncoderPosition;

  struct {
    Scaler temperature;  ///< °C
    Scaler humidity;     ///< %
    /// Inputs that are 1 while the trap is dry, and 0 when there is ink in the trap. There is one for each
    /// carriage, because some machines have two.
    std::array<TWFflag, 2> vacuumTrap, degasserTrap;
  } carriage;

  /// The keys on the machine, as inputs.
  struct {
    TWFflag mediaForward, mediaReverse, speedMinus, speedPlus, pause;
    TWFflag rollPendulum, rollAuto, rollForward, rollReverse;  ///< for the moving roll
    TWFflag widenerForward, widenerReverse, centering;         ///< for the E+L unit, which spreads the media
  } buttons;

  /// The LEDs 2 (`movingRoll`) and 10 (`pressureRoll`) of the keypad, which have four states each, 0 to 3.
  /// LED 2 shows that a mode of the moving roll is selected, and LED 10 that the operator wants the roll
  /// down. 0 = not selected, 3 = selected and in effect. Until the selection takes effect, LED 2 has the
  /// state 2, and LED 10 the state 1.
  struct {
    TWFflag movingRoll, pressureRoll;
  } leds;

  /// The signal lamps and the beeper.
  struct {
    TWFflag red, yellow, beeper;
    plat::Shared<std::int32_t> beeperOnTime, beeperOffTime;  ///< the length of a beep and of a pause, in ms
  } beacon;

  /// A roll that gives the media or takes it up.
  struct Roll {
    plat::Shared<std::uint8_t> speed;  ///< %
    /// The torque that the operator has set for the unwinder, in % of the unwinder's highest torque, and a
    /// limit for this torque, in % of what the motor can give. The other rolls do not use these two words.
    plat::Shared<double> targetTorque;
    plat::Shared<float> maxTargetTorque;
    plat::Shared<std::int32_t> nearEndDiameter;  ///< a smaller roll gives a warning; mm, 0 = no warning
    plat::Shared<std::int8_t> rollDirection;     ///< 1 or -1, learned from the dancer; 0 = not learned yet
    plat::Shared<std::uint8_t> selector;         ///< the winder that works: 1 winder, 2 front winder
  };
  Roll winder, unwinder, extWinder, extUnwinder;

  /// The wiper, which cleans the nozzles of the heads.
  struct {
    /// Where the stroke that wipes begins and ends, and where the wiper is down, in encoder pulses.
    plat::Shared<std::int32_t> startPos, endPos, downPos;
    /// The speeds of the moves to these positions, from 1 to 6000 in the measure of the wiper's board.
    plat::Shared<std::int32_t> toStartSpeed, toEndSpeed, toDownSpeed;
    TWFflag home;  ///< input: the wiper is down, out of the carriage's way
    TWFflag jog;   ///< output: the wiper moves as long as this is 1
    // These two are for a wiper without a driver of its own. `moveRequest` asks for a move, and `moveTarget`
    // says where to. Whoever moves the wiper clears the request at the end and sets WiperEvent.
    plat::Shared<std::int32_t> moveTarget;  ///< a WiperTarget
    TWFflag moveRequest;
  } wiper;

  /// The washer, which cleans the belt with water and brushes, and its blade.
  struct {
    plat::Shared<std::uint8_t> status;                 ///< the operator's switch: 0 = off, else on
    plat::Shared<std::uint8_t> waterFlow, brushSpeed;  ///< %
    /// A job cleans the blade each time it has printed so many metres. 0 = never.
    plat::Shared<std::int32_t> bladeCleaningFrequency;
    /// After so many seconds without printing or feeding the washer goes down. 0 = never.
    plat::Shared<std::int32_t> timeout;
    plat::Shared<std::uint8_t> water1, water2, brushes;  ///< 1 = switched on by hand
    plat::Shared<std::uint8_t> antiFoamPump;             ///< output
    /// For how many ms the anti-foam pump is asked to run. 0 again when it has done so.
    plat::Shared<std::int32_t> antiFoamPulse;
    TWFflag brushStop;  ///< 1 asks the brushes to stop
    // These are inputs.
    TWFflag WasherUpInput;  ///< a washer without a sensor shows here where it was moved last
    TWFflag WasherInInput;  ///< the washer's drawer is in position
    TWFflag BladeUpInput, BladeRotUpInput, BladeRotDownInput;
    TWFflag beltMove, beltSpeedLess, beltSpeedMore;  ///< the keys at the washer
    // These are outputs.
    TWFflag WasherRaiseOutput, BladeRaiseOutput, BladeRotateOutput, bladeUnlock;
    /// The output "EnableWasher" of the safety controller. 1 while the drawer is in position, or while a
    /// service engineer is logged in.
    TWFflag enable;
  } washer;

  /// What the operator has set for the electrostatic bars at the media.
  struct {
    plat::Shared<std::uint8_t> enable, discharge;
    plat::Shared<std::uint8_t> power;    ///< %
    plat::Shared<std::uint8_t> timeout;  ///< s without printing or feeding until the bars go off; 0 = never
  } electrostaticBars;

  /// The vacuum plate, which holds the media.
  struct {
    plat::Shared<std::uint8_t> level;  ///< 0 is the lowest level
    TWFflag request;                   ///< 1 asks for the vacuum
  } vacuum;

  /// The media on its way through the machine. These are inputs.
  struct {
    TWFflag halt;  ///< a cover of the media's way is open
    /// `present` is 1 while there is media. `externalUnitRuns` is for a unit outside the machine, and is 1
    /// while this unit runs. With "Options.ExternalUnitCheck" a job pauses while the unit stands. Without
    /// this option the input changes nothing.
    TWFflag present, externalUnitRuns;
  } media;

  /// The two sensors on the carriage that look for folds in the media. One only pauses the job. The other,
  /// called "abort", also stops the carriage.
  struct {
    TWFflag detected;                                           ///< a fold is seen
    TWFflag abortLatch, pauseLatch;                             ///< inputs: the sensor has found a fold
    Scaler abortSensor, pauseSensor;                            ///< inputs: what the sensor measures
    plat::Shared<std::int32_t> abortThreshold, pauseThreshold;  ///< in raw counts of the sensor
    plat::Shared<std::int32_t> sensitivity;  ///< 0 to 255; only the legacy motion unit gets this value
  } fold;

  /// The units at the belt, and the belt's speed.
  struct {
    TWFflag heater, exhauster, airBlade;     ///< outputs
    plat::Shared<std::uint8_t> heaterPower;  ///< %
    plat::Shared<double> speedFactor;        ///< the belt's speed in m/s for each rpm of its motor
  } belt;

  struct {
    TWFflag request;                   ///< 1 asks for the dryer
    plat::Shared<std::uint8_t> power;  ///< for how much of the time the heater is on, in %
    /// For how many seconds the heater stays on when the belt stands. 0 = the heater stays on.
    plat::Shared<std::int32_t> stopDelay;
  } dryer;

  /// Where the media enters the belt: the pressure roll, which also is the moving roll, and the widener.
  struct {
    plat::Shared<std::uint8_t> pressureRoll;  ///< 1 = the operator wants the roll to press on the media
    TWFflag lowerRequest;                     ///< 1 asks for the roll to go down; 0 again afterwards
    /// 1 = the roll went up by itself, for example after a stop. It comes down again only after a new
    /// `lowerRequest`, or when the operator selects it anew.
    TWFflag holdUp;
    TWFflag rollUp, rollDown;                 ///< inputs
    plat::Shared<std::uint16_t> temperature;  ///< input: the roll's temperature in 0.1 °C
    TWFflag widener;                          ///< output

    // The modes of the moving roll are 0 off, 1 pendulum (it swings to and fro) and 2 automatic (it follows
    // the belt).
    TWFflag mode;        ///< the mode that the operator has selected
    TWFflag activeMode;  ///< the mode in which the roll works now; 0 unless the roll is down
    /// 1 on a legacy machine whose roll a stop has taken out of the mode "pendulum". The roll swings again at
    /// the next `lowerRequest`, unless the operator selects a mode first.
    TWFflag pendulumIsEnded;
    /// The mode that was selected when the roll came down or when "play" was pressed. If that was 0, the next
    /// mode that is selected takes its place. During a job the operator can only switch this mode off and on
    /// again.
    TWFflag previousMode;
    /// 1 asks the roll to go to its start, where it can begin to follow the belt. 0 again when it is there.
    TWFflag followStartRequest;
    /// How far the moving roll goes in one revolution of its motor, and how many units the motor's position
    /// changes for each mm.
    plat::Shared<double> mmPerRevolution, unitsPerMm;
  } introduction;

  /// The ink supply. Each ink goes from its main tank to a carriage tank, and from there to the heads.
  struct {
    plat::Shared<std::uint8_t> numberOfTanks;        ///< 0 = 8 main tanks; 1 = 4, each for two colours
    plat::Shared<std::uint8_t> pwmFactor;            ///< the speed of the pumps, up to 255
    plat::Shared<std::uint8_t> recirculationOnIdle;  ///< 1 = an idle machine recirculates its ink
    plat::Shared<std::uint8_t> hardwareKind;         ///< 1 to 7 = legacy units; 9 = a pressure unit "PMU+ISS"
    /// `ready` is 1 once the ink supply has started. The other two are outputs. `vacuumByPump` selects the
    /// pump as the source of the vacuum, in place of a Venturi nozzle. A cleaning always purges with the
    /// pump. `recirculationPulse` is on while the ink is recirculated, except in the pauses.
    TWFflag ready, vacuumByPump, recirculationPulse;

    PerInk<TWFflag> mainTankReserve;  ///< inputs: the main tank is on its reserve
    PerInk<TWFflag> mainTankEmpty;    ///< the main tank has been on its reserve for `mainTankEmptyDelay`
    plat::Shared<std::int32_t> mainTankEmptyDelay;  ///< ms
    /// Inputs of the carriage tanks, one for each pump: first those of the 8 inks, then those of their second
    /// pumps.
    std::array<TWFflag, 2 * inkChannelLimit> levelLow, levelFull;
    /// The first is 1 while a pump fills the carriage tank of the ink. The second is 1 when no pump may fill
    /// it.
    PerInk<TWFflag> pumpActive, channelDisabled;
    /// Outputs: the valves at the inlet (A) and the outlet (B) of the heads, the three valves that give the
    /// carriage tank its pressure, and the pump of the capping.
    PerInk<TWFflag> valveA, valveB, positiveValve, negativeValve, atmosphericValve, purge;
  } inkSupply;

  /// The UV lamps to the left and to the right of the heads.
  struct {
    TWFflag enable, left, right;
    plat::Shared<std::uint8_t> power;  ///< %
    /// Between which positions of the carriage each lamp shines, in encoder counts.
    plat::Shared<std::int32_t> leftStart, leftEnd, rightStart, rightEnd;
  } uvLamps;

  /// The words that only the machines with a legacy motion unit have. The extraction words belong to the
  /// extraction roll, which the unit drives.
  struct {
    // These are inputs.
    TWFflag safetyDevicesOff, pressureRollButton, extractionSensor, extractionStop;
    TWFflag cappingUp, cappingDown, cappingUpSensor, wiperHome, wiperEnd;
    // These are outputs. The first resets the drives of the axes. The next two make an axis hold its
    // position.
    TWFflag resetDrivers, keepXPosition, keepYPosition, extraction, raiseWasher, wiperWater;
    TWFflag cappingOpen, cappingEnable, cappingUnlock;
    // These are requests, which the unit's driver clears when it has carried them out: for a whole wiping,
    // for a homing of the moving roll, and for a reset of the unit's errors. At the end of a wiping the
    // driver also sets WiperEvent.
    TWFflag wiperCycleRequest, sHomeRequest, errorResetRequest;

    /// How exactly the heads have to be at the height of wiping, in encoder counts of Z.
    plat::Shared<std::int32_t> zWipingTolerance;
    /// A factor that is sent to the unit, which multiplies the analog signal for the extraction roll by it.
    /// This is the parameter "Motion.Belt.KExtraction", increased or decreased by the operator's correction.
    /// The panel calls the parameter "Reference analog out multiplier".
    plat::Shared<float> extractionFactor;
    /// The carriage's speed at the driver's last ReadStatus, in encoder counts per second.
    plat::Shared<std::int32_t> measuredXSpeed;
  } motionUnit;

  /// The words that only the machines with a legacy ink-supply unit have.
  struct {
    PerInk<plat::Shared<float>> negativePressure;  ///< inputs: the pressure in the carriage tank, in mbar
    // These are outputs.
    /// 0 while all inks of the main tank are out of service. The unit then takes the tank for missing.
    PerInk<TWFflag> mainTankPresent;
    PerInk<plat::Shared<std::uint8_t>> meniscusSetPoint;  ///< the pressure to hold, in mbar; 0 = none
    /// `resetEncoder` resets the encoder by which the unit follows the carriage. On a UV machine the unit
    /// switches the lamps by this encoder. `startupSignal` makes the unit save its configuration.
    TWFflag resetEncoder, startupSignal;
    TWFflag errorResetRequest;  ///< asks the driver to reset the unit's errors; the driver clears this flag
  } inkUnit;

  struct {
    plat::Shared<bool> hasSensor;  ///< there is a sensor for the temperature and humidity of the room
  } climate;
};
extern PlotterWords Plotter;

/// Returns the event that is set while the wiper has nothing to do. A request to the wiper resets it, and the
/// end of the motion sets it again.
[[nodiscard]] const std::shared_ptr<plat::Event>& WiperEvent();

/// 1 while glue is put on the belt. The machine does not print then, and uses neither the washer nor the
/// pressure roll.
extern plat::Shared<std::uint8_t> GlueApplicationMode;
