#pragma once

#include <gtest/gtest.h>

#include <QTimer>
#include <functional>
#include <memory>

#include "frameworklib/ui/panel/panel.h"

/// The topmost window over the panel; the panel itself without one.
inline TWFwnd& TopWindow() {
  TWFwnd* top = &TWFpanel::Instance();
  for (QObject* child : TWFpanel::Instance().children()) {
    if (auto* const window = dynamic_cast<TWFwnd*>(child); window && window->isVisible()) top = window;
  }
  return *top;
}

/// Calls `open`, which waits for an operator, and lets `act` be that operator. A window that `act` leaves
/// open is closed, and counts as a failure.
inline void Answer(const std::function<void()>& open, const std::function<void()>& act) {
  const auto returned = std::make_shared<bool>(false);
  QTimer::singleShot(0, [=] {
    act();
    QTimer::singleShot(0, [=] {
      if (*returned) return;
      ADD_FAILURE() << "the window is still open";
      TopWindow().EndModal(0);
    });
  });
  open();
  *returned = true;
}
