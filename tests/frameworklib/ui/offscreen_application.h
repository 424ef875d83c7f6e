#pragma once

#include <QApplication>

#include "frameworklib/ui/window/display.h"

/// For the thread sanitizer: it does not see how threads wait for each other in libraries that were built
/// without it, and Qt lets several threads paint a large picture.
extern "C" [[gnu::used]] inline const char* __tsan_default_suppressions() {
  return "race:libQt6\nrace:libharfbuzz\nrace:libglib\n";
}

/// The program's display in memory, unless the environment names another platform.
class OffscreenApplication {
  const bool isChosen_ =
      qEnvironmentVariableIsSet("QT_QPA_PLATFORM") || qputenv("QT_QPA_PLATFORM", "offscreen");
  const TWFdisplay display_;
};
