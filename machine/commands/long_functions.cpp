#include "machine/commands/long_functions.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/waits.h"
#include "machine/plotter.h"
#include "model/words/plotter_words.h"

namespace {

std::atomic<std::thread::id> sequence;  ///< the thread of the LongSequence that runs
plat::Shared<bool> isSequenceCalledOff, sequenceCapsHeads;

[[nodiscard]] bool IsInkRequested() {
  return std::ranges::any_of(ThePlotter->ink.fillUp, [](const InkFillUp& ink) { return ink.request != 0; });
}

[[nodiscard]] bool LoadsInk() {
  return IsInkRequested() || ThePlotter->ink.fillUpMask != 0;
}

/// True while a fill-up presses ink out of the heads. They have to stay in the capping meanwhile.
[[nodiscard]] bool PressesInkOut() {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    const bool isOpen = Plotter.inkSupply.valveA[ink] != 0 || Plotter.inkSupply.valveB[ink] != 0;
    if (isOpen && ThePlotter->ink.fillUp[ink].mode == InkFillUp::loading) return true;
  }
  return false;
}

[[nodiscard]] bool TriesHeight() {
  const TWFticket stroke = ThePlotter->ZDurabilityStroke;
  return ThePlotter->ZDurabilityRun != 0 ||
         (stroke != 0 && actions::NewestRequest(ThePlotter->ZAxis.Axis()) == stroke);
}

[[nodiscard]] bool IsCarriageInUse() {
  return IsInkRequested() || PressesInkOut() || TriesHeight() || sequence.load() != std::thread::id();
}

/// Calls the long functions off until `isOver`. That is asked only after `turnMs`, as the cycle may just have
/// begun something, and valves take their time.
[[nodiscard]] bool EndUntil(bool (*isOver)()) {
  constexpr int turnMs = 100, pollMs = 10, longestEndMs = 60'000;
  CTRL_CallOffLongFunctions();
  (void)WaitForAny({&ThePlotter->StoppedEvent()}, turnMs);
  // Somebody may begin a long function anew meanwhile.
  return PollUntil([=] { return CTRL_CallOffLongFunctions(), isOver(); }, pollMs, longestEndMs);
}

}  // namespace

bool CTRL_RunsLongFunction() {
  return LoadsInk() || IsCarriageInUse() || actions::IsSearchingDiameters() ||
         ThePlotter->pmu.calibrationHold != 0;
}

void CTRL_CallOffLongFunctions() {
  for (InkFillUp& ink : ThePlotter->ink.fillUp) ink.request = 0;
  ThePlotter->ZDurabilityRun = 0;
  isSequenceCalledOff = true;
}

bool CTRL_EndLongFunctions() {
  const bool isOwn = sequence.load() == std::this_thread::get_id();
  return isOwn || !IsCarriageInUse() || EndUntil([] { return !IsCarriageInUse(); });
}

bool CTRL_FreeInkSupply() {
  return CTRL_EndLongFunctions() && (!LoadsInk() || EndUntil([] { return !LoadsInk(); }));
}

LongSequence::LongSequence(AtEnd atEnd)
    : isFree_(CTRL_EndLongFunctions()), scope_(TWFmandate::Current().While([] { return !IsCalledOff(); })) {
  if (!isFree_) return;
  isSequenceCalledOff = false;
  sequenceCapsHeads = atEnd == AtEnd::capsHeads;
  sequence = std::this_thread::get_id();
}

LongSequence::~LongSequence() {
  if (!isFree_) return;
  sequenceCapsHeads = false;
  sequence = std::thread::id();
}

bool LongSequence::IsCalledOff() {
  return isSequenceCalledOff;
}

bool LongSequence::IsToEnd() {
  return isSequenceCalledOff || (ThePanel != nullptr && ThePanel->IsEnding());
}

bool LongSequence::WillCapHeads() {
  return sequenceCapsHeads && !isSequenceCalledOff;
}
