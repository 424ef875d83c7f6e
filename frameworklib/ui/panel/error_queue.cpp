#include "frameworklib/ui/panel/error_queue.h"

#include <algorithm>

#include "frameworklib/ui/window/gui_thread.h"

void TWFerrorQueue::Add(const TWFerrorEvent& error) {
  if (std::ranges::find(shownTexts_, error.text) != shownTexts_.end()) return;
  if (std::ranges::find(waiting_, error.text, &TWFerrorEvent::text) != waiting_.end()) return;
  waiting_.push_back(error);
  ShowSoon();
}

void TWFerrorQueue::ShowSoon() {
  // ShowWaiting is posted, because it would hold up the caller until the operator has answered.
  if (!waiting_.empty()) UI_Post([this] { ShowWaiting(); });
}

void TWFerrorQueue::ShowWaiting() {
  while (!waiting_.empty() && hasRoom_()) {
    const TWFerrorEvent next = std::move(waiting_.front());
    waiting_.pop_front();
    // `show_` returns when the operator has answered the error. Until then Add drops errors with this text.
    // Other errors need not wait for that, because the GUI thread can run this function again while the box
    // is open.
    shownTexts_.push_back(next.text);
    show_(next);
    std::erase(shownTexts_, next.text);
  }
}
