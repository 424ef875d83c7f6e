#pragma once

#include <array>

#include "drivers/timed_state.h"
#include "machine/unit_task.h"
#include "machine/units/ink/ink_words.h"

/// True when the carriage has left the capping, so that ink pressed out of the heads would run onto belt and
/// media. False before the carriage's homing, when nobody knows where it stands, and on a bench for pressure
/// units, which has no carriage. Any thread, also the cycle.
[[nodiscard]] bool INK_HasLeftCapping();

/// Loads the inks that are asked for into their carriage tanks, and purges the air out: fill, purge, vent,
/// again and again until the request is taken back, or the carriage leaves the capping. Inks with common
/// pressure valves do so in step.
class INK_FillUpTask final : public UnitTask {
 public:
  INK_FillUpTask();
  void Run() override;

 private:
  enum class State {
    idle,
    begin,
    load,
    readyToPurge,
    raisePressure,
    purge,
    readyToDischarge,
    airDischarge,
    inkLoading,
    waitDischarge,
    end,
  };

  // The states, for one ink.
  void Step(int ink);
  void Begin(int ink);
  void Load(int ink);
  void ReadyToPurge(int ink);
  void Purge(int ink);
  void Discharge(int ink);
  void EndRound(int ink);
  void End(int ink);

  /// Takes the request back when the ink cannot be purged.
  [[nodiscard]] bool StillRequested(int ink);
  /// True when the ink shares its pressure valves with others, is requested and does not wait any more.
  [[nodiscard]] bool IsInGroup(int ink) const;
  [[nodiscard]] bool GroupHasInkIn(State first, State last) const;

  InkWords& words_;
  bool hasLeftCapping_ = false;  ///< in this cycle
  std::array<TimedState<State>, inkChannelLimit> states_;
};
