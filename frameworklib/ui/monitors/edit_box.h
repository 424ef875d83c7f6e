#pragma once

#include <QLineEdit>
#include <cstdint>
#include <functional>

#include "frameworklib/ui/drawing/font.h"
#include "frameworklib/ui/drawing/geometry.h"

/// A box inside a monitor's window in which the engineer types a whole number. Enter accepts the number,
/// Escape drops it, and both close the box.
class TWFdrvMonitorEditBox : public QLineEdit {
 public:
  /// Takes the number that was typed.
  using Taker = std::function<void(std::int64_t value)>;

  /// Opens a box at this place of the window, which then owns it. A box that is already open in the window is
  /// closed. `take` is called at Enter, with 0 for a text that is no number of 64 bits.
  static void Open(QWidget& window, const TWFrect& place, const TWFfont& font, Taker take);

  TWFdrvMonitorEditBox(QWidget& window, Taker take);

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  /// Closes the box. Qt destroys it later, because the box may be handling one of its own events just now.
  void Dismiss();

  const Taker take_;
};
