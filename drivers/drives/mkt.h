#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "drivers/drives/servo_drive.h"

/// Drives an MKT servo drive, which moves the heads up and down. ServoDrive tells what its axis does. This
/// make has no torque mode. Its only channels are digital inputs, from channel 1 on.
///
/// TWFdrv::Stop ends a move by a quick stop. The value of TWFdrv::StopWith is a position here: the move then
/// goes to this position and ends there.
///
/// After a homing the program leaves a mark in the drive. So the axis is still homed after a restart of the
/// program. The drive forgets the mark when it loses its mains.
///
/// More keys of SetConfig for the machine's configuration:
/// - "PositionWindow" {units, ms}: the drive shows a target as reached when the motor has been so near to it
///   for so long
/// - "SW Inhibit Time" {ms}: the least time between two messages with the status word
/// - "ImmediateSetpoint" {on}: when on, a new target changes the move under way at once. When off, the drive
///   first goes to the target before.
/// - "HomingMethod" {method}: the number of the homing method in the CiA 402 profile; 0 for the method that
///   the drive has
/// - "CAN Address" {node}: gives the drive this address on its bus. A start with this key does nothing else.
///   The next start without the key has the drive save its address.
///
/// GetInfo answers infoErrorMessage and infoWarningMessage.
class MKT : public ServoDrive {
 public:
  /// `options` have no effect.
  static std::shared_ptr<MKT> Create(std::string_view name, int id, std::string_view address,
                                     std::string_view options = {});
  MKT(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  /// Asks for a reset of the drive's fault, which the cycle carries out. Always returns true. Any thread.
  bool ResetFault() override;

  int InitDevice() override;
  void ReadProcessData() override;

  // DualZaxis lifts the heads by two motors, which must begin a move together. For that it calls GetStart and
  // DelayStart of both drives, on the cycle.
  /// Says how near a motor is to the beginning of a move or jog.
  enum class Start {
    none,       ///< nothing is to begin, or the motor turns already
    preparing,  ///< the motor still powers up, or ends what it did before
    ready,      ///< the motor would turn as soon as the drive gets its set-point
  };
  [[nodiscard]] Start GetStart() const;
  /// While this is on, a move or jog-position gets ready, but the drive gets no set-point that would set a
  /// standing motor going.
  void DelayStart(bool on) { isStartDelayed_ = on; }

 private:
  // The start.
  /// Has the drive save its parameters, which takes 1 s. This deletes the mark in the drive.
  void SaveToEeprom();
  /// Switches off the drive's terminating resistor on the CAN bus if it is on, and has the drive save that.
  void SwitchTerminationOff();
  /// Tells the drive which values to exchange as process data. Returns false when the drive refuses that.
  [[nodiscard]] bool MapProcessData();
  /// Writes the settings that the driver relies on.
  void SetUpObjects();

  // The cycle.
  /// Answers a new emergency message of the drive: stops the axis and reports the fault. Code 0 means that
  /// the drive takes its last message back.
  void OnEmergency(const ACC_DEV::Emergency& emergency);
  void ReadFault(const char* label) override;
  /// Logs the fault and raises its error. A fault that is only a warning at present raises none. `label` says
  /// in the log where the fault came from.
  void ReportFault(const char* label, std::int32_t code);
  [[nodiscard]] std::int32_t ToDrive(std::int32_t value) const override;
  [[nodiscard]] unsigned HaltedControl() const override { return cia402::control::shutDown; }
  [[nodiscard]] bool GivesPower(unsigned control) const override { return (control & ~HaltedControl()) != 0; }
  void LogStatus(const cia402::BitNames& names) const override;
  void LogOwnChanges() override;

  /// Sends the ramps of the motion that begins, which are given in rpm per second. Also notes the axis's
  /// current limit, which this make only logs.
  void Prepare(std::int32_t acceleration, std::int32_t deceleration);
  // For a homing or jog the drive powers up in two steps: ShutDown, and then Enable.
  /// Orders the drive to get ready for power. A drive that still has power from the last motion loses it
  /// here.
  void ShutDown();
  /// Orders the motion's mode, and power for the motor. Returns false and orders nothing while the drive has
  /// yet to carry out the order of ShutDown, or to show a mode that was ordered before.
  [[nodiscard]] bool Enable(cia402::Mode mode);
  /// Returns true when the drive shows that it has carried out the control word `shutDown`.
  [[nodiscard]] bool IsShutDown();
  void PowerUpHoming() override;
  /// Sends the values with which a homing begins.
  void InitHoming();
  /// Begins the power-up for a homing once more. The homing fails when three such retries were in vain.
  void RetryHoming();
  void CompleteHoming() override;
  void PowerUpHeld() override;
  [[nodiscard]] bool HasJogEndTimedOut() override;
  [[nodiscard]] bool HasHalted() override;
  void OnEnd(TWFmotion motion) override;

  void StepMove() override;
  // The phases of a move or jog-position.
  /// Begins the move or jog-position: sends its values, and gives its goal at once if the drive is ready.
  void InitMove();
  /// Does one cycle's work of the phases in which the drive gets into position mode and powers up.
  void PowerUpMove();
  /// Waits until the drive can take a set-point.
  void StartMove();
  /// Sends the speed of the move. `speed` is in rpm.
  void SendSpeed(std::int32_t speed);
  /// Begins to give the drive its goal, by a handshake: the program sets the control word's bit `start`, the
  /// drive shows that it has taken the goal, and then both clear their bits. The bit is set in this cycle
  /// already, if the drive is free for a goal.
  void OfferGoal();
  /// Does one cycle's work of the handshake that OfferGoal has begun.
  void WaitForAcknowledge();
  /// Does one cycle's work while the drive is on its way.
  void RunMove();
  /// Ends the move now that the drive shows its target as reached. A jog-position ends only when it is
  /// released.
  void EndAtTarget();
  /// Ends the move when the quick stop is over.
  void WaitForQuickStop();

  // Settings.
  std::int32_t wantedWindow_ = 0, windowTime_ = 50;  ///< of "PositionWindow", in units and ms
  std::int32_t statusInhibitTime_ = 0;               ///< ms
  std::int32_t canAddress_ = 0;                      ///< 0: the drive keeps its address
  std::int8_t homingMethod_ = 0;                     ///< 0: the drive keeps its method

  /// The position window that the start has read from the drive, in units.
  std::int64_t positionWindow_ = 0;

  // The codes of the present fault and warning, or 0. The cycle writes them, and any thread may read them.
  plat::Shared<std::int32_t> errorCode_ = 0, warningCode_ = 0;

  // Only the cycle uses these.
  std::uint16_t lastEmergency_ = 0;  ///< the code of the emergency message that was answered last
  int homingRetries_ = 0;
  bool isStartDelayed_ = false;  ///< see DelayStart
  bool hasSlowedDown_ = false;   ///< the motor has slowed down since the halt began
  std::int32_t loggedMode_ = 0;  ///< the ordered mode that was logged last
};
