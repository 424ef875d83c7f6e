/*
 * Draws the crash screen into an image and probes strips of it for ink, then checks how the
 * program ends. A double click must end the event loop with code 3. A separate probe process must
 * end with the same code where nobody can see a screen.
 */
#include "frameworklib/ui/dialogs/crash_screen.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QMouseEvent>
#include <filesystem>
#include <memory>

#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "support/host/temporary_folder.h"

namespace {

/// A panel in memory.
class CrashScreenTest : public testing::Test {
 private:
  // The platform must be chosen before QApplication starts, and QApplication keeps references to
  // the count and arguments, so these members stay declared ahead of it.
  const bool offscreen_ = qputenv("QT_QPA_PLATFORM", "offscreen");
  char name_[5] = "test";
  char* arguments_[2] = {name_, nullptr};
  int count_ = 1;
  const QApplication application_{count_, arguments_};
};

TEST_F(CrashScreenTest, DrawsLinesInBandsAndTheRequestAtTheBottom) {
  QStringList lines(99, "    step():7");
  lines[1] = "";
  lines[2] = "    " + QString("std::map<int, int>").repeated(20) + ":123";
  const QImage picture =
      TWFsod({0, 0, 800, 600}, lines).grab().toImage().convertToFormat(QImage::Format_RGB32);
  ASSERT_EQ(picture.size(), QSize(800, 600));

  // A strip counts as inked once a single pixel differs from the plain background.
  const auto isInked = [&](QRect part) {
    const QImage pixels = picture.copy(part);
    QImage plain(pixels.size(), pixels.format());
    plain.fill(QColor(160, 0, 0));
    return pixels != plain;
  };
  EXPECT_TRUE(isInked({0, 0, 800, 18}));
  EXPECT_FALSE(isInked({0, 18, 800, 18}));
  EXPECT_TRUE(isInked({770, 36, 30, 18})) << "a long line reaches the edge";
  // Rows are 18 high, so row 31 covers 558 to 576 and is the last one drawn of the 99.
  EXPECT_TRUE(isInked({0, 31 * 18, 400, 18}));
  EXPECT_FALSE(isInked({0, 32 * 18, 400, 24})) << "no line runs into the request";
  EXPECT_TRUE(isInked({500, 582, 300, 18}));
}

TEST_F(CrashScreenTest, DoubleClickEndsTheProgram) {
  TWFsod screen({0, 0, 800, 600}, {"FATAL ERROR"});
  screen.show();
  auto click =
      std::make_unique<QMouseEvent>(QEvent::MouseButtonDblClick, QPointF(400, 300), QPointF(400, 300),
                                    Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
  // The event queue takes ownership of the click, which waits there until exec() runs.
  QCoreApplication::postEvent(&screen, click.release());
  EXPECT_EQ(QApplication::exec(), 3);
}

TEST(CrashScreenProcessTest, EndsAtOnceWithoutDisplay) {
  const TemporaryFolder folder;
  qunsetenv("DISPLAY");
  const std::filesystem::path program = plat::program_path();
  for (const char* platform : {"xcb", "offscreen"}) {
    qputenv("QT_QPA_PLATFORM", platform);
    const plat::RunResult result = plat::run({program.parent_path() / "crash_screen_probe"});
    EXPECT_EQ(result.outcome, plat::RunResult::Outcome::exited);
    EXPECT_EQ(result.exit_code, 3);
  }
}

}  // namespace
