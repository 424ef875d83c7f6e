#pragma once

#include <deque>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "frameworklib/core/errors.h"

/// The errors that the operator has not answered yet. Each error is shown in a box of its own. While
/// TWFpanel::mostModalBoxes boxes are open, further errors wait until a box closes. An error that is raised
/// again before the operator has answered it gets no second box. GUI thread.
class TWFerrorQueue {
 public:
  /// `hasRoom` tells whether another box may open. `show` shows an error, and returns when the operator has
  /// answered it.
  TWFerrorQueue(std::function<bool()> hasRoom, std::function<void(const TWFerrorEvent&)> show)
      : hasRoom_(std::move(hasRoom)), show_(std::move(show)) {}

  /// Adds an error, unless the same text is waiting or shown already.
  void Add(const TWFerrorEvent& error);
  /// Lets the GUI thread show the waiting errors soon after this call, as far as there is room. To be called
  /// whenever a box has closed.
  void ShowSoon();

 private:
  /// Shows one waiting error after the other, until none is left or there is no more room.
  void ShowWaiting();

  const std::function<bool()> hasRoom_;
  const std::function<void(const TWFerrorEvent&)> show_;
  std::deque<TWFerrorEvent> waiting_;
  /// The texts of the errors whose boxes are open. There can be several, because the next box opens over the
  /// one that still waits for its answer.
  std::vector<std::string> shownTexts_;
};
