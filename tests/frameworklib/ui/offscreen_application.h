#pragma once

#include <QApplication>

#include "frameworklib/ui/window/display.h"

/// The program's display in memory, unless the environment names another platform.
class OffscreenApplication {
  const bool isChosen_ =
      qEnvironmentVariableIsSet("QT_QPA_PLATFORM") || qputenv("QT_QPA_PLATFORM", "offscreen");
  const TWFdisplay display_;

 public:
  /// Two touches are two presses, however fast the computer is.
  OffscreenApplication() { QApplication::setDoubleClickInterval(0); }
};
