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
  /// `moveEnd` and `jogEnd` are the pauses after a move and after a jog, in which the wiper takes no request.
  enum class State { idle, waitHomeOut, waitHomeIn, moveEnd, jogEnd };

  void AwaitRequest();
  void EndMove();

  TimedState<State> state_{"Wiper cycle", "IDLE,WAIT HOME OUT,WAIT HOME IN,MOVE END,JOG END"};
  /// Tells when a jog has ended, so that the pause `jogEnd` can begin. A jog is no request to this task: a
  /// command switches the wiper's relay itself, and the task sees the relay go on and off.
  Edge manualJog_;
  /// The mandate of the present move or jog, taken before the wiper began to turn. The next stop ends it.
  TWFmandate mandate_;
};
