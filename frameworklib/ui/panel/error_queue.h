#pragma once

#include <deque>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "frameworklib/core/errors.h"

/// The errors that the operator has not answered yet. Each is shown as soon as there is room for its box, and
/// one that repeats all night is one box. GUI thread.
class TWFerrorQueue {
 public:
  /// `show` returns when the error was answered.
  TWFerrorQueue(std::function<bool()> hasRoom, std::function<void(const TWFerrorEvent&)> show)
      : hasRoom_(std::move(hasRoom)), show_(std::move(show)) {}

  void Add(const TWFerrorEvent& error);
  /// To be called when there is room again.
  void ShowSoon();

 private:
  void ShowWaiting();

  const std::function<bool()> hasRoom_;
  const std::function<void(const TWFerrorEvent&)> show_;
  std::deque<TWFerrorEvent> waiting_;
  std::vector<std::string> shownTexts_;
};
