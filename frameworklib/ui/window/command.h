#pragma once

#include <functional>

/// A command as it is offered to pages and windows, until one answers it.
struct TWFcommand {
  enum class Cause {
    given,      ///< by a touch, an edited value or a post; GUI thread
    pressed,    ///< by the press of a UI_MOMENTARY control; GUI thread
    released,   ///< by its release, which always comes, and may come twice; GUI thread
    handedOver  ///< by ExecuteAsync; command thread
  };

  int id = 0;
  int param = 0;  ///< of a posted command
  Cause cause = Cause::given;

  /// True when a held button's movement is to begin; for every other cause it is to end.
  [[nodiscard]] bool IsPress() const { return cause == Cause::pressed; }
  [[nodiscard]] bool IsRelease() const { return cause == Cause::released; }
  [[nodiscard]] bool IsOnCommandThread() const { return cause == Cause::handedOver; }
};

/// How the handler of a command works.
enum class TWFwork {
  atOnce,     ///< on the GUI thread, once for a touch
  takesTime,  ///< on the command thread, while its button looks busy; never for a momentary control
  held        ///< on the GUI thread; the only kind that is told of the press and of the release
};

/// Called by OnCommand. Runs `handler` if this offer of the command is meant for its kind of work, or hands
/// the command to the command thread, which will offer it again. True when the command is answered; the
/// handler returns false for "not mine".
bool UI_CarryOut(const TWFcommand& command, TWFwork work, const std::function<bool()>& handler);
