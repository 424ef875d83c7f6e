#include "machine/units/ink/ink_pumps.h"

#include <algorithm>
#include <string>
#include <utility>

#include "frameworklib/core/app.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_valves.h"
#include "model/codes/machine_errors.h"

namespace {

constexpr int longestLoadingMs = 100'000;  ///< a tank that takes longer to fill gets no more ink
constexpr int overrunMs = 1000;            ///< how long the pump runs on when its tank is no longer low
/// While the pump fills a tank, it runs a little faster for one cycle every 5 s. Speeds go from 0 to 255.
constexpr int boostPeriodMs = 5000, boostSpeed = 2;
constexpr int highestSpeed = 255;

/// Finds out whether an ink's main tank is empty. A tank is empty when it has been on its reserve for
/// `mainTankEmptyDelay` milliseconds. If a tank is already on its reserve when the program starts, it counts
/// as empty at once, because nobody knows for how long it has been so.
void WatchMainTank(int ink) {
  auto& supply = Plotter.inkSupply;
  MainTankWatch& watch = ThePlotter->ink.mainTankWatch[ink];
  const bool onReserve = supply.mainTankReserve[ink];
  const bool isFirstPass = std::exchange(watch.firstPass, false);
  const bool isUsedUp = watch.onReserve.TickIfEnabled(onReserve, supply.mainTankEmptyDelay);
  supply.mainTankEmpty[ink] = onReserve && (isFirstPass || isUsedUp || supply.mainTankEmpty[ink]);
}

}  // namespace

void InkPump::SetUp(int index, bool isOneOfTwo) {
  carriageTank_ = index;
  ink_ = index % inkChannelLimit;
  // Behind the front pumps of all inks come their rear pumps, in the same order.
  const char* const side = !isOneOfTwo ? "" : index == ink_ ? "F" : "R";
  state_.SetNames("Ink " + std::to_string(ink_ + 1) + side + " Pump",
                  "IDLE, START, STOP, MAX_LEVEL, QUICKSTOP");
}

void InkPump::Run() {
  // A tank that is too full stops the pump in every state.
  const bool isFull = Plotter.inkSupply.levelFull[carriageTank_];
  if (isFull && state_.Get() != State::quickStop) state_.Go(State::maxLevel);
  // An emergency stops the refill, because ink may be running out of a broken pipe. Afterwards the refill
  // begins anew by itself. Ink that somebody asks for goes on: on the VX3 a fill-up may begin while a cover
  // is open.
  const bool isAskedFor = ThePlotter->ink.forceLoading[ink_] || ThePlotter->ink.fillUp[ink_].request;
  if (INK_IsEmergency() && !isAskedFor && state_.Get() < State::maxLevel) {
    WatchMainTank(ink_);  // the operator may exchange the tank meanwhile
    return Rest();
  }

  switch (state_.Get()) {
    case State::idle:
      Idle();
      break;
    case State::start:
      Fill();
      break;
    case State::stop:
      if (state_.After(overrunMs)) Rest();
      break;
    case State::maxLevel:
      Drive(false);
      state_.Go(State::quickStop);
      TheApp->RaiseErrorArgs(errorCarriageUnit, carriageTankOverfull, carriageTank_ + 1, {});
      break;
    case State::quickStop:
      if (!isFull) Rest();
      break;
  }
}

void InkPump::Rest() {
  Drive(false);
  state_.Go(State::idle);
}

void InkPump::Idle() {
  auto& supply = Plotter.inkSupply;
  WatchMainTank(ink_);
  if (supply.mainTankEmpty[ink_]) return Drive(false);
  // On the ink supply page the pump can be made to run, whether the carriage tank needs ink or not.
  if (ThePlotter->ink.forceLoading[ink_]) return Drive(true);

  const bool needsInk = !supply.channelDisabled[ink_] && supply.levelLow[carriageTank_];
  Drive(needsInk);
  if (!needsInk) return;
  boost_.Reset();
  state_.Go(State::start);
}

void InkPump::Fill() {
  auto& supply = Plotter.inkSupply;
  if (!supply.levelLow[carriageTank_]) {  // the tank has got enough, and the pump only runs on for a moment
    Drive(true);
    state_.Go(State::stop);
  } else if (supply.channelDisabled[ink_]) {  // the ink was switched off meanwhile
    Rest();
  } else if (state_.After(longestLoadingMs)) {
    Rest();
    supply.channelDisabled[ink_] = 1;  // no pump tries again until somebody switches the ink on
    TheApp->RaiseErrorArgs(errorIss, issInkLoadingFailure, carriageTank_ + 1, {});
  } else {
    // Every 5 s the speed is raised for a single cycle, which hardly adds any ink. The pump's board is sent a
    // speed only when it changes, so in this way the board gets the speed again while the pump runs.
    Drive(true, boost_.Tick(boostPeriodMs) ? boostSpeed : 0);
  }
}

void InkPump::Drive(bool on, int boost) const {
  // The speed is a duty cycle of one byte.
  const int speed = std::min(Plotter.inkSupply.pwmFactor + boost, highestSpeed);
  // Each pump has the same place as its carriage tank.
  ThePlotter->ink.pumpRunning[carriageTank_] = on;
  ThePlotter->ink.pumpSpeed[carriageTank_] = static_cast<std::uint16_t>(on ? speed : 0);
}

INK_PumpTask::INK_PumpTask() : pumps_(ThePlotter->ink.pumpsPerColour == 2 ? inkPumpLimit : inkChannelLimit) {
  for (int index = 0; InkPump & pump : pumps_) pump.SetUp(index++, pumps_.size() == inkPumpLimit);
}

void INK_PumpTask::Run() {
  auto& supply = Plotter.inkSupply;
  // `numberOfTanks` is 0 when each ink has a main tank of its own. Otherwise the inks 1 to 4 share theirs
  // with the inks 8 to 5. The pump of one of the first four inks then also runs when its partner's carriage
  // tank is low. The partner's own pump runs as usual.
  if (supply.numberOfTanks != 0) {
    for (int ink = 0; ink < inkChannelLimit / 2; ++ink) {
      if (supply.levelLow[inkChannelLimit - 1 - ink]) supply.levelLow[ink] = 1;
    }
  }

  const int colours = InkChannelCount;
  for (int index = 0; InkPump & pump : pumps_) {
    const bool isInUse = index++ % inkChannelLimit < colours;
    if (isInUse) {
      pump.Run();
    } else {
      pump.Rest();
    }
  }

  // Pages and browsers see one flag for each ink, whichever of its pumps runs.
  const auto& running = ThePlotter->ink.pumpRunning;
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    supply.pumpActive[ink] = running[ink] || running[ink + inkChannelLimit];
  }
}
