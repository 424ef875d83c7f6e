#include "machine/units/rolls/reel_managers.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "machine/commands/commands.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "platform/number.h"

struct ReelManager::Gains {
  ParmHandle kp, ki, kff;
};

struct ReelManager::Kind {
  Description description;
  ParmHandle type, rangeMin, rangeMax, standstill;
  Gains standard, wide, bigRoll;
  double approachKp, approachKi;  ///< until the dancer first comes near its set-point
  int feedForwardSign;            ///< of a big roll
  int learningStep;               ///< of the dancer's value: so much tells the direction
  State afterKeyJog;
  const char* directionName;
  Vx4Words::Key forwardKey, reverseKey;
};

ReelManager::ReelManager(const Kind& kind, PLOTTER& plotter, RollUnit& roll, PlotterWords::Roll& settings,
                         const DriverSlot& slot, bool isBigRoll)
    : RollManager(kind.description, plotter, roll, slot, maxSpeed),
      isBigRoll_(isBigRoll),
      kind_(kind),
      settings_(settings) {}

bool ReelManager::IsWide() const {
  return Parm(kind_.type).GetInt() == wideRollType;
}

ReelManager::Limits ReelManager::DancerLimits() const {
  if (HasDancerInPercent()) return percentLimits;
  return {Parm(kind_.rangeMin).GetInt(), Parm(kind_.rangeMax).GetInt()};
}

bool ReelManager::IsTooTight() const {
  return roll_.dancer.GetValue() <= DancerLimits().lower;
}

bool ReelManager::IsTooSlack() const {
  return roll_.dancer.GetValue() > DancerLimits().upper;
}

const ReelManager::Gains& ReelManager::ChosenGains() const {
  return isBigRoll_ ? kind_.bigRoll : IsWide() ? kind_.wide : kind_.standard;
}

// Manual mode

void ReelManager::StepManual() {
  switch (state_.Get()) {
    case State::run:
      return StartKeyJog();
    case State::waitRelease:
      return FollowKeyJog();
    case State::waitEnd:
      if (drive_.IsBusy()) return;
      TWFlogger::Printf(AutomatLog(), "%s=%d", kind_.directionName, settings_.rollDirection.load());
      return state_.Go(kind_.afterKeyJog);
    case State::waitEnd2:
      if (Key() == 0) state_.Go(State::idle);
      return;
    default:
      return AwaitKey();
  }
}

int ReelManager::Key() const {
  return (roll_.jogForward != 0) - (roll_.jogReverse != 0);
}

bool ReelManager::IsKeyAgainstLimit() const {
  return Key() * settings_.rollDirection < 0 && roll_.dancer.GetValue() < threshold_;
}

void ReelManager::AwaitKey() {
  if (Key() == 0 || MachineState == MachineStateCode::halt) return Rest();

  const double setPoint = SetPoint();
  PID_SetSetPoint(controller_, setPoint);
  const Limits range = HasDancerInPercent() ? Limits{0, 100} : DancerLimits();
  threshold_ = plat::clamp_to_integer<int>(range.lower + setPoint * (range.upper - range.lower) / 100);
  drive_->jogDirection = Key() > 0 ? directionForward : directionReverse;
  IsKeyAgainstLimit() ? Rest() : state_.Go(State::run);
}

void ReelManager::Rest() {
  if (Plotter.emergencyHalt) {
    if (drive_.IsJogging()) drive_.Jog(false);
    return;
  }
  // A drive that has failed would report its error again with each request.
  const bool hasFailed = drive_->fault != 0 && drive_->errorCode != 0;
  if (Parm(kind_.standstill).IsOn() || IsEnabled()) {
    if (!hasFailed && (!drive_.IsBusy() || drive_->jogSpeed != 0)) drive_.Jog(true, keepValue, 0);
  } else if (Key() != 0 && drive_.IsJogging()) {
    drive_.Jog(false);
  }
}

void ReelManager::StartKeyJog() {
  dancerAtStart_ = roll_.dancer.GetValue();
  if (Key() == 0) {
    drive_.Jog(false);
    return state_.Go(State::idle);
  }
  reset_.Begin(drive_);
  const Jog jog = KeyJog();
  drive_.Jog(true, keepValue, jog.speed, description_.jogAcceleration, jog.deceleration);
  state_.Go(State::waitRelease);
}

void ReelManager::FollowKeyJog() {
  // The other key ends the jog too: the roll would go on the old way, and learn the wrong direction.
  const bool isHeld = Key() == (drive_->jogDirection == directionForward ? 1 : -1);
  if (isHeld) {
    reset_.Follow(drive_);
    const double rise = roll_.dancer.GetValue() - dancerAtStart_;
    if (settings_.rollDirection == 0 && std::abs(rise) > kind_.learningStep) {
      settings_.rollDirection = static_cast<std::int8_t>(rise > 0 ? Key() : -Key());
    }
    if (!IsKeyAgainstLimit()) return;
    OnLimitStop(Key() * settings_.rollDirection);
  }
  drive_.Jog(false);
  state_.Go(State::waitEnd);
}

// Automatic mode

void ReelManager::PrepareSearch() {
  PID_SetSetPoint(controller_, SetPoint());
  controller_.kp = kind_.approachKp;
  controller_.ki = kind_.approachKi;
  controller_.kff = 0;  // the last one may have been no number
  rule_ = RuleOfSearch();
  inWindow_ = {};
}

void ReelManager::Search() {
  const int direction = settings_.rollDirection;
  SteerInSearch(direction);

  const bool isInWindow = IsDancerWithin(rule_.window) || direction == 0;
  const bool hasCrossed = inWindow_.Changes(isInWindow);
  const bool hasTimedOut = HasSearchTimedOut();
  if (isInWindow) {
    if (hasCrossed) {
      PID_ResetState(controller_);
      controller_.kp = Parm(ChosenGains().kp).GetDouble();
      controller_.ki = Parm(ChosenGains().ki).GetDouble();
      timeInWindow_.Start();
    }
    if (timeInWindow_.ElapsedMs() < rule_.holdMs) return;
    NotePositions();
    return EndSearch();
  }
  if (hasCrossed) OnWindowLeft(rule_.window);
  if (hasTimedOut) {
    OnSearchFailed();
    FailSearch();
  }
}

void ReelManager::Regulate() {
  if (std::uint8_t restart = rollsRequestAutomatic;
      roll_.EnableAutoMode.compare_exchange(restart, rollsAutomatic)) {
    return state_.Go(State::enterAuto);
  }
  if (settings_.rollDirection == 0) {
    drive_->jogSpeed = 0;
    return;
  }
  if (controlPeriod_.Tick(controlPeriodMs)) FollowBelt();
  LeaveOnKey();
}

void ReelManager::FollowBelt() {
  AdaptGains();
  // While printing the belt moves in steps, and each tells the diameter of a roll that has no sensor for it.
  const bool measuresSteps = PrintingON.Value() && !isBigRoll_;
  if (measuresSteps && HasBeltEnded()) {
    drive_->jogSpeed = 0;
    if (isEstimated_ || !drive_->acknowledged) return;
    const std::int64_t turned = drive_->Way(lastPosition_, drive_->position);
    const MachineAxis belt = plotter_.YAxis.Axis();
    EstimateDiameter(YLength(belt.Words().Way(lastBeltPosition_, belt.Words().position)),
                     plat::clamp_to_integer<std::int32_t>(std::abs(static_cast<double>(turned))));
    return NotePositions();
  }
  if (measuresSteps) {
    isEstimated_ = false;
  } else {
    NotePositions();
  }
  Steer(BeltSpeed(), settings_.rollDirection);
}

void ReelManager::NotePositions() {
  lastPosition_ = drive_->position;
  lastBeltPosition_ = plotter_.YAxis.Axis().Words().position;
  isEstimated_ = true;
}

void ReelManager::AdaptGains() {
  constexpr double fullDiameter = 1000;  // mm
  const double diameter = roll_.diameter.GetValue(), kff = Parm(ChosenGains().kff).GetDouble();
  if (!isBigRoll_) {
    controller_.kff = diameter != 0 ? roll_.feedForwardGain.load() : kff;
    return;
  }
  if (diameter <= 0) {
    controller_.kff = std::numeric_limits<double>::quiet_NaN();  // the roll stands
    return;
  }
  const BeltWords& belt = plotter_.belt;
  controller_.kff = kind_.feedForwardSign * kff * (belt.motorMaxSpeed / roll_.maxSpeed) *
                    (roll_.gearRatio * belt.rollerDiameter / (belt.gearRatio * diameter));

  const double emptyKp = Parm("Motion.WinderBigRoll.Kp").GetDouble();
  const double fullKp = Parm("Motion.UnwinderBigRoll.Kp").GetDouble();
  const double filling = (diameter - RollUnit::coreDiameter) / (fullDiameter - RollUnit::coreDiameter);
  controller_.kp = BigRollKp(emptyKp + (fullKp - emptyKp) * filling);
}

void ReelManager::LeaveOnKey() {
  const Vx4Words::Keys& keys = plotter_.vx4.machineKeys;
  if (!(keys.*kind_.forwardKey) && !(keys.*kind_.reverseKey)) return;
  CTRL_TryAutomaticRolls(false);
}

// The unwinder

const ReelManager::Kind ROLL_UnwinderManager::kind = {
    .description = {"Unwinder mgr", "Unwinder", errorUnwinder, jogAcceleration, 65000},
    .type = "Motion.Unwinder.Type",
    .rangeMin = "Motion.Unwinder.RangeMin",
    .rangeMax = "Motion.Unwinder.RangeMax",
    .standstill = "Motion.Unwinder.Standstill",
    .standard = {"Motion.Unwinder.Kp3", "Motion.Unwinder.Ki3", "Motion.Unwinder.Kff3"},
    .wide = {"Motion.UnwinderWide.Kp", "Motion.UnwinderWide.Ki", "Motion.UnwinderWide.Kff"},
    .bigRoll = {"Motion.UnwinderBigRoll.Kp", "Motion.UnwinderBigRoll.Ki", "Motion.UnwinderBigRoll.Kff"},
    .approachKp = 0,
    .approachKi = 0.005,
    .feedForwardSign = 1,
    .learningStep = 10,
    .afterKeyJog = State::idle,
    .directionName = "UnwinderRollDirection",
    .forwardKey = &Vx4Words::Keys::unwinderForward,
    .reverseKey = &Vx4Words::Keys::unwinderReverse,
};

ROLL_UnwinderManager::ROLL_UnwinderManager(PLOTTER& plotter, BuiltinRolls rolls)
    : ReelManager(kind, plotter, plotter.unwinder, Plotter.unwinder, plotter.UnwinderDrv,
                  rolls != BuiltinRolls::standard) {
  PID_SetSetPoint(controller_, SetPoint());
}

ReelManager::Jog ROLL_UnwinderManager::KeyJog() const {
  constexpr double leastKnownDiameter = 50, heaviestDiameter = 1100;  // mm
  constexpr double webSpeed = 100;                                    // mm/s
  constexpr std::int32_t gentlestDeceleration = 200;
  const double diameter = roll_.diameter.GetValue();
  if (diameter < leastKnownDiameter) return {};
  const double lightness = (heaviestDiameter - diameter) / heaviestDiameter;
  return {plat::clamp_to_integer<std::int32_t>(webSpeed / (diameter * 3.14) * 60 * roll_.gearRatio),
          std::max(plat::clamp_to_integer<std::int32_t>(lightness * lightness * jogDeceleration),
                   gentlestDeceleration)};
}

bool ROLL_UnwinderManager::IsEnabled() const {
  return Parm("UnwinderOn").IsOn();
}

ReelManager::SearchRule ROLL_UnwinderManager::RuleOfSearch() const {
  return PrintingON.Value() ? SearchRule{.window = 2, .holdMs = 1000} : SearchRule{.window = 10, .holdMs = 1};
}

double ROLL_UnwinderManager::SetPoint() const {
  constexpr int ofBigRoll = 70;
  return isBigRoll_ ? ofBigRoll : middle;
}

double ROLL_UnwinderManager::BigRollKp(double interpolated) const {
  return std::pow(interpolated, 1.5);
}

void ROLL_UnwinderManager::EstimateDiameter(double length, std::int32_t counts) {
  plotter_.UpdateRollDiameters(length, counts, 0);
}

void ROLL_UnwinderManager::OnWindowLeft(int window) {
  TWFlogger::Printf(AutomatLog(), "Unwinder OUT OF THE WINDOW (delta=%d)", window);
}

// The winder

const ReelManager::Kind ROLL_WinderManager::kind = {
    .description = {"Winder mgr", "Winder", errorWinder, jogAcceleration, 40000},
    .type = "Motion.Winder.Type",
    .rangeMin = "Motion.Winder.RangeMin",
    .rangeMax = "Motion.Winder.RangeMax",
    .standstill = "Motion.Winder.Standstill",
    .standard = {"Motion.Winder.Kp", "Motion.Winder.Ki", "Motion.Winder.Kff"},
    .wide = {"Motion.WinderWide.Kp", "Motion.WinderWide.Ki", "Motion.WinderWide.Kff"},
    .bigRoll = {"Motion.WinderBigRoll.Kp", "Motion.WinderBigRoll.Ki", "Motion.WinderBigRoll.Kff"},
    .approachKp = 0.2,
    .approachKi = 0.001,
    .feedForwardSign = -1,
    .learningStep = 3,
    .afterKeyJog = State::waitEnd2,
    .directionName = "WinderRollDirection",
    .forwardKey = &Vx4Words::Keys::winderForward,
    .reverseKey = &Vx4Words::Keys::winderReverse,
};

ROLL_WinderManager::ROLL_WinderManager(PLOTTER& plotter, BuiltinRolls rolls)
    : ReelManager(kind, plotter, plotter.winder, Plotter.winder, plotter.ActiveWinderDrv,
                  rolls == BuiltinRolls::bigRoll) {}

bool ROLL_WinderManager::IsEnabled() const {
  return Parm(Plotter.winder.selector == selectFrontWinder ? ParmHandle("FrontWinderOn") : "WinderOn").IsOn();
}

ReelManager::SearchRule ROLL_WinderManager::RuleOfSearch() const {
  return {.window = isBigRoll_ ? 10 : 2, .holdMs = 0};
}

double ROLL_WinderManager::SetPoint() const {
  // The higher the dancer is pulled, the tighter the roll is wound.
  const bool followsTension = !isBigRoll_ && Parm(kind.type).GetInt() == standardRollType;
  return followsTension ? 100 - CurrentMedia.tension * 95 / 100 : middle;
}

void ROLL_WinderManager::EstimateDiameter(double length, std::int32_t counts) {
  plotter_.UpdateRollDiameters(length, 0, counts);
}

void ROLL_WinderManager::OnLimitStop(int sign) {
  TWFlogger::Printf(AutomatLog(), "Stop for limit reached, winder.direction=%d", sign);
}

void ROLL_WinderManager::OnSearchFailed() {
  Parm("Status.FeederVacuum").SetInt(0);
}
