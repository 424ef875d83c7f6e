#pragma once

#include <QFont>
#include <QStringList>
#include <QWidget>
#include <optional>
#include <span>

/// The crash screen shows the operator that the program has failed, with the lines of the crash report. The
/// failed program does not draw the screen: its process starts again as a program that only shows the screen.

/// To be called by main before anything else. In a process that is to be the crash screen, this function
/// shows the screen until the operator asks for a restart, and returns the exit code of the process. Without
/// a display it returns the exit code at once. In any other process it returns nothing, and main goes on.
[[nodiscard]] std::optional<int> CRASH_RunScreen(int argc, char** argv);

/// Turns this process into the crash screen, which shows `lines`. Returns only when that failed. Main gives
/// this function to CRASH_SetScreen, so that it is called at the end of a crash report.
void CRASH_ShowScreen(std::span<const char* const> lines);

/// The window of the crash screen. It covers the place of the panel. A double-click ends its process with an
/// exit code that asks for the program to be started again.
class TWFsod : public QWidget {
 public:
  /// `panel` is the place of the panel on the desktop, in pixels. `lines` are those of the crash report.
  TWFsod(const QRect& panel, QStringList lines);

 protected:
  /// Draws the lines of the crash report from the top, as many as there is room for. The last line of the
  /// screen tells the operator how to restart the program.
  void paintEvent(QPaintEvent*) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;

 private:
  QFont font_;
  QStringList lines_;
};
