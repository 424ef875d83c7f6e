#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "drivers/drives/drive_dictionary.h"
#include "drivers/drives/drive_profile.h"
#include "drivers/field_driver.h"
#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"

/// Drives the one axis of a servo drive: turns the requests to the axis into control words of the CiA 402
/// profile. This base holds what the makes LXM32 and MKT have in common. Speeds are in revolutions per
/// minute, ramps in revolutions per minute and second, and positions in units that the key "EncoderScaling"
/// defines.
///
/// - The axis does one motion at a time: homing, move, jog or torque. A jog lasts for as long as it is
///   requested. If the axis is referenced and has software limits, the jog is carried out as a move to the
///   limit. Such a jog is called a jog-position here. An absolute move that is requested during a
///   jog-position takes the motion over.
/// - Whoever waits for a jog or torque is let go when it begins. A running jog follows the axis's `jogSpeed`,
///   which may be negative, and its `jogDirection`. A running torque follows `torqueSetPoint` and
///   `torqueDirection`. But a jog-position keeps the speed that it began with.
/// - The command Halt (the axis's word `halt`) and an axis reset stop whatever turns the motor, with error
///   512. A move or homing that its caller has given up stops in the same way, but raises no error. While
///   Halt is set, nothing begins but a homing on the spot. That is a homing that turns nothing: it only gives
///   the place where the motor stands a new position.
/// - An idle axis has power while the command Power (the axis's word `power`) is set, and for the time
///   "PowerTimeout" after that.
/// - Requests wait while a fault is reset, which takes 100 ms at most. A reset that the drive does not need
///   is forgotten. After an error that has left the power on, the reset leaves it on, too.
///
/// A drive looks at its control word only every few milliseconds, and the status that it shows is some
/// milliseconds old. So each order stays until the drive shows that it has taken the order, and a status bit
/// is read only in the mode that gives the bit its meaning.
///
/// Keys of SetConfig for the machine's configuration:
/// - "ConfigFile" {file}: the drive's dictionary
/// - "EncoderScaling" {revolutions, units}: so many units of the position make up so many revolutions
/// - "PowerTimeout" {ms}
/// - "MillimetersPerRound" {mm}: is stored, but has no effect
///
/// Keys of SetConfig for the running axis:
/// - "HomePosition" {position}: requests a homing on the spot, which gives the motor's place this position
/// - "AdjustJogSpeed" {axis, step}: makes a running jog faster by `step` times 1 % of its highest speed, or
///   slower when `step` is negative. Until step 0 comes, the jog no longer follows `jogSpeed`, and an LXM32
///   repeats the step every 50 ms.
class ServoDrive : public FieldDriver {
 public:
  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Asks for a reset of the drive's fault, which the cycle carries out. Always returns true. Any thread.
  bool ResetFault() override;
  /// Requests a homing on the spot like the key "HomePosition". The position is the one that axis 0 of
  /// `sensor` has when the homing begins, because the motor may still run out until then. Any thread.
  void HomeFrom(const TWFdrvPtr& sensor);
  /// Does one cycle's work: begins the next motion or carries on the present one, resets a fault, or switches
  /// the power of the idle axis.
  void Process() final;
  /// When a bus error has ended the cycle, orders the drive to stop the motor quickly.
  void Unload() override;

  // Types for the table that describes each make of drive.

  /// The phases of the motions. Each make of drive uses only some of them, and lists those in `Make::states`.
  enum class Phase {
    idle,
    init,             ///< sends the motion's values, and begins to power up the drive
    waitPower,        ///< waits until the drive shows its power
    waitSecondPower,  ///< waits for the second step of a drive that powers up in two steps
    waitMode,         ///< waits until the drive shows the operating mode of the motion
    start,            ///< waits until a move can give its set-point
    waitStart,        ///< waits until the drive has taken the order to begin
    checkNotTarget,   ///< is never entered; it only has a name in the list of states
    run,
    waitEnd,  ///< waits until the motor of a released jog stands
    end,
    haltAck,        ///< waits until the drive shows that it halts the motor
    haltWait,       ///< waits until the halted motor stands
    quickStopAck,   ///< waits until a move that is broken off has slowed down
    quickStopWait,  ///< waits until the drive shows the quick stop that ends such a move
  };
  /// One phase of one motion, with its name in the monitors.
  struct State {
    TWFmotion motion;
    Phase phase;
    std::string_view name;
  };
  /// Says where a value lies in the process data: in which received or sent object, counted from 1, and there
  /// in which bits.
  struct Field {
    int pdo = 1;
    ACC_FIELD bits{0, 0};
  };
  /// Describes what is different in each make of drive.
  struct Make {
    /// The first is the idle state. A motion that has no state here is refused.
    std::span<const State> states;
    /// What the drive sends. `statusPosition` is the position that comes in the same object as the status.
    struct {
      Field status, mode, statusPosition, position, velocity;
    } received;
    /// What the program sends. A make without a torque mode has no `targetTorque`, and a make that
    /// `ordersModeByObject` has no `mode`.
    struct {
      Field control, targetPosition, profileVelocity, acceleration, deceleration;
      Field targetVelocity, targetTorque{}, mode{};
    } sent;
    DeviceObject refreshTimer;  ///< the least time between two messages with position and velocity
    DeviceObject homePosition;  ///< the position that the motor's place gets at the end of a homing
    DriveDictionary::Kind dictionary;
    /// Units of the position in one revolution, if "EncoderScaling" does not define them.
    std::int32_t unitsPerRevolution = 1;
    const cia402::BitNamesByMode& bitNames;
    const char* homingModeLabel = "";  ///< FailByFault's label while a homing waits for its mode
    const char* jogEndText = "";       ///< the line in the log at the end of a jog
    /// True for a drive that shows by `status::acknowledged` that a homing has succeeded.
    bool showsHomingAttained = false;
    /// True for a drive whose mode is ordered by writing an object, and not with the process data.
    bool ordersModeByObject = false;
  };

 protected:
  /// Keeps a reference to `make`, which therefore has to outlive the driver.
  ServoDrive(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions,
             const Make& make);
  /// Registers the texts and flags of the drive's faults. A row without flags gets errorNeedsRestart. All
  /// rows get `moreFlags` as well.
  void RegisterFaults(std::span<const TWFerrorRow> faults, unsigned moreFlags);
  /// Returns true when the drive shows that it needs a reset. This is also so when a limit switch has stopped
  /// the drive, which then shows no fault.
  [[nodiscard]] bool NeedsReset() const;

  // What each make does in its own way. The cycle calls these functions.
  /// Asks the drive for its error code and raises the error. `label` says in the log what the drive was
  /// doing.
  virtual void ReadFault(const char* label) = 0;
  /// Converts a speed (rpm) or a ramp (rpm per second) to the drive's own unit.
  [[nodiscard]] virtual std::int32_t ToDrive(std::int32_t value) const { return value; }
  /// Returns the control word for an axis that has halted, and for an idle axis while the command Halt is
  /// set.
  [[nodiscard]] virtual unsigned HaltedControl() const = 0;
  /// Returns true when the drive gives the motor power, or prepares to, on this control word.
  [[nodiscard]] virtual bool GivesPower(unsigned control) const = 0;
  /// Logs the status word by the names of its bits.
  virtual void LogStatus(const cia402::BitNames& names) const = 0;
  /// Logs the changes of values that only this make has. Called in each cycle while words are logged.
  virtual void LogOwnChanges() = 0;

  /// Does one cycle's work in the phases of a homing before `waitMode`, in which the drive powers up.
  virtual void PowerUpHoming() = 0;
  /// Called in the phase `end` of a homing. The homing has succeeded then, unless the axis has a fault.
  virtual void CompleteHoming() = 0;
  /// Does one cycle's work in the phases of a jog or torque before `waitMode`, in which the drive powers up.
  virtual void PowerUpHeld() = 0;
  /// Called in each cycle of a running jog, for what the make adjusts meanwhile. `isHeld` is false in the
  /// cycle in which the jog is released or halted.
  virtual void TendJog(bool /*isHeld*/) {}
  /// Returns true when the motor of a released jog has taken too long to stand still, and logs that.
  [[nodiscard]] virtual bool HasJogEndTimedOut() = 0;
  /// Does one cycle's work of a move or jog-position. Not called in the phase `end` and in those of a halt,
  /// which are the same for all makes.
  virtual void StepMove() = 0;
  /// Returns true when the halt is over. Called in each cycle of the phases `haltAck` and `haltWait`.
  [[nodiscard]] virtual bool HasHalted() = 0;
  /// Called whenever a motion ends, before those who wait for it are let go.
  virtual void OnEnd(TWFmotion motion) = 0;

  // The process data, which any thread may read.
  [[nodiscard]] std::int32_t Received(Field field) const {
    return static_cast<std::int32_t>(received_[field.pdo - 1].Get(field.bits));
  }
  [[nodiscard]] std::int32_t Sent(Field field) const {
    return static_cast<std::int32_t>(sent_[field.pdo - 1].Get(field.bits));
  }
  void Send(Field field, std::int64_t value) { sent_[field.pdo - 1].Set(field.bits, value); }
  [[nodiscard]] unsigned StatusWord() const { return Received(make_.received.status); }
  /// Returns true when all of these bits are set in the status word.
  [[nodiscard]] bool Shows(unsigned bits) const { return (StatusWord() & bits) == bits; }
  /// True when `mode` was ordered last and the drive shows it.
  [[nodiscard]] bool IsInMode(cia402::Mode mode) const { return orderedMode_ == mode && IsModeShown(); }
  /// Orders the mode, and orders it again when the drive does not show it within a second. Returns false when
  /// the drive refuses the mode, or has yet to show the mode that was ordered before. Then this function has
  /// to be called again in the next cycle.
  [[nodiscard]] bool OrderMode(cia402::Mode mode);
  /// Reports a bus error if the drive has refused the mode that was ordered last. Called when a motion gives
  /// up: a refusal before that is no error, because the drive may still take the next order.
  void ReportRefusedMode();
  /// Returns the position that came together with the status word.
  [[nodiscard]] std::int32_t StatusPosition() const { return Received(make_.received.statusPosition); }
  [[nodiscard]] unsigned Control() const { return Sent(make_.sent.control); }
  void SetControl(unsigned word);
  void ChangeControl(unsigned set, unsigned clear = 0) { SetControl((Control() & ~clear) | set); }
  /// Resets the drive's fault by objects, and waits for 100 ms at most until it is gone. For InitDevice,
  /// which runs before the cycle.
  void ResetFaultAtStart();

  /// The bits of the axis's switches in the word of the digital inputs. 0 for a switch that the axis lacks.
  struct Switches {
    std::uint32_t home = 0, positiveLimit = 0, negativeLimit = 0;
  };
  /// Copies the state of the switches from the word of the digital inputs into the axis's words.
  void ShowSwitches(std::uint32_t inputs, const Switches& switches);

  /// So many units of the position make up so many revolutions of the motor.
  struct Scaling {
    std::int32_t revolutions = 0, units = 0;
  };
  /// Returns the scaling in use. Neither value is ever 0, so callers may divide by both. Any thread.
  [[nodiscard]] Scaling GetScaling() const;
  /// Returns the axis's `encoderRefresh` as an inhibit time, which is the least time between two messages
  /// with the axis's position. The caller has to write it into the drive, because from now on the value
  /// counts as written.
  int TakeEncoderRefresh();
  static constexpr int timerUnitsPerMs = 10;  ///< inhibit times are in units of 0.1 ms

  // The motion under way.
  /// Returns what the drive carries out. This is a move also for a jog-position, and TWFmotion::own while the
  /// axis is idle.
  [[nodiscard]] TWFmotion CurrentMotion() const { return make_.states[state_.Get()].motion; }
  [[nodiscard]] Phase GetPhase() const { return make_.states[state_.Get()].phase; }
  /// Enters another phase of the present motion. The time of the phase begins anew.
  void Go(Phase phase);
  /// Returns true when the present phase has lasted for `ms`, counted from the first call in this phase.
  [[nodiscard]] bool HasLasted(std::int64_t ms) { return state_.HasLasted(ms); }
  /// Returns true when the drive has had the time to show what it has made of the orders of this phase. A
  /// caller that waits for something which takes the drive a while longer passes that time as `ms`.
  [[nodiscard]] bool IsStatusNew(std::int64_t ms = 0) { return HasLasted(ms + longestDelayMs); }
  /// Like IsStatusNew, but for the axis's speed, which the drive sends only every `encoderRefresh` ms.
  [[nodiscard]] bool IsSpeedNew() { return IsStatusNew(axis_.encoderRefresh); }
  /// Begins a halt if one is asked for, and returns true then.
  bool HaltIfAsked();
  /// Returns true when the motion has to stop because of the command Halt, of an axis reset, or because it
  /// was withdrawn.
  [[nodiscard]] bool IsHaltAsked() const {
    return axis_.halt != 0 || axis_.resetRequest != 0 || IsMotionWithdrawn();
  }
  /// Returns true when the power that the drive shows is its answer to this motion. The power may have been
  /// switched just before the motion began. Then the drive still shows its answer to that for a moment, and
  /// this function returns false.
  [[nodiscard]] bool IsPowerNew() { return !hadNewPowerOrder_ || IsStatusNew(); }
  /// Returns true when the drive has stopped the motor after an error of its own, and has kept its power.
  [[nodiscard]] bool HasStoppedItself() const;
  /// Returns true when the motor stands or hardly turns, by the speed that the drive has told last.
  [[nodiscard]] bool Creeps() const;
  /// Notes the motor's speed in the axis's `stopSpeed`, because a halt or fault now ends the motion. Does
  /// nothing when the motion already has a stop speed.
  void NoteStopSpeed();
  /// Enters a phase in which the drive stops the motor by itself. The time that LimitStop allows for the stop
  /// begins now.
  void AwaitStop(Phase phase);
  /// Gives the motion up with this error when the motor has not stopped within the axis's `timeout`. Called
  /// in each cycle in which the drive stops the motor.
  void LimitStop(TWFdriverError error);
  /// Gives the motion up with this error when the drive has not got ready for the motion within 10 s. Called
  /// in each cycle in which the drive powers up or changes its mode. A homing on the spot may wait longer for
  /// the torque.
  void LimitPowerUp(TWFdriverError error);
  /// Sends this control word, which has to take the drive's power away. No motion begins until the drive
  /// shows that its power is off, or has taken too long for that.
  void SwitchOff(unsigned control = cia402::control::off);

  // Each of these ends the motion.
  /// Ends the motion with this error code, without raising the error. With 0 the motion has succeeded, unless
  /// the axis has a fault.
  void End(int code = 0);
  /// Raises the error and ends the motion with it.
  void Fail(TWFdriverError error);
  /// Raises the error that the drive itself tells (ReadFault) and ends the motion.
  void FailByFault(const char* label);

  // For a jog or torque.
  /// Returns the speed of the jog in rpm, to which the jog's direction has yet to be applied.
  [[nodiscard]] std::int32_t JogSpeed() const { return jogSpeed_; }
  [[nodiscard]] static const char* DirectionName(int direction) {
    return direction != directionReverse ? "Positive" : "Negative";
  }
  /// Makes the jog faster or slower by the step that the key "AdjustJogSpeed" has set.
  void AdjustJogSpeed();
  /// Returns true while such a step is set. The jog does not follow the axis's `jogSpeed` then.
  [[nodiscard]] bool IsJogAdjusted() const { return jogStep_ != 0; }

  // For a move or jog-position.
  /// Where a move is to go: to the position `target`, or by the distance `target` when it is relative.
  struct Goal {
    std::int32_t target = 0;
    bool isRelative = false;

    friend bool operator==(const Goal&, const Goal&) = default;
  };
  /// Returns true when the present move is a jog-position.
  [[nodiscard]] bool IsJogPosition() const { return request_.motion == TWFmotion::jog; }
  /// Returns true when the request of the present motion was withdrawn, as when the operator ends a jog.
  [[nodiscard]] bool IsReleased() const { return !request_.on; }
  /// Returns true when the move may begin. A move that is not allowed ends here with an error, and a relative
  /// move by 0 ends here as done. `samePositionLevel` is the log level of the line about such a move by 0.
  [[nodiscard]] bool AdmitMove(LogLevel samePositionLevel);

  // The drive takes a goal as a set-point, by a handshake of four steps: the program sets `control::start`,
  // the drive shows `status::acknowledged`, the program clears its bit, and then the drive clears its own.
  /// Puts the goal into the process data. The drive heeds the goal only after GiveSetPoint.
  void SendGoal();
  /// Returns true when the goal has changed since it was sent last.
  [[nodiscard]] bool HasNewGoal() const { return goal_ != sentGoal_; }
  /// Returns true when the last handshake is over, so that the drive can take another set-point.
  [[nodiscard]] bool IsFreeForSetPoint() const;
  /// Gives the drive the goal as its new set-point. Unless `immediately` is set, the drive first goes to the
  /// set-point before.
  void GiveSetPoint(bool immediately);
  /// Does one cycle's work of the handshake, in the phase `waitStart`. Gives the goal as soon as the drive is
  /// free for it, and returns true when the drive has taken the newest goal. Ends the move when the drive
  /// does not take a goal in time, or shows an error. `label` then tells the log where, and `logsLabel` gives
  /// it a line of its own.
  [[nodiscard]] bool IsGoalTaken(const char* label, bool logsLabel);
  /// Returns true when the drive shows that it has reached the goal that it took last. To be called in each
  /// cycle of the phase `run`, because this function also notes that the drive has left its former target.
  [[nodiscard]] bool HasArrived();
  /// Returns true when the motor is more than a twentieth of a revolution away from its target, although the
  /// drive shows that it has arrived. When that does not pass, the move fails.
  [[nodiscard]] bool IsAstray();
  /// Returns true when the motor has not turned by another revolution within the axis's `timeout`. To be
  /// called in each cycle in which a move is under way, because this function also notes the progress.
  [[nodiscard]] bool IsStuck();
  void FailByMoveTimeout();
  /// Lets those who wait for the move go, while the move itself runs on.
  void SignalMove();
  /// Returns how many units `position` is away from the end of the move, or 0 when that end is not known.
  [[nodiscard]] std::int64_t DistanceTo(std::int32_t position) const;

  const Make& make_;
  TWFaxis& axis_ = axes[0];
  std::array<ACC_IMAGE, 4> received_, sent_;
  DriveDictionary dictionary_{*this, make_.dictionary};
  /// The two values of "EncoderScaling". When one of them is 0, GetScaling takes the make's usual scaling.
  plat::Shared<std::int32_t> scalingRevolutions_ = 1, scalingUnits_;
  /// True when an absolute move needs a referenced axis, and a target within the software limits.
  plat::Shared<bool> needsReference_ = true;

  std::uint16_t currentLimit_ = 0;  ///< the axis's `currentLimit` as the last motion has taken it over
  IntervalTimer adjustPeriod_;      ///< paces the steps of "AdjustJogSpeed" for a make that repeats them
  Goal goal_;                       ///< where the present move is to go
  int givenSetPoints_ = 0;          ///< how many set-points the drive was given in this move
  std::int32_t origin_ = 0;         ///< the position when the last set-point was given
  /// True when a new set-point changes the move under way at once. When false, the drive first goes to the
  /// set-point before.
  plat::Shared<bool> hasImmediateSetPoints_ = true;

 private:
  /// The longest time in ms from an order until a drive shows what it has made of the order.
  static constexpr int longestDelayMs = 60;

  /// What differs between a jog and a torque.
  struct Held;
  /// The position that a homing on the spot is to give to the place where the motor stands.
  struct HomePosition {
    std::int32_t position = 0;
    TWFdrvPtr sensor{};  ///< if there is one, it tells the position when the homing begins
    Ticket ticket = 0;   ///< names the homing that was requested with this position
  };

  // These may be called by any thread.
  void HomeOnTheSpot(HomePosition from);
  void SetJogStep(int axis, std::int32_t step);

  /// Logs which words have changed since the last call.
  void LogChanges();
  /// Writes the axis's `encoderRefresh` into the drive when it has changed.
  void KeepEncoderRefresh();
  [[nodiscard]] bool IsModeShown() const { return Received(make_.received.mode) == orderedMode_; }
  /// Notes a reset that was asked for, and forgets it when the drive shows for a while that it needs none.
  void FollowResetRequest();
  /// Resets the drive's fault if a reset is due. Returns true while the reset is under way.
  [[nodiscard]] bool ResetFaultIfDue();
  /// Returns true when the command Halt is set and forbids this request, which then ends at once.
  [[nodiscard]] bool RefuseIfHalted(const Request& request);
  /// Does one cycle's work of an idle axis: switches its power on or off.
  void KeepIdlePower();
  /// Returns true when the control word orders power, whether or not a fault is being reset.
  [[nodiscard]] bool OrdersPower() const { return GivesPower(Control() & ~cia402::control::resetFault); }
  /// Returns true when the drive shows that it has power, or is about to get it.
  [[nodiscard]] bool ShowsPower() const;
  /// Does one cycle's work after SwitchOff, until the drive shows that its power is off.
  void WaitForPowerOff();
  void Begin(const Request& request);
  /// Selects the make's state for this phase of the motion. Returns false when the make has none.
  [[nodiscard]] bool Enter(TWFmotion motion, Phase phase);
  /// Does one cycle's work of the present motion.
  void Step();
  /// Returns the motor's speed. While the drive may still tell a speed from before this phase, returns the
  /// speed that was ordered instead.
  [[nodiscard]] std::int32_t SpeedUnderWay();
  /// Does one cycle's work while the drive halts the motor.
  void StepHalt();
  /// Ends a motion whose motor stands because of a halt, and takes the drive's power away.
  void EndHalted();
  /// Notes when the move or homing under way has been withdrawn.
  void FollowWithdrawal();
  /// Returns true when the present move or homing was withdrawn: its caller has given up waiting, or the move
  /// is to be cut short.
  [[nodiscard]] bool IsMotionWithdrawn() const {
    return !request_.on && (request_.motion == TWFmotion::move || request_.motion == TWFmotion::home);
  }
  /// Ends the motion because the axis has a fault, and takes its power away.
  void EndByFault();
  /// Raises the error, ends the motion with it and takes the drive's power away.
  void GiveUp(TWFdriverError error);

  /// Finds out whether the homing that begins is one on the spot, and at which position.
  void TakeHomePosition();
  void StepHoming();
  /// Returns true when a search for the switch has to stop. A homing on the spot goes on in a halt, because
  /// it turns nothing.
  [[nodiscard]] bool MustHomingStop() const { return IsHaltAsked() && !homePosition_; }
  /// Gives the drive the method and the position of a homing on the spot, or its own method back for a
  /// search. Returns false when the drive has not taken them: it would home in the wrong way.
  [[nodiscard]] bool SetHomePosition();
  void WaitForHomingStart();
  void WaitForHomingEnd();
  /// Gives the drive back the homing method that it had before a homing on the spot.
  void RestoreHomingMethod();

  // One cycle's work of a jog or torque, of its phases, and of its phase `run`.
  void FollowHeldRequest();
  void StepHeld(const Held& held);
  void RunHeld(const Held& held);
  /// Takes speed or torque and the direction from the axis's words.
  void TakeHeldValue();
  // These pass changes of the axis's words on to the drive while the jog or torque runs.
  void FollowJogSpeed();
  void FollowTorque();
  /// Does one cycle's work after the release of a jog, until its motor stands.
  void WaitForJogEnd();
  /// Sends speed or torque to the drive, or 0 when `isOn` is false.
  void SendHeldValue(bool isOn);
  [[nodiscard]] std::int32_t WithinJogLimits(std::int64_t speed) const;

  [[nodiscard]] bool HasSoftwareLimits() const { return axis_.minPosition != axis_.maxPosition; }
  /// Returns the error with which an absolute move has to be refused, if there is one.
  [[nodiscard]] std::optional<TWFdriverError> RefusalOf(const Request& move) const;
  /// Takes the goal from the request. For a jog-position it is the software limit in the jog's direction.
  void TakeGoal();
  /// Follows the requests during a jog-position: whether the jog is released, or now has the other direction.
  void FollowJogPosition();
  void FollowMoveRequest();
  /// Does one cycle's work of a move or jog-position.
  void StepPositioning();
  /// Ends the move when the drive does not answer in time in the handshake of a set-point.
  void LimitAcknowledge(const char* label, bool logsLabel);
  /// Notes where the move will end, now that the drive has taken the goal.
  void NoteTakenGoal();
  /// Takes the set-point back at the end of a move. After a failure the drive may also lose its power, so
  /// that a blocked motor does not go on to its target later.
  void DropSetPoint(bool hasFailed);

  plat::Shared<std::int32_t> powerTimeout_ = 500;  ///< ms
  plat::Shared<double> millimetersPerRound_ = 0;
  plat::Guarded<std::optional<HomePosition>> wantedHomePosition_;
  plat::Shared<std::int32_t> jogStep_ = 0;  ///< step of "AdjustJogSpeed"; 0: none
  plat::Shared<bool> isJogStepNew_ = false;
  plat::Shared<bool> isResetAsked_ = false;

  // Only the cycle uses these.
  TimedState<int> state_;  ///< an index into the make's states
  Request request_;        ///< the request of the present motion
  /// The time since the present motion began, got on by a revolution, or began to stop, whichever was last.
  IntervalTimer sinceProgress_;
  IntervalTimer powerOffDelay_;    ///< time for which the idle axis has not wanted power
  IntervalTimer powerOffWait_;     ///< time since the drive was ordered to switch off
  IntervalTimer powerOrder_;       ///< time since the control word last switched the power on or off
  bool isPowerOrderShown_ = true;  ///< the drive has shown that it carried that order out
  bool hadNewPowerOrder_ = false;  ///< power was switched on or off just before the motion began
  bool isResetDue_ = false;        ///< a reset was asked for and has not begun
  IntervalTimer soundTime_;        ///< time for which the drive has shown nothing to reset
  IntervalTimer resetTime_;        ///< time since the reset under way began
  bool isSwitchingOff_ = false;    ///< the drive has yet to show that its power is off
  bool hadPower_ = false;          ///< the drive showed power when it was ordered to switch off
  cia402::Mode orderedMode_ = cia402::modeNone;
  bool wasModeShown_ = true;  ///< the drive has shown that mode since it was ordered
  bool isModeRefused_ = false;
  IntervalTimer modeWait_;           ///< time since a mode was ordered last, also if it was refused
  std::int32_t encoderRefresh_ = 0;  ///< the axis's `encoderRefresh` as the drive has it

  /// The position that the present homing gives to the motor's place. None while it searches for a switch.
  std::optional<std::int32_t> homePosition_;
  /// The drive's own homing method while that of a homing on the spot has replaced it.
  std::optional<std::int64_t> ownHomingMethod_;
  std::int32_t jogSpeed_ = 0, torque_ = 0;  ///< values in use, without the sign of the direction
  bool isForward_ = false;                  ///< the direction of the present jog or torque
  Goal sentGoal_;                           ///< the goal in the process data
  /// The position at which the present move will end, if that is known.
  std::optional<std::int64_t> destination_;
  bool hasLeftTarget_ = false;     ///< since the drive took its goal, it has shown that it is under way
  std::int32_t lastProgress_ = 0;  ///< the position when a move last got on by a revolution
  bool isMoveSignalled_ = false;   ///< those who waited for the move were let go, while it still runs
  IntervalTimer astray_;  ///< time for which the motor is off a target that the drive shows as reached

  /// What LogChanges has seen last.
  struct {
    unsigned status = 0, control = 0;
    std::int32_t mode = 0;
    std::uint16_t currentLimit = 0;
  } logged_;
};
