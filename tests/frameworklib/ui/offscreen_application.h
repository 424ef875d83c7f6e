#pragma once

#include <QApplication>
#include <clocale>

/// For the thread sanitizer: it does not see how threads wait for each other in libraries that were built
/// without it, and Qt lets several threads paint a large picture.
extern "C" [[gnu::used]] inline const char* __tsan_default_suppressions() {
  return "race:libQt6\nrace:libharfbuzz\nrace:libglib\n";
}

/// Qt with a screen in memory, unless the environment names another platform.
class OffscreenApplication {
 public:
  OffscreenApplication() {
    std::setlocale(LC_NUMERIC, "C");
    std::setlocale(LC_TIME, "C");
  }

 private:
  const bool offscreen_ =
      qEnvironmentVariableIsSet("QT_QPA_PLATFORM") || qputenv("QT_QPA_PLATFORM", "offscreen");
  char name_[5] = "test";
  char* arguments_[2] = {name_, nullptr};
  int count_ = 1;
  const QApplication application_{count_, arguments_};
};
