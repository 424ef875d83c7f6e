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
/// profile. This base holds what the brands LXM32 and MKT have in common. Speeds are in revolutions per
/// minute (rpm), ramps in rpm per second, and positions in units that the setting "EncoderScaling" defines.
///
/// - The axis does one motion at a time: homing, move, jog or torque. A jog lasts for as long as it is
///   requested. If the axis is referenced and has software limits, the jog is carried out as a move to the
///   limit. Such a jog is called a jog-position here. An absolute move that is requested during a
///   jog-position takes the motion over.
/// - Whoever waits for a jog or torque may go on as soon as the motion begins. A running jog follows the
///   axis's `jogSpeed`, which may be negative, and its `jogDirection`. A running torque follows
///   `torqueSetPoint` and `torqueDirection`. But a jog-position keeps the speed that it began with.
/// - The command Halt (the axis's word `halt`) and an axis reset (TWFdrv::RequestAxisReset) stop whatever
///   turns the motor. The motion then fails with errorDriverHalted. A move or homing that its caller has
///   given up stops in the same way, but raises no error. An axis reset does not reset a fault. While Halt is
///   set, nothing begins but a homing on the spot. That is a homing that turns nothing: it only gives the
///   place where the motor stands a new position.
/// - An idle axis has power while the command Power (the axis's word `power`) is set, and for the time
///   "PowerTimeout" after that.
/// - Requests wait while a fault is reset, which takes 100 ms at most. A reset that the drive does not need
///   is forgotten. After an error that has left the power on, the reset leaves it on, too.
///
/// A drive looks at its control word only every few milliseconds, and the status that it shows is some
/// milliseconds old. So each order stays until the drive shows that it has taken the order, and a status bit
/// is read only in the mode that gives the bit its meaning.
///
/// SetConfig has these settings for the machine's configuration:
/// - "ConfigFile" {file}: the drive's dictionary
/// - "EncoderScaling" {revolutions, units}: while the motor makes `revolutions` revolutions, its position
///   changes by `units`
/// - "PowerTimeout" {ms}: how long an idle axis keeps its power without the command Power
/// - "MillimetersPerRound" {mm}: is stored, but has no effect, and no machine sets it
///
/// SetConfig also takes these, for the running axis:
/// - "HomePosition" {position}: requests a homing on the spot, which gives the motor's place this position
/// - "AdjustJogSpeed" {axis, step}: makes a running jog faster by about `step` percent of its highest speed,
///   or slower when `step` is negative. Until step 0 comes, the jog no longer follows `jogSpeed`, and an
///   LXM32 repeats the step every 50 ms.
class ServoDrive : public FieldDriver {
 public:
  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Asks for a reset of the drive's fault, which the cycle carries out. Always returns true. Any thread may
  /// call this function.
  bool ResetFault() override;
  /// Requests a homing on the spot, which turns nothing: it only gives the place where the motor stands a new
  /// position. This is the position that axis 0 of `sensor` has when the homing begins. It is not read
  /// earlier, because the motor may still turn until then. Any thread may call this function.
  void HomeFrom(const TWFdrvPtr& sensor);
  /// Does one cycle's work: begins the next motion or carries on the present one, resets a fault, or switches
  /// the power of the idle axis.
  void Process() final;
  /// Called when the cycle has ended, or when the start has failed. If there is a bus error then, this
  /// function orders the drive to stop the motor quickly. Otherwise it does nothing, and the drive stops by
  /// itself when the buses are disconnected.
  void Unload() override;

  // Types for the table that describes each brand of drive.

  /// The phases of the motions. Each brand of drive uses only some of them, and lists those in
  /// `Make::states`.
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
    haltAck,   ///< waits until the drive shows that it halts the motor
    haltWait,  ///< waits until the halted motor stands
    /// The first phase of a move that is broken off. An MKT makes its quick stop in this phase. An LXM32 only
    /// slows the motor down, and makes the quick stop in the next phase.
    quickStopAck,
    quickStopWait,  ///< waits until an LXM32 shows its quick stop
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
  /// Describes what is different in each brand of drive.
  struct Make {
    /// The states of all motions, with the idle state first. A motion that has no state here is refused.
    std::span<const State> states;
    /// What the drive sends. `statusPosition` is the position that comes in the same object as the status.
    struct {
      Field status, mode, statusPosition, position, velocity;
    } received;
    /// What the program sends. A brand without a torque mode has no `targetTorque`, and a brand that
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
    /// What the log says when the drive shows an error while a homing waits for its mode.
    const char* homingModeLabel = "";
    const char* jogEndText = "";  ///< the line in the log at the end of a jog
    /// True for a drive that shows by `status::acknowledged` that a homing has succeeded.
    bool showsHomingAttained = false;
    /// True for a drive whose mode is ordered by writing an object, and not with the process data.
    bool ordersModeByObject = false;
  };

 protected:
  /// `make` describes this brand of drive. The driver keeps a reference to `make`, which therefore has to
  /// outlive the driver.
  ServoDrive(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions,
             const Make& make);
  /// Registers the texts and flags of the drive's faults. A fault whose row has no flags gets
  /// errorNeedsRestart, so the operator cannot simply go on after it. All faults get `moreFlags` as well.
  void RegisterFaults(std::span<const TWFerrorRow> faults, unsigned moreFlags);
  /// Returns true when the drive shows that it needs a reset. This is also so when a limit switch has stopped
  /// the drive, which then shows no fault.
  [[nodiscard]] bool NeedsReset() const;

  // Each brand of drive does the following in its own way. The cycle calls these functions.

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
  /// Logs the changes of values that only this brand has. Called in each cycle while the driver's debug level
  /// is `logWords` or higher.
  virtual void LogOwnChanges() = 0;

  /// Does one cycle's work in the phases of a homing before `waitMode`, in which the drive powers up.
  virtual void PowerUpHoming() = 0;
  /// Called in the phase `end` of a homing. The homing has succeeded then, unless the axis has a fault.
  virtual void CompleteHoming() = 0;
  /// Does one cycle's work in the phases of a jog or torque before `waitMode`, in which the drive powers up.
  virtual void PowerUpHeld() = 0;
  /// Called in each cycle of a running jog. An LXM32 takes over new ramps here, and repeats the step of the
  /// setting "AdjustJogSpeed". `isHeld` is false in the cycle in which the jog is released or halted.
  virtual void TendJog(bool /*isHeld*/) {}
  /// Returns true when the motor of a released jog has taken too long to stand still, and logs that.
  [[nodiscard]] virtual bool HasJogEndTimedOut() = 0;
  /// Does one cycle's work of a move, or of a jog that is carried out as a move to the software limit. Not
  /// called in the phase `end` and in those of a halt, which are the same for all brands.
  virtual void StepMove() = 0;
  /// Returns true when the halt is over. Called in each cycle of the phases `haltAck` and `haltWait`.
  [[nodiscard]] virtual bool HasHalted() = 0;
  /// Called whenever a motion ends, before those who wait for it are let go. After a homing, even one that
  /// has failed, this function takes the drive's power away.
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
  /// Orders the operating mode that a motion needs. A drive has a mode for each kind of motion: position for
  /// a move, velocity for a jog, torque and homing. When the drive has not shown the mode within a second,
  /// the next call orders it again.
  ///
  /// Returns false when the drive refuses the mode, or has yet to show the mode that was ordered before. Then
  /// this function has to be called again in the next cycle. After true, IsInMode tells when the drive shows
  /// the mode.
  [[nodiscard]] bool OrderMode(cia402::Mode mode);
  /// Reports a bus error if the drive has refused the mode that was ordered last. Called when a motion gives
  /// up: a refusal before that is no error, because the drive may still take the next order.
  void ReportRefusedMode();
  /// Returns the position that came together with the status word.
  [[nodiscard]] std::int32_t StatusPosition() const { return Received(make_.received.statusPosition); }
  [[nodiscard]] unsigned Control() const { return Sent(make_.sent.control); }
  /// Sends this control word. Also notes when the word switches the drive's power on or off, because the
  /// drive shows that only some milliseconds later (see IsPowerStatusNew).
  void SetControl(unsigned word);
  /// Sets and clears these bits of the control word, and leaves the others as they are.
  void ChangeControl(unsigned set, unsigned clear = 0) { SetControl((Control() & ~clear) | set); }
  /// Resets the drive's fault, and waits for 100 ms at most until the fault is gone. For InitDevice, which
  /// runs before the cycle. So the control word is written as an object, and not sent with the process data.
  void ResetFaultAtStart();

  /// The bits of the axis's switches in the word of the digital inputs. 0 for a switch that the axis lacks.
  struct Switches {
    std::uint32_t home = 0, positiveLimit = 0, negativeLimit = 0;
  };
  /// Copies the state of the switches from the word of the digital inputs into the axis's words.
  void ShowSwitches(std::uint32_t inputs, const Switches& switches);

  /// While the motor makes `revolutions` revolutions, its position changes by `units`.
  struct Scaling {
    std::int32_t revolutions = 0, units = 0;
  };
  /// Returns the scaling in use. Neither value is ever 0, so callers may divide by both. Any thread may call
  /// this function.
  [[nodiscard]] Scaling GetScaling() const;
  /// Returns the axis's `encoderRefresh` as an inhibit time, which is the least time between two messages
  /// with the axis's position. The caller has to write it into the drive, because from now on the value
  /// counts as written.
  int TakeEncoderRefresh();
  static constexpr int timerUnitsPerMs = 10;  ///< inhibit times are in units of 0.1 ms

  // The next functions serve the motion under way.

  /// Returns the motion that the drive carries out, and TWFmotion::own while the axis is idle. A jog that is
  /// carried out as a move to the software limit counts as a move here.
  [[nodiscard]] TWFmotion CurrentMotion() const { return make_.states[state_.Get()].motion; }
  [[nodiscard]] Phase GetPhase() const { return make_.states[state_.Get()].phase; }
  /// Enters another phase of the present motion. The time of the phase begins anew.
  void Go(Phase phase);
  /// Returns true when the present phase has lasted for `ms`, counted from the first call in this phase.
  [[nodiscard]] bool HasLasted(std::int64_t ms) { return state_.HasLasted(ms); }
  /// Returns true when the drive has had the time to show its answer to the orders of this phase. Some
  /// answers take longer than others. A caller that waits for such an answer passes the additional time as
  /// `ms`.
  [[nodiscard]] bool IsStatusNew(std::int64_t ms = 0) { return HasLasted(ms + longestDelayMs); }
  /// Returns true when the drive has had the time to send a speed that is newer than the orders of this
  /// phase. That takes longer than a new status, because the drive sends the speed only every
  /// `encoderRefresh` ms.
  [[nodiscard]] bool IsSpeedNew() { return IsStatusNew(axis_.encoderRefresh); }
  /// Orders the drive to halt the motor if IsHaltAsked returns true, and then also returns true. After that
  /// StepHalt waits until the motor stands, and ends the motion.
  bool HaltIfAsked();
  /// Returns true when the motion has to stop because of the command Halt or an axis reset, or because a move
  /// or homing was withdrawn. A jog or torque that is withdrawn ends in its own way, without a halt.
  [[nodiscard]] bool IsHaltAsked() const {
    return axis_.halt != 0 || axis_.resetRequest != 0 || IsMotionWithdrawn();
  }
  /// Returns true when the power that the drive shows is its answer to this motion. The power may have been
  /// switched just before the motion began. Then the drive still shows its answer to that for a moment, and
  /// this function returns false.
  [[nodiscard]] bool IsPowerStatusNew() { return !hadNewPowerOrder_ || IsStatusNew(); }
  /// Returns true when the drive has stopped the motor after an error of its own, and has kept its power.
  [[nodiscard]] bool HasStoppedItself() const;
  /// Returns true when the motor stands or hardly turns, by the speed that the drive has told last.
  [[nodiscard]] bool Creeps() const;
  /// Notes the motor's speed in the axis's `stopSpeed`, because a halt or fault now ends the motion. By this
  /// speed the machine can tell whether the axis was running when its stop began. The speed stays there until
  /// the motion has ended. Does nothing when the motion already has a stop speed.
  void NoteStopSpeed();
  /// Notes the motor's speed (NoteStopSpeed), and enters a phase in which the drive stops the motor. The time
  /// that LimitStop allows for the stop begins now.
  void AwaitStop(Phase phase);
  /// Gives the motion up with this error when the motor has not stopped within the axis's `timeout`. Called
  /// in each cycle in which the drive stops the motor.
  void LimitStop(TWFdriverError error);
  /// Gives the motion up with this error when the drive has not got ready for the motion within 10 s. Called
  /// in each cycle in which the drive powers up or changes its mode.
  ///
  /// A homing on the spot may wait longer while the drive's torque is cut, as by an open cover. Such a homing
  /// turns nothing: it only gives the place where the motor stands a new position.
  void LimitPowerUp(TWFdriverError error);
  /// Sends this control word, which has to take the drive's power away. No motion begins until the drive
  /// shows that its power is off, or has taken too long for that.
  void SwitchOff(unsigned control = cia402::control::off);

  /// Ends the motion and tells the result to those who wait for it: an error code, or 0 for success. While
  /// the axis has a fault, 0 becomes errorDriverFault. This function raises no error, unlike Fail.
  void End(int code = 0);
  /// Raises the error and ends the motion with it.
  void Fail(TWFdriverError error);
  /// Raises the error that the drive itself tells, and ends the motion. `label` says in the log what the
  /// drive was doing.
  void FailByFault(const char* label);

  // The next functions are for a jog or torque.

  /// Returns the speed of the jog in rpm, to which the jog's direction has yet to be applied.
  [[nodiscard]] std::int32_t JogSpeed() const { return jogSpeed_; }
  [[nodiscard]] static const char* DirectionName(int direction) {
    return direction != directionReverse ? "Positive" : "Negative";
  }
  /// Makes the jog faster or slower by the step that the setting "AdjustJogSpeed" has set.
  void AdjustJogSpeed();
  /// Returns true while the setting "AdjustJogSpeed" has set a step. The jog does not follow the axis's
  /// `jogSpeed` then.
  [[nodiscard]] bool IsJogAdjusted() const { return jogStep_ != 0; }

  // The next functions are for a move, and for a jog-position: a jog that is carried out as a move to the
  // software limit. Only IsReleased is for other motions, too.

  /// Where a move is to go: to the position `target`, or by the distance `target` when it is relative.
  struct Goal {
    std::int32_t target = 0;
    bool isRelative = false;

    friend bool operator==(const Goal&, const Goal&) = default;
  };
  /// Returns true when the present motion was requested as a jog. During a move this means that the move is a
  /// jog-position, which goes to the software limit for as long as the jog is held.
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
  /// Begins the handshake that gives the drive the goal as its new set-point. With `immediately` the drive
  /// goes to the goal at once, otherwise only when it has reached its former set-point.
  void GiveSetPoint(bool immediately);
  /// Does one cycle's work of the handshake by which the drive takes a goal, in the phase `waitStart`. Gives
  /// the goal as soon as the drive is free for it, and returns true when the drive has taken the newest goal.
  /// Ends the move when the drive does not take a goal in time, or shows an error. In the log `label` then
  /// names the step that has failed, and `logsLabel` gives the label a line of its own.
  [[nodiscard]] bool HandOverGoal(const char* label, bool logsLabel);
  /// Returns true when the drive shows that it has reached the goal that it took last. To be called in each
  /// cycle of the phase `run`, because this function also notes that the drive has left its former target.
  [[nodiscard]] bool HasArrived();
  /// Returns true when the motor is more than a twentieth of a revolution away from its target, although the
  /// drive shows that it has arrived. When that does not pass in time, this function ends the move with an
  /// error.
  [[nodiscard]] bool FailIfAstray();
  /// Returns true when the motor has not turned by another revolution within the axis's `timeout`. To be
  /// called in each cycle in which a move is under way, because this function also notes the progress. With
  /// the `timeout` 0, which no machine sets, it always returns true.
  [[nodiscard]] bool IsStuck();
  void FailByMoveTimeout();
  /// Lets those go on who wait for the move, while the move itself runs on to its end. To be called when the
  /// motor has come as near to its target as the axis's `moveExtra` says.
  void SignalMove();
  /// Returns how many units `position` is away from the end of the move, or 0 when that end is not known.
  [[nodiscard]] std::int64_t DistanceTo(std::int32_t position) const;

  const Make& make_;
  TWFaxis& axis_ = axes[0];
  std::array<ACC_IMAGE, 4> received_, sent_;
  DriveDictionary dictionary_{*this, make_.dictionary};
  /// The two values of "EncoderScaling". When one of them is 0, GetScaling takes the brand's usual scaling.
  plat::Shared<std::int32_t> scalingRevolutions_ = 1, scalingUnits_;
  /// True when an absolute move needs a referenced axis, and a target within the software limits.
  plat::Shared<bool> needsReference_ = true;

  std::uint16_t currentLimit_ = 0;  ///< the axis's `currentLimit` as the last motion has taken it over
  IntervalTimer adjustPeriod_;      ///< paces the steps of "AdjustJogSpeed" for a brand that repeats them
  Goal goal_;                       ///< where the present move is to go
  int givenSetPoints_ = 0;          ///< how many set-points the drive was given in this move
  std::int32_t origin_ = 0;         ///< the position when the last set-point was given
  /// True when a new set-point changes the move under way at once. When false, the drive first goes to its
  /// former set-point.
  plat::Shared<bool> hasImmediateSetPoints_ = true;

 private:
  /// The longest time in ms from an order until a drive shows its answer to the order.
  static constexpr int longestDelayMs = 60;

  /// What differs between a jog and a torque.
  struct Held;
  /// The position that a homing on the spot is to give to the place where the motor stands.
  struct HomePosition {
    std::int32_t position = 0;
    TWFdrvPtr sensor{};  ///< if there is one, it tells the position when the homing begins
    Ticket ticket = 0;   ///< names the homing that was requested with this position
  };

  /// Requests a homing on the spot. Such a homing turns nothing: it only gives the place where the motor
  /// stands a new position, which `from` tells. Any thread may call this function.
  void HomeOnTheSpot(HomePosition from);
  /// Stores the step of the setting "AdjustJogSpeed", which the cycle then applies to a running jog. Any
  /// thread may call this function.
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
  /// Does one cycle's work of an axis without a motion: switches its power on or off. The machine asks for
  /// this power by the command Power (the axis's word `power`), for example so that the motor holds its
  /// position. The motor then gets power, unless the drive has a fault or the command Halt is set. The
  /// command Halt takes the power away at once. The end of the command Power does so only after the delay
  /// "PowerTimeout".
  void KeepIdlePower();
  /// Returns true when the control word orders power, whether or not a fault is being reset.
  [[nodiscard]] bool OrdersPower() const { return GivesPower(Control() & ~cia402::control::resetFault); }
  /// Returns true when the drive shows that it has power, or is about to get it.
  [[nodiscard]] bool ShowsPower() const;
  /// Does one cycle's work after SwitchOff, until the drive shows that its power is off.
  void WaitForPowerOff();
  /// Begins the motion that is requested, and does its first cycle's work. Refuses a motion that this brand
  /// of drive cannot do.
  void Begin(const Request& request);
  /// Selects the brand's state for this phase of the motion. Returns false when the brand has none.
  [[nodiscard]] bool Enter(TWFmotion motion, Phase phase);
  /// Does one cycle's work of the present motion.
  void Step();
  /// Returns the speed that the motor has when a halt or fault begins to stop it. NoteStopSpeed keeps this
  /// speed for the machine, which can tell by it whether the axis was running. The speed is in the drive's
  /// own unit, like the axis's `speed`. While the drive may still tell a speed from before this phase,
  /// returns the speed that was ordered instead.
  [[nodiscard]] std::int32_t SpeedUnderWay();
  /// Does one cycle's work of a halt, in which the drive stops the motor of a move, jog or torque. Ends the
  /// motion when the motor stands.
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

  /// Finds out which of two kinds of homing begins. A search for the home switch turns the motor. A homing on
  /// the spot turns nothing: it only gives the place where the motor stands a new position. HomeOnTheSpot has
  /// noted where this position comes from, and this function takes it into `homePosition_`.
  void TakeHomePosition();
  /// Does one cycle's work of a homing: of a search for the home switch, or of a homing on the spot, which
  /// turns nothing and only gives the motor's place a new position.
  void StepHoming();
  /// Returns true when a search for the home switch has to stop. A homing on the spot goes on in a halt,
  /// because it turns nothing.
  [[nodiscard]] bool MustHomingStop() const { return IsHaltAsked() && !homePosition_; }
  /// Tells the drive how to home. A homing on the spot turns nothing, but gives the motor's place a new
  /// position. For that the drive gets this position and another homing method. For a search for the home
  /// switch it gets back its own method. Returns false when the drive has refused, because it would then home
  /// in the wrong way.
  [[nodiscard]] bool SetHomePosition();
  /// Waits until the drive shows that it has begun the homing. The homing fails when that takes too long.
  void WaitForHomingStart();
  /// Waits until the drive shows that the homing is over. Halts the motor meanwhile if that is asked for.
  void WaitForHomingEnd();
  /// Gives the drive back its own homing method, by which it searches for the home switch. A homing on the
  /// spot has put another method into the drive. Without such a homing before, this function does nothing.
  void RestoreHomingMethod();

  /// Does one cycle's work of a jog or torque. These two motions are called held, because they last until
  /// their request is withdrawn.
  void FollowHeldRequest();
  /// Does the part of one cycle's work that depends on the phase of the jog or torque. `held` has what
  /// differs between the two motions.
  void StepHeld(const Held& held);
  /// Does one cycle's work of a jog or torque whose motor turns. After a halt or a release this begins to
  /// stop the motor. Otherwise it passes changes of the speed or torque on to the drive.
  void RunHeld(const Held& held);
  /// Takes speed or torque and the direction from the axis's words.
  void TakeHeldValue();
  /// Gives the running jog the speed and direction that the axis's words have now, or a new step of the
  /// setting "AdjustJogSpeed".
  void FollowJogSpeed();
  /// Gives the running torque the value and direction that the axis's words have now.
  void FollowTorque();
  /// Does one cycle's work after the release of a jog, until its motor stands.
  void WaitForJogEnd();
  /// Sends speed or torque to the drive, or 0 when `isOn` is false.
  void SendHeldValue(bool isOn);
  /// Returns the speed, limited by the axis's `minJogSpeed` and `maxJogSpeed`.
  [[nodiscard]] std::int32_t WithinJogLimits(std::int64_t speed) const;

  [[nodiscard]] bool HasSoftwareLimits() const { return axis_.minPosition != axis_.maxPosition; }
  /// Returns the error with which an absolute move has to be refused, if there is one.
  [[nodiscard]] std::optional<TWFdriverError> RefusalOf(const Request& move) const;
  /// Takes the goal from the request. For a jog that is carried out as a move, the goal is the software limit
  /// in the jog's direction.
  void TakeGoal();
  /// Follows the requests during a jog that is carried out as a move to the software limit. Called in each
  /// cycle after the first one, until the motion is stopped or ends. The motion ends when the jog is
  /// released, or is requested in the other direction. Whoever waits for a jog waits only until it has begun.
  /// So if the jog was requested once more meanwhile, this function lets go whoever waits for the newer
  /// request.
  void FollowJogPosition();
  void FollowMoveRequest();
  /// Does one cycle's work of a move, or of a jog that is carried out as a move to the software limit. What
  /// all brands of drive have in common is done here: this function follows newer requests, waits until a
  /// halted motor stands, and does the phase `end`. The rest is left to StepMove.
  void StepPositioning();
  /// Ends the move when the drive does not answer in time in the handshake of a set-point. The parameters are
  /// those of HandOverGoal.
  void LimitAcknowledge(const char* label, bool logsLabel);
  /// Notes where the move will end, now that the drive has taken the goal.
  void NoteTakenGoal();
  /// Takes the set-point back at the end of a move. If the move has failed and the drive may still have its
  /// target, the drive also loses its power, so that a blocked motor does not go on to the target later.
  void DropSetPoint(bool hasFailed);

  plat::Shared<std::int32_t> powerTimeout_ = 500;  ///< the value of "PowerTimeout", in ms
  plat::Shared<double> millimetersPerRound_ = 0;
  /// The position of a homing on the spot that was requested and has not begun yet.
  plat::Guarded<std::optional<HomePosition>> wantedHomePosition_;
  /// The step of the setting "AdjustJogSpeed": an adjustment makes the running jog faster by about so many
  /// percent of its highest speed, or slower when the step is negative. 0 means that the jog follows
  /// `jogSpeed`.
  plat::Shared<std::int32_t> jogStep_ = 0;
  plat::Shared<bool> isJogStepNew_ = false;  ///< true while the cycle has yet to look at a new `jogStep_`
  plat::Shared<bool> isResetAsked_ = false;  ///< true from a call of ResetFault until the cycle notices it

  // Only the cycle uses the next members.
  TimedState<int> state_;  ///< an index into the brand's states
  Request request_;        ///< the request of the present motion
  /// Time since the present motion last got a step further. Such a step is, for example, its beginning, a
  /// goal that the drive has taken, or another revolution of the motor. When this time gets too long,
  /// LimitPowerUp, LimitStop or IsStuck lets the motion fail.
  IntervalTimer sinceProgress_;
  IntervalTimer powerOffDelay_;  ///< time for which the idle axis has not wanted power
  IntervalTimer powerOffWait_;   ///< time since the drive was ordered to switch off
  IntervalTimer powerOrder_;     ///< time since the control word last switched the power on or off
  /// True when the drive has shown that its power is off, and has got no order since then that switches its
  /// power. A motion that begins then can trust what the drive shows. While this is false, the drive may
  /// still show its power from before the last such order, for `longestDelayMs` at most (IsPowerStatusNew).
  bool hasShownPowerOff_ = true;
  bool hadNewPowerOrder_ = false;  ///< true when the power was switched just before the motion began
  bool isResetDue_ = false;        ///< true while a reset that was asked for has yet to begin
  IntervalTimer soundTime_;        ///< time for which the drive has shown nothing to reset
  IntervalTimer resetTime_;        ///< time since the reset under way began
  bool isSwitchingOff_ = false;    ///< true while the drive has yet to show that its power is off
  bool hadPower_ = false;          ///< true when the drive showed power as it was ordered to switch off
  cia402::Mode orderedMode_ = cia402::modeNone;
  /// True when the drive has shown `orderedMode_`. Also true while that is modeNone, which a drive need not
  /// show.
  bool wasModeShown_ = true;
  bool isModeRefused_ = false;       ///< true when the drive has refused the last order of a mode
  IntervalTimer modeWait_;           ///< time since a mode was ordered last, also if it was refused
  std::int32_t encoderRefresh_ = 0;  ///< the axis's `encoderRefresh` as the drive has it

  /// The position that the present homing on the spot gives to the motor's place. Empty for a homing that
  /// searches for the home switch.
  std::optional<std::int32_t> homePosition_;
  /// The drive's own homing method, while the drive has the method of a homing on the spot instead.
  std::optional<std::int64_t> ownHomingMethod_;
  /// The speed of the present jog, or the value of the present torque, without the sign of the direction.
  std::int32_t jogSpeed_ = 0, torque_ = 0;
  bool isForward_ = false;  ///< the direction of the present jog or torque
  Goal sentGoal_;           ///< the goal in the process data
  /// The position at which the present move will end, if that is known.
  std::optional<std::int64_t> destination_;
  /// True when the drive has shown since it took its goal that it is under way.
  bool hasLeftTarget_ = false;
  std::int32_t lastProgress_ = 0;  ///< the position from which IsStuck counts the next revolution
  /// True when the waits for the move were ended while the move itself still runs (SignalMove).
  bool isMoveSignalled_ = false;
  IntervalTimer astray_;  ///< time for which the motor is off a target that the drive shows as reached

  /// What LogChanges has seen last.
  struct {
    unsigned status = 0, control = 0;
    std::int32_t mode = 0;
    std::uint16_t currentLimit = 0;
  } logged_;
};
