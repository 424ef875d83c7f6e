#pragma once

#include <QFont>
#include <QStringList>
#include <QWidget>
#include <optional>
#include <span>

/// The crash screen is the process that the program becomes when it has failed.

/// Called by main before anything else. In a process that has become the crash screen it shows the screen
/// until the operator asks for a restart, and returns the exit code; without a display at once. In any other
/// process it returns nothing.
[[nodiscard]] std::optional<int> CRASH_RunScreen(int argc, char** argv);

/// Makes this process the crash screen, which shows `lines`. Given to CRASH_SetScreen.
void CRASH_ShowScreen(std::span<const char* const> lines);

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
