#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "drivers/drives/servo_drive.h"

/// An MKT servo drive, of a Z axis. ServoDrive tells what its axis does; this one has no torque mode.
/// TWFdrv::Stop ends a move by a quick stop, and StopWith sends it to the position given. The drive itself
/// keeps the mark that it is homed, for as long as it has mains.
///
/// It has digital inputs from channel 1, and no other channels.
///
/// More keys of SetConfig: "PositionWindow" {units, ms}, "SW Inhibit Time" {ms}, "ImmediateSetpoint" {on},
/// "HomingMethod" {method}, and "CAN Address" {node}, with which a start only gives the drive that address.
/// GetInfo answers infoErrorMessage and infoWarningMessage.
class MKT : public ServoDrive {
 public:
  /// There are no options.
  static std::shared_ptr<MKT> Create(std::string_view name, int id, std::string_view address,
                                     std::string_view options = {});
  MKT(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  bool ResetFault() override;

  int InitDevice() override;
  void ReadProcessData() override;

  // For a motor that shares its load with another. The cycle.
  enum class Start {
    none,       ///< nothing is to begin
    preparing,  ///< the motor still powers up, or ends what it did before
    ready,      ///< a set-point would turn the motor at once
  };
  [[nodiscard]] Start GetStart() const;
  /// While on, moves and jog-positions get ready, but wait before they turn the motor.
  void DelayStart(bool on) { isStartDelayed_ = on; }

 private:
  // The start.
  void SaveToEeprom();
  void SwitchTerminationOff();
  [[nodiscard]] bool MapProcessData();
  void SetUpObjects();

  // The cycle.
  void OnEmergency(const ACC_DEV::Emergency& emergency);
  void ReadFault(const char* label) override;
  void ReportFault(const char* label, std::int32_t code);
  [[nodiscard]] std::int32_t ToDrive(std::int32_t value) const override;
  [[nodiscard]] unsigned HaltedControl() const override { return cia402::control::shutDown; }
  [[nodiscard]] bool GivesPower(unsigned control) const override { return (control & ~HaltedControl()) != 0; }
  void LogStatus(const cia402::BitNames& names) const override;
  void LogOwnChanges() override;

  void Prepare(std::int32_t acceleration, std::int32_t deceleration);
  void ShutDown();
  /// Orders the mode and the second step of the power-up. False while the drive has not followed the control
  /// word of ShutDown, or shows an old mode.
  [[nodiscard]] bool Enable(cia402::Mode mode);
  [[nodiscard]] bool IsShutDown();
  void PowerUpHoming() override;
  void InitHoming();
  void RetryHoming();
  void CompleteHoming() override;
  void PowerUpHeld() override;
  [[nodiscard]] bool HasJogEndTimedOut() override;
  [[nodiscard]] bool HasHalted() override;
  void OnEnd(TWFmotion motion) override;

  void StepMove() override;
  void InitMove();
  void PowerUpMove();
  void StartMove();
  void SendSpeed(std::int32_t speed);
  void OfferGoal();
  void WaitForAcknowledge();
  void RunMove();
  void EndAtTarget();
  void WaitForQuickStop();

  // Settings, and what the start has found.
  std::int32_t wantedWindow_ = 0, windowTime_ = 50;  ///< units, ms
  std::int32_t statusInhibitTime_ = 0;               ///< ms
  std::int32_t canAddress_ = 0;                      ///< 0: it keeps its own
  std::int8_t homingMethod_ = 0;                     ///< 0: the drive's own
  std::int64_t positionWindow_ = 0;

  // Written by the cycle, for any thread. 0: none.
  plat::Shared<std::int32_t> errorCode_ = 0, warningCode_ = 0;

  // The cycle's own.
  std::uint16_t lastEmergency_ = 0;
  int homingRetries_ = 0;
  bool isStartDelayed_ = false;
  bool hasSlowedDown_ = false;  ///< since the halt
  std::int32_t loggedMode_ = 0;
};
