#include "frameworklib/ui/window/display.h"

#include <QApplication>
#include <QThreadPool>
#include <clocale>
#include <cstdio>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/window/gui_thread.h"

#ifdef __SANITIZE_THREAD__
/// Qt shares the work on a large picture out to a pool of threads and waits for them, by means that the
/// thread sanitizer does not see. This takes the place of Qt's function, so that the caller does all of the
/// work. A suppression would have to name the library, which stands in every call stack of the GUI thread.
void QThreadPool::start(std::function<void()> work, int /*priority*/) {
  work();
}

/// Keeps the thread sanitizer from reporting races in these places. They call no code of ours, and guard
/// their memory by means that it does not see.
extern "C" const char* __tsan_default_suppressions() {
  return "race:QFontPrivate::engineForScript\n"  // a font's engines, under a lock of Qt
         "race:libharfbuzz.so\n";  // tables that are made at first use, and published atomically
}
#endif

namespace {

/// The platforms on which Qt may show windows, unless the environment names one. Qt takes the first that
/// works.
const char* Platforms() {
  const bool hasDisplay =
      qEnvironmentVariableIsSet("DISPLAY") || qEnvironmentVariableIsSet("WAYLAND_DISPLAY");
  return hasDisplay ? "xcb;wayland;offscreen" : "offscreen";
}

void LogMessage(QtMsgType type, const QMessageLogContext&, const QString& message) {
  TWFlogger::Printf(0, "%s", qUtf8Printable(message));
  if (type == QtFatalMsg) std::fprintf(stderr, "%s\n", qUtf8Printable(message));
}

/// Returns the program's name, after settling what Qt looks at as it starts.
const char* ProgramName() {
  // Set before Qt starts, as Qt then reports the displays that it cannot use.
  qInstallMessageHandler(LogMessage);
  // With GLib's event loop, a release that comes during UI_Wait would lie there until the pointer moves
  // again.
  qputenv("QT_NO_GLIB", "1");
  // On a bare frame buffer Qt would take the program's place at SIGTERM and end the process at once, with the
  // axes still moving and the heads uncapped.
  qputenv("QT_QPA_NO_SIGNAL_HANDLER", "1");
  return "ELKfw";
}

}  // namespace

TWFdisplay::TWFdisplay()
    : name_(ProgramName()),
      option_("-platform"),
      platforms_(Platforms()),
      arguments_{name_.data(), option_.data(), platforms_.data(), nullptr},
      count_(qEnvironmentVariableIsSet("QT_QPA_PLATFORM") ? 1 : 3),
      application_(std::make_unique<QApplication>(count_, arguments_)) {
  UI_BecomeGuiThread();
  // Qt has taken the locale of the environment over, and files would get decimal commas.
  std::setlocale(LC_NUMERIC, "C");
  std::setlocale(LC_TIME, "C");
}

TWFdisplay::~TWFdisplay() = default;

bool TWFdisplay::IsInMemory() {
  return QGuiApplication::platformName() == "offscreen";
}
