#pragma once

#include "drivers/legacy/legacy_unit.h"
#include "drivers/legacy/motion_layout.h"
#include "drivers/timed_state.h"

/// Returns true while the motion unit has an error that is more than a warning. The unit then stands, and
/// begins nothing until the error is reset.
[[nodiscard]] bool IsHalted(const LegacyUnit& unit);

/// Carries out one kind of motion of one axis of the motion unit. The program sets a command bit, and the
/// unit shows that the motion is under way with a bit of its own. The program then clears the command bit,
/// and the motion is over when the unit's bit goes off. A jog keeps its command bit until it is to end. Only
/// the cycle uses this class.
class MotionSequence {
 public:
  /// Describes the motion.
  struct Layout {
    const char* title;  ///< what the monitors call the sequence
    motion_unit::Axis axis;
    TWFmotion motion;
    motion_unit::status::Bit running;  ///< the unit's bit that shows the motion
    /// The commands of an absolute and a relative move, or of a forward and a reverse jog. A homing and a
    /// move of Z have only the first.
    motion_unit::command::Bit first, second = motion_unit::command::none;
    /// The errors for a motion that the unit does not begin in time, and for one that does not end in time.
    TWFdriverError notStarted, timedOut;
  };
  virtual ~MotionSequence() = default;

  /// Returns true when this sequence carries out this kind of motion of this axis.
  [[nodiscard]] bool Serves(int axis, TWFmotion motion) const {
    return axis == layout_.axis && motion == layout_.motion;
  }
  [[nodiscard]] bool IsIdle() const { return state_.Is(State::idle); }
  /// Begins to carry out a request. The sequence must be idle.
  void Begin(const TWFrequest& request);
  /// Does one cycle's work. To be called in every cycle from that of Begin on, until the sequence is idle.
  void Run();

 protected:
  /// The steps of all kinds of motion, of which each uses only some:
  /// - init, setParms: give the unit the values of a move, and wait until it has them
  /// - start: checks whether the motion may begin, and gives the unit the command
  /// - start2: gives the command of a move of X, whose target the unit has got in `start`
  /// - waitBegin, waitEnd: wait until the unit shows the motion, and until it no longer does
  /// - waitRelease: waits until a jog is to end
  /// - end: finishes the request
  /// - error: waits until the unit's error is reset, and then finishes the request
  enum class State { idle, init, setParms, start, start2, waitBegin, waitRelease, waitEnd, end, error };

  /// `layout` must outlive the sequence.
  MotionSequence(LegacyUnit& unit, const Layout& layout);

  /// Does one cycle's work in the steps that Run leaves to the derived class: `init`, `setParms`, `start`,
  /// `start2` and `waitRelease`.
  virtual void RunOwnState() = 0;
  /// Returns true when the unit shows an error that ends this motion. The sequence then goes on to `error`.
  [[nodiscard]] virtual bool IsStopped() const { return false; }
  /// Does one cycle's work in the step `waitBegin`: goes on once the unit shows the motion, and fails when
  /// the unit has not begun within `startTimeout`.
  virtual void WaitForBegin();
  /// Returns the error code for a motion that has come to its end, or 0 when it has succeeded.
  [[nodiscard]] virtual int Result() const { return 0; }
  /// Called before each change of the step, so that the derived class can log the change or do something
  /// more. However a request ends, the last change is to `idle`.
  virtual void OnStep(State /*from*/, State /*to*/) {}

  void Go(State next);
  /// Returns true when the axis has moved on since this function last returned true. The motion then gets its
  /// full time anew, because an axis that is only slow must not be taken for a blocked one.
  [[nodiscard]] virtual bool HasProgressed() { return false; }
  /// Writes these values into the layout's two command bits, and goes on to `waitBegin`. When the request was
  /// withdrawn or a stop has come meanwhile, ends the request instead.
  void Command(bool first, bool second = false);
  void ClearCommands();
  [[nodiscard]] bool IsRunning() const { return unit_.In(layout_.running); }
  /// Raises the error, and ends the request with it.
  void Fail(TWFdriverError code, int subCode = 0);
  /// Ends the request. Its result is the error that was stored for the axis meanwhile, or else `code`, which
  /// is not raised. 0 stands for success.
  void End(int code = 0);
  /// Returns the words of the sequence's axis.
  [[nodiscard]] const TWFaxis& Words() const { return unit_.axes[layout_.axis]; }

  LegacyUnit& unit_;
  const Layout& layout_;
  TimedState<State> state_;
  TWFrequest request_;  ///< the request that is being carried out

 private:
  void WaitForEnd();
  void WaitForErrorReset();
};
