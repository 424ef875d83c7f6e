#pragma once

#include <functional>

/// A command on its way to whoever answers it. The window offers the command to its pages and then to itself,
/// until one of them answers.
struct TWFcommand {
  /// Why the command is offered, and on which thread.
  enum class Cause {
    given,    ///< a touch, an edited value or a post has given the command; GUI thread
    pressed,  ///< a control with the style UI_MOMENTARY was pressed; GUI thread
    /// A control with the style UI_MOMENTARY was released; GUI thread. Always follows `pressed`. Comes twice
    /// when the control was released while the command of its press was still running, because that command
    /// may have begun the movement after the first release.
    released,
    handedOver  ///< ExecuteAsync has handed the command to the command thread, which now offers it
  };

  int id = 0;  ///< the id of the control, or another code of the program
  /// A number that a posted command brings with it; 0 for all other commands. The command thread does not get
  /// the number.
  int param = 0;
  Cause cause = Cause::given;

  /// True when a held button was pressed, so its movement is to begin. A handler of the kind TWFwork::held
  /// ends the movement for every other cause.
  [[nodiscard]] bool IsPress() const { return cause == Cause::pressed; }
  [[nodiscard]] bool IsRelease() const { return cause == Cause::released; }
  [[nodiscard]] bool IsOnCommandThread() const { return cause == Cause::handedOver; }
};

/// How the handler of a command works. The kind decides on which thread the handler runs, and how often.
enum class TWFwork {
  atOnce,  ///< on the GUI thread, once for each touch
  /// On the command thread, while the button looks busy. Not for a control with the style UI_MOMENTARY: a
  /// busy command thread drops further commands, and the release of the control could be among them.
  takesTime,
  /// Like `takesTime`, but a busy command thread keeps the command until it is free. This is for a command
  /// that a browser or the machine itself gives, because nobody would notice there that it was dropped.
  waitsForTurn,
  held  ///< on the GUI thread, once when the button is pressed and once when it is released
};

/// Answers a command for the OnCommand of a page or window: runs `handler` on the thread and at the moment
/// that its kind of `work` asks for. A handler that takes time must not hold up the GUI thread. So this
/// function hands the command to the command thread, which offers the command again, and then runs `handler`
/// there.
///
/// Returns true when the command is answered or handed over, so that nobody else is offered it now. `handler`
/// returns false when the command is not for it.
bool UI_CarryOut(const TWFcommand& command, TWFwork work, const std::function<bool()>& handler);
