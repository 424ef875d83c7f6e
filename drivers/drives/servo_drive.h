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

/// What the servo drives share: one axis whose requests become control words of the CiA 402 profile. Speeds
/// are in revolutions per minute, ramps in revolutions per minute and second, positions in the units of
/// "EncoderScaling".
///
/// - The axis does one motion at a time: homing, move, jog or torque. The jog of a referenced axis with
///   software limits is carried out as a move to the limit (a jog-position), and an absolute move that is
///   requested meanwhile gives it a new target.
/// - A jog or torque lets its waiter go when it begins. While it runs it follows the axis's `jogSpeed`, which
///   may have a sign, or `torqueSetPoint`, and the direction.
/// - The command Halt and an axis reset stop whatever turns the motor, with error 512. A move or homing that
///   was abandoned stops in the same way, and raises nothing. While Halt is set, nothing begins but a homing
///   on the spot, which turns nothing.
/// - The idle axis has power while the command Power is set, and for "PowerTimeout" after it.
/// - Requests wait while a fault is reset, which takes 100 ms at most. A reset that the drive does not need
///   is forgotten. After an error that has left the power on, the reset leaves it on, too.
///
/// A drive looks at its words when it has time, and what it shows is some milliseconds old. So each order
/// stays until the drive shows that it has taken it, and a bit is read only in the mode that gives it a
/// meaning.
///
/// Keys of SetConfig: "ConfigFile" {file}, "EncoderScaling" {revolutions, units}, "PowerTimeout" {ms},
/// "MillimetersPerRound" {mm}; and while the cycle runs "HomePosition" {position}, which requests a homing
/// that gives the place where the motor stands this position, and "AdjustJogSpeed" {axis, step}.
class ServoDrive : public FieldDriver {
 public:
  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// The cycle carries the reset out. Any thread.
  bool ResetFault() override;
  /// Requests a homing like the key "HomePosition", but with the position that axis 0 of `sensor` has when
  /// the homing begins, as the motor may still run out until then. Any thread.
  void HomeFrom(const TWFdrvPtr& sensor);
  void Process() final;
  /// After a bus error that ended the cycle, the drive stops quickly. It switches off when the bus is left.
  void Unload() override;

  // For the tables of each make.

  /// The steps of a motion. No make of drive passes through all of them.
  enum class Phase {
    idle,
    init,
    waitPower,
    waitSecondPower,  ///< of a power-up in two steps
    waitMode,
    start,      ///< a move waits until it can give its set-point
    waitStart,  ///< for the drive to take the order
    checkNotTarget,
    run,
    waitEnd,  ///< of a released jog or torque
    end,
    haltAck,
    haltWait,
    quickStopAck,
    quickStopWait,
  };
  struct State {
    TWFmotion motion;
    Phase phase;
    std::string_view name;
  };
  /// Where a value lies: in the received or sent object number `pdo`, from 1.
  struct Field {
    int pdo = 1;
    ACC_FIELD bits{0, 0};
  };
  struct Make {
    std::span<const State> states;  ///< the idle state first; a motion without states is refused
    struct {
      Field status, mode, statusPosition, position, velocity;
    } received;
    struct {
      Field control, targetPosition, profileVelocity, acceleration, deceleration;
      Field targetVelocity, targetTorque{}, mode{};
    } sent;
    DeviceObject refreshTimer;  ///< of the object that brings position and velocity
    DeviceObject homePosition;
    DriveDictionary::Kind dictionary;
    std::int32_t unitsPerRevolution = 1;  ///< of a drive whose "EncoderScaling" is not set
    const cia402::BitNamesByMode& bitNames;
    const char* homingModeLabel = "";  ///< for a fault while the homing waits for its mode
    const char* jogEndText = "";
    bool showsHomingAttained = false;
    bool ordersModeByObject = false;  ///< not with the process data
  };

 protected:
  /// The make outlives it.
  ServoDrive(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions,
             const Make& make);
  /// Registers the drive's faults, each with `moreFlags`. A row without flags gets errorNeedsRestart, too.
  void RegisterFaults(std::span<const TWFerrorRow> faults, unsigned moreFlags);
  /// Whether the drive shows that it needs a reset. So does a drive that a limit switch has stopped, though
  /// it shows no fault.
  [[nodiscard]] bool NeedsReset() const;

  // What each make does in its own way, on the cycle.
  /// Asks the drive for its error code and raises it. `label` tells the log who asked.
  virtual void ReadFault(const char* label) = 0;
  /// Converts a speed or a ramp to the drive's own unit.
  [[nodiscard]] virtual std::int32_t ToDrive(std::int32_t value) const { return value; }
  /// The control word after a halt, and of an idle axis while the command Halt is set.
  [[nodiscard]] virtual unsigned HaltedControl() const = 0;
  /// Whether the drive has power with this control word.
  [[nodiscard]] virtual bool GivesPower(unsigned control) const = 0;
  virtual void LogStatus(const cia402::BitNames& names) const = 0;
  virtual void LogOwnChanges() = 0;

  /// The phases of a homing before `waitMode`, in which the drive powers up.
  virtual void PowerUpHoming() = 0;
  /// Called in the phase `end`: the homing has reached its target, unless the axis has a fault.
  virtual void CompleteHoming() = 0;
  /// The phases of a jog or torque before `waitMode`, in which the drive powers up.
  virtual void PowerUpHeld() = 0;
  /// Called in each cycle of a running jog. `isHeld`: it was neither released nor halted.
  virtual void TendJog(bool /*isHeld*/) {}
  /// Whether the motor of a released jog has taken too long to stand. Logs it then.
  [[nodiscard]] virtual bool HasJogEndTimedOut() = 0;
  /// Carries out the present phase of a move, unless that is `end` or one of a halt.
  virtual void StepMove() = 0;
  /// Whether the halt is over. Called in each cycle of the phases `haltAck` and `haltWait`.
  [[nodiscard]] virtual bool HasHalted() = 0;
  /// Called at every end of a motion, before its waiters go on.
  virtual void OnEnd(TWFmotion motion) = 0;

  // The process data. Any thread may read.
  [[nodiscard]] std::int32_t Received(Field field) const {
    return static_cast<std::int32_t>(received_[field.pdo - 1].Get(field.bits));
  }
  [[nodiscard]] std::int32_t Sent(Field field) const {
    return static_cast<std::int32_t>(sent_[field.pdo - 1].Get(field.bits));
  }
  void Send(Field field, std::int64_t value) { sent_[field.pdo - 1].Set(field.bits, value); }
  [[nodiscard]] unsigned StatusWord() const { return Received(make_.received.status); }
  /// Whether all of these bits are set in the status word.
  [[nodiscard]] bool Shows(unsigned bits) const { return (StatusWord() & bits) == bits; }
  /// True when `mode` was ordered last and the drive shows it.
  [[nodiscard]] bool IsInMode(cia402::Mode mode) const { return orderedMode_ == mode && IsModeShown(); }
  /// Orders the mode, and repeats an order that the drive does not show in time. False while the drive has
  /// yet to show the mode that was ordered before, or when it refuses this one: ask again in the next cycle.
  [[nodiscard]] bool OrderMode(cia402::Mode mode);
  /// Raises an error if the drive has refused the mode that was ordered last. For a motion that gives up.
  void ReportRefusedMode();
  /// The position that came with the status word.
  [[nodiscard]] std::int32_t StatusPosition() const { return Received(make_.received.statusPosition); }
  [[nodiscard]] unsigned Control() const { return Sent(make_.sent.control); }
  void SetControl(unsigned word);
  void ChangeControl(unsigned set, unsigned clear = 0) { SetControl((Control() & ~clear) | set); }
  /// For InitDevice, while there is no cycle.
  void ResetFaultAtStart();

  /// The bits of the digital inputs that are the axis's switches.
  struct Switches {
    std::uint32_t home = 0, positiveLimit = 0, negativeLimit = 0;
  };
  void ShowSwitches(std::uint32_t inputs, const Switches& switches);

  struct Scaling {
    std::int32_t revolutions = 0, units = 0;
  };
  /// Neither value is ever 0. Any thread.
  [[nodiscard]] Scaling GetScaling() const;
  /// The axis's `encoderRefresh` as an inhibit time, for the caller to write into the drive. From now on it
  /// counts as written.
  int TakeEncoderRefresh();
  static constexpr int timerUnitsPerMs = 10;  ///< of inhibit times

  // The motion under way.
  /// What the drive carries out: a move also for a jog-position, and TWFmotion::own while the axis is idle.
  [[nodiscard]] TWFmotion CurrentMotion() const { return make_.states[state_.Get()].motion; }
  [[nodiscard]] Phase GetPhase() const { return make_.states[state_.Get()].phase; }
  /// Enters another phase of the motion, and starts the phase's time anew.
  void Go(Phase phase);
  [[nodiscard]] bool HasLasted(std::int64_t ms) { return state_.HasLasted(ms); }
  /// Whether the status that the drive shows is from this phase, and from after its first `ms`.
  [[nodiscard]] bool IsStatusNew(std::int64_t ms = 0) { return HasLasted(ms + longestDelayMs); }
  /// Like IsStatusNew, for the axis's speed, which comes less often.
  [[nodiscard]] bool IsSpeedNew() { return IsStatusNew(axis_.encoderRefresh); }
  /// Begins a halt if one is asked for, and is true then.
  bool HaltIfAsked();
  [[nodiscard]] bool IsHaltAsked() const {
    return axis_.halt != 0 || axis_.resetRequest != 0 || IsAbandoned();
  }
  /// Whether the power that the drive shows is its answer to this phase's order, and not to one that was
  /// given just before the motion began.
  [[nodiscard]] bool IsPowerNew() { return !hadNewPowerOrder_ || IsStatusNew(); }
  /// The drive has stopped by an error of its own, and keeps its power.
  [[nodiscard]] bool HasStoppedItself() const;
  /// Whether the motor hardly turns, by the speed that the drive has told last.
  [[nodiscard]] bool Creeps() const;
  /// Notes the speed at which a halt or fault ends the motion, as the axis's `stopSpeed`.
  void NoteStopSpeed();
  /// Enters a phase in which the drive stops by itself, and for which LimitStop gives it the axis's time-out.
  void AwaitStop(Phase phase);
  /// LimitStop and LimitPowerUp give the motion up with the error when the drive has taken too long.
  void LimitStop(TWFdriverError error);
  void LimitPowerUp(TWFdriverError error);
  /// Takes the drive's power away. No motion begins until the drive shows that it has none.
  void SwitchOff(unsigned control = cia402::control::off);

  // Each of these ends the motion.
  void End(int code = 0);
  void Fail(TWFdriverError error);
  void FailByFault(const char* label);

  // For a jog or torque.
  [[nodiscard]] std::int32_t JogSpeed() const { return jogSpeed_; }
  [[nodiscard]] static const char* DirectionName(int direction) {
    return direction != directionReverse ? "Positive" : "Negative";
  }
  /// One step of "AdjustJogSpeed".
  void AdjustJogSpeed();
  [[nodiscard]] bool IsJogAdjusted() const { return jogStep_ != 0; }

  // For a move or jog-position.
  struct Goal {
    std::int32_t target = 0;
    bool isRelative = false;

    friend bool operator==(const Goal&, const Goal&) = default;
  };
  [[nodiscard]] bool IsJogPosition() const { return request_.motion == TWFmotion::jog; }
  [[nodiscard]] bool IsReleased() const { return !request_.on; }
  /// Ends a move that may not be made, or has no way to go. False then.
  [[nodiscard]] bool AdmitMove(LogLevel samePositionLevel);
  /// Puts the goal into the process data. The drive heeds it only after GiveSetPoint.
  void SendGoal();
  [[nodiscard]] bool HasNewGoal() const { return goal_ != sentGoal_; }
  /// The drive can take a set-point: it has taken the last one, and has seen its bit go off.
  [[nodiscard]] bool IsFreeForSetPoint() const;
  void GiveSetPoint(bool immediately);
  /// For the phase `waitStart`: gives the goal as soon as the drive is free for it. True when the drive has
  /// taken the newest goal. Ends the move when the drive does not take a goal in time, or shows an error;
  /// `label` then tells the log where.
  [[nodiscard]] bool IsGoalTaken(const char* label, bool logsLabel);
  /// Whether the drive shows that it has reached the goal that it took last. To be asked in each cycle of the
  /// phase `run`.
  [[nodiscard]] bool HasArrived();
  /// Whether the motor is more than a twentieth of a revolution off its target, although the drive shows that
  /// it has arrived. The move fails when that does not pass.
  [[nodiscard]] bool IsAstray();
  /// Whether the motor has taken longer than the axis's time-out for one revolution. To be asked in each
  /// cycle in which a move is under way.
  [[nodiscard]] bool IsStuck();
  void FailByMoveTimeout();
  /// Lets the waiters go while the move runs on.
  void SignalMove();
  /// How far `position` is from the end of the move; 0 when that end is not known.
  [[nodiscard]] std::int64_t DistanceTo(std::int32_t position) const;

  const Make& make_;
  TWFaxis& axis_ = axes[0];
  std::array<ACC_IMAGE, 4> received_, sent_;
  DriveDictionary dictionary_{*this, make_.dictionary};
  plat::Shared<std::int32_t> scalingRevolutions_ = 1, scalingUnits_;
  plat::Shared<bool> needsReference_ = true;  ///< for an absolute move

  std::uint16_t currentLimit_ = 0;  ///< in use
  IntervalTimer adjustPeriod_;      ///< for a make that repeats the step of "AdjustJogSpeed"
  Goal goal_;
  int givenSetPoints_ = 0;                           ///< in this move
  std::int32_t origin_ = 0;                          ///< the position when the last set-point was given
  plat::Shared<bool> hasImmediateSetPoints_ = true;  ///< a new set-point changes the move under way at once

 private:
  /// The longest time from an order until a drive shows what it has made of it.
  static constexpr int longestDelayMs = 60;

  struct Held;
  struct HomePosition {
    std::int32_t position = 0;
    TWFdrvPtr sensor{};  ///< tells the position when the homing begins, if there is a sensor
    Ticket ticket = 0;   ///< of the homing that was requested with it
  };

  // Any thread.
  void HomeOnTheSpot(HomePosition from);
  void SetJogStep(int axis, std::int32_t step);

  void LogChanges();
  void KeepEncoderRefresh();
  [[nodiscard]] bool IsModeShown() const { return Received(make_.received.mode) == orderedMode_; }
  void FollowResetRequest();
  [[nodiscard]] bool IsResettingFault();
  /// Ends a jog, torque or move at once while the command Halt is set, and is true then.
  [[nodiscard]] bool RefuseIfHalted(const Request& request);
  void KeepIdlePower();
  [[nodiscard]] bool OrdersPower() const { return GivesPower(Control() & ~cia402::control::resetFault); }
  [[nodiscard]] bool ShowsPower() const;
  void WaitForPowerOff();
  void Begin(const Request& request);
  [[nodiscard]] bool Enter(TWFmotion motion, Phase phase);
  void Step();
  /// The motor's speed. While the drive may still tell one from before this phase, the speed that was
  /// ordered.
  [[nodiscard]] std::int32_t SpeedUnderWay();
  void StepHalt();
  void EndHalted();
  /// Notes that a move or homing was withdrawn, which it only is when nobody waits for it any more.
  void FollowWithdrawal();
  [[nodiscard]] bool IsAbandoned() const {
    return !request_.on && (request_.motion == TWFmotion::move || request_.motion == TWFmotion::home);
  }
  void EndByFault();
  void GiveUp(TWFdriverError error);

  void TakeHomePosition();
  void StepHoming();
  /// A homing on the spot turns nothing, so it goes on in a halt.
  [[nodiscard]] bool MustHomingStop() const { return IsHaltAsked() && !homePosition_; }
  [[nodiscard]] bool SetHomePosition();
  void WaitForHomingStart();
  void WaitForHomingEnd();
  void RestoreHomingMethod();

  void FollowHeldRequest();
  void StepHeld(const Held& held);
  void RunHeld(const Held& held);
  void TakeHeldValue();
  void FollowJogSpeed();
  void FollowTorque();
  void WaitForJogEnd();
  void SendHeldValue(bool isOn);
  [[nodiscard]] std::int32_t WithinJogLimits(std::int64_t speed) const;

  [[nodiscard]] bool HasSoftwareLimits() const { return axis_.minPosition != axis_.maxPosition; }
  [[nodiscard]] std::optional<TWFdriverError> RefusalOf(const Request& move) const;
  void TakeGoal();
  void FollowJogPosition();
  void FollowMoveRequest();
  void StepPositioning();
  void LimitAcknowledge(const char* label, bool logsLabel);
  void NoteTakenGoal();
  void DropSetPoint(bool hasFailed);

  plat::Shared<std::int32_t> powerTimeout_ = 500;  ///< ms
  plat::Shared<double> millimetersPerRound_ = 0;
  plat::Guarded<std::optional<HomePosition>> wantedHomePosition_;
  plat::Shared<std::int32_t> jogStep_ = 0;
  plat::Shared<bool> isJogStepNew_ = false;
  plat::Shared<bool> isResetAsked_ = false;

  // The cycle's own.
  TimedState<int> state_;  ///< an index into the make's states
  Request request_;
  IntervalTimer sinceProgress_;  ///< since the motion began, got on by a revolution or began to stop
  IntervalTimer powerOffDelay_, powerOffWait_;
  IntervalTimer powerOrder_;       ///< since the control word last switched the power on or off
  bool isPowerOrderShown_ = true;  ///< the drive has shown that it carried that order out
  bool hadNewPowerOrder_ = false;  ///< the drive had yet to show an order of power when the motion began
  bool isResetDue_ = false;
  IntervalTimer soundTime_;  ///< for how long the drive has shown nothing to reset
  IntervalTimer resetTime_;
  bool isSwitchingOff_ = false;
  bool hadPower_ = false;  ///< as the drive showed when it was to be switched off
  cia402::Mode orderedMode_ = cia402::modeNone;
  bool wasModeShown_ = true;  ///< since it was ordered
  bool isModeRefused_ = false;
  IntervalTimer modeWait_;           ///< since the last order, refused or not
  std::int32_t encoderRefresh_ = 0;  ///< as the drive has it

  std::optional<std::int32_t> homePosition_;  ///< of the homing under way, if it is one on the spot
  std::optional<std::int64_t> ownHomingMethod_;
  std::int32_t jogSpeed_ = 0, torque_ = 0;  ///< in use, before the direction gives its sign
  bool isForward_ = false;
  Goal sentGoal_;
  std::optional<std::int64_t> destination_;  ///< of the goal that the drive has taken
  bool hasLeftTarget_ = false;               ///< the drive has shown so since it took that goal
  std::int32_t lastProgress_ = 0;            ///< the position when a move last got on by a revolution
  bool isMoveSignalled_ = false;
  IntervalTimer astray_;

  struct {
    unsigned status = 0, control = 0;
    std::int32_t mode = 0;
    std::uint16_t currentLimit = 0;
  } logged_;
};
