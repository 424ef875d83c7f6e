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
  // Posts that already wait for the GUI thread are served before this one. They may bring the same error
  // again, and Add then drops the repetition, because the first one is still waiting.
  if (!waiting_.empty()) UI_Post([this] { ShowWaiting(); });
}

void TWFerrorQueue::ShowWaiting() {
  while (!waiting_.empty() && hasRoom_()) {
    const TWFerrorEvent next = std::move(waiting_.front());
    waiting_.pop_front();
    shownTexts_.push_back(next.text);
    show_(next);
    std::erase(shownTexts_, next.text);
  }
}
