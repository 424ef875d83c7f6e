#pragma once

#include <functional>
#include <initializer_list>
#include <optional>
#include <set>

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/window/remote_view.h"

class QEvent;
class QObject;

/// Lives while a handler on the GUI thread prepares a movement, which may take long. What the operator does
/// meanwhile counts for it:
/// - Whoever lets go of the arrow that he holds, or is gone, has the step arrive that is under way. Nothing
///   else begins, unless he is back on the arrow by then.
/// - A second touch of any other button, a machine's key that stops, or the panel's end takes the command
///   back: its mandate ends, and all that moves for it stops.
/// - A touch that the panel takes in a wait (TWFpanel::OnWait) does what it does there.
/// All other touches are dropped. GUI thread.
class TWFrevocable {
 public:
  /// `commands`: those that take it back too when another thread posts them, as a machine's key does, or when
  /// a touch of another button would give them. They are used up by that.
  explicit TWFrevocable(std::initializer_list<int> commands = {});
  ~TWFrevocable();
  TWFrevocable(const TWFrevocable&) = delete;
  TWFrevocable& operator=(const TWFrevocable&) = delete;

  /// For the handler, when the preparation has ended without its movement: the operator has stopped it or let
  /// go, and then asked for it again. It has its mandate anew.
  [[nodiscard]] bool IsAskedAnew();

  /// The one of the command that the thread waits for; null: it cannot be taken back.
  [[nodiscard]] static TWFrevocable* Innermost();

  // What the operator does during that wait.
  void LetGo();
  void PressAnew();
  void TakeBack();
  // The same as it comes from the pointer, a remote view and the machine's keys.
  /// True when the event is used up.
  bool TakeInput(QObject& receiver, const QEvent& event);
  /// In pixels of the panel. True when the event is used up.
  bool TakePointer(TWFpointer event, int x, int y, TWFviewer viewer);
  /// For what no event tells: the machine's keys, the panel's end, and a holder who is gone.
  void LookAround();

 private:
  /// A touch of a control that is not the command's own. True when it is used up.
  bool TakeOther(int control);

  TWFrevocable* const outer_;
  const std::set<int> commands_;
  const TWFmandate mandate_ = TWFmandate::Current();
  std::optional<TWFmandate::Scope> scope_{std::in_place, mandate_};
  bool isLetGo_ = false, isTakenBack_ = false;
  bool hasStopped_ = false;        ///< one of them, since it was asked for
  std::function<void()> release_;  ///< of the press, which its holder is told of after the command
};
