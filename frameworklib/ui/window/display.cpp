#include "frameworklib/ui/window/display.h"

#include <QApplication>
#include <QThreadPool>
#include <clocale>
#include <cstdio>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/window/gui_thread.h"

#ifdef __SANITIZE_THREAD__
/// Takes the place of Qt's own function, and runs `work` at once on the calling thread. Qt's function shares
/// the work on a large picture out to a pool of threads, and waits for them by means that the thread
/// sanitizer does not see. The sanitizer would then report races that are none. It can't be told to ignore
/// them by the name of Qt's library: that library stands in every call stack of the GUI thread, so all races
/// of that thread would be ignored.
void QThreadPool::start(std::function<void()> work, int /*priority*/) {
  work();
}

/// Returns the places in which the thread sanitizer is to ignore races. The code there calls none of ours,
/// and guards its memory by means that the sanitizer does not see.
extern "C" const char* __tsan_default_suppressions() {
  return "race:QFontPrivate::engineForScript\n"  // a font's engines, under a lock of Qt
         "race:libharfbuzz.so\n";  // tables that are made at first use, and published atomically
}
#endif

namespace {

/// Returns the names of the platforms on which Qt may show windows, separated by semicolons. Qt takes the
/// first one that works. "offscreen" draws in memory.
const char* Platforms() {
  const bool hasDisplay =
      qEnvironmentVariableIsSet("DISPLAY") || qEnvironmentVariableIsSet("WAYLAND_DISPLAY");
  return hasDisplay ? "xcb;wayland;offscreen" : "offscreen";
}

/// Writes a message of Qt into the log. A fatal message also goes to the standard error output.
void LogMessage(QtMsgType type, const QMessageLogContext&, const QString& message) {
  TWFlogger::Printf(0, "%s", qUtf8Printable(message));
  if (type == QtFatalMsg) std::fprintf(stderr, "%s\n", qUtf8Printable(message));
}

/// Returns the program's name. Before that it makes the settings that Qt reads when it starts, so this
/// function has to be called before the QApplication is made.
const char* ProgramName() {
  // This comes first, so that the log also gets Qt's messages about displays that it can't use.
  qInstallMessageHandler(LogMessage);
  // Qt uses its own event loop. With the loop of GLib, a release that comes during UI_Wait would not reach
  // the program until the pointer moves again.
  qputenv("QT_NO_GLIB", "1");
  // The program handles SIGTERM itself. On a bare frame buffer Qt would handle the signal instead, and end
  // the process at once, with the axes still moving and the heads uncapped.
  qputenv("QT_QPA_NO_SIGNAL_HANDLER", "1");
  return "ELKfw";
}

}  // namespace

TWFdisplay::TWFdisplay()
    : name_(ProgramName()),
      option_("-platform"),
      platforms_(Platforms()),
      arguments_{name_.data(), option_.data(), platforms_.data(), nullptr},
      // The environment can name a platform for Qt. Qt then gets only the program's name, because the switch
      // "-platform" would override the environment.
      count_(qEnvironmentVariableIsSet("QT_QPA_PLATFORM") ? 1 : 3),
      application_(std::make_unique<QApplication>(count_, arguments_)) {
  UI_BecomeGuiThread();
  // Qt has changed the process to the locale of the environment. Numbers and dates go back to the form that
  // is the same on every computer. Otherwise files could get decimal commas.
  std::setlocale(LC_NUMERIC, "C");
  std::setlocale(LC_TIME, "C");
}

TWFdisplay::~TWFdisplay() = default;

bool TWFdisplay::IsInMemory() {
  return QGuiApplication::platformName() == "offscreen";
}
