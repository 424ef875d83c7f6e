#pragma once

#include <functional>
#include <initializer_list>
#include <optional>
#include <set>

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/window/remote_view.h"

class QEvent;
class QObject;

/// Lives while a handler on the GUI thread prepares a movement, which may take long. Meanwhile the operator
/// can still act on that command:
/// - When he lets go of the arrow that he holds, or is gone, the step that is under way arrives. Nothing else
///   begins, unless he is back on the arrow by then.
/// - A second touch of the same button (unless it is a held one), a machine's key that stops, or the panel's
///   end takes the command back: its mandate ends, and all that moves for it stops.
/// - A touch that the panel takes in a wait (TWFpanel::OnWait) does what it does there.
/// All other touches are dropped. GUI thread.
class TWFrevocable {
 public:
  /// `commands`: commands that take this one back, and do nothing else, when another thread posts them, as a
  /// machine's key does, or the operator touches their button.
  explicit TWFrevocable(std::initializer_list<int> commands = {});
  ~TWFrevocable();
  TWFrevocable(const TWFrevocable&) = delete;
  TWFrevocable& operator=(const TWFrevocable&) = delete;

  /// Asked by the handler when the preparation has ended without its movement. True when the operator had let
  /// go or taken the command back, and then asked for it again: its mandate holds anew.
  [[nodiscard]] bool IsAskedAnew();

  /// The object of the command that the GUI thread waits for; null when that cannot be taken back.
  [[nodiscard]] static TWFrevocable* Innermost();

  // What the operator does during that wait.
  void LetGo();
  void PressAnew();
  void TakeBack();
  // The input that leads to one of these three: from the pointer, a remote view and the machine's keys.
  /// True when the event is used up.
  bool TakeInput(QObject& receiver, const QEvent& event);
  /// In pixels of the panel. True when the event is used up.
  bool TakePointer(TWFpointer event, int x, int y, TWFviewer viewer);
  /// Looks for what no event tells: the machine's keys, the panel's end, and a holder who is gone.
  void LookAround();

 private:
  /// A touch of a control that is not the command's own. True when it is used up.
  bool TakeOther(int control);

  TWFrevocable* const outer_;
  const std::set<int> commands_;
  const TWFmandate mandate_ = TWFmandate::Current();
  std::optional<TWFmandate::Scope> scope_{std::in_place, mandate_};
  bool isLetGo_ = false, isTakenBack_ = false;
  bool hasStopped_ = false;        ///< let go or taken back, since it was last asked for
  std::function<void()> release_;  ///< releases the command's press, once the command has ended
};
