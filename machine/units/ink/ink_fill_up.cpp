#include "machine/units/ink/ink_fill_up.h"

#include <algorithm>
#include <string>

#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_valves.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

namespace {

// Both in mbar.
constexpr int loadingVacuum = 120;  ///< what the regulator is set to while a tank is filled
constexpr int ventedAbove = -20;    ///< a vented tank has at least this vacuum; pressure counts as negative

constexpr int testRaiseMs = 5000;      ///< how long a test bench raises the pressure before a purge
constexpr int legacyVentingMs = 8000;  ///< how long a tank is vented whose pressure cannot be measured
constexpr int legacyRefillMs = 500;    ///< the pause after that, before the next round
constexpr int settlingMs = 3000;       ///< the time in which the vacuum comes back at the end

/// Returns for how many milliseconds ink is still pressed out once the tank is low.
int PurgeMs() {
  return PmuTestMode ? 500 : ModelIs(models::withPmu) ? 2000 : 5000;
}

constexpr std::uint16_t BitOf(int ink) {
  return static_cast<std::uint16_t>(1U << ink);
}

/// Opens or closes the valves A and B, the inlet and the outlet of the heads.
void SetHeadValves(int ink, bool a, bool b) {
  INK_SetOutput(OutputCode::inkValveA, ink, a);
  INK_SetOutput(OutputCode::inkValveB, ink, b);
}

/// Has the pump leave the ink's carriage tank alone, or refill it again.
void SetDisabled(int ink, bool disabled) {
  INK_SetOutput(OutputCode::inkDisabled, ink, disabled);
}

/// Connects the tank of an ink with this pressure. The capping pump runs as well, unless the vacuum holds the
/// ink in the heads.
void SetPressure(int ink, InkPressure pressure) {
  INK_SetOutput(OutputCode::cappingPump, ink, pressure != InkPressure::negative);
  INK_SetPressure(ink, pressure);
}

}  // namespace

bool INK_HasLeftCapping() {
  return !PmuTestMode && ThePlotter->XAxis.Axis().Words().refDone != 0 &&
         actions::DistanceFromCapping() > XCounts(actions::cappingTolerance);
}

INK_FillUpTask::INK_FillUpTask() : words_(ThePlotter->ink) {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    states_[ink].SetNames("Ink " + std::to_string(ink + 1) + " FillUp",
                          "IDLE, BEGIN, LOAD, READY_TO_PURGE, RAISE_PRESSURE, PURGE, READY_TO_DISCHARGE, "
                          "AIR_DISCHARGE, INK_LOADING, WAIT_DISCHARGE, END");
    // A stop of the machine may have cut this fill-up short while the tank was under pressure. So the tank is
    // vented first.
    if ((words_.fillUpMask & BitOf(ink)) != 0) {
      states_[ink].Go(State::airDischarge);
    } else {
      words_.fillUp[ink].mode = InkFillUp::done;
    }
  }
}

void INK_FillUpTask::Run() {
  hasLeftCapping_ = INK_HasLeftCapping();
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    if (hasLeftCapping_) words_.fillUp[ink].request = 0;
    Step(ink);
  }
}

void INK_FillUpTask::Step(int ink) {
  TimedState<State>& state = states_[ink];
  switch (state.Get()) {  // the states without a function of their own are short
    case State::idle:
      if (words_.fillUp[ink].request) state.Go(State::begin);
      break;
    case State::begin:
      Begin(ink);
      break;
    case State::load:
      Load(ink);
      break;
    case State::readyToPurge:
      ReadyToPurge(ink);
      break;
    case State::raisePressure:
      // Only the test bench needs time here. On a machine the pressure rises while the ink is purged.
      if (PmuTestMode) INK_SetPressure(ink, InkPressure::positive);
      if (!PmuTestMode || state.After(testRaiseMs)) state.Go(State::purge);
      break;
    case State::purge:
      Purge(ink);
      break;
    case State::readyToDischarge:
      // The shared valves vent all tanks at once, so no other ink may still be purged.
      if (!IsInGroup(ink) || !GroupHasInkIn(State::raisePressure, State::purge)) {
        state.Go(State::airDischarge);
      }
      break;
    case State::airDischarge:
      Discharge(ink);
      break;
    case State::inkLoading:
      if (state.After(legacyRefillMs)) EndRound(ink);
      break;
    case State::waitDischarge:
      if (ThePlotter->pmu.MeniscusMbar() > ventedAbove) EndRound(ink);
      break;
    case State::end:
      End(ink);
      break;
  }
}

void INK_FillUpTask::Begin(int ink) {
  InkFillUp& record = words_.fillUp[ink];
  if (!record.request) {
    record.mode = InkFillUp::done;
    return states_[ink].Go(State::idle);
  }
  record.mode = InkFillUp::waiting;
  // An ink that shares its pressure valves with others joins them only while they still fill their tanks.
  const auto isBeyondLoad = [](const TimedState<State>& other) { return other.Get() > State::load; };
  if (words_.commonValves && std::ranges::any_of(states_, isBeyondLoad)) return;

  record.mode = InkFillUp::loading;
  record.startTime = plat::now().seconds;
  if (words_.commonValves) {
    // The pressure must not reach the heads of inks that are not being filled up. So their heads are closed,
    // and their tanks are not refilled.
    for (int other = 0; other < inkChannelLimit; ++other) {
      const InkFillUp& its = words_.fillUp[other];
      if (its.request && its.mode != InkFillUp::waiting) continue;
      SetDisabled(other, true);
      SetHeadValves(other, false, false);
    }
    // Another ink may have had this one closed like that before. So its refill is allowed again here, unless
    // the ink is out of service.
    SetDisabled(ink, INK_HasFault(ink));
  }
  words_.fillUpMask.fetch_or(BitOf(ink));
  ThePlotter->pmu.SetMeniscusOutputMbar(loadingVacuum);
  states_[ink].Go(State::load);
}

void INK_FillUpTask::Load(int ink) {
  const auto& supply = Plotter.inkSupply;
  // There has to be enough ink in the main tank.
  if (supply.mainTankReserve[ink]) words_.fillUp[ink].request = 0;
  if (!StillRequested(ink)) return states_[ink].Go(State::end);

  // The model Corvina has two carriage tanks for each ink. The pumps fill them while they are low.
  const bool rearIsLow = ModelIs({models::Corvina}) && supply.levelLow[ink + inkChannelLimit];
  if (!supply.levelLow[ink] && !rearIsLow) return states_[ink].Go(State::readyToPurge);
  SetHeadValves(ink, false, false);
  SetPressure(ink, InkPressure::negative);
}

void INK_FillUpTask::ReadyToPurge(int ink) {
  if (!StillRequested(ink)) return states_[ink].Go(State::readyToDischarge);
  // Waits while an ink of the group still fills its tank, or is not through with the last round.
  if (GroupHasInkIn(State::load, State::load) || GroupHasInkIn(State::raisePressure, State::waitDischarge)) {
    return;
  }
  // The purge begins for the whole group in the same cycle.
  for (int member = 0; member < inkChannelLimit; ++member) {
    if (member != ink && !IsInGroup(member)) continue;
    InkFillUp& record = words_.fillUp[member];
    record.duration = static_cast<std::uint16_t>(plat::now().seconds - record.startTime);
    states_[member].Go(State::raisePressure);
  }
}

void INK_FillUpTask::Purge(int ink) {
  if (!StillRequested(ink)) {
    SetHeadValves(ink, false, false);
    return states_[ink].Go(State::readyToDischarge);
  }
  // The time counts only while the tank is low, and begins anew otherwise.
  const bool isOver = states_[ink].After(PurgeMs(), Plotter.inkSupply.levelLow[ink]);
  SetDisabled(ink, true);  // without a refill the level falls, which ends the purge
  SetHeadValves(ink, !isOver, !isOver);
  SetPressure(ink, InkPressure::positive);
  if (isOver) states_[ink].Go(State::readyToDischarge);
}

void INK_FillUpTask::Discharge(int ink) {
  SetHeadValves(ink, false, false);
  SetDisabled(ink, true);
  SetPressure(ink, InkPressure::atmospheric);
  if (Plotter.inkSupply.hardwareKind == inkSupplyPmuIss) {  // this unit measures the pressure
    states_[ink].Go(State::waitDischarge);
  } else if (states_[ink].After(legacyVentingMs)) {
    SetDisabled(ink, false);
    states_[ink].Go(State::inkLoading);
  }
}

void INK_FillUpTask::EndRound(int ink) {
  SetDisabled(ink, false);
  words_.fillUp[ink].startTime = plat::now().seconds;
  states_[ink].Go(words_.fillUp[ink].request ? State::load : State::end);
}

void INK_FillUpTask::End(int ink) {
  SetDisabled(ink, INK_HasFault(ink));
  SetPressure(ink, InkPressure::negative);
  if (words_.commonValves) ThePlotter->pmu.SetMeniscusOutputMbar(INK_TargetMeniscus());
  // Away from the capping the heads get their ink only when the vacuum holds it, because they would drip
  // before.
  SetHeadValves(ink, !PmuTestMode && !hasLeftCapping_, false);
  words_.fillUp[ink].mode = InkFillUp::done;
  // This function is called in each cycle until the vacuum is back. Over the capping an ink with its own
  // valves need not wait for that.
  if ((words_.commonValves || hasLeftCapping_) && !states_[ink].After(settlingMs)) return;

  states_[ink].Go(State::idle);
  words_.fillUpMask.fetch_and(static_cast<std::uint16_t>(~BitOf(ink)));
  if (!words_.commonValves) return SetHeadValves(ink, !PmuTestMode, false);
  // Other inks are still being filled up, and their pressure must not reach these heads.
  if (words_.fillUpMask != 0) return SetHeadValves(ink, false, false);
  // This was the last ink, so all inks go back to printing.
  CTRL_OpenInkValves();
  for (int other = 0; other < inkChannelLimit; ++other) {
    if (INK_IsUsable(other)) SetDisabled(other, false);
  }
}

bool INK_FillUpTask::StillRequested(int ink) {
  TWFflag& request = words_.fillUp[ink].request;
  if (ThePlotter->wiper.wasteTankFull || INK_HasFault(ink)) request = 0;
  return request;
}

bool INK_FillUpTask::IsInGroup(int ink) const {
  const InkFillUp& record = words_.fillUp[ink];
  return words_.commonValves && record.request && record.mode == InkFillUp::loading;
}

bool INK_FillUpTask::GroupHasInkIn(State first, State last) const {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    const State state = states_[ink].Get();
    if (IsInGroup(ink) && state >= first && state <= last) return true;
  }
  return false;
}
