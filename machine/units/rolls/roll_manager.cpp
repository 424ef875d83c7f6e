#include "machine/units/rolls/roll_manager.h"

#include <cmath>

#include "frameworklib/core/app.h"
#include "machine/plotter.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/words/plotter_words.h"
#include "model/words/shared_variables.h"
#include "platform/number.h"

RollManager::RollManager(const Description& description, PLOTTER& plotter, RollUnit& roll,
                         const DriverSlot& slot, double fullSpeed)
    : description_(description),
      plotter_(plotter),
      roll_(roll),
      controller_(description.controller),
      state_(description.title,
             "IDLE,RUN,SEARCH T0,WAIT RELEASE,WAIT END,WAIT END 2,ENTER AUTO,WAIT AUTO,AUTO"),
      slot_(slot) {
  // The controller itself works in %. So its scales turn the belt's speed from rpm into % of the belt's
  // highest speed, and the result from % of `fullSpeed` into rpm. The result is negative in reverse.
  controller_.SetInputScale(0, 0, Parm("Motion.Belt.MaxSpeedRange").GetInt(), 100);
  controller_.SetOutputScale(0, 0, fullSpeed, 100);
  controller_.SetLimits(-100, 100);
  PID_SetSetPoint(controller_, middle);
}

void RollManager::Step() {
  drive_ = slot_.Axis();
  if (!drive_) return;
  const bool isAutomaticAsked = roll_.EnableAutoMode != rollsManual;
  if (!isAutomaticAsked && IsAutomatic()) return LeaveAutomaticMode();
  switch (state_.Get()) {
    case State::idle:
      return isAutomaticAsked ? state_.Go(State::enterAuto) : StepManual();
    case State::enterAuto:
      return BeginSearch();
    case State::waitAuto:
      return Search();
    case State::automatic:
      return Regulate();
    default:
      // A jog by key is under way. It ends first, even if automatic mode is already asked for.
      return StepManual();
  }
}

bool RollManager::IsDone() const {
  if (!drive_) return true;
  const int request = roll_.EnableAutoMode;
  if (request == rollsManual) return state_.Get() < State::enterAuto;
  // The third request, `rollsRequestAutomatic`, asks the roll to search its set-point anew. The request
  // becomes `rollsAutomatic` when that search begins, so until then the roll is not done.
  return request == rollsAutomatic && state_.Is(State::automatic);
}

void RollManager::BeginSearch() {
  PrepareSearch();
  PID_ResetState(controller_);
  controller_.SetEnabled(true);
  // The drive begins to jog at speed 0, and Steer then changes the speed. The jog is always forward, because
  // the sign of the speed tells the direction.
  drive_.Jog(true, directionForward, 0, description_.automaticRamps, description_.automaticRamps);
  state_.Go(State::waitAuto);
}

void RollManager::SteerInSearch(int direction) {
  constexpr int searchPeriodMs = 10;
  if (controlPeriod_.Tick(searchPeriodMs)) Steer(0, direction);
}

bool RollManager::IsDancerWithin(int percent) const {
  return std::abs(roll_.dancer.Percent() - controller_.setpointRaw) < percent;  // the set-point is in % too
}

bool RollManager::HasSearchTimedOut() {
  constexpr int longestSearchMs = 10000;
  return state_.HasLasted(longestSearchMs);
}

void RollManager::EndSearch() {
  // The integral that the controller has built up in the search must not act any longer.
  PID_ResetState(controller_);
  state_.Go(State::automatic);
}

void RollManager::FailSearch(int sub2) {
  // Automatic mode must no longer be asked for. Otherwise the next cycle would begin the search again.
  roll_.EnableAutoMode = rollsManual;
  LeaveAutomaticMode();
  TWFauto_ReportBusError(description_.error, rollSetpointSearchTimeout, sub2, 0, {});
  TWFapp::PostPanelUpdate(keyMediaStop, 0);
}

void RollManager::LeaveAutomaticMode() {
  // This ends the jog, and gives the drive the speed and the ramps of a usual jog by key again. The direction
  // does not matter here, because each jog that turns the roll sets its own.
  drive_.Jog(false, directionReverse, jogSpeed, description_.jogAcceleration, jogDeceleration);
  state_.Go(State::idle);
}

void RollManager::Steer(double beltSpeed, int direction) {
  // The controller's limits turn a value that is not a number into full speed. So with such a value the roll
  // stands.
  const double position = roll_.dancer.Percent();
  const bool isFinite = std::isfinite(position) && std::isfinite(controller_.kp.load()) &&
                        std::isfinite(controller_.kff.load());
  drive_->jogSpeed =
      isFinite ? plat::clamp_to_integer<std::int32_t>(controller_.Compute(position, beltSpeed) * direction)
               : 0;
}

double RollManager::BeltSpeed() const {
  const MachineAxis belt = plotter_.YAxis.Axis();
  return belt.IsBusy() ? belt.Words().speed.load() : 0;
}

bool RollManager::HasBeltEnded() const {
  return plotter_.YAxis.Axis().Words().ended != 0;
}

// The feeder

ROLL_FeederManager::ROLL_FeederManager(PLOTTER& plotter, double fullSpeed)
    : RollManager({.title = "Feeder. mgr",
                   .controller = "Feeder",
                   .error = errorFeeder,
                   .jogAcceleration = jogAcceleration,
                   .automaticRamps = 40000},
                  plotter, plotter.feeder, plotter.FeederDrv, fullSpeed) {}

/// Switches the feeder's button on the diagnostics page off after an emergency or a fault. While the button
/// is on, the page keeps the standing feeder under power. An emergency or a fault ends that for good, so the
/// button must not stay on.
void ROLL_FeederManager::StepManual() {
  const bool hasLostPower = Plotter.emergencyHalt != 0 || drive_->fault != 0;
  if (hasLostPower && Parm("FeederOn").IsOn()) Parm("FeederOn").SetInt(0);
}

void ROLL_FeederManager::PrepareSearch() {
  controller_.kp = Parm("Motion.Feeder.Kp").GetDouble();
  controller_.ki = Parm("Motion.Feeder.Ki").GetDouble();
  // The feeder takes the media from the belt by turning in reverse, so the gain is negative. When the belt
  // runs at its highest speed, this gain turns the feeder at `fullSpeed`.
  controller_.kff = -1;
}

void ROLL_FeederManager::Search() {
  constexpr int window = 2;  // % of the dancer's range, to either side of the set-point
  // The feeder is a roller that can't be put in the other way round, so its direction is always 1.
  SteerInSearch(/*direction=*/1);
  // The media runs over the feeder to the winder. When the winder has lost its media, its direction is
  // forgotten. So while the direction is not known, there may be no media at the feeder either. Then the
  // search ends at once, because a dancer without media falls and can't reach its set-point.
  if (IsDancerWithin(window) || Plotter.winder.rollDirection == 0) {
    EndSearch();
  } else if (HasSearchTimedOut()) {
    // The second sub-code of the error is 1 for the feeder, and 0 for the other rolls.
    FailSearch(/*sub2=*/1);
  }
}

void ROLL_FeederManager::Regulate() {
  if (!controlPeriod_.Tick(controlPeriodMs)) return;
  // In a job the belt moves in steps. Between two steps the belt stands, and the feeder stands with it.
  if (PrintingON.Value() && HasBeltEnded()) {
    drive_->jogSpeed = 0;
  } else {
    Steer(BeltSpeed(), /*direction=*/1);
  }
}
