#pragma once

#include "drivers/timed_state.h"
#include "frameworklib/core/mandate.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"

/// The VX3's wiper turns for as long as its relay is on. Any move that is asked of it is one turn, from down
/// to down.
class VX3_WiperCycleTask final : public UnitTask {
 public:
  void Run() override;

 private:
  enum class State { idle, waitHomeOut, waitHomeIn, moveEnd, jogEnd };

  void AwaitRequest();
  void EndMove();

  TimedState<State> state_{"Wiper cycle", "IDLE,WAIT HOME OUT,WAIT HOME IN,MOVE END,JOG END"};
  Edge manualJog_;
  TWFmandate mandate_;  ///< of the wiper's turn
};
