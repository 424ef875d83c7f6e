#include "machine/units/ink/ink_fill_up.h"

#include <algorithm>
#include <string>

#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

namespace {

// The next two constants are a vacuum in mbar, so a pressure is negative.
constexpr int loadingVacuum = 120;  ///< what the pressure regulator is set to while a tank is filled
constexpr int ventedAbove = -20;    ///< a tank counts as vented when less than 20 mbar of pressure are left

constexpr int testRaiseMs = 5000;      ///< how long a test bench raises the pressure before a purge
constexpr int legacyVentingMs = 8000;  ///< how long a tank is vented whose pressure cannot be measured
constexpr int legacyPauseMs = 500;     ///< the pause between the timed venting of a tank and the next round
constexpr int settlingMs = 3000;       ///< the time in which the vacuum comes back at the end of a fill-up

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

/// Switches the refill of the ink's carriage tank off (true) or on again (false).
void SetDisabled(int ink, bool disabled) {
  INK_SetOutput(OutputCode::inkDisabled, ink, disabled);
}

/// Connects the tank of an ink with this pressure. The capping pump runs as well, unless the vacuum holds the
/// ink in the heads.
void SetPressure(int ink, InkPressure pressure) {
  INK_SetOutput(OutputCode::cappingPump, ink, pressure != InkPressure::negative);
  INK_SetPressure(ink, pressure);
}

/// Returns true when the ink, or another one that shares its pressure valves, is in service.
bool NeedsVacuum(int ink) {
  if (!ThePlotter->ink.commonValves) return !INK_IsOutOfService(ink);
  for (int each = 0; each < InkChannelCount; ++each) {
    if (!INK_IsOutOfService(each)) return true;
  }
  return false;
}

/// Returns true when ink runs out of the heads, because they are open and no vacuum holds the ink.
bool RunsOut(int ink) {
  using enum StatusCode;
  const auto isOpen = [ink](StatusCode valve) { return CTRL_GetStatus(ForInk(valve, ink)) != 0; };
  return (isOpen(inkValveA) || isOpen(inkValveB)) &&
         (isOpen(positivePressureValve) || isOpen(atmosphericValve));
}

}  // namespace

bool INK_MayFillUp() {
  // An open cover of the VX3 is no obstacle. So an engineer can watch the heads during a fill-up, if he
  // begins it after he has opened the cover.
  return Plotter.emergencyHalt == 0 && ThePlotter->ink.cleaningRunning == 0 && ThePlotter->pmu.fault == 0;
}

void INK_TakeBack(InkSelection inks) {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    if (inks[ink]) SetHeadValves(ink, false, false);
  }
  ThePlotter->ink.fillUpMask.fetch_or(static_cast<std::uint16_t>(inks.to_ulong()));
}

bool INK_HasLeftCapping() {
  return !PmuTestMode && ThePlotter->XAxis.Axis().Words().refDone != 0 &&
         actions::DistanceFromCapping() > XCounts(actions::cappingTolerance);
}

INK_FillUpTask::INK_FillUpTask() : words_(ThePlotter->ink) {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    states_[ink].SetNames("Ink " + std::to_string(ink + 1) + " FillUp",
                          "IDLE, BEGIN, LOAD, READY_TO_PURGE, RAISE_PRESSURE, PURGE, READY_TO_DISCHARGE, "
                          "AIR_DISCHARGE, INK_LOADING, WAIT_DISCHARGE, END");
    // After a restart of the machine nobody expects ink to be pressed out any more.
    words_.fillUp[ink].request = 0;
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
  if (ThePlotter->pmu.fault) return GiveUp();
  if (emergency_.Rises(INK_IsEmergency())) AnswerEmergency();
  hasLeftCapping_ = INK_HasLeftCapping();
  const bool mayFillUp = !hasLeftCapping_ && INK_MayFillUp();
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    if (!mayFillUp) words_.fillUp[ink].request = 0;
    Step(ink);
  }
}

void INK_FillUpTask::AnswerEmergency() {
  InkSelection running;
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    words_.fillUp[ink].request = 0;
    running[ink] = states_[ink].Is(State::idle) && RunsOut(ink);
  }
  // A cleaning has lost its mandate, and takes back its inks itself.
  if (!words_.cleaningRunning) INK_TakeBack(running);
}

void INK_FillUpTask::GiveUp() {
  for (InkFillUp& record : words_.fillUp) record.request = 0;
  if (words_.fillUpMask == 0) return;
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    words_.fillUp[ink].mode = InkFillUp::done;
    states_[ink].Go(State::idle);
    SetHeadValves(ink, false, false);
    INK_SetOutput(OutputCode::cappingPump, ink, false);
    // A fill-up has switched off the refill of all inks that share their pressure valves.
    if (INK_IsUsable(ink)) SetDisabled(ink, false);
  }
  words_.fillUpMask = 0;
}

void INK_FillUpTask::Step(int ink) {
  TimedState<State>& state = states_[ink];
  switch (state.Get()) {  // the states without a function of their own are short
    case State::idle:
      if ((words_.fillUpMask & BitOf(ink)) != 0) {  // somebody has called INK_TakeBack
        words_.fillUp[ink].mode = InkFillUp::waiting;
        // Only a tank that is under pressure has to be vented before it gets its vacuum back.
        const bool isUnderPressure = CTRL_GetStatus(ForInk(StatusCode::positivePressureValve, ink)) != 0;
        state.Go(isUnderPressure ? State::airDischarge : State::end);
      } else if (words_.fillUp[ink].request) {
        state.Go(State::begin);
      }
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
      // The shared valves vent all tanks at once. So an ink waits until no other ink of its group is purged
      // any more. An ink whose request was taken back belongs to no group, and does not wait. Inks that are
      // still purged set their pressure again in each cycle, so this venting does not end their purge.
      if (!IsInGroup(ink) || !GroupHasInkIn(State::raisePressure, State::purge)) {
        state.Go(State::airDischarge);
      }
      break;
    case State::airDischarge:
      Discharge(ink);
      break;
    case State::inkLoading:
      if (state.After(legacyPauseMs)) EndRound(ink);
      break;
    case State::waitDischarge:
      // The reading is a vacuum in mbar. Pressure that is left in the tank makes it negative.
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
  // An ink that shares its pressure valves with others can join them only while they all still fill their
  // tanks. Otherwise it waits for their next round.
  const auto isBeyondLoad = [](const TimedState<State>& other) { return other.Get() > State::load; };
  const bool mustWait = words_.commonValves && std::ranges::any_of(states_, isBeyondLoad);
  if (mustWait) return;

  record.mode = InkFillUp::loading;
  record.startTime = plat::now().seconds;
  if (words_.commonValves) {
    // The tanks of all inks get the pressure of this fill-up. So the heads of the inks that are not being
    // filled up are closed. The refill of their tanks is switched off as well.
    for (int other = 0; other < inkChannelLimit; ++other) {
      const InkFillUp& its = words_.fillUp[other];
      if (its.request && its.mode != InkFillUp::waiting) continue;
      SetDisabled(other, true);
      SetHeadValves(other, false, false);
    }
    // The fill-up of another ink may have switched the refill of this ink off before. So the refill is
    // switched on again here, unless the ink is out of service.
    SetDisabled(ink, INK_IsOutOfService(ink));
  }
  words_.fillUpMask.fetch_or(BitOf(ink));
  ThePlotter->pmu.SetMeniscusOutputMbar(loadingVacuum);
  states_[ink].Go(State::load);
}

void INK_FillUpTask::Load(int ink) {
  const auto& supply = Plotter.inkSupply;
  // The ink comes from the main tank. When this tank is on its reserve, the fill-up ends.
  if (supply.mainTankReserve[ink]) words_.fillUp[ink].request = 0;
  if (!StillRequested(ink)) return states_[ink].Go(State::end);

  // While the tank is low, INK_PumpTask or a legacy ink unit refills it. Here the tank only gets its vacuum.
  // The model Corvina has two carriages, so each ink has two tanks there.
  const bool rearIsLow = ModelIs({models::Corvina}) && supply.levelLow[ink + inkChannelLimit];
  if (!supply.levelLow[ink] && !rearIsLow) return states_[ink].Go(State::readyToPurge);
  SetHeadValves(ink, false, false);
  SetPressure(ink, InkPressure::negative);
}

void INK_FillUpTask::ReadyToPurge(int ink) {
  // An ink that is no longer requested leaves the round as after a purge: by the venting of its tank.
  if (!StillRequested(ink)) return states_[ink].Go(State::readyToDischarge);
  // Inks that share their pressure valves are filled up together. So this ink waits while another one still
  // fills its tank, or is not through with the last round.
  if (GroupHasInkIn(State::load, State::load) || GroupHasInkIn(State::raisePressure, State::waitDischarge)) {
    return;
  }
  // The purge begins for all these inks in the same cycle. On a machine where each ink has its own pressure
  // valves there is no group, and the ink begins alone.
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
  // The purge is over when the tank has been low for the time PurgeMs() without a break.
  const bool isOver = states_[ink].After(PurgeMs(), Plotter.inkSupply.levelLow[ink]);
  SetDisabled(ink, true);  // without a refill the tank becomes low, which ends the purge
  SetHeadValves(ink, !isOver, !isOver);
  SetPressure(ink, InkPressure::positive);
  if (isOver) states_[ink].Go(State::readyToDischarge);
}

void INK_FillUpTask::Discharge(int ink) {
  SetHeadValves(ink, false, false);
  SetDisabled(ink, true);
  SetPressure(ink, InkPressure::atmospheric);
  if (Plotter.inkSupply.hardwareKind == inkSupplyPmuIss) {
    // This unit measures the pressure, so the next state waits until the pressure has gone.
    states_[ink].Go(State::waitDischarge);
  } else if (states_[ink].After(legacyVentingMs)) {
    SetDisabled(ink, false);  // the refill may begin already in the short pause before the next round
    states_[ink].Go(State::inkLoading);
  }
}

void INK_FillUpTask::EndRound(int ink) {
  SetDisabled(ink, false);
  InkFillUp& record = words_.fillUp[ink];
  record.startTime = plat::now().seconds;
  // An ink that was only taken back has not begun a fill-up, so a request that has come meanwhile waits for
  // the end.
  const bool goesOn = record.request && record.mode == InkFillUp::loading;
  states_[ink].Go(goesOn ? State::load : State::end);
}

void INK_FillUpTask::End(int ink) {
  const bool isOutOfService = INK_IsOutOfService(ink);
  SetDisabled(ink, isOutOfService);
  SetPressure(ink, InkPressure::negative);
  // An ink that is out of service gets no vacuum, unless other inks need the vacuum of the same valves. Its
  // tank may be too full, and the vacuum would then suck the ink into its pipes.
  if (!NeedsVacuum(ink)) INK_SetOutput(OutputCode::negativePressureValve, ink, false);
  // The pressure regulator, which Begin has set to `loadingVacuum`, gets back the target of the meniscus.
  // Each machine with this regulator has common valves.
  if (words_.commonValves) ThePlotter->pmu.SetMeniscusOutputMbar(INK_TargetMeniscus());
  // Until the vacuum is back, the heads drip when their inlets are open. Over the capping the inlets are
  // opened at once, because the capping catches the ink. Elsewhere they stay closed at least until the vacuum
  // is back, and so they do in an emergency. A test bench for pressure units (PmuTestMode) has no heads, so
  // its inlets stay closed.
  const bool mayDrip = !hasLeftCapping_ && !INK_IsEmergency();
  const bool opensHeads = !PmuTestMode && !isOutOfService;
  SetHeadValves(ink, opensHeads && mayDrip, false);
  words_.fillUp[ink].mode = InkFillUp::done;
  // This function is called in each cycle until the vacuum is back. An ink with its own valves need not wait
  // for that if its heads may drip.
  const bool needsVacuum = words_.commonValves || !mayDrip;
  if (needsVacuum && !states_[ink].After(settlingMs)) return;

  states_[ink].Go(State::idle);
  words_.fillUpMask.fetch_and(static_cast<std::uint16_t>(~BitOf(ink)));
  // An ink with its own pressure valves does not depend on the other inks, so its heads get their ink now.
  if (!words_.commonValves) return SetHeadValves(ink, opensHeads, false);
  // Other inks are still being filled up. Their pressure would press ink out of these heads in each round, so
  // the inlets are closed until the last fill-up has ended.
  if (words_.fillUpMask != 0) return SetHeadValves(ink, false, false);
  // This was the last ink, so all inks go back to printing.
  CTRL_OpenInkValves();
  for (int other = 0; other < inkChannelLimit; ++other) {
    if (INK_IsUsable(other)) SetDisabled(other, false);
  }
}

bool INK_FillUpTask::StillRequested(int ink) {
  TWFflag& request = words_.fillUp[ink].request;
  if (ThePlotter->wiper.wasteTankFull || INK_IsOutOfService(ink)) request = 0;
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
