// The motions of the motion unit's axes.

#include "drivers/legacy/motion_axes.h"

#include <cstdlib>

#include "frameworklib/automation/control/timers.h"
#include "model/codes/machine_errors.h"
#include "model/words/plotter_words.h"

using namespace motion_unit;
using enum TWFmotion;

namespace {

// clang-format off
constexpr MotionSequence::Layout
    xMove{"Motion::X Move", axisX, move, status::xMoving, command::xAbsoluteMove, command::xRelativeMove,
          errorMoveNotStarted, errorMoveTimeout},
    xHome{"Motion::X Home", axisX, home, status::executing, command::xHome, command::none,
          errorHomeNotStarted, errorHomeTimeout},
    xJog{"Motion::X Jog", axisX, jog, status::xJogging, command::xJogForward, command::xJogReverse,
         errorJogNotStarted, errorJogTimeout},
    yMove{"Motion::Y Move", axisY, move, status::yMoving, command::yAbsoluteMove, command::yRelativeMove,
          errorMoveNotStarted, errorMoveTimeout},
    yJog{"Motion::Y Jog", axisY, jog, status::yJogging, command::yJogForward, command::yJogReverse,
         errorJogNotStarted, errorJogTimeout},
    zMove{"Motion::Z Move", axisZ, move, status::zMoving, command::zAbsoluteMove, command::none,
          errorMoveNotStarted, errorMoveTimeout},
    zHome{"Motion::Z Home", axisZ, home, status::zHoming, command::zHome, command::none,
          errorHomeNotStarted, errorHomeTimeout},
    zJog{"Motion::Z Jog", axisZ, jog, status::zJogging, command::zJogForward, command::zJogReverse,
         errorJogTimeout, errorJogTimeout};
// clang-format on

// Moves

/// Some of a move's values go to the unit in parameter block 1, before the command.
class Move : public MotionSequence {
 protected:
  Move(const MotionParts& parts, const Layout& layout) : MotionSequence(parts.unit, layout), parts_(parts) {}

  /// False when the unit has them already.
  [[nodiscard]] bool SendsValues(std::initializer_list<ParameterBlock::Value> values) {
    transfer_ = parts_.block1.Update(values);
    return !parts_.block1.Transfers().Result(transfer_).value_or(false);
  }

  void WaitForBlock(State next) {
    const std::optional<bool> hasArrived = parts_.block1.Transfers().Result(transfer_);
    if (!hasArrived) return;
    if (!*hasArrived) return Fail(errorMoveNotStarted);
    Go(next);
  }

  void CommandMove() {
    sinceReading_.Start();
    Command(request_.mode == moveAbsolute, request_.mode == moveRelative);
  }

  const MotionParts parts_;
  Errand::Ticket transfer_ = 0;

 private:
  bool HasGotOn() override {
    constexpr int readingPeriodMs = endTimeout / 3, leastCounts = 100;
    // The unit may tell its positions only when it is asked.
    if (sinceReading_.Tick(readingPeriodMs)) parts_.encoderRead.Ask();
    const std::int32_t position = Words().position;
    if (std::abs(std::int64_t{position} - lastPosition_) < leastCounts) return false;
    lastPosition_ = position;
    return true;
  }

  IntervalTimer sinceReading_;
  std::int32_t lastPosition_ = 0;
};

class XMove : public Move {
 public:
  explicit XMove(const MotionParts& parts) : Move(parts, xMove) {}

 private:
  void RunOwnState() override {
    if (state_.Is(State::init)) return Init();
    if (state_.Is(State::setParms)) return WaitForBlock(State::start);
    if (state_.Is(State::start)) return Start();
    CommandMove();
  }

  void Init() {
    speed_ = Words().moveSpeed;
    if (speed_ == 0) return Fail(errorAxisParameter, 1);
    isDownward_ = request_.target < Plotter.XEncoderPosition;
    const int rampUp = Ramp(Words().moveAcc), rampDown = Ramp(Words().moveDec);
    const std::int32_t anticipation = Words().moveExtra;
    if (!SendsValues({{isDownward_ ? block1::xSpeedDownward : block1::xSpeedUpward, speed_},
                      {block1::xAcceleration, rampUp},
                      {block1::xDeceleration, rampDown},
                      {block1::xAnticipation, anticipation}})) {
      Go(State::start);
      return Start();
    }
    unit_.Log(logSteps, "XPos speed=%d,index=%d,ramps=%d;%d,ant=%d", speed_, isDownward_, rampUp, rampDown,
              anticipation);
    Go(State::setParms);
  }

  void Start() {
    if (parts_.checksXFault && unit_.In(status::drivesFault)) return Fail(errorDriverFault);
    if (!unit_.In(status::cappingDown)) {
      unit_.Log(logFaults, "X Move rejected due to capping in wrong position");
      unit_.SetError(errorCappingNotOpen);
      return End();
    }
    unit_.Log(logSteps, "XPos pos=%d,speed=%d,index=%d", request_.target, speed_, isDownward_);
    LEGACY_DevOutDword(*unit_.device, command::xTarget, request_.target);
    unit_.Out(command::xHighSpeed, isDownward_);
    Go(State::start2);
  }

  bool IsStopped() const override { return IsHalted(unit_); }

  void OnStep(State from, State to) override {
    if (from == State::waitBegin && to == State::idle) {
      unit_.Log(logFaults, "XPos Execution pos=%d,cur=%d", request_.target, Plotter.XEncoderPosition.load());
    }
    if (from == State::waitEnd && to == State::error) unit_.Log(logFaults, "XPos Execution unit error");
    if (from == State::end) {
      unit_.Log(logSteps, "XPos done");
      parts_.encoderRead.Ask();
    }
  }

  std::int32_t speed_ = 0;
  bool isDownward_ = false;
};

class YMove : public Move {
 public:
  explicit YMove(const MotionParts& parts) : Move(parts, yMove) {}

 private:
  void RunOwnState() override {
    if (state_.Is(State::init)) return Init();
    if (state_.Is(State::setParms)) return WaitForBlock(State::init);
    CommandMove();
  }

  void Init() {
    const std::int32_t speed = Words().moveSpeed, anticipation = Words().moveExtra;
    if (SendsValues({{block1::ySpeed, speed}, {block1::yAnticipation, anticipation}})) {
      return Go(State::setParms);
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
    if (from != State::waitBegin || to != State::idle) return;
    unit_.Log(logFaults, " YPos Execution pos=%d,cur=%d", request_.target, Plotter.YEncoderPosition.load());
  }

  std::int64_t lastStart_ = 0;
};

/// The unit has no relative move of Z, so such a request fails as "not started".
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
    if (!SendsValues({{block1::zTarget, request_.target}})) transfer_ = parts_.block1.Resend();
    unit_.Log(logSteps, " ZPosition Execution Posx:%d", request_.target);
    Go(State::setParms);
  }

  bool IsStopped() const override { return unit_.HasErrorFlag(); }

  void OnStep(State from, State /*to*/) override {
    if (from == State::end) unit_.Log(logFaults, " ZPosition Execution done");
  }
};

// Homing

class XHome : public MotionSequence {
 public:
  explicit XHome(LegacyUnit& unit) : MotionSequence(unit, xHome) {}

 private:
  void RunOwnState() override { Command(true); }
  bool IsStopped() const override { return state_.Is(State::waitEnd) && unit_.HasErrorFlag(); }

  void OnStep(State from, State to) override {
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
  /// The bit "Z Homing" also goes off when the unit breaks the homing off.
  int Result() const override { return IsHalted(unit_) ? errorDriverFault : 0; }
};

// Jogs

/// Its command bit stays on for as long as it is held.
class Jog : public MotionSequence {
 public:
  Jog(LegacyUnit& unit, const Layout& layout) : MotionSequence(unit, layout) {}

 private:
  void RunOwnState() override { state_.Is(State::start) ? Start() : WaitForRelease(); }

  void Start() {
    direction_ = Words().jogDirection;
    unit_.Signal(layout_.axis, request_.ticket);
    if (layout_.axis == axisX) unit_.Log(logSteps, " Xjog Execution");
    if (IsOfZ()) unit_.Log(logSteps, " ZJog Execution Direction:%d", direction_);
    Command(direction_ == directionForward, direction_ == directionReverse);
  }

  void WaitForBegin() override {
    if (!IsOfZ() && !IsHeld()) return Go(State::end);
    if (IsRunning()) return Go(State::waitRelease);
    if (state_.HasLasted(startTimeout)) Fail(layout_.notStarted);
  }

  void WaitForRelease() {
    if (IsHeld() && IsRunning() && (IsOfZ() || !unit_.HasErrorFlag())) return;
    ClearCommands();
    unit_.Withdraw(layout_.axis, request_.ticket);
    Go(State::waitEnd);
  }

  /// Takes a repeated request over. One for the other direction is the next jog, and ends this one.
  [[nodiscard]] bool IsHeld() {
    TWFrequest latest = request_;
    if (!unit_.TakeOver(layout_.axis, latest) || !latest.on) return latest.on;
    if (Words().jogDirection != direction_) return false;
    request_ = latest;
    unit_.Signal(layout_.axis, request_.ticket);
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
