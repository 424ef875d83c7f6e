#pragma once

#include <memory>

#include "drivers/legacy/legacy_unit.h"
#include "platform/threads/wait.h"

/// One of the two things that the motion unit does with the wiper: its cycle, or a move to a place. Each has
/// a request among the machine's words. Every end clears the request and sets WiperEvent. Cycle thread.
class WiperSequence {
 public:
  enum class Kind { cycle, move };
  WiperSequence(LegacyUnit& unit, Kind kind);

  void Run();
  /// Drops a request that no cycle will finish.
  void Abandon();

 private:
  enum class State { idle, waitBegin, waitEnd, end };

  void Command();
  void CommandMove();
  void ClearCommands();
  void Go(State next);
  void Fail(TWFdriverError code);
  void End();
  void LogMove(const char* text) const;

  LegacyUnit& unit_;
  const Kind kind_;
  TWFflag& request_;
  const LegacySlot slot_;
  const std::shared_ptr<plat::Event> done_;
  State state_ = State::idle;
};
