#pragma once

#include <array>

#include "drivers/timed_state.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"
#include "machine/units/ink/ink_valves.h"
#include "machine/units/ink/ink_words.h"

/// Returns true when the carriage has left the capping, so that ink pressed out of the heads would run onto
/// belt and media. Returns false before the carriage's homing, when nobody knows where the carriage stands.
/// Also returns false on a test bench for pressure units ("-test_pmu"), which has no carriage. Any thread may
/// ask, also the cycle.
[[nodiscard]] bool INK_HasLeftCapping();

/// Returns true when a fill-up may press ink out of the heads. Returns false in an emergency, while the heads
/// are being cleaned, and while the pressure unit has a fault. Any thread may ask, also the cycle.
[[nodiscard]] bool INK_MayFillUp();
/// Takes back inks that may be under pressure, because what has pressed them out was cut short. Shuts the
/// inlets and outlets of their heads at once. INK_FillUpTask then does the rest, as at the end of a fill-up:
/// it lets the pressure out of the tanks, puts them under vacuum, and opens the inlets again. Any thread may
/// call this function, also the cycle.
void INK_TakeBack(InkSelection inks);

/// Fills a new ink into its carriage tank and the heads, and drives the air out of them. The task does so in
/// rounds: the tank is filled under vacuum, then ink and air are pressed out of the heads, and then the tank
/// is vented. The rounds go on until the request is taken back, the carriage leaves the capping, or an
/// emergency begins. Inks that share their pressure valves go through each round together.
///
/// An emergency also ends what an engineer presses out by the buttons of the valves. The valves that he opens
/// later, during the emergency, stay open.
class INK_FillUpTask final : public UnitTask {
 public:
  /// Begins with idle inks, and takes back all requests from before the start of the machine. Only an ink
  /// whose fill-up was cut short by a stop of the machine begins with the venting of its tank.
  INK_FillUpTask();
  void Run() override;

 private:
  /// The steps of a fill-up. The rounds go from `load` to `inkLoading` or `waitDischarge`. To discharge a
  /// tank is to vent it.
  enum class State {
    idle,
    begin,             ///< waits until the ink can join the others that share its pressure valves
    load,              ///< the pump fills the carriage tank
    readyToPurge,      ///< waits until all inks that are filled up together have full tanks
    raisePressure,     ///< a test bench waits here for the pressure to rise; a machine goes on at once
    purge,             ///< ink and air are pressed out of the heads
    readyToDischarge,  ///< waits until none of the inks that are filled up together is purged any more
    airDischarge,      ///< the tank is connected with the air of the room
    inkLoading,        ///< without a pressure unit: a short pause before the next round
    waitDischarge,     ///< with a pressure unit: waits until the pressure has gone
    end,               ///< the valves go back to where they stand for printing
  };

  /// Ends all fill-ups, and takes back all ink that is pressed out of the heads. Called when an emergency
  /// begins.
  void AnswerEmergency();
  /// Ends all fill-ups without any further step, because the pressure unit has shut all valves after a fault.
  /// The unit brings the pressure back itself once the fault is reset.
  void GiveUp();
  /// Does the work of one cycle for one ink, in whatever state the ink is.
  void Step(int ink);
  // Each of these functions does the work of one cycle for one ink, in the state that its name tells.
  /// Waits until the ink can join the inks that share its pressure valves. Then begins the first round.
  void Begin(int ink);
  /// Keeps the carriage tank under vacuum while the pump fills it.
  void Load(int ink);
  /// Waits until all inks that are filled up together (IsInGroup) have full tanks. Then begins their purge.
  /// An ink that is no longer requested is not purged, but goes on to the venting of its tank.
  void ReadyToPurge(int ink);
  /// Presses ink and air out of the heads, until the carriage tank has been low for a while.
  void Purge(int ink);
  /// Connects the carriage tank with the air of the room, so that the pressure of the purge goes.
  void Discharge(int ink);
  /// Ends a round. The next round begins if the ink is still requested.
  void EndRound(int ink);
  /// Ends the fill-up: puts the carriage tank back under vacuum, and the valves to where they stand for
  /// printing. The heads of an ink that is out of service stay shut.
  void End(int ink);

  /// Returns true while the fill-up of the ink is requested. Takes the request back when the waste tank is
  /// full or the ink is out of service.
  [[nodiscard]] bool StillRequested(int ink);
  /// Returns true when the ink goes through its rounds together with others: it shares its pressure valves
  /// with them, is requested, and is not waiting to begin.
  [[nodiscard]] bool IsInGroup(int ink) const;
  /// Returns true when an ink for which IsInGroup returns true is in one of the states from `first` to
  /// `last`.
  [[nodiscard]] bool GroupHasInkIn(State first, State last) const;

  InkWords& words_;
  Edge emergency_;
  bool hasLeftCapping_ = false;  ///< what INK_HasLeftCapping has returned in this cycle
  std::array<TimedState<State>, inkChannelLimit> states_;
};
