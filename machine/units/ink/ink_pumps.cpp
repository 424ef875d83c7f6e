#include "machine/units/ink/ink_pumps.h"

#include <algorithm>
#include <string>
#include <utility>

#include "frameworklib/core/app.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "model/codes/machine_errors.h"

namespace {

constexpr int longestLoadingMs = 100'000, overrunMs = 1000;
/// A short kick now and then frees a pump that has stalled.
constexpr int boostPeriodMs = 5000, boostSpeed = 2;
constexpr int highestSpeed = 255;

/// Notes whether the main tank is empty, which it is after some time on its reserve. A tank that is on its
/// reserve when the program starts counts as empty at once, as it may have been so for long.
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
  index_ = index;
  ink_ = index % inkChannelLimit;
  const char* const side = !isOneOfTwo ? "" : index == ink_ ? "F" : "R";
  state_.SetNames("Ink " + std::to_string(ink_ + 1) + side + " Pump",
                  "IDLE, START, STOP, MAX_LEVEL, QUICKSTOP");
}

void InkPump::Run() {
  const bool isFull = Plotter.inkSupply.levelFull[index_];
  if (isFull && state_.Get() != State::quickStop) state_.Go(State::maxLevel);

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
      TheApp->RaiseErrorArgs(errorCarriageUnit, carriageTankOverfull, index_ + 1, {});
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
  if (ThePlotter->ink.forceLoading[ink_]) return Drive(true);

  const bool needsInk = !supply.channelDisabled[ink_] && supply.levelLow[index_];
  Drive(needsInk);
  if (!needsInk) return;
  boost_.Reset();
  state_.Go(State::start);
}

void InkPump::Fill() {
  auto& supply = Plotter.inkSupply;
  if (!supply.levelLow[index_]) {
    Drive(true);
    state_.Go(State::stop);
  } else if (supply.channelDisabled[ink_]) {
    Rest();
  } else if (state_.After(longestLoadingMs)) {
    Rest();
    supply.channelDisabled[ink_] = 1;
    TheApp->RaiseErrorArgs(errorIss, issInkLoadingFailure, index_ + 1, {});
  } else {
    Drive(true, boost_.Tick(boostPeriodMs) ? boostSpeed : 0);
  }
}

void InkPump::Drive(bool on, int boost) const {
  const int speed = std::min(Plotter.inkSupply.pwmFactor + boost, highestSpeed);
  ThePlotter->ink.pumpRunning[index_] = on;
  ThePlotter->ink.pumpSpeed[index_] = static_cast<std::uint16_t>(on ? speed : 0);
}

INK_PumpTask::INK_PumpTask() : pumps_(ThePlotter->ink.pumpsPerColour == 2 ? inkPumpLimit : inkChannelLimit) {
  for (int index = 0; InkPump & pump : pumps_) pump.SetUp(index++, pumps_.size() == inkPumpLimit);
}

void INK_PumpTask::Run() {
  auto& supply = Plotter.inkSupply;
  if (supply.numberOfTanks != 0) {  // inks 1 to 4 share their tanks with 8 to 5
    for (int ink = 0; ink < inkChannelLimit / 2; ++ink) {
      if (supply.levelLow[inkChannelLimit - 1 - ink]) supply.levelLow[ink] = 1;
    }
  }

  const int colours = InkChannelCount;
  for (int index = 0; InkPump & pump : pumps_) {
    if (index++ % inkChannelLimit < colours) {
      pump.Run();
    } else {
      pump.Rest();
    }
  }

  const auto& running = ThePlotter->ink.pumpRunning;
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    supply.pumpActive[ink] = running[ink] || running[ink + inkChannelLimit];
  }
}
