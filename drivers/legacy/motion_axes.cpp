// The motions of the motion unit's axes.

#include "drivers/legacy/motion_axes.h"

#include <cstdlib>

#include "frameworklib/automation/control/timers.h"
#include "model/codes/machine_errors.h"
#include "model/words/plotter_words.h"

using namespace motion_unit;
using enum TWFmotion;

namespace {

constexpr MotionSequence::Layout xMove{.title = "Motion::X Move",
                                       .axis = axisX,
                                       .motion = move,
                                       .running = status::xMoving,
                                       .first = command::xAbsoluteMove,
                                       .second = command::xRelativeMove,
                                       .notStarted = errorMoveNotStarted,
                                       .timedOut = errorMoveTimeout};
constexpr MotionSequence::Layout xHome{.title = "Motion::X Home",
                                       .axis = axisX,
                                       .motion = home,
                                       .running = status::executing,  // X has no bit for its homing alone
                                       .first = command::xHome,
                                       .notStarted = errorHomeNotStarted,
                                       .timedOut = errorHomeTimeout};
constexpr MotionSequence::Layout xJog{.title = "Motion::X Jog",
                                      .axis = axisX,
                                      .motion = jog,
                                      .running = status::xJogging,
                                      .first = command::xJogForward,
                                      .second = command::xJogReverse,
                                      .notStarted = errorJogNotStarted,
                                      .timedOut = errorJogTimeout};
constexpr MotionSequence::Layout yMove{.title = "Motion::Y Move",
                                       .axis = axisY,
                                       .motion = move,
                                       .running = status::yMoving,
                                       .first = command::yAbsoluteMove,
                                       .second = command::yRelativeMove,
                                       .notStarted = errorMoveNotStarted,
                                       .timedOut = errorMoveTimeout};
constexpr MotionSequence::Layout yJog{.title = "Motion::Y Jog",
                                      .axis = axisY,
                                      .motion = jog,
                                      .running = status::yJogging,
                                      .first = command::yJogForward,
                                      .second = command::yJogReverse,
                                      .notStarted = errorJogNotStarted,
                                      .timedOut = errorJogTimeout};
constexpr MotionSequence::Layout zMove{.title = "Motion::Z Move",
                                       .axis = axisZ,
                                       .motion = move,
                                       .running = status::zMoving,
                                       .first = command::zAbsoluteMove,
                                       .notStarted = errorMoveNotStarted,
                                       .timedOut = errorMoveTimeout};
constexpr MotionSequence::Layout zHome{.title = "Motion::Z Home",
                                       .axis = axisZ,
                                       .motion = home,
                                       .running = status::zHoming,
                                       .first = command::zHome,
                                       .notStarted = errorHomeNotStarted,
                                       .timedOut = errorHomeTimeout};
// A jog of Z that does not begin gets the same error as one that does not end.
constexpr MotionSequence::Layout zJog{.title = "Motion::Z Jog",
                                      .axis = axisZ,
                                      .motion = jog,
                                      .running = status::zJogging,
                                      .first = command::zJogForward,
                                      .second = command::zJogReverse,
                                      .notStarted = errorJogTimeout,
                                      .timedOut = errorJogTimeout};

// Moves

/// A move of any axis. Some of its values, such as the speed, are not in the command. The unit gets them
/// before, in parameter block 1.
class Move : public MotionSequence {
 protected:
  Move(const MotionParts& parts, const Layout& layout) : MotionSequence(parts.unit, layout), parts_(parts) {}

  /// Stores the values in parameter block 1. Returns true when the unit does not have all of them yet. The
  /// cycle then sends the block, and WaitForBlock waits for that.
  [[nodiscard]] bool NeedsTransfer(std::initializer_list<ParameterBlock::Value> values) {
    transfer_ = parts_.block1.Update(values);
    return !parts_.block1.Transfers().Result(transfer_).value_or(false);
  }

  /// Does one cycle's work of the step `setParms`: goes on to the step `next` once the unit has the block,
  /// and fails when the block could not be sent.
  void WaitForBlock(State next) {
    const std::optional<bool> hasArrived = parts_.block1.Transfers().Result(transfer_);
    if (!hasArrived) return;
    if (!*hasArrived) return Fail(errorMoveNotStarted);
    Go(next);
  }

  /// Gives the unit the command for a move to a position or by a distance.
  void CommandMove() {
    sinceReading_.Start();
    Command(request_.mode == moveAbsolute, request_.mode == moveRelative);
  }

  const MotionParts parts_;
  /// The transfer of parameter block 1 that brings the unit the values of this move.
  Errand::Ticket transfer_ = 0;

 private:
  /// Returns true when the axis has moved on since this function last returned true. The move then gets its
  /// full time anew.
  bool HasProgressed() override {
    // The motion unit may update its positions only when the program asks for them. So the program asks well
    // before `endTimeout` is over, after which a move without progress fails.
    constexpr int readingPeriodMs = endTimeout / 3;
    if (sinceReading_.Tick(readingPeriodMs)) parts_.encoderRead.Ask();

    constexpr int leastProgress = 100;  // in counts of the axis's encoder
    const std::int32_t position = Words().position;
    if (std::abs(std::int64_t{position} - lastPosition_) < leastProgress) return false;
    lastPosition_ = position;
    return true;
  }

  IntervalTimer sinceReading_;     ///< since the encoders were last asked for, or the move began
  std::int32_t lastPosition_ = 0;  ///< where the axis was when HasProgressed last returned true
};

/// A move of the carriage. Parameter block 1, which brings the unit the values of a move, has one field for
/// the speed forward and one for the speed in reverse.
class XMove : public Move {
 public:
  explicit XMove(const MotionParts& parts) : Move(parts, xMove) {}

 private:
  void RunOwnState() override {
    if (state_.Is(State::init)) return Init();
    if (state_.Is(State::setParms)) return WaitForBlock(State::start);
    if (state_.Is(State::start)) return Start();
    CommandMove();  // in the step `start2`
  }

  void Init() {
    constexpr int invalidValue = 1;  // a sub-code of errorAxisParameter
    speed_ = Words().moveSpeed;
    if (speed_ == 0) return Fail(errorAxisParameter, invalidValue);
    // Parameter block 1 has a field for the speed of each direction. This move writes its speed into one of
    // the two, and Start tells the unit to take the speed from that field. The field does not decide which
    // way the carriage goes. So a relative move, whose target is a distance, is right even if this comparison
    // finds the wrong direction.
    isReverse_ = request_.target < Plotter.XEncoderPosition;
    // Ramp gives acceleration and deceleration the form that the unit takes: a high number stands for a
    // gentle ramp.
    const int rampUp = Ramp(Words().moveAcc), rampDown = Ramp(Words().moveDec);
    // The unit already shows a move as ended at this distance from the target, in encoder counts.
    const std::int32_t anticipation = Words().moveExtra;
    if (!NeedsTransfer({{isReverse_ ? block1::xReverseSpeed : block1::xForwardSpeed, speed_},
                        {block1::xAcceleration, rampUp},
                        {block1::xDeceleration, rampDown},
                        {block1::xAnticipation, anticipation}})) {
      Go(State::start);
      return Start();
    }
    unit_.Log(logSteps, "XPos speed=%d,index=%d,ramps=%d;%d,ant=%d", speed_, isReverse_, rampUp, rampDown,
              anticipation);
    Go(State::setParms);
  }

  /// Checks whether the carriage may move, and gives the unit the target. The unit gets the command to move
  /// in the next cycle, after the target.
  void Start() {
    if (parts_.checksXFault && unit_.In(status::drivesFault)) return Fail(errorDriverFault);
    // The capping is open when it is down, and has to be open before the carriage moves.
    if (!unit_.In(status::cappingDown)) {
      unit_.Log(logFaults, "X Move rejected due to capping in wrong position");
      // SetError also stores the error for X, which is axis 0. So the request ends with a failure.
      unit_.SetError(errorCappingNotOpen);
      return End();
    }
    unit_.Log(logSteps, "XPos pos=%d,speed=%d,index=%d", request_.target, speed_, isReverse_);
    LEGACY_DevOutDword(*unit_.device, command::xTarget, request_.target);
    unit_.Out(command::xUsesReverseSpeed, isReverse_);
    Go(State::start2);
  }

  bool IsStopped() const override { return IsHalted(unit_); }

  /// Logs how the move goes on, and asks for the new position at its end. Called before each change of the
  /// move's step.
  void OnStep(State from, State to) override {
    // A move that goes from `waitBegin` back to `idle` has failed, because the unit has not begun it.
    if (from == State::waitBegin && to == State::idle) {
      unit_.Log(logFaults, "XPos Execution pos=%d,cur=%d", request_.target, Plotter.XEncoderPosition.load());
    }
    if (from == State::waitEnd && to == State::error) unit_.Log(logFaults, "XPos Execution unit error");
    if (from == State::end) {
      unit_.Log(logSteps, "XPos done");
      parts_.encoderRead.Ask();  // the unit may show the new position only when it is asked
    }
  }

  std::int32_t speed_ = 0;  ///< in levels, the unit's own measure
  bool isReverse_ = false;  ///< the unit takes the speed from the field for the reverse direction
};

/// A move of the belt.
class YMove : public Move {
 public:
  explicit YMove(const MotionParts& parts) : Move(parts, yMove) {}

 private:
  void RunOwnState() override {
    if (state_.Is(State::init)) return Init();
    // Unlike the values of an X move, those of Y are also written into the block by other threads
    // (UpdateBlock1), which may have changed them meanwhile. So `init` checks them again.
    if (state_.Is(State::setParms)) return WaitForBlock(State::init);
    CommandMove();  // in the step `start`
  }

  void Init() {
    // The unit already shows the move as ended when the belt is `anticipation` encoder counts from its
    // target.
    const std::int32_t speed = Words().moveSpeed, anticipation = Words().moveExtra;
    if (NeedsTransfer({{block1::ySpeed, speed}, {block1::yAnticipation, anticipation}})) {
      return Go(State::setParms);  // when the unit has the values, this function is called once more
    }
    LEGACY_DevOutDword(*unit_.device, command::yTarget, request_.target);
    const std::int64_t position = Plotter.YEncoderPosition;
    unit_.Log(logSteps, "YPos delta=%d,pos=%d,speed=%d,ant=%d", static_cast<int>(position - lastStart_),
              request_.target, speed, anticipation);
    lastStart_ = position;
    Go(State::start);
  }

  bool IsStopped() const override { return IsHalted(unit_); }

  void OnStep(State from, State to) override {
    // Only a move that the unit has not begun goes from `waitBegin` back to `idle`. Its failure is logged.
    if (from != State::waitBegin || to != State::idle) return;
    unit_.Log(logFaults, " YPos Execution pos=%d,cur=%d", request_.target, Plotter.YEncoderPosition.load());
  }

  std::int64_t lastStart_ = 0;  ///< where the last move began, for the log
};

/// A move of the heads' height. The unit has no relative move of Z, so such a request gets no command and
/// fails as "not started".
class ZMove : public Move {
 public:
  explicit ZMove(const MotionParts& parts) : Move(parts, zMove) {}

 private:
  void RunOwnState() override {
    if (state_.Is(State::init)) return Init();
    if (state_.Is(State::setParms)) return WaitForBlock(State::start);
    CommandMove();
  }

  void Init() {
    // The command of a Z move does not hold the target, which goes to the unit with block 1. The block is
    // sent before each move, even if the unit already has this target. So no move relies on what the unit has
    // kept from an earlier one.
    if (!NeedsTransfer({{block1::zTarget, request_.target}})) transfer_ = parts_.block1.Resend();
    unit_.Log(logSteps, " ZPosition Execution Posx:%d", request_.target);
    Go(State::setParms);
  }

  /// Any error that the unit shows, even a warning, ends a move of Z.
  bool IsStopped() const override { return unit_.HasErrorFlag(); }

  void OnStep(State from, State /*to*/) override {
    // The end of a move is no fault. But it is logged at the level of faults, so a low debug level is enough
    // to see it.
    if (from == State::end) unit_.Log(logFaults, " ZPosition Execution done");
  }
};

// Homing

class XHome : public MotionSequence {
 public:
  explicit XHome(LegacyUnit& unit) : MotionSequence(unit, xHome) {}

 private:
  void RunOwnState() override { Command(true); }
  /// Any error that the unit shows, even a warning, ends a homing that has begun. A homing that the unit does
  /// not begin fails after `startTimeout`.
  bool IsStopped() const override { return state_.Is(State::waitEnd) && unit_.HasErrorFlag(); }

  /// Logs how the homing goes on. Called before each change of the homing's step.
  void OnStep(State from, State to) override {
    // The steps of a homing are no faults. But most of them are logged at the level of faults, so a low debug
    // level is enough to see them.
    if (to == State::waitBegin) unit_.Log(logFaults, "XReset Execution Start");
    if (to == State::waitEnd) unit_.Log(logFaults, "XReset Execution Start raised");
    if (to == State::end) unit_.Log(logFaults, "XReset Execution END raised");
    if (from == State::end) unit_.Log(logFaults, "XReset Execution END");
    if (from == State::error) unit_.Log(logSteps, " XReset Execution ERROR End");
  }
};

class ZHome : public MotionSequence {
 public:
  explicit ZHome(LegacyUnit& unit) : MotionSequence(unit, zHome) {}

 private:
  void RunOwnState() override { Command(true); }
  /// Fails the homing when the unit has halted. The bit "Z Homing" does not tell how the homing has ended,
  /// because it also goes off when the unit breaks the homing off.
  int Result() const override { return IsHalted(unit_) ? errorDriverFault : 0; }
};

// Jogs

/// A jog, whose command bit stays set for as long as the jog is held. Whoever waits for the jog is let go as
/// soon as the unit gets the command.
class Jog : public MotionSequence {
 public:
  Jog(LegacyUnit& unit, const Layout& layout) : MotionSequence(unit, layout) {}

 private:
  void RunOwnState() override { state_.Is(State::start) ? Start() : WaitForRelease(); }

  void Start() {
    direction_ = Words().jogDirection;
    unit_.LetWaitersGo(layout_.axis, request_.ticket);
    if (layout_.axis == axisX) unit_.Log(logSteps, " Xjog Execution");
    if (IsOfZ()) unit_.Log(logSteps, " ZJog Execution Direction:%d", direction_);
    Command(direction_ == directionForward, direction_ == directionReverse);
  }

  /// A jog of X or Y that is released before the unit has begun it ends at once. For a jog of Z the release
  /// counts only when the unit has begun the jog.
  void WaitForBegin() override {
    if (!IsOfZ() && !IsHeld()) return Go(State::end);
    if (IsRunning()) return Go(State::waitRelease);
    if (state_.HasLasted(startTimeout)) Fail(layout_.notStarted);
  }

  /// Called in each cycle until the jog is released or the unit has ended it. A jog of X or Y also ends as
  /// soon as the unit shows an error. An error alone does not end a jog of Z.
  void WaitForRelease() {
    if (IsHeld() && IsRunning() && (IsOfZ() || !unit_.HasErrorFlag())) return;
    ClearCommands();
    // The unit may have ended the jog while it is still requested. The request is withdrawn, so that the axis
    // no longer counts as jogging.
    unit_.Withdraw(layout_.axis, request_.ticket);
    Go(State::waitEnd);
  }

  /// Returns true while the jog is held. If there is a newer request to jog in the same direction, it takes
  /// the place of the present one, and the jog goes on. A newer request for the other direction is a jog of
  /// its own. So the present jog has to end first, and the function returns false.
  [[nodiscard]] bool IsHeld() {
    // TakeOver puts the newest request to jog into `latest`. That request is off when the jog was released.
    TWFrequest latest = request_;
    const bool isNewer = unit_.TakeOver(layout_.axis, latest);
    if (!isNewer || !latest.on) return latest.on;
    if (Words().jogDirection != direction_) return false;
    request_ = latest;
    unit_.LetWaitersGo(layout_.axis, request_.ticket);
    return true;
  }

  [[nodiscard]] bool IsOfZ() const { return layout_.axis == axisZ; }

  int direction_ = directionReverse;
};

}  // namespace

std::vector<std::unique_ptr<MotionSequence>> MakeMotionSequences(const MotionParts& parts) {
  std::vector<std::unique_ptr<MotionSequence>> all;
  all.push_back(std::make_unique<XMove>(parts));
  all.push_back(std::make_unique<XHome>(parts.unit));
  all.push_back(std::make_unique<Jog>(parts.unit, xJog));
  all.push_back(std::make_unique<YMove>(parts));
  all.push_back(std::make_unique<Jog>(parts.unit, yJog));
  all.push_back(std::make_unique<ZMove>(parts));
  all.push_back(std::make_unique<ZHome>(parts.unit));
  all.push_back(std::make_unique<Jog>(parts.unit, zJog));
  return all;
}
