#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "drivers/drives/servo_drive.h"

/// A Lexium 32 servo drive, of the carriage, the belt or a roll. ServoDrive tells what its axis does; this
/// one also has a torque mode, and TWFdrv::Stop ends its jogs only.
///
/// Digital channels are 1 to 9 and, on the I/O module of the model M, from 10; analog ones are 11 and 12.
///
/// The options are a text that may hold
/// - "EnableAnticipation": a move lets its waiter go at the distance `extra` before its target;
/// - "EnableIOManalogOUT": the model M sends its analog outputs in place of the position registers' commands.
///
/// Of the keys of SetConfig, "MoveToLastPositionIfWithinRange" and "MoveToLastRequestedPosition" {range,
/// speed} wait for their move and are not for the cycle. "CutMoveShort" stops a move that is under way as if
/// it had arrived, and "MoveToLastRequestedPosition" makes up the rest. GetInfo answers infoErrorMessage,
/// infoWarningMessage, "EncoderResolution" {units a revolution as a whole number, the same as a real one},
/// "EncoderRange", "JerkLimitation" and "MotorType" {its name, empty when it is not known}.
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
  /// True also after the jog's release, until the motor stands.
  [[nodiscard]] bool IsJogging(int axis) const override;
  using TWFdrv::IsJogging;

  int InitDevice() override;
  void ReadProcessData() override;

  /// Units of the position in one revolution of the motor. Any thread.
  [[nodiscard]] double EncoderResolution() const;

 private:
  /// One of the drive's two comparators of the position, for the moves of one direction.
  struct PositionRegister {
    void Set(bool enabled, std::int32_t a, std::int32_t b);

    const Field command;
    KeptObject writtenA, writtenB;
    plat::Shared<bool> isEnabled = false;
    plat::Shared<std::int32_t> valueA = 0, valueB = 0;
  };
  enum class RampsOf { other, jog, move };

  // Settings and questions.
  [[nodiscard]] bool SetConfigFile(std::string_view key, TWFvalues values);
  void MoveToLastPositionIfWithinRange(std::int32_t range, std::int32_t speed);
  void MoveToLastRequestedPosition(std::int32_t range, std::int32_t speed);
  [[nodiscard]] std::int64_t EncoderRange() const;
  bool TellError(TWFanswer& answer) const;
  bool TellWarning(TWFanswer& answer);

  // The start. A number that is returned is a TWFinitResult.
  void ReadVersion();
  [[nodiscard]] bool MapProcessData();
  void IdentifyMotor();
  [[nodiscard]] int UpdateDictionaries();
  [[nodiscard]] int DownloadMotorDictionary();
  [[nodiscard]] int WarmStart();
  bool SendAccessCode();
  [[nodiscard]] bool CarryOut(DeviceObject order, int value);
  void SetScaling();
  void SetMotorLimits();
  void FindSwitches();

  // The cycle.
  void ReadPosition();
  void ReadFault(const char* label) override;
  [[nodiscard]] unsigned HaltedControl() const override { return cia402::control::off; }
  [[nodiscard]] bool GivesPower(unsigned control) const override { return control != cia402::control::off; }
  void LogStatus(const cia402::BitNames& names) const override;
  void LogOwnChanges() override;

  void TakeCurrentLimit();
  void WriteCurrentLimit();
  void SendRamps(std::int32_t acceleration, std::int32_t deceleration, RampsOf motion);
  void PowerUpHoming() override;
  void CompleteHoming() override;
  void PowerUpHeld() override;
  void InitJog();
  void InitTorque();
  void TendJog(bool isHeld) override;
  [[nodiscard]] bool HasJogEndTimedOut() override;
  /// How long a jog takes to slow down from that speed.
  [[nodiscard]] std::int64_t JogRampMs(std::int32_t speed) const;
  [[nodiscard]] bool HasHalted() override;
  void OnEnd(TWFmotion motion) override;

  void StepMove() override;
  void InitMove();
  void PrepareMove();
  void PrepareJogPosition();
  void StartPositionRegister();
  void StopPositionRegisters();
  void Anticipate(std::int64_t distance);
  [[nodiscard]] bool HasPassedAnticipation() const;
  void SendMoveSpeed();
  void WaitForMovePower();
  void StartMove();
  void OfferGoal();
  void WaitForAcknowledge();
  void RunMove();
  void EndAtTarget();
  void StopQuickly();

  const Model model_;
  const bool anticipates_, hasAnalogOutputs_;

  // Settings, and what the start has found.
  std::string motorDictionary_;
  std::map<std::string, std::string, std::less<>> dictionaryOfMotor_;
  std::int32_t inputInhibitTime_ = 10;  ///< ms
  bool isJerkSet_ = false;
  plat::Shared<bool> isMoveCutShort_ = false;
  plat::Shared<std::int32_t> jerk_ = 0;
  PositionRegister forwardRegister_, reverseRegister_;
  plat::Shared<const char*> motorType_ = "";
  bool wasWarmStarted_ = false;
  std::int64_t highestCurrent_ = 0, standstillWindow_ = 0;
  Switches switches_;

  // Written by the cycle, for any thread.
  plat::Shared<std::int32_t> faultCode_ = 0;
  plat::Shared<bool> isFaultToGo_ = false;       ///< a reset was asked for since that fault
  plat::Shared<std::int32_t> livePosition_ = 0;  ///< the newest from either object that carries one
  plat::Shared<std::int32_t> endPosition_ = 0;   ///< of the last motion
  plat::Guarded<std::optional<std::int32_t>> lastRequestedPosition_;

  // The cycle's own.
  KeptObject acceleration_{cia402::object::acceleration}, deceleration_{cia402::object::deceleration};
  KeptObject torqueSlope_{cia402::object::torqueSlope};
  bool hasPositionFromStatus_ = false;
  std::int32_t anticipationMask_ = 0;  ///< the bit of the register that is watched; 0: none
  std::int64_t lastMiss_ = 0;          ///< distance from a target, outside the window
  std::int32_t loggedRegisters_ = 0;
};
