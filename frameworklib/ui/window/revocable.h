#pragma once

#include <initializer_list>
#include <set>

#include "frameworklib/core/mandate.h"

class QEvent;
class QObject;
enum class TWFpointer;

/// Lives while a handler on the GUI thread prepares a movement, which may take long. The operator can take
/// the command back meanwhile, by touching its control again or by letting go of a held one. Then its mandate
/// ends, and the movement does not begin. All other touches are dropped. GUI thread.
class TWFrevocable {
 public:
  /// `commands`: those that take it back too when another thread posts them, as a machine's key does. They
  /// are used up by that.
  explicit TWFrevocable(std::initializer_list<int> commands = {});
  ~TWFrevocable();
  TWFrevocable(const TWFrevocable&) = delete;
  TWFrevocable& operator=(const TWFrevocable&) = delete;

  /// The one of the command that the thread waits for; null: it cannot be taken back.
  [[nodiscard]] static TWFrevocable* Innermost();

  // What the operator does during that wait.
  /// True when the event is used up.
  bool TakeInput(QObject& receiver, const QEvent& event);
  /// In pixels of the panel. True when it has taken the command back.
  bool TakePointer(TWFpointer event, int x, int y);
  void TakePosts();

 private:
  TWFrevocable* const outer_;
  const std::set<int> commands_;
  TWFmandate::Scope scope_{TWFmandate::Current()};
};
