#pragma once

#include <QApplication>
#include <clocale>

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
