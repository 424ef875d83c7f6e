// What a touch begins has the mandate of that moment, and a command that is being prepared can be taken back.
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/touched_panel.h"
#include "frameworklib/ui/window/revocable.h"
#include "support/eventually.h"

namespace {

// Touches a page of four buttons in a panel whose clock the tests move, and checks whether the
// mandate of the running command still holds. A test puts its act into the page's `prepare` hook,
// which runs in the middle of a command, before that command is noted. What is queued there gets
// its turn while the hook sleeps, so time has to flow from another thread meanwhile. The page
// notes answers, releases and the last mandate seen. The parametrised fixtures repeat this for
// several ways of touching, for several events during the preparation, and for a held button at
// the panel or in a remote view.
constexpr int atOnceId = 100, slowId = 101, longId = 102, jogId = 103;
constexpr int takingBack = 55, otherKey = 56;  ///< commands of the machine's keys

/// As the cycle tells of it.
void PressMachinesKey(int command) {
  // A mandate of its own, in place of the one the calling code may be running under.
  const TWFmandate::Scope scope{TWFmandate()};
  TWFapp::PostPanelUpdate(command, 1);
}

/// Four buttons beside each other.
class Buttons : public TWFpage {
 public:
  using TWFpage::TWFpage;

  // The ids follow the order of the styles: 100 and 101 are plain, 102 has to be held to act, and
  // 103 is momentary, so it also tells of its release. Each is 1 wide and stands at x = 0 to 3.
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    const std::uint32_t styles[] = {0, 0, UI_HOLD_TO_SET, UI_MOMENTARY};
    for (int i = 0; i < 4; ++i) {
      target.AddControls({.id = atOnceId + i,
                          .name = "BUTTON",
                          .captions = {"B"},
                          .style = UI_BUTTON | styles[i],
                          .x = static_cast<double>(i),
                          .width = 1,
                          .height = 1});
    }
  }
  // Chooses by id how the command is carried out: slowId takes time, jogId is held, and all
  // others, the machine's keys among them, are answered at once.
  bool OnCommand(const TWFcommand& command) override {
    // Not on the command thread, so that a test can act between the touch and the work that is
    // handed over.
    if (!command.IsOnCommandThread() && beforeAnswer) beforeAnswer();
    const TWFwork work = command.id == slowId  ? TWFwork::takesTime
                         : command.id == jogId ? TWFwork::held
                                               : TWFwork::atOnce;
    return UI_CarryOut(command, work, [&] {
      if (command.IsRelease()) {
        ++releases;
      } else {
        // Before the command is noted: a hook that finds `answered` empty knows that it runs for
        // the first command.
        if (prepare) prepare();
        answered.push_back(command.id);
        // Read after the preparation, so it shows what has happened to the mandate meanwhile.
        holds = TWFmandate::Current().Holds();
      }
      return true;
    });
  }

  std::function<void()> beforeAnswer, prepare;
  std::vector<int> answered;
  // Atomic, as a command that takes time writes it from the command thread.
  std::atomic<bool> holds = false;
  int releases = 0;
};

class MandateTest : public testing::Test {
 protected:
  MandateTest() {
    // Commands that reach the panel's own handler go on to the page, so they are noted in the same
    // places.
    touch.panel.onOwnCommand = [this](const TWFcommand& command) { page.OnCommand(command); };
    touch.Show("Buttons");
  }
  /// Waits as for a washer, while the operator does that.
  void PrepareWhile(std::function<void()> act) {
    // Sets the hook for the next command; `act` runs inside it once 150 ms have passed. The result
    // is left in wasTakenBack.
    page.prepare = [this, act = std::move(act)] {
      // Besides its own control, these two commands take it back.
      const TWFrevocable revocable{takingBack, longId};
      // The panel's clock stands still by itself, and UI_Sleep would not come to its end.
      const auto time = touch.LetTimeFlow();
      UI_Sleep(150);
      act();
      // On a busy computer all the time of one sleep can pass before what was queued has its turn.
      for (int round = 0; round < 10 && TWFmandate::Current().Holds(); ++round) UI_Sleep(20);
      wasTakenBack = !TWFmandate::Current().Holds();
      // Later commands run without this wait. It stands last, as it destroys the closure that is
      // running, with its captures.
      page.prepare = nullptr;
    };
  }

  bool wasTakenBack = false;
  // Declared before the panel, so it is destroyed after it: the panel's destructor still lets go
  // of its page.
  Buttons page{"Buttons"};
  TouchedPanel touch;
};

// One way for a command to come about. The function is a plain pointer, so the lambdas capture
// nothing and get all they need as arguments.
struct Way {
  const char* name;
  /// `stop` comes between the touch and its answer.
  void (*touch)(MandateTest& test, TouchedPanel& panel, Buttons& page, const std::function<void()>& stop);

  friend void PrintTo(const Way& way, std::ostream* out) { *out << way.name; }
};
class WaysTest : public MandateTest, public testing::WithParamInterface<Way> {};

const Way ways[] = {
    {"OnTheCommandThread",
     [](MandateTest&, TouchedPanel& touch, Buttons& page, const std::function<void()>& stop) {
       // Runs when the touch has arrived but its work has not yet gone to the command thread.
       page.beforeAnswer = stop;
       touch.Tap(slowId);
       // The tap returns before the command thread is done, and the test reads the result right
       // after this.
       EXPECT_TRUE(Eventually([&] { return touch.panel.GetPendingCommand() == 0; }));
     }},
    {"AfterALongPress",
     [](MandateTest&, TouchedPanel& touch, Buttons&, const std::function<void()>& stop) {
       touch.Press(longId);
       // Within the 3 s, thus after the press but before the control acts.
       stop();
       touch.Pass(3100);
       touch.Release();
     }},
    {"FromAMachinesKey",
     [](MandateTest&, TouchedPanel& touch, Buttons&, const std::function<void()>& stop) {
       PressMachinesKey(otherKey);
       // The key's command is still queued here; Settle hands it out.
       stop();
       touch.Settle();
     }},
    {"FromARemoteView",
     [](MandateTest&, TouchedPanel& touch, Buttons&, const std::function<void()>& stop) {
       const TWFmandate::Scope scope{TWFmandate()};  // as each request from the web has it
       const QPoint place = *PlaceOfControl(atOnceId);
       UI_PostToTopWindow(TWFpointer::down, place.x(), place.y());
       stop();
       UI_PostToTopWindow(TWFpointer::up, place.x(), place.y());
       touch.Settle();
     }},
};
INSTANTIATE_TEST_SUITE_P(, WaysTest, testing::ValuesIn(ways),
                         [](const auto& info) { return std::string(info.param.name); });

// A stop does not swallow the command: it is answered all the same, but without a valid mandate.
// The answers add up over both rounds, hence 1 and then 2.
TEST_P(WaysTest, AStopEndsWhatWasTouchedBefore) {
  for (const bool stops : {true, false}) {
    GetParam().touch(*this, touch, page, [&] {
      if (stops) TWFmandate::EndAll();
    });
    ASSERT_EQ(page.answered.size(), stops ? 1U : 2U);
    EXPECT_EQ(page.holds, !stops);
  }
}

TEST_F(MandateTest, ATouchInAWindowThatOutlivesAStopHasItsOwn) {
  page.prepare = [this] {
    page.prepare = nullptr;
    Answer([&] { touch.panel.ConfirmBox("Go on?", {"Yes"}); },
           [&] {
             TWFmandate::EndAll();
             // Called directly, so it still runs under the mandate of the command that opened the
             // box, which has just ended.
             touch.panel.onOwnCommand({.id = otherKey});
             EXPECT_FALSE(page.holds) << "of the command that has opened it";
             // Joined before Settle, so that the key's command is certainly in the queue.
             std::thread(PressMachinesKey, otherKey).join();
             touch.Settle();
             EXPECT_TRUE(page.holds);
             TopWindow().EndModal(0);
           });
  };
  touch.Tap(atOnceId);
  // The first command writes `holds` once more when the box is closed, and its own mandate has
  // ended.
  EXPECT_FALSE(page.holds);
}

// Asks twice for each kind of box. First 600 ms pass after the stop, in which one kind closes by
// itself and the other waits for its answer. Then "Yes", number 1, is given right after the stop,
// and the closing kind must not let it count.
TEST_F(MandateTest, AStopClosesAQuestionThatBeginsAMovement) {
  for (const TWFatStop atStop : {TWFatStop::closes, TWFatStop::stays}) {
    int answer = 0;
    Answer(
        [&] {
          answer = touch.panel.ConfirmBox("Go on?", {"No", "Yes"}, {}, atStop);
        },
        [&] {
          TWFmandate::EndAll();
          touch.Pass(600);
          if (atStop == TWFatStop::stays) TopWindow().EndModal(1);
        });
    EXPECT_EQ(answer, atStop == TWFatStop::closes ? TWFpanel::unanswered : 1);
    Answer(
        [&] {
          answer = touch.panel.ConfirmBox("Go on?", {"No", "Yes"}, {}, atStop);
        },
        [&] {
          TWFmandate::EndAll();
          TopWindow().EndModal(1);
        });
    EXPECT_EQ(answer, atStop == TWFatStop::closes ? TWFpanel::unanswered : 1) << "answered just then";
  }
}

// Something that happens during a preparation, and whether it takes the command back.
struct Meanwhile {
  const char* name;
  bool takesBack;
  void (*act)(TouchedPanel& touch);
  // One is the prepared command itself; a second is there when the event is carried out as well.
  std::size_t answers = 1;  ///< at the end

  friend void PrintTo(const Meanwhile& one, std::ostream* out) { *out << one.name; }
};
class MeanwhileTest : public MandateTest, public testing::WithParamInterface<Meanwhile> {};

// Leaves the events in the queue instead of handing them out, so that the waiting command meets
// them in its own sleep. The control must be shown, as its place is used unchecked.
void QueueTap(TouchedPanel& touch, int id) {
  const QPoint place = *PlaceOfControl(id);
  touch.QueuePress(place.x(), place.y());
  touch.QueueRelease(place.x(), place.y());
}

/// As a browser does.
void PostTap(int id) {
  const QPoint place = *PlaceOfControl(id);
  UI_PostToTopWindow(TWFpointer::down, place.x(), place.y());
  UI_PostToTopWindow(TWFpointer::up, place.x(), place.y());
}

// A touch on another control is dropped, while a machine's key that does not stop is answered as
// well, hence the 2. The key that stops is used up by taking the command back.
const Meanwhile acts[] = {
    {"Nothing", false, [](TouchedPanel&) {}},
    {"ItsControlAgain", true, [](TouchedPanel& touch) { QueueTap(touch, atOnceId); }},
    {"AnotherControl", false, [](TouchedPanel& touch) { QueueTap(touch, slowId); }},
    {"AControlThatStops", true, [](TouchedPanel& touch) { QueueTap(touch, longId); }},
    {"ItsControlFromARemoteView", true, [](TouchedPanel&) { PostTap(atOnceId); }},
    {"AMachinesKeyThatStops", true, [](TouchedPanel&) { TWFapp::PostPanelUpdate(takingBack, 1); }},
    {"AnotherMachinesKey", false, [](TouchedPanel&) { TWFapp::PostPanelUpdate(otherKey, 1); }, 2},
};
INSTANTIATE_TEST_SUITE_P(, MeanwhileTest, testing::ValuesIn(acts),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(MeanwhileTest, ACommandThatIsPreparedIsTakenBack) {
  PrepareWhile([&] { GetParam().act(touch); });
  touch.Tap(atOnceId);
  // Gives whatever is still queued its turn, so that a surplus answer would be counted.
  for (int i = 0; i < 5; ++i) touch.Settle();
  EXPECT_EQ(wasTakenBack, GetParam().takesBack);
  EXPECT_EQ(page.answered.size(), GetParam().answers);
  EXPECT_FALSE(touch.panel.IsButtonDown());
}

// A touch on the control named by countingLater waits for the running command and is answered
// after it. The cases leave this out one condition at a time; the first has them all and gives two
// answers.
TEST_F(MandateTest, ATouchThatCountsLaterCountsUpToTheCommandsEnd) {
  struct Case {
    const char* name;
    int touched = slowId;
    bool isRevocable = true, stops = false;
    std::size_t answers = 2;
  };
  const Case cases[] = {{"counts"},
                        {"another control", longId, true, false, 1},
                        {"its own control", atOnceId, true, false, 1},
                        {"of a command that takes no touches", slowId, false, false, 1},
                        {"before a stop", slowId, true, true, 1}};
  touch.panel.countingLater = slowId;
  for (const bool isRemote : {false, true}) {
    for (const Case& one : cases) {
      page.answered.clear();
      page.prepare = [&] {
        if (!page.answered.empty()) return;  // the touch that is made below
        // Optional, so that one case can run without anything that takes touches.
        std::optional<TWFrevocable> revocable;
        if (one.isRevocable) revocable.emplace();
        touch.clock.advance_ms(150);  // the command does not look at the input any more
        isRemote ? PostTap(one.touched) : QueueTap(touch, one.touched);
        // The touch is then a little older than the stop or the command's end.
        touch.clock.advance_ms(1);
        if (one.stops) TWFmandate::EndAll();
      };
      touch.Tap(atOnceId);
      for (int i = 0; i < 5; ++i) touch.Settle();
      // The touch that counted goes to slowId, whose work is done on the command thread.
      EXPECT_TRUE(Eventually([&] { return touch.panel.GetPendingCommand() == 0; }));
      EXPECT_EQ(page.answered.size(), one.answers) << one.name << (isRemote ? ", in a remote view" : "");
    }
  }
}

TEST_F(MandateTest, ARealPointerTakesACommandBackToo) {
  if (TWFdisplay::IsInMemory()) GTEST_SKIP() << "there is no pointer in memory";
  PrepareWhile([&] {
    const QPoint at = touch.panel.mapToGlobal(*PlaceOfControl(atOnceId));
    const std::string click =
        "xdotool mousemove " + std::to_string(at.x()) + " " + std::to_string(at.y()) + " click 1";
    EXPECT_EQ(std::system(click.c_str()), 0);
    // Real time, as the display knows nothing of the test's clock.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // until the display has told of it
    for (int round = 0; round < 10; ++round) UI_Sleep(10);
  });
  touch.Tap(atOnceId);
  for (int i = 0; i < 5; ++i) touch.Settle();
  EXPECT_TRUE(wasTakenBack);
  EXPECT_EQ(page.answered.size(), 1U) << "the press was used up";
  EXPECT_FALSE(touch.panel.IsButtonDown());
}

/// What whoever holds a button does while it prepares its movement.
class HeldArrowTest : public MandateTest, public testing::WithParamInterface<bool> {
 protected:
  static constexpr int holding = 1, other = 2;  ///< remote views

  // A touch on the arrow by whoever holds it: viewer 1 or the pointer at the panel.
  void Touch(TWFpointer event) { Touch(event, place, GetParam() ? TWFviewer(holding) : std::nullopt); }
  void Touch(TWFpointer event, QPoint at, TWFviewer viewer) {
    // Called from within a running command, whose mandate the touch must not take over.
    const TWFmandate::Scope scope{TWFmandate()};
    if (viewer) return UI_PostToTopWindow(event, at.x(), at.y(), *viewer);
    event == TWFpointer::down ? touch.QueuePress(at.x(), at.y()) : touch.QueueRelease(at.x(), at.y());
  }
  // Presses the arrow and runs `act` while its command is prepared. When it returns, the command
  // has ended and the queue has been emptied, so releases can be counted.
  void Prepare(const std::function<void(TWFrevocable&)>& act) {
    page.prepare = [this, act] {
      TWFrevocable revocable{takingBack};
      // Also fetches the picture again and again, as a remote view does that is still there.
      // Without that the view would count as gone and the button as let go.
      const std::jthread time([this](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
          touch.clock.advance_ms(5);
          if (looksOn) static_cast<void>(UI_CopyTopWindow(holding));
          std::this_thread::yield();
        }
      });
      UI_Sleep(150);
      act(revocable);
    };
    Touch(TWFpointer::down);
    for (int i = 0; i < 5; ++i) touch.Settle();
  }
  /// All that was queued has had its turn then, however quickly the time flows.
  static TWFmandate AfterAWhile() {
    for (int round = 0; round < 20; ++round) UI_Sleep(10);
    return TWFmandate::Current();
  }

  // The base class has shown the page by now, so the button has a place.
  const QPoint place = *PlaceOfControl(jogId);
  std::atomic<bool> looksOn = true;  ///< the remote view that holds the button
};
INSTANTIATE_TEST_SUITE_P(, HeldArrowTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "InARemoteView" : "AtThePanel"; });

// Letting go withdraws the mandate but does not end it: the step under way may arrive, while a
// movement whose scope stops at letting go is withdrawn.
TEST_P(HeldArrowTest, WhoeverLetsGoHasTheStepArriveAndNothingElseBegin) {
  Prepare([this](TWFrevocable& revocable) {
    const TWFmandate::Scope step;
    Touch(TWFpointer::up);
    const TWFmandate mandate = AfterAWhile();
    EXPECT_FALSE(mandate.Holds());
    EXPECT_FALSE(mandate.HasEnded());
    const TWFmandate::Scope movement(TWFletGo::stops);
    EXPECT_TRUE(TWFmandate::Current().IsWithdrawn());
    EXPECT_FALSE(revocable.IsAskedAnew());
  });
  EXPECT_EQ(page.releases, 1);
  EXPECT_FALSE(touch.panel.IsButtonDown());
}

TEST_P(HeldArrowTest, NobodyElseLetsGoOfIt) {
  Prepare([this](TWFrevocable& revocable) {
    for (const QPoint& at : {place, *PlaceOfControl(slowId)}) {
      // The other view, and whichever of the panel and the first view does not hold the button. So
      // the holder itself is not among them.
      for (const TWFviewer& viewer : {TWFviewer(other), GetParam() ? std::nullopt : TWFviewer(holding)}) {
        Touch(TWFpointer::down, at, viewer);
        Touch(TWFpointer::up, at, viewer);
      }
    }
    EXPECT_TRUE(AfterAWhile().Holds());
    EXPECT_FALSE(revocable.IsAskedAnew());
  });
  EXPECT_TRUE(touch.panel.IsButtonDown());
  // None of the four taps has begun a command of its own.
  EXPECT_EQ(page.answered.size(), 1U);
  Touch(TWFpointer::up);
  touch.Settle();
  EXPECT_EQ(page.releases, 1);
}

TEST_P(HeldArrowTest, WhoeverIsGoneHasLetGo) {
  QWidget monitor;
  touch.panel.activateWindow();
  // The panel has to be active first, or it could not lose that to the other window.
  ASSERT_TRUE(Eventually([&] { return touch.Settle(), touch.panel.isActiveWindow(); }));
  Prepare([&](TWFrevocable&) {
    // However long the button is held, the mandate stays while its holder is there.
    UI_Sleep(5000);
    EXPECT_TRUE(TWFmandate::Current().Holds());
    if (GetParam()) {
      // The view stops fetching pictures; at the panel another window becomes the active one
      // instead.
      looksOn = false;
    } else {
      monitor.show();
      monitor.activateWindow();
    }
    EXPECT_TRUE(Eventually([] { return UI_Sleep(10), !TWFmandate::Current().Holds(); }));
    EXPECT_FALSE(TWFmandate::Current().HasEnded());
  });
  EXPECT_EQ(page.releases, 1);
  EXPECT_FALSE(touch.panel.IsButtonDown());
}

TEST_P(HeldArrowTest, ThePanelsEndTakesItBack) {
  Prepare([this](TWFrevocable&) {
    // From another thread, and joined, so the request is made before the command sleeps on.
    std::thread([] { ThePanel->EndModal(0); }).join();
    EXPECT_TRUE(AfterAWhile().IsWithdrawn());
  });
}

// Release and press both arrive during the preparation, and the mandate holds again. Asking
// whether it was asked anew uses up the answer: true once, then false.
TEST_P(HeldArrowTest, WhoeverIsBackOnTheButtonHoldsIt) {
  Prepare([this](TWFrevocable& revocable) {
    const TWFmandate::Scope step;
    Touch(TWFpointer::up);
    Touch(TWFpointer::down);
    EXPECT_TRUE(AfterAWhile().Holds());
    EXPECT_TRUE(revocable.IsAskedAnew()) << "what has ended meanwhile begins again";
    EXPECT_FALSE(revocable.IsAskedAnew());
  });
  EXPECT_EQ(page.releases, 0);
  EXPECT_TRUE(touch.panel.IsButtonDown());
  Touch(TWFpointer::up);
  touch.Settle();
  EXPECT_EQ(page.releases, 1);
}

// After letting go, the same hand touches another button. That command waits until the step is
// done, and a stop or a new press of the arrow in between decides what becomes of it.
TEST_P(HeldArrowTest, ATouchThatCountsLaterLetsTheStepArriveFirst) {
  struct Given {
    int command;
    bool holds;
    bool operator==(const Given&) const = default;
  };
  std::vector<Given> given;
  touch.panel.countingLater = atOnceId;
  touch.panel.onOwnCommand = [&](const TWFcommand& command) {
    given.push_back({command.id, TWFmandate::Current().Holds()});
  };
  const auto tapOther = [this](int id) {
    const QPoint at = *PlaceOfControl(id);
    for (const TWFpointer event : {TWFpointer::down, TWFpointer::up})
      Touch(event, at, GetParam() ? TWFviewer(holding) : std::nullopt);
  };
  enum Then { nothing, stop, arrowAgain };
  for (const Then then : {nothing, stop, arrowAgain}) {
    SCOPED_TRACE(then);
    given.clear();
    Prepare([&](TWFrevocable& revocable) {
      const TWFmandate::Scope step;
      Touch(TWFpointer::up);
      tapOther(atOnceId);
      const TWFmandate mandate = AfterAWhile();
      EXPECT_FALSE(mandate.Holds());
      EXPECT_FALSE(mandate.HasEnded()) << "the step would stop half-way";
      if (then == stop) TWFmandate::EndAll();
      if (then == arrowAgain) Touch(TWFpointer::down);
      EXPECT_EQ(AfterAWhile().Holds(), then == arrowAgain);
      EXPECT_EQ(revocable.IsAskedAnew(), then == arrowAgain);
      // Nothing may be given out while the step is under way.
      EXPECT_EQ(given, std::vector<Given>());
    });
    // Without anything further the command comes with a valid mandate, after a stop with one that
    // no longer holds, and after a new press of the arrow not at all.
    const std::vector<Given> expected(then == arrowAgain ? 0 : 1, Given{atOnceId, then == nothing});
    EXPECT_EQ(given, expected);
    // In this case alone the button is still down.
    if (then == arrowAgain) Touch(TWFpointer::up);
    touch.Settle();
    EXPECT_FALSE(touch.panel.IsButtonDown());
  }
}

// Unlike letting go, the key withdraws the step itself, and pressing again does not revive it. The
// mandate holds anew once IsAskedAnew has told of the new press, so the order of these checks
// matters.
TEST_P(HeldArrowTest, AKeyThatStopsEndsTheStepToo) {
  Prepare([this](TWFrevocable& revocable) {
    TWFapp::PostPanelUpdate(takingBack, 1);
    EXPECT_TRUE(AfterAWhile().IsWithdrawn());
    Touch(TWFpointer::up);
    Touch(TWFpointer::down);
    EXPECT_TRUE(AfterAWhile().IsWithdrawn());
    EXPECT_TRUE(revocable.IsAskedAnew());
    EXPECT_TRUE(TWFmandate::Current().Holds());
  });
  EXPECT_TRUE(touch.panel.IsButtonDown());
}

TEST_F(MandateTest, AStopWhileAButtonsEndIsAwaitedEndsWhatWasTouchedMeanwhile) {
  const QPoint place = *PlaceOfControl(jogId);
  for (const bool stops : {false, true}) {
    page.answered.clear();
    touch.Press(jogId);
    // Set after the press, so the first call is that of the release. The press it queues calls the
    // hook again, as does the press of the next round; isFirst is spent by then and they do
    // nothing.
    page.beforeAnswer = [&, isFirst = true]() mutable {
      if (!std::exchange(isFirst, false)) return;
      touch.QueuePress(place.x(), place.y());
      if (stops) TWFmandate::EndAll();
      touch.clock.advance_ms(1000);
    };
    touch.Release();
    // The press made meanwhile is the second answer, unless the stop has come after it.
    EXPECT_EQ(page.answered.size(), stops ? 1U : 2U);
    // Lets go of the second press, so that the next round begins with the button up.
    touch.Release();
  }
}

TEST_F(MandateTest, AThirdTouchAsksAnew) {
  QApplication::setDoubleClickInterval(100'000);  // as for a quick hand
  page.prepare = [this] {
    page.prepare = nullptr;
    TWFrevocable revocable;
    const auto time = touch.LetTimeFlow();
    UI_Sleep(150);
    // The taps take turns: the first takes the command back, the second asks for it anew, the
    // third takes it back again. The mandate of the running command stays withdrawn throughout.
    for (const bool isAsked : {false, true, false}) {
      QueueTap(touch, atOnceId);
      for (int round = 0; round < 20; ++round) UI_Sleep(10);
      EXPECT_TRUE(TWFmandate::Current().IsWithdrawn());
      EXPECT_EQ(revocable.IsAskedAnew(), isAsked);
    }
  };
  touch.Tap(atOnceId);
  EXPECT_EQ(page.answered.size(), 1U);
}

}  // namespace
