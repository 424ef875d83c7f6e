#pragma once

#include <functional>

/// A command on its way to whoever answers it. The window offers the command to its pages and then to itself,
/// until one of them answers.
struct TWFcommand {
  /// Why the command is offered, and on which thread.
  enum class Cause {
    given,      ///< a touch, an edited value or a post has given the command; GUI thread
    pressed,    ///< a control with the style UI_MOMENTARY was pressed; GUI thread
    released,   ///< that control was released. Always follows `pressed`, and may come twice; GUI thread
    handedOver  ///< ExecuteAsync has handed the command to the command thread, which now offers it
  };

  int id = 0;     ///< the id of the control, or another code of the program
  int param = 0;  ///< a number that a posted command brings with it; 0 for all other commands
  Cause cause = Cause::given;

  /// True when a held button was pressed, so its movement is to begin. A handler of the kind TWFwork::held
  /// ends the movement for every other cause.
  [[nodiscard]] bool IsPress() const { return cause == Cause::pressed; }
  [[nodiscard]] bool IsRelease() const { return cause == Cause::released; }
  [[nodiscard]] bool IsOnCommandThread() const { return cause == Cause::handedOver; }
};

/// How the handler of a command works. The kind decides on which thread the handler runs, and how often.
enum class TWFwork {
  atOnce,     ///< on the GUI thread, once for each touch
  takesTime,  ///< on the command thread, while the button looks busy. Never for a momentary control
  held        ///< on the GUI thread, once when the button is pressed and once when it is released
};

/// Runs `handler`, or hands the command to the command thread, which offers the command again and then runs
/// `handler`. To be called by a page's or window's OnCommand. A command can be offered several times, and
/// `handler` runs only when the offer fits its kind of `work`. Returns true when the command is answered.
/// `handler` returns false when the command is not for it.
bool UI_CarryOut(const TWFcommand& command, TWFwork work, const std::function<bool()>& handler);
