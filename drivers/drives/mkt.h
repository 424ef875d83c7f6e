#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "drivers/drives/servo_drive.h"

/// Drives an MKT servo drive, which moves the heads up and down. The comment of ServoDrive says what the axis
/// of such a drive does. An MKT has no torque mode. Its only channels are digital inputs, from channel 1 on.
///
/// TWFdrv::Stop ends a move by a quick stop. The value of TWFdrv::StopWith is a position here: the move then
/// goes to this position and ends there.
///
/// After a homing the program leaves a mark in the drive. So the axis is still homed after a restart of the
/// program. The drive forgets the mark when it loses its mains.
///
/// Beside the settings of ServoDrive, SetConfig has these settings for the machine's configuration:
/// - "PositionWindow" {units, ms}: the drive shows a target as reached when the motor has been within `units`
///   of the target for `ms`
/// - "SW Inhibit Time" {ms}: the least time between two messages with the status word
/// - "ImmediateSetpoint" {on}: when on, a new target changes the move under way at once. When off, the drive
///   first goes on to the target that it already has.
/// - "HomingMethod" {method}: the number of the homing method in the CiA 402 profile; 0 for the method that
///   the drive has
/// - "CAN Address" {node}: gives the drive this address on its bus. A start with this setting does nothing
///   else. After that the machine's configuration has to name the drive's new address, and no longer this
///   setting. The next start then has the drive save the address.
///
/// GetInfo answers the names infoErrorMessage and infoWarningMessage with the text of the present fault or
/// warning.
class MKT : public ServoDrive {
 public:
  /// `options` is ignored, because an MKT has no options. An LXM32 gets its options by the same argument.
  static std::shared_ptr<MKT> Create(std::string_view name, int id, std::string_view address,
                                     std::string_view options = {});
  MKT(std::string_view name, int id, std::string_view address);

  /// Changes a setting. The comments of this class and of ServoDrive list the settings. Returns false when
  /// the driver refuses the values.
  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  /// Asks for a reset of the drive's fault, which the cycle carries out, and clears the axis's `errorWord`,
  /// the number of the fault. Always returns true. Any thread may call this function.
  bool ResetFault() override;

  /// Sets the drive up, each time that it answers after its bus was connected. Returns a TWFinitResult.
  int InitDevice() override;
  /// Copies what the drive shows into the axis's words. Also answers a new emergency message, by which the
  /// drive reports a fault.
  void ReadProcessData() override;

  // DualZaxis lifts the heads by two motors, which must begin a move together. For that it calls GetStart and
  // DelayStart of both drives, on the cycle.
  /// Says how near a motor is to the beginning of a move or jog.
  enum class Start {
    none,       ///< nothing is to begin, or the motor is on its way already
    preparing,  ///< the motor still powers up, or ends what it did before
    ready,      ///< the motor would turn as soon as the drive gets its set-point
  };
  /// Returns how near this motor is to the beginning of a move or jog: `ready` when only the set-point is
  /// missing, `preparing` when the motor needs more time, and `none` when it is on its way already or has
  /// nothing to begin. A motor that is still stopping counts as `preparing` while a move or jog is requested.
  /// DualZaxis asks both of its motors, because they must begin together.
  [[nodiscard]] Start GetStart() const;
  /// With `on` a move still gets ready, but does not begin: until a call with `on` false, the drive gets no
  /// set-point that would set a standing motor going. The same holds for a jog that is carried out as a move
  /// to the software limit.
  void DelayStart(bool on) { isStartDelayed_ = on; }

 private:
  // The next functions belong to InitDevice.

  /// Has the drive save its parameters, which takes 1 s. Also deletes what the program has noted in the drive
  /// (`mkt::Mark`).
  void SaveToEeprom();
  /// Switches off the drive's terminating resistor on the CAN bus if it is on, and has the drive save that. A
  /// CAN bus needs such resistors only at its two ends.
  void SwitchTerminationOff();
  /// Tells the drive which values to exchange as process data. Returns false when the drive refuses that.
  [[nodiscard]] bool MapProcessData();
  /// Writes the settings that the driver relies on.
  void SetUpObjects();

  // The next functions do the work of the cycle.

  /// Stops the axis and reports the fault that a new emergency message of the drive tells of. Code 0 means
  /// that the drive takes its last message back. If the drive still shows a fault then, the fault is reset.
  void OnEmergency(const ACC_DEV::Emergency& emergency);
  void ReadFault(const char* label) override;
  /// Logs the fault and raises its error. One fault says that the drive's safety inputs have cut the motor's
  /// torque. While the motor is to have no power, this fault is only noted as a warning. `code` is the
  /// drive's error code, or the number of an alarm (see mkt::Faults). With code 0 there is no error to raise.
  /// `label` says in the log where the fault came from.
  void ReportFault(const char* label, std::int32_t code);
  [[nodiscard]] std::int32_t ToDrive(std::int32_t value) const override;
  [[nodiscard]] unsigned HaltedControl() const override { return cia402::control::shutDown; }
  [[nodiscard]] bool GivesPower(unsigned control) const override { return (control & ~HaltedControl()) != 0; }
  void LogStatus(const cia402::BitNames& names) const override;
  void LogOwnChanges() override;

  /// Sends the ramps of the motion that begins, which are given in rpm per second. Also notes the axis's
  /// `currentLimit`, which the log shows. The drive itself does not get this limit.
  void Prepare(std::int32_t acceleration, std::int32_t deceleration);
  /// Begins the power-up for a homing or jog: orders the drive to get ready for power, and enters the phase
  /// `waitPower`. A drive that still has power from the last motion loses it here.
  void ShutDown();
  /// Does the second step of the power-up for a homing or jog: orders the motion's mode, and power for the
  /// motor, and enters the phase `waitSecondPower`. Returns false and orders nothing while the drive has yet
  /// to carry out the order of ShutDown, or to show a mode that was ordered before.
  [[nodiscard]] bool Enable(cia402::Mode mode);
  /// Returns true when the drive shows that it has carried out the control word `shutDown`, by which the
  /// power-up for a motion begins. The drive is then ready for power.
  [[nodiscard]] bool IsShutDown();
  /// Does one cycle's work of the power-up for a homing. In the phase `init` ShutDown orders the drive to get
  /// ready for power. In `waitPower` Enable then orders power for the motor, and in `waitSecondPower` the
  /// motor gets it. From `waitMode` on ServoDrive carries out the homing itself.
  ///
  /// A drive that does not get ready for power within 1 s gets another try (RetryHoming). But when a drive
  /// that is ready does not give the motor power within 250 ms, the homing fails at once.
  void PowerUpHoming() override;
  /// Sends the values with which a homing begins, and begins the power-up.
  void InitHoming();
  /// Begins the power-up for a homing once more. The homing fails when three such retries were in vain.
  void RetryHoming();
  void CompleteHoming() override;
  /// Does one cycle's work of the power-up for a jog. ServoDrive calls a jog held, because it lasts until it
  /// is released. A torque is held, too, but an MKT has no torque mode. In the phase `init` ShutDown orders
  /// the drive to get ready for power. In `waitPower` Enable then orders power for the motor, and in
  /// `waitSecondPower` the motor gets it. From `waitMode` on ServoDrive carries out the jog itself. The jog
  /// fails when a step takes longer than 250 ms.
  void PowerUpHeld() override;
  [[nodiscard]] bool HasJogEndTimedOut() override;
  /// Returns true when the drive has halted the motor. Called in each cycle of a halt.
  [[nodiscard]] bool HasHalted() override;
  /// Called when a motion ends. After a homing this takes the drive's power away, and has the drive change to
  /// the mode for moves. After other motions ServoDrive decides when the power goes.
  void OnEnd(TWFmotion motion) override;

  /// Does one cycle's work of a move, or of a jog that is carried out as a move to the software limit. Each
  /// phase has a function of its own, except for the power-up, whose phases share one.
  void StepMove() override;
  /// Begins a move, or a jog that is carried out as a move to the software limit. Sends the motion's values,
  /// and gives the drive its goal at once if the drive is ready.
  void InitMove();
  /// Does one cycle's work of the phases in which the drive gets into position mode and powers up for a move.
  /// First the drive takes the mode (phase `waitMode`). Then it gets ready for power (`waitPower`), and
  /// switches on (`waitSecondPower`).
  ///
  /// The move fails with errorMoveNotStarted when the drive is not in position mode after 10 s. When a step
  /// of the power-up takes longer than 500 ms, the move fails, and the drive is asked for its error.
  void PowerUpMove();
  /// Waits until the drive can take a set-point, and then offers it the goal.
  void StartMove();
  /// Sends the speed of the move. `speed` is in rpm.
  void SendSpeed(std::int32_t speed);
  /// Begins to give the drive its goal, by a handshake: the program sets the control word's bit `start`, the
  /// drive shows that it has taken the goal, and then both clear their bits. The bit is set in this cycle
  /// already, if the drive is free for a goal.
  void OfferGoal();
  /// Does one cycle's work of the handshake that OfferGoal has begun, until the drive has taken its goal and
  /// the move is under way.
  void WaitForAcknowledge();
  /// Does one cycle's work of a move, or of a jog to the software limit, while the drive is on its way: stops
  /// the motor if that is asked for, gives the drive a new speed or goal, and ends the move at its target.
  void RunMove();
  /// Ends the move now that the drive shows its target as reached. A jog that is carried out as a move to the
  /// software limit ends only when it is released.
  void EndAtTarget();
  /// Ends the move when the quick stop is over, or has taken longer than 1 s.
  void WaitForQuickStop();

  // Settings.
  std::int32_t wantedWindow_ = 0, windowTime_ = 50;  ///< the values of "PositionWindow", in units and ms
  std::int32_t statusInhibitTime_ = 0;               ///< the value of "SW Inhibit Time", in ms
  std::int32_t canAddress_ = 0;                      ///< 0: the drive keeps its address
  std::int8_t homingMethod_ = 0;                     ///< 0: the drive keeps its method

  /// The position window that the start has read from the drive: how many units the motor may be away from a
  /// target that counts as reached.
  std::int64_t positionWindow_ = 0;

  // The codes of the present fault and warning, or 0. The cycle writes them, and any thread may read them.
  plat::Shared<std::int32_t> errorCode_ = 0, warningCode_ = 0;

  // Only the cycle uses the next members.
  std::uint16_t lastEmergency_ = 0;  ///< the code of the emergency message that was answered last
  int homingRetries_ = 0;
  bool isStartDelayed_ = false;  ///< what DelayStart was told last
  bool hasSlowedDown_ = false;   ///< true when the motor has slowed down since the halt began
  std::int32_t loggedMode_ = 0;  ///< the ordered mode that was logged last
};
