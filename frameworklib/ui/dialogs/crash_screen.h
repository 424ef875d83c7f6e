#pragma once

#include <QFont>
#include <QStringList>
#include <QWidget>
#include <optional>
#include <span>

/// The crash screen is the process that the program becomes when it has failed.

/// For main, before anything else: when that has happened, shows the screen until the operator asks for a
/// restart, and returns the process's exit code. Without a display it returns at once.
[[nodiscard]] std::optional<int> CRASH_RunScreen(int argc, char** argv);

/// For CRASH_SetScreen.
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
