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

/// The parameters that hold the gains of a controller.
struct ReelManager::Gains {
  ParmHandle kp, ki, kff;
};

struct ReelManager::Kind {
  Description description;
  ParmHandle type;                ///< the parameter with the RollType
  ParmHandle rangeMin, rangeMax;  ///< the parameters with the range of a standard roll's dancer, in mm
  ParmHandle standstill;  ///< the parameter that has the drive always hold the standing roll under power
  Gains standard, wide, bigRoll;
  /// The gains of the search until the dancer first comes near its set-point.
  double approachKp, approachKi;
  /// The sign of a big roll's feed-forward gain: 1 for the unwinder, which pays media out when the belt runs
  /// forward, and -1 for the winder, which takes media up.
  int feedForwardSign;
  /// How far the dancer has to move in a jog until this tells the roll's direction, in the unit of the
  /// dancer's value.
  int learningStep;
  /// The state that follows a jog by key once the roll stands. In `idle` the next key counts at once, and in
  /// `waitEnd2` only after all keys were released.
  State afterKeyJog;
  const char* directionName;             ///< what the log calls the roll's direction
  Vx4Words::Key forwardKey, reverseKey;  ///< the roll's keys on the machine itself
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
      // The next jog begins only after the keys were released.
      if (Key() == 0) state_.Go(State::idle);
      return;
    default:
      return AwaitKey();
  }
}

int ReelManager::Key() const {
  return (roll_.jogForward != 0) - (roll_.jogReverse != 0);
}

bool ReelManager::KeyWouldOverstretch() const {
  return Key() * settings_.rollDirection < 0 && roll_.dancer.GetValue() < setPointValue_;
}

void ReelManager::AwaitKey() {
  if (Key() == 0 || MachineState == MachineStateCode::halt) return KeepStanding();

  // The set-point is taken anew for each jog, because the winder's set-point follows the tension of the
  // media. In manual mode the controller computes nothing, but its monitor shows the set-point.
  const double setPoint = SetPoint();
  PID_SetSetPoint(controller_, setPoint);
  // KeyWouldOverstretch compares the dancer's value with the set-point, and so needs the set-point in the
  // unit of this value.
  const Limits range = HasDancerInPercent() ? Limits{0, 100} : DancerLimits();
  setPointValue_ = plat::clamp_to_integer<int>(range.lower + setPoint * (range.upper - range.lower) / 100);
  // StartKeyJog begins the jog without a direction of its own, so the drive takes this one.
  drive_->jogDirection = Key() > 0 ? directionForward : directionReverse;
  KeyWouldOverstretch() ? KeepStanding() : state_.Go(State::run);
}

void ReelManager::KeepStanding() {
  if (Plotter.emergencyHalt) {
    if (drive_.IsJogging()) drive_.Jog(false);
    return;
  }
  // A drive that has failed gets no request here. A request would clear its error, and while the fault stays
  // the drive would report the error again each time.
  const bool hasFailed = drive_->fault != 0 && drive_->errorCode != 0;
  if (Parm(kind_.standstill).IsOn() || IsEnabled()) {
    // A jog at speed 0 holds the roll under power. It is requested only when the drive does not hold the roll
    // yet.
    if (!hasFailed && (!drive_.IsBusy() || drive_->jogSpeed != 0)) drive_.Jog(true, keepValue, 0);
  } else if (Key() != 0 && drive_.IsJogging()) {
    // The drive may still hold the roll, although the setting and the button on the diagnostics page are off
    // by now. This hold ends with the next press of a key, even if the key is not allowed to turn the roll.
    drive_.Jog(false);
  }
}

void ReelManager::StartKeyJog() {
  dancerAtStart_ = roll_.dancer.GetValue();
  // The key may have been released again within one cycle, before the roll has begun to turn. At most a jog
  // at speed 0 ends here, in which the drive holds the roll. KeepStanding begins it again if it is needed.
  if (Key() == 0) {
    drive_.Jog(false);
    return state_.Go(State::idle);
  }
  // A drive that an error has stopped does not turn before it is reset.
  reset_.Begin(drive_);
  const Jog jog = KeyJog();
  drive_.Jog(true, keepValue, jog.speed, description_.jogAcceleration, jog.deceleration);
  state_.Go(State::waitRelease);
}

void ReelManager::FollowKeyJog() {
  // The other key ends the jog too. Otherwise the roll would turn on as before, while the new key would
  // decide which direction is learned.
  const bool isHeld = Key() == (drive_->jogDirection == directionForward ? 1 : -1);
  if (isHeld) {
    reset_.Follow(drive_);  // reports a fault that the reset has not removed
    // The dancer's value rises when the dancer goes down, which means that the media gets slack. The roll's
    // direction is that of the key that makes the media slack.
    const double rise = roll_.dancer.GetValue() - dancerAtStart_;
    if (settings_.rollDirection == 0 && std::abs(rise) > kind_.learningStep) {
      settings_.rollDirection = static_cast<std::int8_t>(rise > 0 ? Key() : -Key());
    }
    // An unwinder whose direction is not known could tear a tight web before the dancer has moved by
    // `learningStep`. So the jog ends as soon as the web is too tight and the key has tightened the web by
    // more than `longestPull`. A winder has learnt its direction by then.
    constexpr double longestPull = 3;  // % of the dancer's range
    if (settings_.rollDirection == 0 && HasDancerInPercent() && IsTooTight() && rise < -longestPull) {
      drive_.Jog(false);
      return state_.Go(State::waitEnd2);
    }
    if (!KeyWouldOverstretch()) return;
    // The media is tight enough, so the jog ends although the key is still pressed. The product of key
    // and direction is for the winder's log line. It is -1 here, because the key tightens the media.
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
  // AdaptGains may have left a gain that is not a number, with which Steer would not turn the roll.
  controller_.kff = 0;
  rule_ = RuleOfSearch();
  // Each search begins as if the dancer were not near its set-point. So a dancer that is near it from the
  // start counts as just having come near. Search then gives the controller its usual gains, and begins to
  // measure how long the dancer stays there.
  inWindow_ = {};
}

void ReelManager::RelieveTightMedia() {
  constexpr int standstill = 10;     // rpm of a motor
  constexpr double tellingRise = 2;  // % of the dancer's range
  if (!IsTooTight()) {
    dancerAtRelief_.reset();
    return;
  }
  // What lies next to the roll moves the media too. For the winder of a big roll this is the feeder, and for
  // all other rolls the belt.
  const bool isBehindFeeder = isBigRoll_ && &roll_ == &plotter_.winder;
  const MachineAxis neighbour = (isBehindFeeder ? plotter_.FeederDrv : plotter_.YAxis).Axis();
  const auto stands = [](const MachineAxis& axis) { return std::abs(axis.Words().speed) <= standstill; };
  const double dancer = roll_.dancer.Percent();
  if (!stands(neighbour)) {
    dancerAtRelief_.reset();
  } else if (!dancerAtRelief_ && stands(drive_)) {
    dancerAtRelief_ = dancer;
  } else if (dancerAtRelief_ && dancer < *dancerAtRelief_ - tellingRise) {
    TWFlogger::Printf(AutomatLog(), "%s=0, because the media got tighter", kind_.directionName);
    settings_.rollDirection = 0;
  }
  const bool mayTurn = dancerAtRelief_ && settings_.rollDirection != 0;
  drive_->jogSpeed = mayTurn ? std::clamp(drive_->jogSpeed.load(), -jogSpeed, jogSpeed) : 0;
}

void ReelManager::Search() {
  const int direction = settings_.rollDirection;
  SteerInSearch(direction);
  RelieveTightMedia();

  // A roll whose direction is not known can't be steered, so its search succeeds without reaching the
  // set-point. Otherwise such a roll could keep the machine from feeding the media.
  const bool isInWindow = IsDancerWithin(rule_.window) || direction == 0;
  // True in the cycle in which the dancer comes near its set-point or moves away from it again.
  const bool hasCrossed = inWindow_.Changes(isInWindow);
  // HasSearchTimedOut starts the time at its first call in a search. So it is called in each cycle, even
  // while the dancer is near its set-point.
  const bool hasTimedOut = HasSearchTimedOut();
  if (isInWindow) {
    if (hasCrossed) {
      // Near the set-point the controller works with its usual gains instead of those of the search.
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
  // With `rollsRequestAutomatic` a command asks for a new search, for example because the operator has set
  // another tension of the media. The request becomes `rollsAutomatic` here, so that the search begins only
  // once.
  if (std::uint8_t restart = rollsRequestAutomatic;
      roll_.EnableAutoMode.compare_exchange(restart, rollsAutomatic)) {
    return state_.Go(State::enterAuto);
  }
  // A roll whose direction is not known can't follow the belt. So it is made to stand: the jog of automatic
  // mode goes on, but at speed 0.
  if (settings_.rollDirection == 0) {
    drive_->jogSpeed = 0;
    return;
  }
  if (controlPeriod_.Tick(controlPeriodMs)) FollowBelt();
  RelieveTightMedia();
  EndTestModeOnKey();
}

void ReelManager::FollowBelt() {
  AdaptGains();
  // In a job the belt moves in steps. A roll without a sensor for its diameter is measured after each step,
  // by how far belt and roll have moved.
  const bool measuresSteps = PrintingON.Value() && !isBigRoll_;
  if (measuresSteps && HasBeltEnded()) {
    drive_->jogSpeed = 0;
    // Each step is measured once, and NotePositions notes that it was. The drive acknowledges when its motor
    // stands. Before that the roll's position is not final.
    if (isStepMeasured_ || !drive_->acknowledged) return;
    const std::int64_t turned = drive_->Way(lastPosition_, drive_->position);
    const MachineAxis belt = plotter_.YAxis.Axis();
    EstimateDiameter(YLength(belt.Words().Way(lastBeltPosition_, belt.Words().position)),
                     plat::clamp_to_integer<std::int32_t>(std::abs(static_cast<double>(turned))));
    return NotePositions();
  }
  // While the belt moves in a job, the noted positions stay those from before this step. Otherwise they are
  // kept up to date, so that the next job's first step is measured from the right place.
  if (measuresSteps) {
    isStepMeasured_ = false;
  } else {
    NotePositions();
  }
  Steer(BeltSpeed(), settings_.rollDirection);
}

void ReelManager::NotePositions() {
  lastPosition_ = drive_->position;
  lastBeltPosition_ = plotter_.YAxis.Axis().Words().position;
  isStepMeasured_ = true;
}

void ReelManager::AdaptGains() {
  constexpr double fullDiameter = 1000;  // mm
  const double diameter = roll_.diameter.GetValue(), kff = Parm(ChosenGains().kff).GetDouble();
  if (!isBigRoll_) {
    // `feedForwardGain` is set together with the estimated diameter. Before the first estimate the gain comes
    // from the parameter.
    controller_.kff = diameter != 0 ? roll_.feedForwardGain.load() : kff;
    return;
  }
  if (diameter <= 0) {
    // With a gain that is not a number, Steer lets the roll stand.
    controller_.kff = std::numeric_limits<double>::quiet_NaN();
    return;
  }
  // When the parameter `kff` is 1, the roll's surface is as fast as the belt. Belt and roll enter the
  // controller in % of the highest speeds of their motors, so these speeds, the gears and the diameters all
  // count.
  const BeltWords& belt = plotter_.belt;
  controller_.kff = kind_.feedForwardSign * kff * (belt.motorMaxSpeed / roll_.maxSpeed) *
                    (roll_.gearRatio * belt.rollerDiameter / (belt.gearRatio * diameter));

  // For both rolls the winder's parameter holds the gain of an empty roll, and the unwinder's that of a full
  // one.
  const double emptyKp = Parm("Motion.WinderBigRoll.Kp").GetDouble();
  const double fullKp = Parm("Motion.UnwinderBigRoll.Kp").GetDouble();
  const double filling = (diameter - RollUnit::coreDiameter) / (fullDiameter - RollUnit::coreDiameter);
  controller_.kp = BigRollKp(emptyKp + (fullKp - emptyKp) * filling);
}

void ReelManager::EndTestModeOnKey() {
  const Vx4Words::Keys& keys = plotter_.vx4.machineKeys;
  if (!(keys.*kind_.forwardKey) && !(keys.*kind_.reverseKey)) return;
  // This gives back only what the test page has asked for.
  CTRL_SetTestModeOfRolls(false);
}

// The unwinder

const ReelManager::Kind ROLL_UnwinderManager::kind = {
    .description = {.title = "Unwinder mgr",
                    .controller = "Unwinder",
                    .error = errorUnwinder,
                    .jogAcceleration = jogAcceleration,
                    .automaticRamps = 65000},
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
                  // The module with two unwinders has the same sensors as the module for a big roll.
                  /*isBigRoll=*/rolls != BuiltinRolls::standard) {
  // The base class has set the middle of the dancer's range, which is not the set-point of a big roll.
  PID_SetSetPoint(controller_, SetPoint());
}

/// Returns the motor's speed at which the media moves at 100 mm/s, and the deceleration of the jog. The
/// fuller and so heavier the roll is, the more gently it is slowed down. A roll whose diameter is not known
/// gets the usual jog.
ReelManager::Jog ROLL_UnwinderManager::KeyJog() const {
  constexpr double leastKnownDiameter = 50, heaviestDiameter = 1100;  // mm
  constexpr double webSpeed = 100;                                    // mm/s
  constexpr std::int32_t gentlestDeceleration = 200;                  // rpm per second
  const double diameter = roll_.diameter.GetValue();
  if (diameter < leastKnownDiameter) return {};
  const double lightness = (heaviestDiameter - diameter) / heaviestDiameter;  // 0 for the heaviest roll
  return {plat::clamp_to_integer<std::int32_t>(webSpeed / (diameter * 3.14) * 60 * roll_.gearRatio),
          std::max(plat::clamp_to_integer<std::int32_t>(lightness * lightness * jogDeceleration),
                   gentlestDeceleration)};
}

bool ROLL_UnwinderManager::IsEnabled() const {
  return Parm("UnwinderOn").IsOn();
}

/// In a job the dancer has to come nearer to its set-point, and to stay there for a second.
ReelManager::SearchRule ROLL_UnwinderManager::RuleOfSearch() const {
  return PrintingON.Value() ? SearchRule{.window = 2, .holdMs = 1000} : SearchRule{.window = 10, .holdMs = 1};
}

double ROLL_UnwinderManager::SetPoint() const {
  constexpr int bigRollSetPoint = 70;  // %
  return isBigRoll_ ? bigRollSetPoint : middle;
}

/// Returns the gain to the power of 1.5, which makes a gain below 1 smaller and a gain above 1 larger.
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
    .description = {.title = "Winder mgr",
                    .controller = "Winder",
                    .error = errorWinder,
                    .jogAcceleration = jogAcceleration,
                    .automaticRamps = 40000},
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
                  /*isBigRoll=*/rolls == BuiltinRolls::bigRoll) {}

bool ROLL_WinderManager::IsEnabled() const {
  return Parm(Plotter.winder.selector == selectFrontWinder ? ParmHandle("FrontWinderOn") : "WinderOn").IsOn();
}

ReelManager::SearchRule ROLL_WinderManager::RuleOfSearch() const {
  return {.window = isBigRoll_ ? 10 : 2, .holdMs = 0};
}

double ROLL_WinderManager::SetPoint() const {
  // The higher the dancer is pulled, the tighter the roll is wound, and the lower is the dancer's value. So
  // the set-point of a standard winder goes from 100 % for media without tension to 5 % for the highest
  // tension.
  const bool followsTension = !isBigRoll_ && Parm(kind.type).GetInt() == standardRollType;
  return followsTension ? 100 - CurrentMedia.tension * 95 / 100 : middle;
}

void ROLL_WinderManager::EstimateDiameter(double length, std::int32_t counts) {
  plotter_.UpdateRollDiameters(length, 0, counts);
}

void ROLL_WinderManager::OnLimitStop(int sign) {
  TWFlogger::Printf(AutomatLog(), "Stop for limit reached, winder.direction=%d", sign);
}

/// Switches the vacuum of an external feeder off, as VX4_ExternalFeederTask does when the winder's direction
/// is not learned in time. The operator has to switch the vacuum on again.
void ROLL_WinderManager::OnSearchFailed() {
  Parm("Status.FeederVacuum").SetInt(0);
}
