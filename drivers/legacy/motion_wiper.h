#pragma once

#include <memory>

#include "drivers/legacy/legacy_unit.h"
#include "platform/threads/wait.h"

/// Has the motion unit move the wiper: either through its whole cycle, which wipes the heads, or to one
/// place. Each of the two kinds of motion has a word of the machine, by which other threads request it.
/// However the motion ends, this class clears its word and sets WiperEvent.
class WiperSequence {
 public:
  enum class Kind { cycle, move };
  WiperSequence(LegacyUnit& unit, Kind kind);

  /// Does one cycle's work: begins what is requested, or carries on with it. The program sets a command bit,
  /// and clears it when the unit shows by its bit `executing` that the wiper moves. The motion is over when
  /// `executing` goes off. To be called in every cycle.
  void Run();
  /// Ends the open request, if any. To be called while no cycle runs that could carry the request out.
  void Abandon();

 private:
  enum class State { idle, waitBegin, waitEnd, end };

  /// Gives the unit the command for the requested motion.
  void Command();
  /// Gives the unit the command to move the wiper to `Plotter.wiper.moveTarget`, which is a WiperTarget.
  void CommandMove();
  void ClearCommands();
  void Go(State next);
  /// Raises the error, and ends the request.
  void Fail(TWFdriverError code);
  void End();
  /// Logs the text for a move. A whole cycle is not logged.
  void LogMove(const char* text) const;

  LegacyUnit& unit_;
  const Kind kind_;
  TWFflag& request_;       ///< the machine's word that asks for this kind of motion
  const LegacySlot slot_;  ///< the timer of the present state
  const std::shared_ptr<plat::Event> done_;
  State state_ = State::idle;
};
