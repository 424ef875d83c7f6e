#pragma once

#include "drivers/legacy/legacy_unit.h"
#include "drivers/legacy/motion_layout.h"
#include "drivers/timed_state.h"

/// The motion unit has an error that is no mere warning: it stands, and begins nothing until that is reset.
[[nodiscard]] bool IsHalted(const LegacyUnit& unit);

/// One kind of motion of one axis, as a handshake with the motion unit: a command bit goes on until the unit
/// shows the motion, and the motion is over when it no longer does. Cycle thread.
class MotionSequence {
 public:
  struct Layout {
    const char* title;
    motion_unit::Axis axis;
    TWFmotion motion;
    motion_unit::status::Bit running;
    /// The commands of an absolute and a relative move, of a forward and a reverse jog, or the one of a
    /// homing.
    motion_unit::command::Bit first, second = motion_unit::command::none;
    TWFdriverError notStarted, timedOut;
  };
  virtual ~MotionSequence() = default;

  [[nodiscard]] bool Serves(int axis, TWFmotion motion) const {
    return axis == layout_.axis && motion == layout_.motion;
  }
  [[nodiscard]] bool IsIdle() const { return state_.Is(State::idle); }
  void Begin(const TWFrequest& request);
  /// To be called in every cycle while the sequence is not idle, from that of Begin on.
  void Run();

 protected:
  enum class State { idle, init, setParms, start, start2, waitBegin, waitRelease, waitEnd, end, error };

  /// `layout` outlives it.
  MotionSequence(LegacyUnit& unit, const Layout& layout);

  /// Runs the states that only this kind of motion has: at least those that lead to `waitBegin`.
  virtual void RunOwnState() = 0;
  /// Whether the unit shows an error that ends the motion. The sequence then waits in `error` for its reset.
  [[nodiscard]] virtual bool IsStopped() const { return false; }
  virtual void WaitForBegin();
  /// The error code for a motion that the unit has ended; 0: it has succeeded.
  [[nodiscard]] virtual int Result() const { return 0; }
  /// Called at each change of state; every request ends with a change to `idle`.
  virtual void OnStep(State /*from*/, State /*to*/) {}

  void Go(State next);
  /// Whether the axis has got on since the last call. The time for the motion's end begins anew then.
  [[nodiscard]] virtual bool HasGotOn() { return false; }
  /// Sets the command bits, and goes on to wait for the unit.
  void Command(bool first, bool second = false);
  void ClearCommands();
  [[nodiscard]] bool IsRunning() const { return unit_.In(layout_.running); }
  /// Raises the error and ends the request.
  void Fail(TWFdriverError code, int subCode = 0);
  /// `code`: the result, unless an error was stored. It is not raised.
  void End(int code = 0);
  [[nodiscard]] const TWFaxis& Words() const { return unit_.axes[layout_.axis]; }

  LegacyUnit& unit_;
  const Layout& layout_;
  TimedState<State> state_;
  TWFrequest request_;

 private:
  void WaitForEnd();
  void WaitForErrorReset();
};
