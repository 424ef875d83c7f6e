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
/// axis does. This make also has a torque mode. TWFdrv::Stop ends its jogs only.
///
/// The drive's digital channels are 1 to 9. The I/O module of the model M adds digital channels from 10 on,
/// and the analog channels 11 and 12.
///
/// The constructor's options are a text that may hold these words:
/// - "EnableAnticipation": whoever waits for a move is let go when the motor is only as far from the target
///   as `extra` of TWFdrv::Move says
/// - "EnableIOManalogOUT": the model M sends its analog outputs, but can't start a PositionRegister then
///
/// More keys of SetConfig for the machine's configuration:
/// - "ConfigFile:MOTOR" {file}: the drive's dictionary if it has this type of motor
/// - "MotorConfigFile" {file}: a dictionary for the motor, which is written before that of the drive
/// - "JerkLimitation" {jerk in the drive's own unit}
/// - "IOM Inhibit Time" {ms}: the least time between two messages with the inputs
/// - "AllowAbsolutePositioningWithoutHome"
/// - "ForwardPositionRegister", "ReversePositionRegister" {on, value A, value B}: see PositionRegister
///
/// More keys for the running axis. The first two wait for their move, so the cycle must not use them:
/// - "MoveToLastPositionIfWithinRange" {range, speed}: moves back to where the last move, jog or torque has
///   ended, if that is less than `range` away
/// - "MoveToLastRequestedPosition" {range, speed}: moves to the target of the last move, if that is less than
///   `range` away
/// - "InvalidateLastRequestedPosition": forgets the target of the last move
/// - "CutMoveShort": stops a move that is under way as if it had arrived. "MoveToLastRequestedPosition" can
///   then make up the rest.
///
/// GetInfo answers infoErrorMessage and infoWarningMessage, and these keys:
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

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  bool ResetFault() override;
  /// Returns true while a jog is requested, and after its release until the motor stands. A jog-position only
  /// counts until its release.
  [[nodiscard]] bool IsJogging(int axis) const override;
  using TWFdrv::IsJogging;

  int InitDevice() override;
  void ReadProcessData() override;

  /// Returns how many units of the position make up one revolution of the motor. Any thread.
  [[nodiscard]] double EncoderResolution() const;

 private:
  /// A position register of the drive, for the moves in one direction. While such a move runs, the drive
  /// compares its position with the values A and B. This program only starts and stops the comparison, and
  /// does not read its result. `lxm32::register1` and `register2` are other registers.
  struct PositionRegister {
    /// Stores the settings, which the next move in this direction sends to the drive.
    void Set(bool enabled, std::int32_t a, std::int32_t b);

    const Field command;            ///< starts and stops the comparison
    KeptObject writtenA, writtenB;  ///< the values that were written into the drive last
    plat::Shared<bool> isEnabled = false;
    plat::Shared<std::int32_t> valueA = 0, valueB = 0;
  };
  /// Tells SendRamps whose ramps it sends, so that the log can name ramps that have changed. Those of `other`
  /// are not logged.
  enum class RampsOf { other, jog, move };

  // Settings and questions.
  [[nodiscard]] bool SetConfigFile(std::string_view key, TWFvalues values);
  // The comment of the class tells at the keys of the same names what these two do.
  void MoveToLastPositionIfWithinRange(std::int32_t range, std::int32_t speed);
  void MoveToLastRequestedPosition(std::int32_t range, std::int32_t speed);
  /// Returns the highest position that the drive's counter reaches, in units.
  [[nodiscard]] std::int64_t EncoderRange() const;
  // These answer infoErrorMessage and infoWarningMessage. They return false when the drive shows no error or
  // warning.
  bool TellError(TWFanswer& answer) const;
  bool TellWarning(TWFanswer& answer);

  // The start. Each number that is returned is a TWFinitResult.
  /// Reads the versions of the drive's firmware into `version`.
  void ReadVersion();
  /// Tells the drive which values to exchange as process data. Returns false when the drive refuses that.
  [[nodiscard]] bool MapProcessData();
  /// Finds out which motor the drive has, and chooses the dictionary for that motor.
  void IdentifyMotor();
  /// Writes the dictionaries into a drive that notes another name. Returns initRestartBus when the drive
  /// restarts because of that.
  [[nodiscard]] int UpdateDictionaries();
  [[nodiscard]] int DownloadMotorDictionary();
  /// Restarts the drive without switching it off, and disconnects the buses. The result initRestartBus has
  /// them connect again.
  [[nodiscard]] int WarmStart();
  /// Sends the drive the code from the host's settings without which it refuses some orders. Returns false
  /// when the drive has not got the code.
  bool SendAccessCode();
  /// Gives the drive an order and waits until the drive has carried it out, for 30 s at most.
  [[nodiscard]] bool CarryOut(DeviceObject order, int value);
  /// Gives the drive the scaling from "EncoderScaling", or takes the drive's own.
  void SetScaling();
  /// Reads the limits that the driver needs to know, and writes those that its settings give.
  void SetMotorLimits();
  /// Finds out to which digital inputs the home switch and the limit switches are wired.
  void FindSwitches();

  // The cycle.
  /// Copies the newest position and speed into the axis's words.
  void ReadPosition();
  void ReadFault(const char* label) override;
  [[nodiscard]] unsigned HaltedControl() const override { return cia402::control::off; }
  [[nodiscard]] bool GivesPower(unsigned control) const override { return control != cia402::control::off; }
  void LogStatus(const cia402::BitNames& names) const override;
  void LogOwnChanges() override;

  /// Takes the axis's `currentLimit` over for the motion that begins, and writes it into the drive if it has
  /// changed.
  void TakeCurrentLimit();
  void WriteCurrentLimit();
  /// Gives the drive the acceleration and deceleration of the motion that begins.
  void SendRamps(std::int32_t acceleration, std::int32_t deceleration, RampsOf motion);
  void PowerUpHoming() override;
  void CompleteHoming() override;
  void PowerUpHeld() override;
  // Each sends the values with which its motion begins.
  void InitJog();
  void InitTorque();
  void TendJog(bool isHeld) override;
  [[nodiscard]] bool HasJogEndTimedOut() override;
  /// Returns how many ms a jog takes to slow down from `speed`.
  [[nodiscard]] std::int64_t JogRampMs(std::int32_t speed) const;
  [[nodiscard]] bool HasHalted() override;
  void OnEnd(TWFmotion motion) override;

  void StepMove() override;
  // The phases of a move or jog-position: a function for each, and what several of them need.
  /// Begins the move or jog-position: sends its values, and gives its goal at once if the drive is ready.
  void InitMove();
  // These send what only a move or only a jog-position needs.
  void PrepareMove();
  void PrepareJogPosition();
  /// Starts the position register for the direction of the move, and stops the other.
  void StartPositionRegister();
  void StopPositionRegisters();
  /// Has the drive tell when the motor is only `distance` away from the target.
  void Anticipate(std::int64_t distance);
  /// Returns true when the motor has come so near to its target that those who wait may go on.
  [[nodiscard]] bool HasPassedAnticipation() const;
  /// Sends the speed of the axis's words, which may change during a move.
  void SendMoveSpeed();
  void WaitForMovePower();
  void StartMove();
  /// Begins the handshake that gives the drive its goal.
  void OfferGoal();
  void WaitForAcknowledge();
  void RunMove();
  /// Ends the move once the motor has settled at its target.
  void EndAtTarget();
  /// Stops the motor of a released jog-position: first by the jog's ramp, then by a quick stop.
  void StopQuickly();

  const Model model_;
  const bool anticipates_, hasAnalogOutputs_;  ///< the options

  // Settings, and what the start has found.
  std::string motorDictionary_;
  std::map<std::string, std::string, std::less<>> dictionaryOfMotor_;  ///< files by the names of motors
  std::int32_t inputInhibitTime_ = 10;                                 ///< ms
  bool isJerkSet_ = false;  ///< by "JerkLimitation"; otherwise `jerk_` is the drive's own
  plat::Shared<bool> isMoveCutShort_ = false;
  plat::Shared<std::int32_t> jerk_ = 0;
  PositionRegister forwardRegister_, reverseRegister_;
  plat::Shared<const char*> motorType_ = "";
  bool wasWarmStarted_ = false;
  std::int64_t highestCurrent_ = 0;    ///< of the motor, in the drive's unit
  std::int64_t standstillWindow_ = 0;  ///< so many units beside its target the motor may stand
  Switches switches_;

  // The cycle shares these with other threads.
  plat::Shared<std::int32_t> faultCode_ = 0;      ///< the last fault, until it has been reset; 0: none
  plat::Shared<bool> isFaultResetAsked_ = false;  ///< a reset was asked for since that fault
  plat::Shared<std::int32_t> livePosition_ = 0;   ///< the newest position from either object that has one
  plat::Shared<std::int32_t> endPosition_ = 0;    ///< where the last move, jog or torque has ended
  /// The target of the last move that the drive has taken. None after a jog or homing.
  plat::Guarded<std::optional<std::int32_t>> lastRequestedPosition_;

  // Only the cycle uses these.
  KeptObject acceleration_{cia402::object::acceleration}, deceleration_{cia402::object::deceleration};
  KeptObject torqueSlope_{cia402::object::torqueSlope};
  bool hasPositionFromStatus_ = false;  ///< the newest position came together with a status
  /// The bit in `lxm32::registerStatus` that shows when the move has come near to its target. 0 when the move
  /// does not anticipate its end.
  std::int32_t anticipationMask_ = 0;
  std::int64_t lastMiss_ = 0;  ///< how far the motor was last seen beside its target, outside the window
  std::int32_t loggedRegisters_ = 0;
};
