#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "drivers/drives/servo_drive.h"

/// Drives a Lexium 32 servo drive, which moves the carriage, the belt or a roll. ServoDrive tells what its
/// axis does. This brand also has a torque mode. TWFdrv::Stop ends its jogs only, and leaves all other
/// motions running.
///
/// The drive's digital channels are 1 to 9. The I/O module of the model M adds digital channels from 10 on,
/// and the analog channels 11 and 12.
///
/// The constructor's options are a text that may hold these words:
/// - "EnableAnticipation": whoever waits for a move is let go when the motor is only as far from the target
///   as `extra` of TWFdrv::Move says
/// - "EnableIOManalogOUT": the model M gets its analog outputs from the program. They take the place of the
///   commands that start a PositionRegister, so no such register can be started then.
///
/// SetConfig takes the settings of ServoDrive, and more. These are for the machine's configuration:
/// - "ConfigFile:MOTOR" {file}: the drive's dictionary if it has this type of motor
/// - "MotorConfigFile" {file}: a dictionary for the motor, which is written before that of the drive
/// - "JerkLimitation" {jerk in the drive's own unit}
/// - "IOM Inhibit Time" {ms}: the least time between two messages with the inputs
/// - "AllowAbsolutePositioningWithoutHome": absolute moves need no referenced axis, and may leave the axis's
///   software limits
/// - "ForwardPositionRegister", "ReversePositionRegister" {on, value A, value B}: see PositionRegister
///
/// SetConfig also takes commands for the running axis. At present the program uses only "CutMoveShort". The
/// first two wait for their move, so the cycle must not use them:
/// - "MoveToLastPositionIfWithinRange" {range, speed}: brings back an axis that was turned after its last
///   motion. Moves to where the last move, jog or torque has ended, if that is less than `range` away.
/// - "MoveToLastRequestedPosition" {range, speed}: makes up the rest of a move that was halted or cut short.
///   Moves to the target of the last move, if that is less than `range` away.
/// - "InvalidateLastRequestedPosition": forgets the target of the last move
/// - "CutMoveShort": stops a move that is under way as if it had arrived
///
/// GetInfo answers infoErrorMessage and infoWarningMessage, and these questions:
/// - "EncoderResolution": EncoderResolution(), first as a whole number and then exactly
/// - "EncoderRange": the highest position that the drive's counter reaches
/// - "JerkLimitation"
/// - "MotorType": the name of the motor's type, empty when the type is not known
class LXM32 : public ServoDrive, public std::enable_shared_from_this<LXM32> {
 public:
  enum class Model : std::uint8_t { i = 1, m = 2, a = 3 };

  static std::shared_ptr<LXM32> CreateLXM32i(std::string_view name, int id, std::string_view address,
                                             std::string_view options = {});
  static std::shared_ptr<LXM32> CreateLXM32M(std::string_view name, int id, std::string_view address,
                                             std::string_view options = {});
  static std::shared_ptr<LXM32> CreateLXM32A(std::string_view name, int id, std::string_view address,
                                             std::string_view options = {});
  LXM32(std::string_view name, int id, std::string_view address, Model model, std::string_view options);

  /// Changes a setting, or gives the running axis a command such as "CutMoveShort". The comment of the class
  /// lists both. Returns false when the driver refuses the values.
  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Answers a question about the drive, such as "MotorType". Returns false when there is no answer.
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  /// Asks for a reset of the drive's fault, which the cycle carries out. Always returns true. Any thread.
  bool ResetFault() override;
  /// Returns true while a jog is requested, and after its release until the motor stands. A jog-position,
  /// which is a jog carried out as a move to the axis's software limit, only counts until its release.
  [[nodiscard]] bool IsJogging(int axis) const override;
  using TWFdrv::IsJogging;

  /// Sets the drive up after its bus was connected: its process data, dictionaries, scaling and limits.
  /// Returns initRestartBus when the drive has to restart for a new dictionary. The buses then connect again,
  /// which calls this function once more.
  int InitDevice() override;
  /// Copies the drive's status, position and speed into the axis's words. Also raises an error when the drive
  /// shows a new fault.
  void ReadProcessData() override;

  /// Returns how many units of the position make up one revolution of the motor. Any thread.
  [[nodiscard]] double EncoderResolution() const;

 private:
  /// A position register of the drive, for the moves in one direction. While such a move runs, the drive
  /// compares its position with the values A and B. This program only starts and stops the comparison, and
  /// does not read its result. No family of machines enables such a register. The registers
  /// `lxm32::register1` and `register2` have nothing to do with this.
  struct PositionRegister {
    /// Stores the settings, which the next move in this direction sends to the drive.
    void Set(bool enabled, std::int32_t a, std::int32_t b);

    const Field command;            ///< starts and stops the comparison
    KeptObject writtenA, writtenB;  ///< the values that were written into the drive last
    plat::Shared<bool> isEnabled = false;
    plat::Shared<std::int32_t> valueA = 0, valueB = 0;
  };
  /// Tells SendRamps how to log ramps that have changed: as those of a running jog, as those of a move, or
  /// not at all (`other`).
  enum class RampsOf { other, jog, move };

  // Settings and questions.

  /// Stores the path of a dictionary. The setting "ConfigFile" sets the drive's usual dictionary. A setting
  /// such as "ConfigFile:BMI1002P16A" sets the dictionary for a drive that has this type of motor.
  [[nodiscard]] bool SetConfigFile(std::string_view key, TWFvalues values);
  /// Brings the axis back when something has turned its motor since the last motion: moves it to where its
  /// last move, jog or torque has ended, and waits for that. `range` limits how far the axis may go. Does
  /// nothing when the way is not shorter than `range`, or when another move is requested. This carries out
  /// the command of the same name of SetConfig, which the program does not use at present.
  void MoveToLastPositionIfWithinRange(std::int32_t range, std::int32_t speed);
  /// Makes up the rest of a move that was halted or cut short: moves the axis to the target of its last move,
  /// and waits for that. If another move is still requested, this one takes its place. `range` limits how far
  /// the axis may go. Does nothing when the way is not shorter than `range`, or when the target is not known,
  /// as after a jog or homing. This carries out the command of the same name of SetConfig, which the program
  /// does not use at present.
  void MoveToLastRequestedPosition(std::int32_t range, std::int32_t speed);
  /// Returns the highest position that the drive's counter reaches, in units.
  [[nodiscard]] std::int64_t EncoderRange() const;
  // These answer the questions for the drive's present fault (infoErrorMessage) and warning
  // (infoWarningMessage). They return false when there is none.
  bool TellError(TWFanswer& answer) const;
  bool TellWarning(TWFanswer& answer);

  // The start of the drive, which InitDevice carries out. Each number that is returned is a TWFinitResult.

  /// Reads the versions of the drive's firmware into `version`.
  void ReadVersion();
  /// Tells the drive which values to exchange as process data. Returns false when the drive refuses that.
  [[nodiscard]] bool MapProcessData();
  /// Finds out which motor the drive has, and chooses the dictionary for that motor.
  void IdentifyMotor();
  /// Writes up to two dictionaries into the drive: first that for the motor, if the machine's configuration
  /// names one, and then the drive's own. Writes neither when the drive already holds the name of its own
  /// dictionary. Returns initRestartBus when the drive restarts because of new dictionaries.
  [[nodiscard]] int UpdateDictionaries();
  /// Writes the dictionary for the motor (the setting "MotorConfigFile") into the drive.
  [[nodiscard]] int DownloadMotorDictionary();
  /// Restarts the drive without switching it off, and disconnects the buses. Then returns initRestartBus, so
  /// that the buses connect again. Returns another result when the drive refuses the restart.
  [[nodiscard]] int WarmStart();
  /// Sends the drive its access code, without which it refuses some orders. The code comes from the settings
  /// of the host computer. Returns false when the drive has not got the code.
  bool SendAccessCode();
  /// Gives the drive an order and waits until the drive has carried it out. Returns false when the drive
  /// refuses the order, or has not carried it out after 30 s.
  [[nodiscard]] bool CarryOut(DeviceObject order, int value);
  /// Gives the drive the scaling from the setting "EncoderScaling", which says how many units of the position
  /// make up a revolution. If one of its values is 0, the driver takes over the scaling that the drive has.
  void SetScaling();
  /// Reads the drive's limits that the driver needs to know, and writes the limits for current and jerk that
  /// its settings give.
  void SetMotorLimits();
  /// Finds out to which digital inputs the home switch and the limit switches are wired.
  void FindSwitches();

  // The cycle.

  /// Copies the newest position and speed into the axis's words. The drive sends its position in two objects:
  /// in one together with its status, and in the other together with its speed.
  void ReadPosition();
  /// Asks the drive for its error code and raises the error, unless the drive tells none. `label` says in the
  /// log what the drive was doing.
  void ReadFault(const char* label) override;
  [[nodiscard]] unsigned HaltedControl() const override { return cia402::control::off; }
  [[nodiscard]] bool GivesPower(unsigned control) const override { return control != cia402::control::off; }
  void LogStatus(const cia402::BitNames& names) const override;
  void LogOwnChanges() override;

  /// Takes the axis's `currentLimit` over for the motion that begins, and writes it into the drive if it has
  /// changed.
  void TakeCurrentLimit();
  void WriteCurrentLimit();
  /// Gives the drive the acceleration and deceleration for a motion, in rpm per second. `motion` only matters
  /// for the log.
  void SendRamps(std::int32_t acceleration, std::int32_t deceleration, RampsOf motion);
  /// Does one cycle's work at the beginning of a homing: sends its values, waits until the drive has its
  /// power, and then orders the homing mode. Called in each cycle until the mode is ordered.
  void PowerUpHoming() override;
  void CompleteHoming() override;
  /// Does one cycle's work at the beginning of a jog or torque: sends its values, waits until the drive has
  /// its power, and then orders the operating mode. Called in each cycle until the mode is ordered.
  /// ServoDrive does the rest: it sends the speed or torque when the drive shows the mode. Jog and torque are
  /// called "held", because they last for as long as they are requested.
  void PowerUpHeld() override;
  // These send the ramps with which a jog begins, and the slope with which a torque begins.
  void InitJog();
  void InitTorque();
  /// Called in each cycle of a running jog, to pass on changes of its ramps. While the jog `isHeld`, this
  /// also repeats the change of speed that the setting "AdjustJogSpeed" has set.
  void TendJog(bool isHeld) override;
  /// Returns true when the motor of a released jog has not stopped within the time of its ramp and a little
  /// more. Also logs that.
  [[nodiscard]] bool HasJogEndTimedOut() override;
  /// Returns how many ms a jog takes to slow down from `speed`.
  [[nodiscard]] std::int64_t JogRampMs(std::int32_t speed) const;
  /// Returns true when a halt that was ordered is over. Called in each cycle of the halt.
  [[nodiscard]] bool HasHalted() override;
  /// Called whenever a motion ends. Notes where a move, jog or torque has ended, and clears what belonged to
  /// the motion.
  void OnEnd(TWFmotion motion) override;

  /// Does one cycle's work of a move or jog-position. A jog-position is a jog that is carried out as a move
  /// to the axis's software limit.
  void StepMove() override;

  // A move or jog-position goes through several phases. There is a function for each phase, and some more for
  // what several phases need.

  /// Begins a move, or a jog-position, which is a jog carried out as a move to the axis's software limit.
  /// Sends its values, and gives the drive its goal at once if the drive is ready.
  void InitMove();
  /// Sends the speed and the ramps of a move, and sets up the drive's position registers for the move.
  void PrepareMove();
  /// Sends the speed and the ramps of a jog-position, which is a jog carried out as a move to the axis's
  /// software limit. Also stops the position registers, which only other moves use.
  void PrepareJogPosition();
  /// Starts the position register for the direction of the move, if the machine's configuration has enabled
  /// that register, and stops the other. While a register is started, the drive compares its position with
  /// the register's two values (see PositionRegister). The registers serve the settings
  /// "ForwardPositionRegister" and "ReversePositionRegister", which no family of machines uses at present.
  void StartPositionRegister();
  void StopPositionRegisters();
  /// Has the drive tell when the motor is only `distance` units away from the target. Those who wait for the
  /// move may then go on, while the motor still runs.
  void Anticipate(std::int64_t distance);
  /// Returns true when the motor has come so near to its target that those who wait may go on.
  [[nodiscard]] bool HasPassedAnticipation() const;
  /// Sends the axis's `moveSpeed`, which may change during a move.
  void SendMoveSpeed();
  /// Waits until the drive has its power, and then orders the position mode. Called in each cycle.
  void WaitForMovePower();
  /// Waits until the drive shows the position mode, and then offers the goal. Called in each cycle.
  void StartMove();
  /// Begins the handshake that gives the drive its goal. If the drive is free for the goal, it gets the goal
  /// in this cycle already.
  void OfferGoal();
  /// Does one cycle's work of the handshake, until the drive shows that it has taken the newest goal.
  void WaitForAcknowledge();
  /// Does one cycle's work while the motor is on its way in a move or jog-position: looks for whatever
  /// changes or ends this motion.
  void RunMove();
  /// Ends the move when the motor is at its target. An absolute move also waits until the motor has settled
  /// there. Called in each cycle in which the drive shows that it has reached the target.
  void EndAtTarget();
  /// Stops the motor after the release of a jog-position. Otherwise the motor would go on to the software
  /// limit, because the jog is carried out as a move to this limit. First the motor slows down by the jog's
  /// ramp (phase `quickStopAck`), because a quick stop from full speed would be harsh. Then a quick stop ends
  /// its motion, and the driver waits until the drive shows that (phase `quickStopWait`). Called in each
  /// cycle.
  void StopQuickly();

  const Model model_;
  /// `anticipates_` is true with the option "EnableAnticipation": whoever waits for a move may then go on
  /// shortly before its end. `hasAnalogOutputs_` is true for a model M with the option "EnableIOManalogOUT".
  /// The program then sends the analog outputs, and cannot start a PositionRegister.
  const bool anticipates_, hasAnalogOutputs_;

  // Settings, and what the start has found.
  std::string motorDictionary_;
  std::map<std::string, std::string, std::less<>> dictionaryOfMotor_;  ///< paths by the names of motors
  std::int32_t inputInhibitTime_ = 10;  ///< ms between two messages with the inputs, at least
  /// True when the setting "JerkLimitation" has set `jerk_`. Otherwise the driver reads `jerk_` from the
  /// drive.
  bool isJerkSet_ = false;
  /// The ticket of the move that was under way at the last command "CutMoveShort" of SetConfig. This move is
  /// cut short. 0 when there was none.
  plat::Shared<Ticket> cutMove_ = 0;
  plat::Shared<std::int32_t> jerk_ = 0;
  PositionRegister forwardRegister_, reverseRegister_;
  plat::Shared<const char*> motorType_ = "";
  bool wasWarmStarted_ = false;        ///< the driver has already restarted the drive for a new dictionary
  std::int64_t highestCurrent_ = 0;    ///< the highest current that the motor may get, in the drive's unit
  std::int64_t standstillWindow_ = 0;  ///< how many units beside its target the motor may stand
  Switches switches_;

  // The cycle shares these with other threads.
  plat::Shared<std::int32_t> faultCode_ = 0;      ///< the code of the last fault; 0 after its reset
  plat::Shared<bool> isFaultResetAsked_ = false;  ///< a reset was asked for since the last fault
  plat::Shared<std::int32_t> livePosition_ = 0;   ///< the position that was received last
  plat::Shared<std::int32_t> endPosition_ = 0;    ///< where the last move, jog or torque has ended
  /// The target that the drive has taken last for a move. Empty after a jog or homing.
  plat::Guarded<std::optional<std::int32_t>> lastRequestedPosition_;

  // Only the cycle uses these.
  KeptObject acceleration_{cia402::object::acceleration}, deceleration_{cia402::object::deceleration};
  KeptObject torqueSlope_{cia402::object::torqueSlope};
  /// True when the newest position came together with a status. The next position that comes without a status
  /// may be older than this one.
  bool hasPositionFromStatus_ = false;
  /// The bit in `lxm32::registerStatus` that shows when the move has come near to its target. 0 when the move
  /// does not anticipate its end.
  std::int32_t anticipationMask_ = 0;
  /// The distance between the motor and its target when it was last seen to be more than `standstillWindow_`.
  /// As long as this distance changes, the motor may still settle, so the move does not end yet.
  std::int64_t lastMiss_ = 0;
  std::int32_t loggedRegisters_ = 0;  ///< the `lxm32::registerStatus` that was logged last
};
