#pragma once

#include <QLineEdit>
#include <cstdint>
#include <functional>

#include "frameworklib/ui/drawing/font.h"
#include "frameworklib/ui/drawing/geometry.h"

/// Asks for a whole number inside a monitor's window, which owns it. It goes with Enter or Escape.
class TWFdrvMonitorEditBox : public QLineEdit {
 public:
  using Taker = std::function<void(std::int64_t value)>;

  /// Opens a box in place of the one that the window may have. `take` gets the number at Enter; 0 for a text
  /// that is no number.
  static void Open(QWidget& window, const TWFrect& place, const TWFfont& font, Taker take);

  TWFdrvMonitorEditBox(QWidget& window, Taker take);

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void Dismiss();

  const Taker take_;
};
