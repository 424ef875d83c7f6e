#pragma once

#include "drivers/timed_state.h"
#include "frameworklib/core/mandate.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"

/// Moves the wiper of the VX3, which turns for as long as its relay is on. Whatever position a move asks for,
/// the wiper makes one turn, from its down position round to the same place.
class VX3_WiperCycleTask final : public UnitTask {
 public:
  void Run() override;

 private:
  /// `waitHomeOut` lasts until the wiper has left its down position, `waitHomeIn` until it is back there.
  enum class State { idle, waitHomeOut, waitHomeIn, moveEnd, jogEnd };

  void AwaitRequest();
  void EndMove();

  TimedState<State> state_{"Wiper cycle", "IDLE,WAIT HOME OUT,WAIT HOME IN,MOVE END,JOG END"};
  Edge manualJog_;  ///< tells the end of a jog, for which a command has switched the relay
  /// Taken before the wiper began to turn. A stop since then has ended this mandate.
  TWFmandate mandate_;
};
