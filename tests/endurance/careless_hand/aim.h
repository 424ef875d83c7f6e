#pragma once

#include <QPoint>
#include <QPointer>
#include <QWidget>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "dice.h"

/// A place for a finger, and what lies there.
struct Aim {
  QPointer<QWidget> window;  ///< the panel or a monitor
  QPoint at;                 ///< in that window
  /// The pages in sight, or the kind of window in brackets: "(keyboard)".
  std::vector<std::string> pages;
  bool isOnPanel = false;  ///< no window lies over it
  bool isEdited = false;   ///< the layout editor takes hold of the control, and nothing presses it
  int control = 0;         ///< 0: none, or one that is disabled
  std::uint32_t style = 0;
  std::string caption;
};

/// Mostly a control of what is on top, else any place. Windows over the panel are closed often enough to
/// leave the pages their share. A control is only hit when `mayHit` agrees. GUI thread.
[[nodiscard]] Aim TakeAim(Dice& dice, const std::function<bool(const Aim&)>& mayHit);
