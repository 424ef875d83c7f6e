#pragma once

#include <array>

#include "drivers/units/composite_driver.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"
#include "platform/threads/mutex.h"

class MKT;

/// The height of a carriage beam that has a motor and an absolute position sensor at each end, as one axis.
/// It stops both motors when the sensors differ by more than "Motion.CarriageHeight.MaxEncodersDelta", unless
/// the last request was for one motor alone.
///
/// Requests go on to the motors on the caller's thread. Whichever axis a request names, axis 0 is done when
/// the motors of that request are, and has their error. A joint motion begins when both motors are ready for
/// it. A joint jog ends with a move, so that both sides stop at one height.
///
/// The keys of SetConfig are a technician's commands and take no values; "M1_MoveToM2" and "M2_MoveToM1" wait
/// for their move. GetInfo answers infoErrorMessage and infoWarningMessage for each axis, and "Slants":
/// whether the sensors differ too much. Make it with std::make_shared.
class DualZaxis : public CompositeDriver, public std::enable_shared_from_this<DualZaxis> {
 public:
  enum Axis { joint, motor1, motor2, sensor1, sensor2 };

  DualZaxis(std::string_view name, int id);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  bool ResetFault() override;

  using TWFdrv::Jog, TWFdrv::Move, TWFdrv::StopWith, TWFdrv::Torque;
  /// The motors keep their own speed and ramps.
  void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) override;
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override;
  /// Gives each motor the position of its sensor, and wakes both with a short jog upwards. That keeps the
  /// caller for 1.8 s: not for the cycle. With a mismatch it fails and leaves the motors as they are.
  void Home(int axis, std::int32_t value1, std::int32_t value2) override;
  /// The motors refuse it.
  void Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp) override;
  void Stop(int axis) override;
  void StopWith(int axis, std::int32_t position) override;
  void Abandon(int axis) override;
  [[nodiscard]] bool IsRequested(int axis, TWFmotion motion) const override;

  void Process() override;

 private:
  using Motors = std::span<const TWFdrvPtr>;
  /// The motors that a request to the axis is for.
  [[nodiscard]] Motors MotorsOf(int axis) const;
  /// The driver of any axis but the joint one.
  [[nodiscard]] TWFdrv& Part(int axis) const { return *parts_[axis - motor1]; }
  [[nodiscard]] std::int32_t Position(Axis axis) const { return Part(axis).axes[0].position; }
  [[nodiscard]] long long Distance(Axis a, Axis b) const;
  [[nodiscard]] bool AreSensorsReady() const { return IsReady(Part(sensor1)) && IsReady(Part(sensor2)); }
  /// Whether the sensors differ by more than the beam may slant.
  [[nodiscard]] bool DoSensorsDiffer() const;
  [[nodiscard]] std::string Message(std::string_view question, int axis) const;

  // The commands.
  void HomeFrom(Axis motor, Axis sensor);
  void HomeBothFrom(Axis first, Axis second);
  void Preset(Axis sensor, std::int32_t position);
  void ZeroSensors();
  void Align(Axis motor, Axis other);

  // Requests.
  void PassJogOn(int axis, bool on, int direction);
  void StartJog(int axis, int direction);
  void StartJointJogWhenFree();
  void DropWaitingJog();
  void EndJointJog(int direction);
  /// Wakes both motors with a short jog upwards, unless a stop has ended the mandate.
  void WakeMotors();
  void SetEncoderRefresh(std::int32_t ms);
  /// Called when the motors have got their requests: axis 0 is not done until they are.
  void Await(int axis);
  void FailAtOnce(TWFdriverError error) { Finish(joint, RequestOwn(joint), error); }

  // The cycle.
  void KeepPower(bool isBusy, bool wasBusy);
  void StartTogether();
  void WatchSensors();
  void Publish();
  void FollowOperation();

  std::array<std::shared_ptr<MKT>, 2> motors_;
  std::array<TWFdrvPtr, 4> parts_;  ///< motors and sensors, in the order of their axes
  const int automationLog_, mainLog_;
  plat::Shared<bool> isJoint_ = true;  ///< the last jog or move was
  plat::Shared<int> awaited_ = joint;  ///< the axis of the last request
  /// A joint jog waits here for the end of a move or homing. The motors end theirs in different cycles, and
  /// one of them might take the jog alone.
  plat::Shared<bool> isJogWaiting_ = false;
  int waitingDirection_ = directionReverse;
  plat::Mutex jogMutex_;  ///< for the waiting jog and its direction: no jog starts after its release
  plat::Shared<int> homingCallers_ = 0;
  plat::Shared<bool> hasMismatch_ = false;
  plat::Shared<std::int64_t> comparesFrom_ = 0;  ///< ms: once both sensors have told their new zeros
  bool wasBusy_ = false, keepsPower_ = false;
  IntervalTimer rest_;  ///< since a motor has moved
};
