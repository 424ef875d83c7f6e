#include "frameworklib/ui/dialogs/crash_screen.h"

#include <fmt/format.h>

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <iostream>
#include <string_view>
#include <utility>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/drawing/font.h"
#include "frameworklib/ui/window/display.h"
#include "platform/processes/crash.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"

namespace {

constexpr std::string_view screenSwitch = "--crash-screen";
constexpr int exitCode = 3;
constexpr int lineHeight = 18;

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
    // The line number at the end of a long name stays readable.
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
  if (argc != 2 || argv[1] != screenSwitch) return std::nullopt;
  plat::crash::end_with_parent();

  QPoint corner;
  QSize size;
  QStringList lines;
  std::cin >> corner.rx() >> corner.ry() >> size.rwidth() >> size.rheight();
  std::cin.ignore();
  if (size.isEmpty()) return exitCode;
  for (std::string line; std::getline(std::cin, line);) lines += QString::fromStdString(line);

  // Without a display Qt ends the program by a fatal message, and the system would keep that as a crash.
  qInstallMessageHandler([](QtMsgType type, const QMessageLogContext&, const QString&) {
    if (type == QtFatalMsg) plat::exit_now(exitCode);
  });
  const QApplication application(argc, argv);
  if (TWFdisplay::IsInMemory()) return exitCode;  // nobody could close it
  TWFsod screen({corner, size}, lines);
  screen.show();
  return QApplication::exec();
}

void CRASH_ShowScreen(const std::vector<std::string>& lines) {
  plat::RunOptions options;
  options.input = fmt::format("{} {} {} {}\n{}\n", Upward.screenLeft.load(), Upward.screenTop.load(),
                              Upward.screenWidth.load(), Upward.screenHeight.load(), fmt::join(lines, "\n"));
  plat::RunResult::Outcome outcome{};
  const auto screen = plat::Child::start({plat::program_path(), std::string(screenSwitch)}, options, outcome);
  if (!screen) return;
  plat::crash::wait_without_limit();
  (void)screen->wait();
}
