#pragma once

#include <functional>
#include <initializer_list>
#include <optional>
#include <set>

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/window/remote_view.h"

class QEvent;
class QObject;

/// Lets the operator act on a command while its handler still prepares the movement, which can take long: the
/// heads may have to leave the capping first. The handler makes this object on the GUI thread, and waits with
/// UI_Wait. Meanwhile:
/// - When the operator lets go of the arrow that he holds, the step that is under way still goes on to its
///   end, but no next step begins. If he is back on the arrow by then, the command goes on. He also counts as
///   having let go when the panel loses the input focus, or his remote view asks for no more pictures.
/// - A second touch of the same button takes the command back, unless the button is a held one. The end of
///   the program takes the command back too, and so does a machine's key that stops the movement. The
///   command's mandate then ends, and all that moves for the command stops.
/// - A touch of another control is offered to TWFpanel::OnWait, which may stop a running feed.
/// - A touch of a control for which TWFpanel::CountsLater returns true is kept, and the control's command is
///   given after this one. If this command is that of a held arrow, whoever holds the arrow then counts as
///   having let go. When he presses the arrow again, the kept touch is dropped.
///
/// All other touches are dropped.
class TWFrevocable {
 public:
  /// `commands` are other commands that take this command back, and then do nothing else. They work when
  /// another thread posts them, as a machine's key does. They also work when the operator touches their
  /// button, unless this command is that of a held button.
  explicit TWFrevocable(std::initializer_list<int> commands = {});
  ~TWFrevocable();
  TWFrevocable(const TWFrevocable&) = delete;
  TWFrevocable& operator=(const TWFrevocable&) = delete;

  /// Returns true when the operator has let go of the button or taken the command back, and has then asked
  /// for the command again. The command's mandate holds anew, unless the machine was stopped, so the handler
  /// can repeat its preparation. To be called when a preparation has ended without its movement.
  [[nodiscard]] bool IsAskedAnew();

  /// Returns the object that was made last and still lives. Null when there is none: the command that the GUI
  /// thread carries out then can't be taken back.
  [[nodiscard]] static TWFrevocable* Innermost();

  // These three note what the operator does while the command waits.
  /// Notes that the operator no longer holds the command's button. The command then begins no further step.
  void LetGo();
  /// Notes that the operator asks for the command again: he is back on the held button, or has touched an
  /// ordinary button once more after he had taken its command back.
  void PressAnew();
  /// Notes that the operator no longer wants the command. All that moves for the command stops.
  void TakeBack();

  // These three find out what the operator does. UI_Wait and the remote view call them.
  /// Handles an event of the pointer or the keyboard that Qt is about to hand to `receiver`. Returns true
  /// when Qt must not do so now: the event is then answered, dropped, or handed out after the command.
  bool TakeInput(QObject& receiver, const QEvent& event);
  /// Handles an event of the panel's own pointer or that of a remote view, at a place in pixels of the panel.
  /// Returns true when the event has been answered.
  bool TakePointer(TWFpointer event, int x, int y, TWFviewer viewer);
  /// Looks for what no event tells: a machine's key that takes the command back, the end of the program, and
  /// a held button that nobody holds any more (see TWFwnd::IsHolderThere).
  void LookAround();

 private:
  /// Handles a touch of a control that is not the command's own. `control` is its id, or 0 beside all
  /// controls. The thread's mandate is that of the touch. Returns true when the touch has been answered.
  bool TakeOther(int control);

  /// A touch whose command is given once this command has ended.
  struct KeptTouch {
    int control;
    TWFmandate mandate;  ///< that of the touch, so a stop until then ends the command of the touch as well
  };

  TWFrevocable* const outer_;                         ///< the object of the command around this one, or null
  const std::set<int> commands_;                      ///< the other commands that take this command back
  const TWFmandate mandate_ = TWFmandate::Current();  ///< the mandate with which the command began
  /// Gives the command its mandate. TakeBack withdraws the mandate of this scope.
  std::optional<TWFmandate::Scope> scope_{std::in_place, mandate_};
  bool isLetGo_ = false, isTakenBack_ = false;
  /// True when the operator has let go or taken the command back since IsAskedAnew last returned true.
  bool wasInterrupted_ = false;
  std::function<void()> release_;  ///< releases the command's press, once the command has ended
  std::optional<KeptTouch> keptTouch_;
};
