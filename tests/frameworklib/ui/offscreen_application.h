#pragma once

#include <QApplication>

#include "frameworklib/ui/window/display.h"

/// The program's display in memory, unless the environment names another platform.
class OffscreenApplication {
  const bool isChosen_ =
      qEnvironmentVariableIsSet("QT_QPA_PLATFORM") || qputenv("QT_QPA_PLATFORM", "offscreen");
  const TWFdisplay display_;
};
