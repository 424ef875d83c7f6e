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

std::atomic<std::thread::id> sequence;  ///< the thread of the LongSequence that runs, if any
/// `isSequenceCalledOff` is set when the long functions are called off, and stays set until the next
/// LongSequence begins. `sequenceCapsHeads` is true while a LongSequence runs that caps the heads at its end.
plat::Shared<bool> isSequenceCalledOff, sequenceCapsHeads;

/// Returns true while somebody wants an ink to be loaded.
[[nodiscard]] bool IsInkRequested() {
  return std::ranges::any_of(ThePlotter->ink.fillUp, [](const InkFillUp& ink) { return ink.request != 0; });
}

/// Returns true while an ink is being loaded or is still to be loaded, and while the pressure unit is
/// calibrated.
[[nodiscard]] bool IsInkSupplyInUse() {
  return IsInkRequested() || ThePlotter->ink.fillUpMask != 0 || ThePlotter->pmu.calibrationHold != 0;
}

/// Returns true while a fill-up presses ink out of the heads, which have to stay in the capping meanwhile.
[[nodiscard]] bool PressesInkOut() {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    const bool isOpen = Plotter.inkSupply.valveA[ink] != 0 || Plotter.inkSupply.valveB[ink] != 0;
    if (isOpen && ThePlotter->ink.fillUp[ink].mode == InkFillUp::loading) return true;
  }
  return false;
}

/// Returns true while the durability run moves the heads up and down, until its last stroke has ended.
[[nodiscard]] bool RunsDurabilityTest() {
  const TWFticket stroke = ThePlotter->ZDurabilityStroke;
  // NewestRequest knows only requests that the axis has not ended yet.
  return ThePlotter->ZDurabilityRun != 0 ||
         (stroke != 0 && actions::NewestRequest(ThePlotter->ZAxis.Axis()) == stroke);
}

/// Returns true while a long function moves the carriage or the heads, or needs them where they are.
[[nodiscard]] bool IsCarriageInUse() {
  return IsInkRequested() || PressesInkOut() || RunsDurabilityTest() || sequence.load() != std::thread::id();
}

/// Calls the long functions off, and waits until `isOver` returns true. Begins to ask `isOver` only after 100
/// ms, because the cycle may just have begun a step, and valves take their time. Returns false when the long
/// functions have not ended after a minute, an error is pending, the caller's mandate has ended or the cycle
/// has stopped.
[[nodiscard]] bool EndUntil(bool (*isOver)()) {
  constexpr int firstLookMs = 100, pollMs = 10, longestEndMs = 60'000;
  CTRL_CallOffLongFunctions();
  (void)WaitForAny({&ThePlotter->StoppedEvent()}, firstLookMs);
  // The long functions are called off again at each look, because somebody may have begun one anew.
  return PollUntil([=] { return CTRL_CallOffLongFunctions(), isOver(); }, pollMs, longestEndMs);
}

}  // namespace

bool CTRL_RunsLongFunction() {
  return IsInkSupplyInUse() || IsCarriageInUse() || actions::IsSearchingDiameters();
}

void CTRL_CallOffLongFunctions() {
  for (InkFillUp& ink : ThePlotter->ink.fillUp) ink.request = 0;
  ThePlotter->ZDurabilityRun = 0;
  isSequenceCalledOff = true;
}

bool CTRL_EndLongFunctions() {
  const bool isOwn = sequence.load() == std::this_thread::get_id();
  // The commands of a long sequence do not end the sequence itself.
  return isOwn || !IsCarriageInUse() || EndUntil([] { return !IsCarriageInUse(); });
}

bool CTRL_FreeInkSupply() {
  return CTRL_EndLongFunctions() && (!IsInkSupplyInUse() || EndUntil([] { return !IsInkSupplyInUse(); }));
}

LongSequence::LongSequence(AtEnd atEnd)
    : isFree_(CTRL_EndLongFunctions()), scope_(TWFmandate::Current().While([] { return !IsCalledOff(); })) {
  if (!isFree_) return;  // `isSequenceCalledOff` is still set, so the motions of this sequence are refused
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
