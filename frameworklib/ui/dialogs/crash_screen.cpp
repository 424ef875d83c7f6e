#include "frameworklib/ui/dialogs/crash_screen.h"

#include <fmt/format.h>

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <sstream>
#include <string_view>
#include <utility>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/drawing/font.h"
#include "frameworklib/ui/window/display.h"
#include "platform/processes/crash.h"
#include "platform/processes/program.h"

namespace {

// The failed program starts again with these arguments to become the crash screen: the program's name, the
// switch "--crash-screen", the place of the panel ("LEFT TOP WIDTH HEIGHT"), and then the lines of the
// report.
constexpr const char* screenSwitch = "--crash-screen";
constexpr int switchArgument = 1, geometryArgument = 2, firstLineArgument = 3;

constexpr int exitCode = plat::exit_code_for_restart;  // asks for the program to be started again
constexpr int lineHeight = 18;                         // pixels

}  // namespace

TWFsod::TWFsod(const QRect& panel, QStringList lines)
    : QWidget(nullptr, Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::X11BypassWindowManagerHint),
      font_(*UI_MakeFont("Arial", lineHeight, true)),
      lines_(std::move(lines)) {
  setGeometry(panel);
}

void TWFsod::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), QColor(160, 0, 0));
  painter.setFont(font_);
  painter.setPen(Qt::white);

  QRect band(0, 0, width(), lineHeight);
  const QRect lastBand(0, height() - lineHeight, width(), lineHeight);
  for (const QString& line : lines_) {
    if (band.intersects(lastBand)) break;
    // A line that is too long loses its middle, because the line number at the end of a function's name must
    // stay readable.
    const QString text = painter.fontMetrics().elidedText(line, Qt::ElideMiddle, width());
    painter.drawText(band, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine, text);
    band.translate(0, lineHeight);
  }
  painter.drawText(lastBand, Qt::AlignRight | Qt::AlignVCenter | Qt::TextIncludeTrailingSpaces,
                   "DOUBLE-CLICK TO RESTART! ");
}

void TWFsod::mouseDoubleClickEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) QCoreApplication::exit(exitCode);
}

std::optional<int> CRASH_RunScreen(int argc, char** argv) {
  const std::span arguments(argv, static_cast<std::size_t>(argc));
  if (argc <= geometryArgument || std::string_view(arguments[switchArgument]) != screenSwitch)
    return std::nullopt;

  // The program is to be started again even if this process ends before the operator has asked for that. Qt
  // ends the process by itself when there is no display, or when the display goes away. So an exit, a crash
  // and a fatal message of Qt all give the exit code that asks for the restart.
  std::atexit([] { plat::exit_now(exitCode); });
  plat::crash::install([](const plat::crash::Report&) { plat::exit_now(exitCode); });
  qInstallMessageHandler([](QtMsgType type, const QMessageLogContext&, const QString&) {
    if (type == QtFatalMsg) plat::exit_now(exitCode);
  });

  int left = 0, top = 0, width = 0, height = 0;
  std::istringstream(arguments[geometryArgument]) >> left >> top >> width >> height;
  // Without a readable size there is no place for the screen, so the program is started again at once.
  if (width <= 0 || height <= 0) return exitCode;
  QStringList lines;
  for (const char* const line : arguments.subspan(firstLineArgument)) lines += QString::fromUtf8(line);

  // Qt sees only the program's name, because the other arguments are no switches for Qt.
  int count = 1;
  const QApplication application(count, argv);
  // Without a display the screen is drawn in memory only, where nobody could see or close it.
  if (TWFdisplay::IsInMemory()) return exitCode;
  TWFsod screen({left, top, width, height}, lines);
  screen.show();
  return QApplication::exec();
}

void CRASH_ShowScreen(std::span<const char* const> lines) {
  // The program has failed, and its heap may be damaged or locked. So the arguments stand in arrays of fixed
  // size, and take no memory from the heap. Lines that do not fit are left out. The last element stays null,
  // because null ends the list.
  std::array<char, 64> geometry{};  // the place of the panel: left, top, width and height in pixels
  fmt::format_to_n(geometry.data(), geometry.size() - 1, "{} {} {} {}", Upward.screenLeft.load(),
                   Upward.screenTop.load(), Upward.screenWidth.load(), Upward.screenHeight.load());
  std::array<const char*, 128> arguments = {program_invocation_name, screenSwitch, geometry.data()};
  std::ranges::copy(lines.first(std::min(lines.size(), arguments.size() - firstLineArgument - 1)),
                    arguments.begin() + firstLineArgument);
  // The program now starts again in this process, and CRASH_RunScreen reads the arguments.
  plat::become(arguments.data());
}
