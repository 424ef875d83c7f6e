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
  controller_.SetInputScale(0, 0, Parm("Motion.Belt.MaxSpeedRange").GetInt(), 100);
  controller_.SetOutputScale(0, 0, fullSpeed, 100);
  controller_.SetLimits(-100, 100);
  PID_SetSetPoint(controller_, middle);
}

void RollManager::Step() {
  drive_ = slot_.Axis();
  if (!drive_) return;
  const bool isAsked = roll_.EnableAutoMode != rollsManual;
  if (!isAsked && state_.Get() >= State::enterAuto) return LeaveAutomaticMode();
  switch (state_.Get()) {
    case State::idle:
      return isAsked ? state_.Go(State::enterAuto) : StepManual();
    case State::enterAuto:
      return BeginSearch();
    case State::waitAuto:
      return Search();
    case State::automatic:
      return Regulate();
    default:
      return StepManual();
  }
}

bool RollManager::IsDone() const {
  if (!drive_) return true;
  const int request = roll_.EnableAutoMode;
  if (request == rollsManual) return state_.Get() < State::enterAuto;
  return request == rollsAutomatic && state_.Is(State::automatic);
}

void RollManager::BeginSearch() {
  PrepareSearch();
  PID_ResetState(controller_);
  controller_.SetEnabled(true);
  drive_.Jog(true, directionForward, 0, description_.automaticRamps, description_.automaticRamps);
  state_.Go(State::waitAuto);
}

void RollManager::SteerInSearch(int direction) {
  constexpr int searchPeriodMs = 10;
  if (controlPeriod_.Tick(searchPeriodMs)) Steer(0, direction);
}

bool RollManager::IsDancerWithin(int percent) const {
  return std::abs(roll_.dancer.Percent() - controller_.setpointRaw) < percent;
}

bool RollManager::HasSearchTimedOut() {
  constexpr int longestSearchMs = 10000;
  return state_.HasLasted(longestSearchMs);
}

void RollManager::EndSearch() {
  PID_ResetState(controller_);
  state_.Go(State::automatic);
}

void RollManager::FailSearch(int sub2) {
  roll_.EnableAutoMode = rollsManual;
  LeaveAutomaticMode();
  TWFauto_ReportBusError(description_.error, rollSetpointSearchTimeout, sub2, 0, {});
  TWFapp::PostPanelUpdate(keyMediaStop, 0);
}

void RollManager::LeaveAutomaticMode() {
  drive_.Jog(false, directionReverse, jogSpeed, description_.jogAcceleration, jogDeceleration);
  state_.Go(State::idle);
}

void RollManager::Steer(double beltSpeed, int direction) {
  // The controller's limits would turn what is not a number into full speed.
  const double position = roll_.dancer.Percent();
  const bool isSound = std::isfinite(position) && std::isfinite(controller_.kp.load()) &&
                       std::isfinite(controller_.kff.load());
  drive_->jogSpeed =
      isSound ? plat::clamp_to_integer<std::int32_t>(controller_.Compute(position, beltSpeed) * direction)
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
    : RollManager({"Feeder. mgr", "Feeder", errorFeeder, jogAcceleration, 40000}, plotter, plotter.feeder,
                  plotter.FeederDrv, fullSpeed) {}

/// The diagnostics page can hold the feeder under power. An emergency or a fault ends that for good, so the
/// page's button goes off.
void ROLL_FeederManager::StepManual() {
  const bool isReleased = Plotter.emergencyHalt != 0 || drive_->fault != 0;
  if (isReleased && Parm("FeederOn").IsOn()) Parm("FeederOn").SetInt(0);
}

void ROLL_FeederManager::PrepareSearch() {
  controller_.kp = Parm("Motion.Feeder.Kp").GetDouble();
  controller_.ki = Parm("Motion.Feeder.Ki").GetDouble();
  controller_.kff = -1;
}

void ROLL_FeederManager::Search() {
  constexpr int window = 2;  // %
  SteerInSearch(1);
  if (IsDancerWithin(window) || Plotter.winder.rollDirection == 0) {
    EndSearch();
  } else if (HasSearchTimedOut()) {
    FailSearch(1);
  }
}

void ROLL_FeederManager::Regulate() {
  if (!controlPeriod_.Tick(controlPeriodMs)) return;
  if (PrintingON.Value() && HasBeltEnded()) {
    drive_->jogSpeed = 0;
  } else {
    Steer(BeltSpeed(), 1);
  }
}
