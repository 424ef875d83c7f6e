#pragma once

#include <QFont>
#include <QStringList>
#include <QWidget>
#include <optional>
#include <string>
#include <vector>

/// The crash screen is a process of its own, since the panel's thread may be the one that stands still.

/// For main, before anything else: when this process was started for the crash screen, shows it and returns
/// the process's exit code.
[[nodiscard]] std::optional<int> CRASH_RunScreen(int argc, char** argv);

/// For CRASH_SetScreen: returns when the operator has asked for a restart, or at once without a display.
void CRASH_ShowScreen(const std::vector<std::string>& lines);

/// Covers the panel with the lines of a crash report. A double-click ends the program.
class TWFsod : public QWidget {
 public:
  /// `panel`: its place on the desktop.
  TWFsod(const QRect& panel, QStringList lines);

 protected:
  void paintEvent(QPaintEvent*) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;

 private:
  QFont font_;
  QStringList lines_;
};
