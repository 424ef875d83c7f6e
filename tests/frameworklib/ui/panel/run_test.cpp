// The panel's whole run, and who works at it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QKeyEvent>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/touched_panel.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "platform/settings.h"

namespace {

using testing::AllOf;
using testing::Field;

// Most tests queue their steps with UI_Post and then call RunFullScreen or RunWindowed, which
// blocks in the event loop and carries those steps out. The steps therefore have to end the run
// themselves, by Escape or panel.close(), or the test never returns. Whatever they capture by
// reference lives in the test body and outlasts the run. Coverage is probed with childAt(200,
// 400), which gives the topmost child at that point, or null where the panel is bare.
class RunTest : public testing::Test {
 protected:
  // The logger is one instance for the whole process, so it is stopped after each test. This body
  // runs before the members are destroyed, while panel and page still exist.
  ~RunTest() override { TWFlogger::Instance().Stop(); }

  // sendEvent returns only when the key has been handled, so an expectation on the next line
  // already sees its effect.
  void Type(int key, const char* text) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QCoreApplication::sendEvent(&touch.panel, &event);
  }

  // Declared before touch, so that the page is destroyed after the panel that may be showing it.
  TWFpage page{"Start"};
  TouchedPanel touch;
  NotingPanel& panel = touch.panel;
};

TEST_F(RunTest, FullScreenUntilEscape) {
  touch.app.commandLine.Parse({"-xlog=300", "-xpos=100", "-ypos=50"});
  panel.SetWindowSize(1024, 768);
  bool visibleAtStart = false;
  panel.onStart = [&] { visibleAtStart = panel.isVisible(); };
  UI_Post([&] {
    // The log's 300 pixels are added to the width: 1024 + 300 = 1324. The height stays 768.
    EXPECT_EQ(panel.geometry(), QRect(100, 50, 1324, 768));
    EXPECT_EQ(QPoint(Upward.screenLeft, Upward.screenTop), QPoint(100, 50)) << "for the crash screen";
    EXPECT_EQ(panel.cursor().shape(), Qt::BlankCursor);
    Type(Qt::Key_S, "s");
    Type(Qt::Key_S, "s");
    EXPECT_EQ(panel.cursor().shape(), Qt::ArrowCursor);
    Type(Qt::Key_H, "h");
    EXPECT_EQ(panel.cursor().shape(), Qt::BlankCursor);

    const QWidget* const before = panel.childAt(200, 400);
    touch.Press(600, 400);
    touch.Move(240, 400);
    EXPECT_NE(panel.childAt(200, 400), before) << "a swipe to the left lays the log over the panel";
    touch.Release(240, 400);
    EXPECT_FALSE(panel.IsButtonDown()) << "whose release comes all the same";

    Type(Qt::Key_Escape, "\x1b");
  });
  EXPECT_EQ(panel.RunFullScreen(), 4);
  EXPECT_TRUE(visibleAtStart);
}

TEST_F(RunTest, InAWindowUntilItIsClosedWithABoxOpen) {
  struct Box : TWFwnd {
    Box() : TWFwnd(&TWFpanel::Instance()) {}
    void OnCommand(const TWFcommand&) override {}
  };
  int answer = 0;
  // RunModal blocks inside this first step, and its loop carries out the second one. In the
  // reverse order the panel would be closed before the box opens.
  UI_Post([&] { answer = Box().RunModal(); });
  UI_Post([&] { panel.close(); });
  EXPECT_EQ(panel.RunWindowed("Printer"), 4);
  EXPECT_EQ(answer, TWFwnd::unanswered);
  EXPECT_EQ(panel.size(), QSize(800, 600));
}

TEST_F(RunTest, EndsThoughMoreErrorsWaitToBeShown) {
  int shown = 0;
  panel.onError = [&](const TWFerrorEvent& error) {
    ++shown;
    panel.ShowErrorDialog(error);
  };
  for (const char* text : {"a", "b", "c", "d", "e", "f", "g"}) RaiseError(text);
  QTimer closer;
  QObject::connect(&closer, &QTimer::timeout, [&] {
    // Seven errors wait and nobody answers a box, so the count has to rest at 5 until a tick finds
    // it. If it ran on to 7 between ticks, the run would not end.
    if (shown == 5) panel.close();
  });
  closer.start(10);
  EXPECT_EQ(panel.RunWindowed("Printer"), 4);
}

TEST_F(RunTest, LoginDecidesTheLevelAndShowsThePageAnew) {
  const plat::SettingOverride service("service_login", "010203040506070895395d7e8cce33b9c6daf566efd87e07");
  touch.app.AddAccount(TWFaccounts::users, "Ann", "secret", "secret", levelPowerUser);
  touch.Show("Start");
  const auto operatorIs = [&](const char* name, int level) {
    EXPECT_THAT(touch.app.login.get(),
                AllOf(Field(&TWFlogin::userName, name), Field(&TWFlogin::userLevel, level)));
  };

  // Set beforehand, so that the check for false below proves that the login at the panel clears
  // it.
  touch.app.login.with([](TWFlogin& login) { login.webLogin = true; });
  panel.Login(TWFpanel::loginAndShow, "secret");
  operatorIs("Ann", levelPowerUser);
  EXPECT_FALSE(touch.app.login.get().webLogin);
  EXPECT_EQ(touch.app.login.get().loginTime, plat::now().seconds);

  // A wrong password does not leave Ann logged in: name and level are both reset.
  panel.Login(TWFpanel::loginOnly, "wrong");
  operatorIs("", levelNone);
  panel.Login(TWFpanel::loginOnly, "open sesame");
  operatorIs("tAdmin", levelAdministrator);

  // Even after join() the operator is unchanged, because a logout from another thread takes effect
  // only when the GUI thread gets to it, in Settle().
  plat::Thread("Machine", plat::Priority::normal, [&] { panel.Login(TWFpanel::logoutAndShow); }).join();
  operatorIs("tAdmin", levelAdministrator);
  touch.Settle();
  operatorIs("", levelNone);

  const plat::SettingOverride noService("service_login", "");
  panel.Login(TWFpanel::loginOnly, "");
  operatorIs("", levelNone);
}

TEST_F(RunTest, TheLogCanBeClosedInAWindowThatIsSmallerThanTheScreen) {
  panel.SetWindowSize(1024, 768);
  UI_Post([&] {
    // Both points lie within 800 by 600, so a log laid out for the larger size set above would
    // miss them.
    for (const QPoint closer : {QPoint(700, 580), QPoint(790, 20)}) {
      panel.OverlayLogWindow();
      touch.Tap(closer.x(), closer.y());
      EXPECT_EQ(panel.childAt(200, 400), nullptr) << closer.y();
    }
    panel.close();
  });
  panel.RunWindowed("Printer");
}

TEST_F(RunTest, AnErrorBoxClosesTheLogThatCoversThePanelButNotThatOfAPage) {
  const auto isCoveredAfterBox = [&] {
    Answer([&] { panel.ErrorBox("The belt stands still", "", {"OK"}); }, [&] { touch.Tap(10000); });
    return panel.childAt(200, 400) != nullptr;
  };
  UI_Post([&] {
    panel.OverlayLogWindow();
    EXPECT_FALSE(isCoveredAfterBox());
    // This log spans x 161 to 733 and y 10 to 525, so it contains the probed point (200, 400).
    panel.ShowLogWindow(161, 10, 573, 516);
    EXPECT_TRUE(isCoveredAfterBox());
    panel.close();
  });
  panel.RunWindowed("Printer");
}

TEST_F(RunTest, ABoxOverThePageOfTheLogIsInReachAgainWhenTheLogNoLongerCoversIt) {
  UI_Post([&] {
    panel.ShowLogWindow(161, 10, 573, 516);
    const auto coverAndAnswer = [&] {
      const QWidget* const box = panel.childAt(200, 400);
      panel.OverlayLogWindow();
      EXPECT_NE(panel.childAt(200, 400), box);
      touch.Tap(790, 20);
      EXPECT_EQ(panel.childAt(200, 400), box);
      // The tap has already uncovered the box. This further call must leave it open, since the
      // next tap still has to answer it.
      panel.CloseLogOverlay();
      touch.Tap(10000);
    };
    Answer([&] { panel.ErrorBox("The belt stands still", "", {"OK"}); }, coverAndAnswer);
    panel.close();
  });
  panel.RunWindowed("Printer");
}

TEST_F(RunTest, DraggingAScrollBarIsNoSwipe) {
  static constexpr TWFdeclaration bar[] = {{.id = 157, .style = UI_SCROLLBAR, .width = 8, .height = 1}};
  const TWFpage history("History", bar);
  UI_Post([&] {
    touch.Show("History");
    TWFwidget& days = panel.Widget(157);
    days.rowsTotal = 200;
    days.rowsVisible = 1;
    // The last position: 200 rows less the 1 visible. The drag of 500 pixels to the left must
    // bring it below 100.
    days.scrollPosition = 199;
    touch.Press(700, 30);
    touch.Move(200, 30);
    touch.Release(200, 30);
    EXPECT_LT(days.scrollPosition, 100);
    EXPECT_EQ(panel.childAt(200, 400), nullptr);
    // The page is local to this test and is destroyed before the fixture's panel, so the panel has
    // to let go of it first.
    panel.DisplayPage(nullptr);
    panel.close();
  });
  panel.RunWindowed("Printer");
}

}  // namespace
