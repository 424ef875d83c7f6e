// Whoever accepted a press gets its release, whatever happens. Held buttons move axes.
#include <gtest/gtest.h>

#include <QPointingDevice>
#include <cstdlib>
#include <memory>
#include <string>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/touched_panel.h"
#include "support/eventually.h"

namespace {

constexpr int jogId = 100;
constexpr int jogX = 50, jogY = 30;  ///< on the button

/// A page with one jog button; notes what it is told of it.
class JogPage : public TWFpage {
 public:
  using TWFpage::TWFpage;

  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    target.AddControls({.id = jogId,
                        .name = "ID_JOG",
                        .captions = {"Jog"},
                        .style = UI_BUTTON | UI_MOMENTARY,
                        .width = 1,
                        .height = 1});
  }
  // Other ids give false before UI_CarryOut is reached. Within the action the order counts:
  // beforeMoving runs ahead of the change to moving and told, so a test can hold the press open
  // there and still find told empty.
  bool OnCommand(const TWFcommand& command) override {
    return command.id == jogId && UI_CarryOut(command, TWFwork::held, [&] {
             EXPECT_EQ(GetWidget(jogId).IsPressed(), command.IsPress());
             if (command.IsPress() && beforeMoving) beforeMoving();
             moving = command.IsPress();
             told.push_back(moving);
             return true;
           });
  }

  std::function<void()> beforeMoving;
  bool moving = false;
  std::vector<bool> told;  ///< pressed, not pressed …
};

/// A window over the panel, with the jog page in it when there is one.
class Box : public TWFwnd {
 public:
  // The page must declare its controls before CreateControls, which is handed the resulting list.
  // Without a page the window has no controls and just covers the panel.
  explicit Box(JogPage* page = nullptr) : TWFwnd(&TWFpanel::Instance()) {
    if (page) {
      page->owner = this;
      page->DeclareControls(*page, false);
      PushPage(*page);
      CreateControls(page->Controls());
    }
    SetReady(true);
  }
  void OnCommand(const TWFcommand&) override {}
};

class ReleaseTest : public testing::Test {
 protected:
  void HoldJog() {
    touch.Press(jogX, jogY);
    ASSERT_EQ(page.told, std::vector{true});
    EXPECT_EQ(UI_PressedState(jogId), 1);
  }
  // told must already be {true, false} before the pointer lets go. The release sent afterwards
  // must add nothing, so a button released twice would show up as {true, false, false}.
  void ExpectReleasedOnce() {
    EXPECT_EQ(page.told, (std::vector{true, false}));
    EXPECT_EQ(UI_PressedState(jogId), 0);
    touch.Release(jogX, jogY);
    EXPECT_EQ(page.told, (std::vector{true, false})) << "the pointer's own release comes later";
    EXPECT_FALSE(touch.panel.IsButtonDown());
  }

  // Members are destroyed in reverse order, so touch goes first and the pages outlive it.
  JogPage page{"Jog"};
  TWFpage other{"Other"};
  TouchedPanel touch;
};

struct Case {
  const char* name;
  void (*happen)(TouchedPanel& touch);

  friend void PrintTo(const Case& one, std::ostream* out) { *out << one.name; }
};

class HeldButtonTest : public ReleaseTest, public testing::WithParamInterface<Case> {};

TEST_P(HeldButtonTest, IsReleasedOnce) {
  touch.Show("Jog");
  HoldJog();
  GetParam().happen(touch);
  ExpectReleasedOnce();
}

const Case cases[] = {
    {"PointerLeavesTheWindow", [](TouchedPanel& touch) { touch.Release(-500, 2000); }},
    {"ModalWindowOpens",
     [](TouchedPanel&) {
       Box box;
       // Posted ahead of RunModal, which returns once the box has ended; a line after it would
       // come too late to end it.
       UI_Post([&] { box.EndModal(0); });
       box.RunModal();
     }},
    {"AnotherPageIsShown",
     [](TouchedPanel& touch) {
       plat::Thread("Machine", plat::Priority::normal, [] { ThePanel->ShowPage("Other"); }).join();
       touch.Settle();
     }},
    {"ItsPageIsBuiltAgain", [](TouchedPanel& touch) { touch.panel.ShowPage(""); }},
    {"AllPagesAreBuiltOutOfSight",
     [](TouchedPanel& touch) {
       touch.panel.hasWebClient = true;
       touch.panel.RefreshAllPages(-1);
     }},
    {"FocusIsLost",
     [](TouchedPanel& touch) {
       touch.panel.activateWindow();
       // The panel has to be active first, or it would have no focus to lose to the monitor
       // window. The comma runs Settle on each try and then yields the condition.
       EXPECT_TRUE(Eventually([&] { return touch.Settle(), touch.panel.isActiveWindow(); }));
       QWidget monitor;
       monitor.show();
       monitor.activateWindow();
       EXPECT_TRUE(Eventually([&] { return touch.Settle(), !touch.panel.IsButtonDown(); }));
     }},
    {"ReleaseWasLost", [](TouchedPanel& touch) { touch.Move(jogX + 1, jogY, Qt::NoButton); }},
    {"TheThreadWaitsForAnotherCommand",
     [](TouchedPanel& touch) {
       const auto time = touch.LetTimeFlow();
       UI_Sleep(10);
     }},
    {"OperatorLogsOut", [](TouchedPanel& touch) { touch.panel.Login(TWFpanel::logoutAndShow); }},
};
// The names become the last part of the test's name, as in
// HeldButtonTest.IsReleasedOnce/FocusIsLost, so they must be unique and hold no spaces.
INSTANTIATE_TEST_SUITE_P(, HeldButtonTest, testing::ValuesIn(cases),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_F(ReleaseTest, ComesWhenThePointerIsUnplugged) {
  touch.Show("Jog");
  // Owned by a pointer so that the device can be destroyed while its button is still down. The
  // press is sent as a raw event because it has to name this device as its source.
  auto mouse = std::make_unique<QPointingDevice>();
  const QPointF at(jogX, jogY);
  QMouseEvent press(QEvent::MouseButtonPress, at, at, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier,
                    mouse.get());
  QCoreApplication::sendEvent(&touch.panel, &press);
  EXPECT_EQ(page.told, std::vector{true});
  mouse.reset();
  ExpectReleasedOnce();
}

TEST_F(ReleaseTest, ComesBeforeTheWindowOfTheButtonCloses) {
  touch.Show("Other");
  // The second post runs inside the modal loop of the first. It presses the button in the box and
  // then ends the box through page.owner, which the Box constructor has set.
  UI_Post([&] { Box(&page).RunModal(); });
  UI_Post([&] {
    touch.QueuePress(jogX, jogY);
    touch.Settle();
    EXPECT_EQ(page.told, std::vector{true});
    page.owner->EndModal(0);
  });
  touch.Settle();
  ExpectReleasedOnce();
}

// For 10 frames of 500 ms the pressing view keeps asking, and the button stays down over those
// 5000 ms. Then just the other view asks for 6 frames, and 3000 ms without a request from view 1
// must be enough to release it.
TEST_F(ReleaseTest, ComesWhenTheRemoteViewIsGoneThoughAnotherLooksOn) {
  constexpr int pressing = 1, other = 2;
  touch.Show("Jog");
  UI_PostToTopWindow(TWFpointer::down, jogX, jogY, pressing);
  touch.Settle();
  for (int frame = 0; frame < 10; ++frame) {
    touch.Pass(500);
    ASSERT_TRUE(UI_CopyTopWindow(pressing));
  }
  EXPECT_EQ(page.told, std::vector{true}) << "held for as long as the view asks for pictures";
  for (int frame = 0; frame < 6; ++frame) {
    touch.Pass(500);
    ASSERT_TRUE(UI_CopyTopWindow(other));
  }
  ExpectReleasedOnce();
}

TEST_F(ReleaseTest, OfARemoteButtonFindsThePageThatWasLeft) {
  touch.Show("Jog");
  const auto post = [&](int press) {
    TWFapp::PostPanelEvent(FourCC("BUTT"), jogId, press);
    touch.Settle();
  };
  post(1);
  ASSERT_EQ(page.told, std::vector{true});
  touch.panel.ShowPage("Other");
  EXPECT_EQ(page.told, (std::vector{true, false}));
  post(0);
  EXPECT_EQ(page.told, (std::vector{true, false}));
}

TEST_F(ReleaseTest, OfAPressDuringALongCommandIsNeverDropped) {
  touch.Show("Jog");
  HoldJog();
  // Runs inside command 5 while the button is held. The first release queued belongs to that hold;
  // the press and release after it are a new touch, made while the command is still running.
  touch.panel.onOwnCommand = [&](const TWFcommand&) {
    touch.QueueRelease(jogX, jogY);
    touch.QueuePress(jogX, jogY);
    touch.QueueRelease(jogX, jogY);
    touch.clock.advance_ms(1000);
  };
  touch.panel.DispatchCommand({.id = 5});
  touch.Settle();
  EXPECT_EQ(page.told, (std::vector{true, false})) << "the press meanwhile is dropped, the release is not";
  EXPECT_EQ(touch.panel.touchedInWaits, std::vector{jogId}) << "the press may stop what runs";
  touch.Press(jogX, jogY);
  EXPECT_EQ(page.told.size(), 3U) << "and the next press counts";
}

TEST_F(ReleaseTest, OfARealPointerComesWhenAWaitEnds) {
  if (TWFdisplay::IsInMemory()) GTEST_SKIP() << "there is no pointer in memory";
  touch.Show("Jog");
  const auto use = [](const std::string& what) { EXPECT_EQ(std::system(("xdotool " + what).c_str()), 0); };
  page.beforeMoving = [&] {
    // Declared before hand, whose destructor joins the thread, so the event still exists when the
    // thread sets it.
    plat::Event done;
    const std::jthread hand([&] {
      use("mouseup 1");
      // Until the display has told of it, and the wait has had its turn.
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
      done.set();
    });
    EXPECT_TRUE(UI_Wait(done, plat::forever));
    EXPECT_TRUE(page.told.empty());
  };
  const QPoint at = touch.panel.mapToGlobal(QPoint(jogX, jogY));
  use("mousemove " + std::to_string(at.x()) + " " + std::to_string(at.y()) + " mousedown 1");
  EXPECT_TRUE(Eventually([&] { return touch.Settle(), !page.told.empty(); }));
  EXPECT_TRUE(Eventually([&] { return touch.Settle(), !touch.panel.IsButtonDown(); }));
  EXPECT_EQ(page.told, (std::vector{true, false}));
}

TEST_F(ReleaseTest, APressDuringALongCommandReachesNoWindowThatItOpens) {
  touch.Show("Jog");
  struct Question : Box {
    using Box::Box;
    void OnButtonDown(int, int, int) override { ++presses; }
    int presses = 0;
  };
  touch.panel.onOwnCommand = [&](const TWFcommand&) {
    touch.QueuePress(400, 300);
    touch.QueueRelease(400, 300);
    touch.clock.advance_ms(1000);
    Question question;
    // Fires in the loop of RunModal. By then the touch queued before the question opened has had
    // its chance, and presses must still be 0; the tap made afterwards counts as 1.
    QTimer::singleShot(0, [&] {
      touch.Settle();
      EXPECT_EQ(question.presses, 0) << "nobody had seen it";
      touch.Tap(400, 300);
      EXPECT_EQ(question.presses, 1);
      question.EndModal(0);
    });
    question.RunModal();
  };
  touch.panel.DispatchCommand({.id = 5});
}

TEST_F(ReleaseTest, RemotePressesDuringALongCommandAreDropped) {
  touch.Show("Jog");
  touch.panel.onOwnCommand = [&](const TWFcommand&) {
    for (int tap = 0; tap < 5; ++tap) {
      UI_PostToTopWindow(TWFpointer::down, jogX, jogY);
      UI_PostToTopWindow(TWFpointer::up, jogX, jogY);
    }
    touch.clock.advance_ms(1000);
  };
  touch.panel.DispatchCommand({.id = 5});
  for (int i = 0; i < 5; ++i) touch.Settle();
  EXPECT_TRUE(page.told.empty());
  EXPECT_EQ(touch.panel.touchedInWaits, std::vector(5, jogId)) << "each press may stop what runs";
}

TEST_F(ReleaseTest, ComesAgainWhenItWentOutDuringThePressesOwnCommand) {
  const std::function<void()> preludes[] = {
      [] { ThePanel->ShowPage(""); },
      [] { ThePanel->ShowPage("Other"); },
      [] {
        Box box;
        QTimer::singleShot(0, [&] { box.EndModal(0); });
        box.RunModal();
      },
  };
  for (const auto& prelude : preludes) {
    touch.Show("Jog");
    // Each prelude can set off the release while the press is still in OnCommand. The press then
    // goes on to set moving to true, so another release has to follow; the test therefore looks at
    // the final state and not at the number of entries in told.
    page.beforeMoving = prelude;
    touch.Tap(jogX, jogY);
    EXPECT_FALSE(page.moving) << &prelude - preludes;
  }
}

// Unlike in TheThreadWaitsForAnotherCommand, the wait here belongs to the press's own command.
// HoldJog therefore still finds {true}, and the release comes when the pointer lets go.
TEST_F(ReleaseTest, WaitsForTheWaitsOfThePressesOwnCommand) {
  touch.Show("Jog");
  page.beforeMoving = [&] {
    const auto time = touch.LetTimeFlow();
    UI_Sleep(10);
  };
  HoldJog();
  touch.Release(jogX, jogY);
  EXPECT_EQ(page.told, (std::vector{true, false}));
}

TEST_F(ReleaseTest, IsNotLostToTheCommandThread) {
  // The mistake of a page that takes its jog for a long command.
  struct SlowJog : JogPage {
    using JogPage::JogPage;
    bool OnCommand(const TWFcommand& command) override {
      return UI_CarryOut(command, TWFwork::takesTime, [&] { return started = true; });
    }
    std::atomic<bool> started = false;
  } slow("Slow");
  touch.Show("Slow");
  touch.Tap(jogX, jogY);
  EXPECT_TRUE(Eventually([&] { return touch.panel.GetPendingCommand() == 0; }));
  EXPECT_FALSE(slow.started) << "nothing would have stopped it";
  // slow is destroyed at the end of this body, before the fixture's panel, so the panel must stop
  // showing it first.
  touch.panel.DisplayPage(nullptr);
}

}  // namespace
