#pragma once

#include <memory>

#include "drivers/legacy/legacy_unit.h"
#include "platform/threads/wait.h"

/// Has the motion unit move the wiper: either through its whole cycle, which wipes the heads, or to one
/// place. Each kind has a request among the machine's words, which others set. However the motion ends, this
/// class clears the request and sets WiperEvent.
class WiperSequence {
 public:
  enum class Kind { cycle, move };
  WiperSequence(LegacyUnit& unit, Kind kind);

  /// Does one cycle's work: begins what is requested, or carries on with it. To be called in every cycle.
  void Run();
  /// Ends the open request, if any. To be called while no cycle runs that could carry the request out.
  void Abandon();

 private:
  enum class State { idle, waitBegin, waitEnd, end };

  /// Gives the unit the command for what is requested.
  void Command();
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
