#pragma once

#include <array>

#include "drivers/timed_state.h"
#include "machine/unit_task.h"
#include "machine/units/ink/ink_words.h"

/// Returns true when the carriage has left the capping, so that ink pressed out of the heads would run onto
/// belt and media. Returns false before the carriage's homing, when nobody knows where the carriage stands.
/// Also returns false on a test bench for pressure units ("-test_pmu"), which has no carriage. Any thread,
/// also the cycle.
[[nodiscard]] bool INK_HasLeftCapping();

/// Fills a new ink into its carriage tank and the heads, and drives the air out of them. The task does so in
/// rounds: the tank is filled under vacuum, then ink and air are pressed out of the heads, and then the tank
/// is vented. The rounds go on until the request is taken back, or the carriage leaves the capping. Inks that
/// share their pressure valves go through each round together.
class INK_FillUpTask final : public UnitTask {
 public:
  INK_FillUpTask();
  void Run() override;

 private:
  /// The steps of a fill-up. The rounds go from `load` to `inkLoading` or `waitDischarge`. To discharge a
  /// tank is to vent it.
  enum class State {
    idle,
    begin,             ///< waits until the ink can join the others that share its pressure valves
    load,              ///< the pump fills the carriage tank
    readyToPurge,      ///< waits until the tanks of those others are full too
    raisePressure,     ///< takes time only on a test bench
    purge,             ///< ink and air are pressed out of the heads
    readyToDischarge,  ///< waits until the purge of those others is over too
    airDischarge,      ///< the tank is connected with the air of the room
    inkLoading,        ///< without a pressure unit: a short pause before the next round
    waitDischarge,     ///< with a pressure unit: waits until the pressure has gone
    end,               ///< the valves go back to where they stand for printing
  };

  // Each of these functions does the work of one cycle for one ink, in the state that its name tells.
  void Step(int ink);
  void Begin(int ink);
  void Load(int ink);
  void ReadyToPurge(int ink);
  void Purge(int ink);
  void Discharge(int ink);
  /// Ends a round. The next round begins if the ink is still requested.
  void EndRound(int ink);
  void End(int ink);

  /// Returns true while the fill-up of the ink is requested. Takes the request back when the waste tank is
  /// full or the ink is out of service.
  [[nodiscard]] bool StillRequested(int ink);
  /// Returns true when the ink goes through its rounds together with others: it shares its pressure valves
  /// with them, is requested, and is not waiting to begin.
  [[nodiscard]] bool IsInGroup(int ink) const;
  /// Returns true when an ink of that group is in one of the states from `first` to `last`.
  [[nodiscard]] bool GroupHasInkIn(State first, State last) const;

  InkWords& words_;
  bool hasLeftCapping_ = false;  ///< what INK_HasLeftCapping has returned in this cycle
  std::array<TimedState<State>, inkChannelLimit> states_;
};
