#pragma once

#include <array>

#include "drivers/units/composite_driver.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"
#include "platform/threads/mutex.h"

class MKT;

/// Drives the height of the carriages' beam. The beam has a motor and an absolute position sensor at each
/// end, and this driver makes one axis of them. It stops both motors when the sensors differ by more than
/// "Motion.CarriageHeight.MaxEncodersDelta", unless the last request was for one motor alone.
///
/// The caller's thread passes each request on to the motors. Callers can wait for axis 0, whichever axis
/// their request names: axis 0 is done when the motors of that request are done, and takes over their error.
/// A joint motion begins when both motors are ready for it. A joint jog ends with a move of both motors to
/// the same position, so that both ends of the beam stop at one height.
///
/// The driver has to be made with std::make_shared, because Align passes on a shared pointer to it.
class DualZaxis : public CompositeDriver, public std::enable_shared_from_this<DualZaxis> {
 public:
  /// `joint` stands for both motors together. The axes of the sensors only show positions, and take no
  /// requests.
  enum Axis { joint, motor1, motor2, sensor1, sensor2 };

  DualZaxis(std::string_view name, int id);

  /// Carries out a technician's command, such as "M1_Home". In the names M1 and M2 stand for the motors, and
  /// E1 and E2 for the sensors. The commands take no values. "M1_MoveToM2" and "M2_MoveToM1" wait until their
  /// move has ended. The result is false in any case, so it does not tell whether the command has worked.
  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Answers infoErrorMessage and infoWarningMessage for each axis, and "Slants", which is true while the
  /// sensors differ too much for a joint motion.
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  bool ResetFault() override;

  using TWFdrv::Jog, TWFdrv::Move, TWFdrv::StopWith, TWFdrv::Torque;
  /// Begins or ends a jog of one motor, or of both together (`joint`). The motors jog with their own speed
  /// and ramps, whatever values the request has.
  void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) override;
  /// Moves one motor, or both together (`joint`). Returns false when the axis takes no move now.
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override;
  /// Homes both motors, whichever axis is given. Each motor takes over the position of its sensor without
  /// turning. A short jog upwards follows, which ends with both ends of the beam at one height. This takes
  /// the caller about 1.8 s, so the cycle must not call it. When a sensor is not ready or the sensors differ
  /// too much, the homing fails and leaves the motors as they are.
  void Home(int axis, std::int32_t value1, std::int32_t value2) override;
  /// Fails, because the motors have no torque mode. They get the request and refuse it.
  void Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp) override;
  void Stop(int axis) override;
  /// Has the motors end a move at `position`.
  void StopWith(int axis, std::int32_t position) override;
  void Abandon(int axis) override;
  [[nodiscard]] bool IsRequested(int axis, TWFmotion motion) const override;

  /// Does one cycle's work: compares the sensors, copies the state of motors and sensors into this driver's
  /// axes, and lets both motors begin a joint motion together.
  void Process() override;

 private:
  using Motors = std::span<const TWFdrvPtr>;
  /// Returns the motors that a request to the axis is for. Empty for the axis of a sensor.
  [[nodiscard]] Motors MotorsOf(int axis) const;
  /// Returns the driver of the motor or sensor that `axis` stands for. `axis` must not be `joint`.
  [[nodiscard]] TWFdrv& Part(int axis) const { return *parts_[axis - motor1]; }
  [[nodiscard]] std::int32_t Position(Axis axis) const { return Part(axis).axes[0].position; }
  /// Returns by how much the positions of two parts differ.
  [[nodiscard]] long long Distance(Axis a, Axis b) const;
  [[nodiscard]] bool AreSensorsReady() const { return IsReady(Part(sensor1)) && IsReady(Part(sensor2)); }
  /// Returns true when the sensors differ by more than the beam may slant.
  [[nodiscard]] bool DoSensorsDiffer() const;
  /// Returns what is wrong with the axis, or an empty text. `question` is infoErrorMessage or
  /// infoWarningMessage.
  [[nodiscard]] std::string Message(std::string_view question, int axis) const;

  // The technician's commands.
  /// Has the motor take over the position of the sensor, without turning.
  void HomeFrom(Axis motor, Axis sensor);
  /// Has motor 1 take over the position of the sensor `first`, and motor 2 that of the sensor `second`.
  /// Neither motor turns.
  void HomeBothFrom(Axis first, Axis second);
  /// Has the sensor show `position` for the height at which its end of the beam is now.
  void Preset(Axis sensor, std::int32_t position);
  void ZeroSensors();
  /// Moves `motor` to the position of the motor `other`, and waits for the end of that move.
  void Align(Axis motor, Axis other);

  // Requests to the motors.
  /// Begins or ends a jog of the axis. A joint jog begins only when both motors have ended their moves and
  /// homings, so that they begin it together. Until then the jog waits.
  void PassJogOn(int axis, bool on, int direction);
  /// Has the motors of the axis jog, within the position limits of the joint axis.
  void StartJog(int axis, int direction);
  /// Starts the joint jog that waits, if there is one and the motors have ended their moves and homings.
  void StartJointJogWhenFree();
  /// Forgets the joint jog that waits, because another request takes its place.
  void DropWaitingJog();
  /// Ends a joint jog by moving both motors to the same position, so that both ends of the beam stop at one
  /// height. This position lies a little further on in `direction`.
  void EndJointJog(int direction);
  /// Wakes both motors after a homing by a short jog upwards. The homing has turned nothing, so the ends of
  /// the beam may still differ in height. The jog ends with both at one height. It does not begin after a
  /// stop.
  void WakeMotors();
  /// Sets the time between two positions that each motor sends.
  void SetEncoderRefresh(std::int32_t ms);
  /// Has everybody who waits for axis 0 wait until the motors of `axis` are done or have begun their jog. The
  /// function itself returns at once. To be called when these motors have got their requests.
  void Await(int axis);
  /// Refuses a request before any motor has got it. Whoever waits for axis 0 gets this error, but the error
  /// is not raised for the operator.
  void FailAtOnce(TWFdriverError error) { Finish(joint, RequestOwn(joint), error); }

  // One cycle's work.
  /// Keeps the motors powered until they have rested for half a second. Also delays the first motion after a
  /// rest by one cycle, so that both motors can begin it together. `isBusy` tells whether a motion is
  /// requested now, and `wasBusy` whether one was requested in the cycle before.
  void KeepPower(bool isBusy, bool wasBusy);
  /// Lets the motors begin a motion only when none of them has to prepare for it any more.
  void StartTogether();
  /// Raises an error when the sensors begin to differ too much. After a jog or move of one motor alone they
  /// may differ, until the next jog or move of both.
  void WatchSensors();
  /// Copies the state of the parts into the words of this driver's axes. The joint axis shows the position of
  /// motor 1, and is ready when all parts are ready and the sensors agree.
  void Publish();
  /// Ends the wait of everybody who waits for axis 0, as soon as the motors of the last request are done or
  /// have begun their jog. If a motor has failed, the wait ends with its error. Called in each cycle.
  void FollowOperation();

  std::array<std::shared_ptr<MKT>, 2> motors_;
  std::array<TWFdrvPtr, 4> parts_;  ///< motors and sensors, in the order of their axes
  const int automationLog_, mainLog_;
  plat::Shared<bool> isJoint_ = true;  ///< the last jog or move was for both motors
  plat::Shared<int> awaited_ = joint;  ///< the axis that the last request was for
  /// True while a joint jog waits until both motors have ended a move or homing. Without this wait the motor
  /// that is done first might begin the jog alone.
  plat::Shared<bool> isJogWaiting_ = false;
  int waitingDirection_ = directionReverse;  ///< the direction of the jog that waits
  /// Guards `isJogWaiting_` and `waitingDirection_`. So a waiting jog can no longer start once it was
  /// dropped.
  plat::Mutex jogMutex_;
  plat::Shared<int> homingCallers_ = 0;  ///< the number of threads that are in Home
  /// True while the sensors differ too much for a joint motion.
  plat::Shared<bool> hasMismatch_ = false;
  /// The sensors are compared only from this moment on (plat::ticks_ms). After both were set to zero, one of
  /// them may still show its old position for a while.
  plat::Shared<std::int64_t> comparesFrom_ = 0;
  bool wasBusy_ = false;     ///< a motor was busy in the cycle before
  bool keepsPower_ = false;  ///< the motors have power even when they rest
  IntervalTimer rest_;       ///< the time for which no motor has been busy
};
