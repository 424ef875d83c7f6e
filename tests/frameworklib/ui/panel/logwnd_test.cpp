/*
 * Operates the log window on a panel of 1600 by 600 with touches and compares pictures of its left
 * part before and after. Docked, the log starts at x 800, so touches at 1000 fall into it. New
 * lines reach the picture once time has passed, which is why writing is followed by touch.Pass.
 * The tests cover scrolling, the jumps to both ends, the ways to place and close the window, and
 * the tools that need an access level.
 */
#include "frameworklib/ui/panel/logwnd.h"

#include <gtest/gtest.h>

#include <QImage>
#include <string>
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/touched_panel.h"

namespace {

class LogWindowTest : public testing::Test {
 protected:
  LogWindowTest() {
    touch.panel.resize(1600, 600);
    Write(200);
    touch.panel.show();
    touch.Pass(200);
  }

  static void Write(int count) {
    // The number runs on through every test of the process, so no two lines look the same and a
    // scrolled picture differs from the old one.
    static int number = 0;
    for (int i = 0; i < count; ++i) TWFlogger::Printf(0, "line %d", ++number);
  }
  static TWFlogLine Newest() {
    TWFlogLine line;
    const TWFlogger& logger = TWFlogger::Instance();
    EXPECT_TRUE(logger.ReadLine(logger.LineCount() - 1, line));
    return line;
  }

  /// What the window shows from that row on; its ends can be marked, and buttons lie on the right.
  [[nodiscard]] QImage Rows(int top, int height) { return log.grab(QRect(0, top, 600, height)).toImage(); }
  void LogIn(int level) {
    touch.app.login.set({.userName = "x", .userLevel = level});
    // The buttons are not updated by the login itself.
    log.UpdateButtons();
  }

  TouchedPanel touch;
  TWFlogwnd log{touch.panel, 800};
};

TEST_F(LogWindowTest, FollowsTheLogUntilTheOperatorScrolls) {
  const auto wrote = [&](int count) {
    const QImage before = Rows(12, 480);
    Write(count);
    touch.Pass(200);
    return Rows(12, 480) != before;
  };
  EXPECT_TRUE(wrote(1));

  const QImage newest = Rows(12, 480);
  touch.Press(1000, 100);
  // Lines are 12 pixels high, so dragging down by 120 goes ten lines back. What was at 12 is then
  // found at 132.
  touch.Move(1000, 220);
  touch.Release(1000, 220);
  EXPECT_EQ(Rows(132, 360), newest.copy(0, 0, 600, 360)) << "ten lines back";
  EXPECT_FALSE(wrote(1));
  EXPECT_FALSE(wrote(TWFlogger::ringSize - 200)) << "the same lines, while older ones are overwritten";
  EXPECT_TRUE(wrote(200)) << "they are overwritten themselves";

  touch.Press(1000, 590);
  // Dragged far past the end, the text stops with its newest ten lines at the top. They fill 0 to
  // 120, and below that the rows are empty and alike.
  touch.Move(1000, -200'000);
  EXPECT_FALSE(Rows(108, 12) == Rows(120, 12)) << "the newest ten lines stay in sight";
  EXPECT_TRUE(Rows(120, 12) == Rows(132, 12));
  touch.Release(1000, -200'000);
  EXPECT_TRUE(wrote(1)) << "it follows again";
}

TEST_F(LogWindowTest, DoubleClicksJumpToTheOldestAndToTheNewestLines) {
  const QColor end(255, 128, 0);
  const auto marksEnds = [&] {
    const QImage shown = Rows(0, 600);
    return std::pair(shown.pixelColor(0, 0) == end, shown.pixelColor(0, 599) == end);
  };
  const auto doubleClick = [&] {
    touch.Tap(1000, 100);
    // Qt sends a double click in place of the second press, so a tap comes before it and a release
    // after it. Its x of 200 in the window is 1000 on the panel.
    QMouseEvent click(QEvent::MouseButtonDblClick, QPointF(200, 100), log.mapToGlobal(QPointF(200, 100)),
                      Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(&log, &click);
    touch.Release(1000, 100);
    Write(1);
    touch.Pass(200);
  };
  EXPECT_EQ(marksEnds(), std::pair(false, true));
  doubleClick();
  EXPECT_EQ(marksEnds(), std::pair(true, false));
  doubleClick();
  EXPECT_EQ(marksEnds(), std::pair(false, true));
}

TEST_F(LogWindowTest, LiesOverThePanelUntilItsCornerOrASwipeClosesIt) {
  const QRect docked = log.geometry(), over(0, 0, 800, 600);
  log.Overlay();
  EXPECT_EQ(log.geometry(), over);
  touch.Tap(790, 50);
  EXPECT_EQ(log.geometry(), docked);
  log.Overlay();
  touch.Press(100, 300);
  // A swipe of 190 pixels is too short to close the log, and 201 is enough, even before the finger
  // is lifted.
  touch.Move(290, 300);
  EXPECT_EQ(log.geometry(), over);
  touch.Move(301, 300);
  EXPECT_EQ(log.geometry(), docked);
  touch.Release(301, 300);
  log.Overlay();
  touch.Press(700, 580);
  EXPECT_EQ(log.geometry(), docked) << "Close log";
  touch.Release(700, 580);

  const QRect inPage(161, 10, 573, 516);
  log.Embed(161, 10, 573, 516);
  touch.Tap(730, 15);
  EXPECT_EQ(log.geometry(), inPage) << "inside a page it has no corner to close it";
  touch.Press(200, 300);
  touch.Move(500, 300);
  touch.Release(500, 300);
  EXPECT_EQ(log.geometry(), inPage);
  // Overlay remembers where the log came from: closing it returns it to the page here, while above
  // it went back to the dock.
  log.Overlay();
  touch.Tap(700, 580);
  EXPECT_EQ(log.geometry(), inPage) << "the page has it back";
  log.Dock();
  EXPECT_EQ(log.geometry(), docked);
}

TEST_F(LogWindowTest, ToolsNeedAnAccessLevel) {
  const std::string marker = " " + std::string(TWFlogger::longestMessage, '-');
  log.Overlay();
  LogIn(levelAdministrator);
  touch.Tap(650, 180);
  EXPECT_NE(Newest().text, marker);
  LogIn(levelTWAdministrator);
  touch.Tap(650, 180);
  EXPECT_EQ(Newest().text, marker);
  // Another line follows the marker. Otherwise the old marker would still be the newest line and
  // look like a new one.
  Write(1);
  touch.app.login.set({});
  touch.Tap(650, 180);
  EXPECT_NE(Newest().text, marker) << "the operator has gone, the button was still there";
}

}  // namespace
