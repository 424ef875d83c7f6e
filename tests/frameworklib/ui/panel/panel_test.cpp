/*
 * Drives the whole panel through touches, posted events and a test clock: layout of controls,
 * refresh and blinking, long commands, modal boxes, errors, timers and calls from other threads.
 * Show brings a page up, Pass lets time go by, and Settle lets the panel handle what is queued. A
 * sample page supplies a button whose command blocks between two events, so a test can look at the
 * panel while the command runs. Pages created inside a test are taken off the panel before they go
 * out of scope.
 */
#include "frameworklib/ui/panel/panel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QPaintEvent>
#include <optional>
#include <set>
#include <thread>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/touched_panel.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "support/eventually.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr int startId = 100;
constexpr int lampId = 101;
constexpr int clockId = 102;

/// A whole page, as operators' pages are written.
class MixerPage : public TWFpage {
 public:
  MixerPage() : TWFpage("Mixer") {}

  void DeclareControls(TWFpage& target, bool) override {
    // Declaring starts from an empty list, so doing it again does not add the controls twice.
    ClearControls();
    target.AddControls({.id = startId,
                        .name = "ID_START",
                        .captions = {"Start"},
                        .style = UI_BUTTON | UI_CENTER,
                        .width = 2,
                        .height = 1});
    target.AddControls({.id = lampId,
                        .name = "ID_LAMP",
                        .captions = {"Runs"},
                        .style = UI_LED | UI_BLINK,
                        .x = 2,
                        .width = 1,
                        .height = 1});
    target.AddControls({.id = clockId,
                        .name = "ID_CLOCK",
                        .captions = {"0"},
                        .style = UI_LABEL,
                        .x = 3,
                        .width = 1,
                        .height = 1});
  }
  void Refresh(bool timerTick) override {
    if (timerTick) ++ticks;
    GetWidget(clockId).SetText("%d", shownValue.load());
  }
  bool OnCommand(const TWFcommand& command) override {
    if (command.id != startId) return false;
    // The first call comes from the touch and passes the command on. ExecuteAsync returns 0 when
    // it was accepted, and OnCommand then runs a second time on the command thread. There it
    // reports its start and blocks until the test sets finish.
    if (!command.IsOnCommandThread()) return ThePanel->ExecuteAsync(startId) == 0;
    started.set();
    finish.wait();
    ++runs;
    return true;
  }

  int ticks = 0;
  std::atomic<int> shownValue = 0;
  std::atomic<int> runs = 0;
  plat::Event started, finish;
};

struct PaintWatch : QObject {
  // Atomic because other threads wait for it while the GUI thread handles the paint event.
  std::atomic<bool> any = false;
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() == QEvent::Paint) any = true;
    // Returning false lets the event go on to the panel, so watching does not stop the painting.
    return false;
  }
};

class PanelTest : public testing::Test {
 protected:
  // The pages are created before the panel in touch and outlive it.
  MixerPage page;
  TWFpage other{"Other"};
  TouchedPanel touch;
  NotingPanel& panel = touch.panel;
};

TEST_F(PanelTest, PlacesControlsInGridUnits) {
  const auto position = [&](double x, double y) {
    const auto [px, py] = panel.ComputePosition(x, y);
    return std::pair(px, py);
  };
  const auto size = [&](double w, double h) {
    const auto [pw, ph] = panel.ComputeSize(w, h);
    return std::pair(pw, ph);
  };
  // The grid starts at (4, 5) with steps of 99 by 59, so unit (1, 1) lies at (103, 64). A size of
  // 0 counts as one unit, and 1.5 units are cut to 148.
  EXPECT_EQ(position(0, 0), std::pair(4, 5));
  EXPECT_EQ(position(1, 1), std::pair(103, 64));
  EXPECT_EQ(size(1, 1), std::pair(99, 59));
  EXPECT_EQ(size(0, 0), std::pair(99, 59));
  // From 4096 on, a number means pixels: 4096 + 20 is a height of 20.
  EXPECT_EQ(size(1.5, 4096 + 20), std::pair(148, 20));
  panel.SetGrid(10, 20, 0, 0);
  // Pixels are added to the grid's origin alone, 10 + 250 and 20 + 20, while grid units also get
  // the margin, as the 25 below shows: 20 + 5.
  EXPECT_EQ(position(4096 + 250, 4096 + 20), std::pair(260, 40));
  panel.SetLastPlaced(300, 40);
  // An x of -1 takes over the x of the control placed last.
  EXPECT_EQ(position(-1, 0), std::pair(300, 25));
}

TEST_F(PanelTest, RefreshesAndBlinksEveryHalfSecond) {
  touch.Show("Mixer");
  std::vector<bool> dark;
  for (int i = 0; i < 4; ++i) {
    touch.Pass(500);
    dark.push_back(panel.Widget(lampId).blinkOff);
  }
  EXPECT_EQ(page.ticks, 4);
  EXPECT_EQ(panel.RefreshTicks(), 4U);
  // The blink may start in either phase, but it has to change with every half second.
  EXPECT_THAT(dark,
              testing::AnyOf(ElementsAre(true, false, true, false), ElementsAre(false, true, false, true)));

  panel.SetBlink(false, {lampId});
  // Ending the blink has to bring the lamp back at once, also when it was dark at that moment.
  EXPECT_FALSE(panel.Widget(lampId).blinkOff);
  touch.Pass(500);
  EXPECT_FALSE(panel.Widget(lampId).blinkOff);
  panel.ShowPage("Other");
  touch.Pass(500);
  // The fifth tick came before the change of page, and the half second after it adds none.
  EXPECT_EQ(page.ticks, 5) << "a page that is not shown rests";
}

TEST_F(PanelTest, RunsALongCommandWhileItsButtonLooksBusy) {
  touch.Show("Mixer");
  touch.Tap(100, 30);
  page.started.wait();
  EXPECT_EQ(panel.GetPendingCommand(), startId);
  std::set<int> looks;
  // The set collects different busy looks. Two of them mean that the button is animated and not
  // merely marked.
  EXPECT_TRUE(
      touch.PassUntil([&] { return looks.insert(panel.Widget(startId).busyLook), looks.size() == 2; }));

  touch.Tap(100, 30);
  EXPECT_THAT(panel.buttonDowns, ElementsAre(0, 1)) << "no widget answers meanwhile";
  // This asks for the same button through the event queue instead of a touch. Both ways have to
  // reach the code that may stop a running command.
  TWFapp::PostPanelEvent(FourCC("BUTT"), startId, 1);
  touch.Settle();
  EXPECT_THAT(panel.touchedInWaits, ElementsAre(startId, startId)) << "either touch may stop what runs";
  // The lock is set while the command still runs. Its end lifts the panel's own lock but must
  // leave this one.
  panel.EnableInput(false);
  page.finish.set();
  EXPECT_TRUE(touch.PassUntil([&] { return panel.Widget(startId).busyLook == 0; }));
  EXPECT_FALSE(panel.IsInputEnabled()) << "the machine's own lock stays";
  panel.EnableInput(true);
  EXPECT_TRUE(panel.IsInputEnabled());
  EXPECT_EQ(page.runs, 1);
  EXPECT_EQ(panel.GetPendingCommand(), 0);
}

TEST_F(PanelTest, DropsACommandThatAnotherHoldsUp) {
  touch.Show("Mixer");
  EXPECT_EQ(panel.ExecuteAsync(startId, {.looksBusy = false}), 0);
  page.started.wait();
  {
    // The command thread is held by startId, so the second command waits until time runs out, and
    // the result names the one in its way. The time flows just inside this block, because the
    // thread is joined at its end.
    const std::jthread time = touch.LetTimeFlow();
    EXPECT_EQ(panel.ExecuteAsync(7, {.looksBusy = false}), startId);
  }
  page.finish.set();
  EXPECT_TRUE(Eventually([&] { return panel.GetPendingCommand() == 0; }));
}

TEST_F(PanelTest, TakesLayoutOverridesFromThePagesFile) {
  // The number in the first line does not have to match, here it is -7. The broken line is
  // skipped, and the line for a control that the page does not have is kept and saved again.
  touch.folder.write("Skins/Default/Layout/Mixer.pld",
                     "-7\n"
                     "ID_START (100) 4200 4150 4250 4130 UI_FONT_BIG|UI_RIGHT\n"
                     "ID_LAMP (101) 1 2 broken\n"
                     "ID_GONE 1 2 3 4 UI_LEFT\n"
                     "ID_CLOCK (102) 5 5 1 1 UI_FONT_TINY|UI_LEFT|UI_BLINK\n");
  page.LoadLayout();
  touch.Show("Mixer");
  const TWFwidget& start = panel.Widget(startId);
  // Numbers from 4096 on are pixels, so 4200 is 104 and 4250 is 154.
  EXPECT_EQ(std::tuple(start.x, start.y, start.width, start.height), std::tuple(104, 54, 154, 34));
  // The override replaces font and alignment, so UI_CENTER gives way to UI_RIGHT, but the kind of
  // control stays UI_BUTTON.
  EXPECT_EQ(start.style, UI_BUTTON | UI_FONT_BIG | UI_RIGHT);
  EXPECT_EQ(panel.Widget(clockId).style, UI_LABEL | UI_FONT_TINY | UI_LEFT | UI_BLINK);

  page.RemoveLayoutOverride(clockId);
  page.SetLayoutOverride(lampId, 4, 5, 6, 7, UI_CENTER | UI_BLINK);
  EXPECT_TRUE(page.SaveLayout());
  // Saving writes the true count first, names the default font where none was given, and puts the
  // newly added override last.
  EXPECT_EQ(touch.folder.read("Skins/Default/Layout/Mixer.pld"),
            "3\n"
            "ID_START (100) 4200 4150 4250 4130 UI_FONT_BIG|UI_RIGHT\n"
            "ID_GONE 1 2 3 4 UI_FONT_DEFAULT|UI_LEFT\n"
            "ID_LAMP (101) 4 5 6 7 UI_FONT_DEFAULT|UI_CENTER|UI_BLINK\n");
}

TEST_F(PanelTest, ALayoutMakesNoControlLargerThanThePanel) {
  touch.Show("Mixer");
  const auto size = [&] { return std::pair(panel.Widget(startId).width, panel.Widget(startId).height); };
  const auto declared = size();
  // In pixels, 4897 is a width of 801, one more than the panel has, so the declared size stays.
  // 4896 by 4696 is 800 by 600 and just fits. One bad number, like the 2065 grid units, rejects
  // the width and the height together.
  const std::pair<std::string, std::pair<int, int>> cases[] = {
      {"4850 2065", declared}, {"4897 1", declared}, {"-3000 -3000", declared}, {"4896 4696", {800, 600}}};
  for (const auto& [numbers, expected] : cases) {
    touch.folder.write("Skins/Default/Layout/Mixer.pld",
                       "1\nID_START (100) 4096 4096 " + numbers + " UI_LEFT\n");
    page.LoadLayout();
    panel.DisplayPage(&page);
    EXPECT_EQ(size(), expected) << numbers;
  }
}

constexpr TWFdeclaration menu[] = {{.id = 7, .x = 1, .y = 1, .width = 1, .height = 1, .name = "BACK"}};
constexpr TWFdeclaration keys[] = {
    {.id = 100, .count = 3, .style = UI_BUTTON, .stepX = 1, .x = 0.5, .name = "KEY", .caption = "A|B"},
    {.id = 7, .x = 2, .y = 3, .include = menu},
};

TEST_F(PanelTest, BuildsPagesOfConstantTables) {
  TWFpage table("Table", keys);
  touch.Show("Table");
  std::vector<std::string> controls;
  for (const TWFcontrol& one : table.Controls()) {
    controls.push_back(one.name + ":" + one.caption + ":" + std::to_string(one.id) + "@" +
                       std::to_string(static_cast<int>(one.x * 10)) + "," +
                       std::to_string(static_cast<int>(one.y)));
  }
  EXPECT_THAT(controls, ElementsAre("KEY:A:100@5,0", "KEY+1:B:101@15,0", "KEY+2::102@25,0", "BACK::7@30,4"));
  EXPECT_EQ(panel.Widget(7).State(), 1) << "the included table's own place is shown selected";
  // The page is a local object, so the panel has to let go of it before it is destroyed.
  panel.DisplayPage(nullptr);
}

TEST_F(PanelTest, ShowsTextsOfOtherThreadsBesideAWindowThatCoversAPart) {
  touch.Show("Mixer");
  QWidget log(&panel);
  log.setAttribute(Qt::WA_OpaquePaintEvent);
  // Covers x from 0 to 249. The start button ends near 202 and is hidden completely, while the
  // clock begins at 301 and stays in view.
  log.setGeometry(0, 0, 250, 600);
  log.show();
  touch.Settle();
  struct Paints : QObject {
    QRegion painted;
    bool eventFilter(QObject*, QEvent* event) override {
      if (event->type() == QEvent::Paint) painted |= static_cast<QPaintEvent*>(event)->region();
      return false;
    }
  } paints;
  panel.installEventFilter(&paints);
  const auto write = [&](int id) {
    // The text is set on another thread, which is joined first. Settle then gives the GUI thread
    // the chance to paint it.
    plat::Thread("Command", plat::Priority::normal, [&] { panel.Widget(id).SetText("new"); }).join();
    touch.Settle();
  };
  write(startId);
  EXPECT_TRUE(paints.painted.isEmpty());
  write(clockId);
  EXPECT_TRUE(paints.painted.contains(QPoint(panel.Widget(clockId).x + 5, 30)));
}

TEST_F(PanelTest, OffersCommandsToTheEmbeddedMenuToo) {
  struct Menu : TWFpage {
    using TWFpage::TWFpage;
    void DeclareControls(TWFpage& target, bool) override {
      ClearControls();
      target.AddControlsCopy({.id = 20,
                              .name = "ID_BACK",
                              .captions = {"Back", "Help"},
                              .style = UI_BUTTON,
                              .width = 1,
                              .height = 1,
                              .count = 2,
                              .stepX = 1});
    }
    // The id is compared first, so the counter grows for the menu's own button and no other.
    bool OnCommand(const TWFcommand& command) override { return command.id == 20 && ++commands > 0; }
    int commands = 0;
  } menu("Menu");
  struct Settings : TWFpage {
    using TWFpage::TWFpage;
    void DeclareControls(TWFpage& target, bool) override {
      ClearControls();
      // Puts the menu's controls into this page while they still belong to the menu. A touch on
      // Back therefore reaches the menu's OnCommand.
      EmbedPage("Menu", 20);
      target.AddControls({.id = 22,
                          .name = "ID_OWN",
                          .captions = {"Own"},
                          .style = UI_BUTTON,
                          .y = 1,
                          .width = 1,
                          .height = 1});
    }
  } settings("Settings");

  touch.Show("Settings");
  EXPECT_THAT(panel.Pages(), ElementsAre(&settings, &menu));
  EXPECT_EQ(panel.Widget(20).ownerPage, &menu);
  EXPECT_EQ(panel.Widget(20).name + " " + panel.Widget(21).name + " " + panel.Widget(22).name,
            "ID_BACK ID_BACK+1 ID_OWN (22)");
  EXPECT_EQ(panel.Widget(22).ownerPage, &settings);
  touch.Tap(50, 30);
  EXPECT_EQ(menu.commands, 1);
  panel.DisplayPage(nullptr);
}

TEST_F(PanelTest, KeepsHiddenPagesUpToDateForAWebClient) {
  touch.Show("Other");
  touch.Pass(1000);
  EXPECT_EQ(page.ticks, 0);
  // With a web client, pages that are not shown are refreshed at the timer's pace as well, while
  // the page on the screen stays the same.
  panel.hasWebClient = true;
  panel.RefreshAllPages(-1);
  page.shownValue = 42;
  touch.Pass(1000);
  EXPECT_EQ(page.ticks, 2);
  EXPECT_EQ(panel.GetCurrentPage(), &other);

  TWFpage printing("RemoteModePage");
  panel.ShowPage("RemoteModePage");
  touch.Pass(1000);
  EXPECT_EQ(page.ticks, 2) << "not while the machine prints";
  panel.DisplayPage(nullptr);
}

TEST_F(PanelTest, DrawsNothingWhenNothingChanged) {
  struct Paints : QObject {
    int count = 0;
    bool eventFilter(QObject*, QEvent* event) override {
      // Update requests count too, since they already cost a pass over the window even when
      // nothing is painted.
      count += event->type() == QEvent::Paint || event->type() == QEvent::UpdateRequest;
      return false;
    }
  } paints;
  touch.Show("Mixer");
  // The blinking lamp would be redrawn every half second and hide what is tested here.
  panel.SetBlink(false, {lampId});
  touch.Settle();
  panel.installEventFilter(&paints);
  touch.Pass(2000);
  EXPECT_EQ(paints.count, 0);
  page.shownValue = 1;
  touch.Pass(500);
  EXPECT_GT(paints.count, 0);
}

TEST_F(PanelTest, TellsSinglePressesFromDoubleOnes) {
  touch.Show("Other");
  touch.Pass(1000);
  // The second touch comes 150 ms after the first and makes the double click. The third also
  // follows after 150 ms but begins anew, and 200 ms are too long for a pair, which leaves four
  // single presses.
  for (const int pause : {0, 150, 150, 200, 200}) {
    if (pause > 0) touch.clock.advance_ms(pause);
    touch.Tap(400, 400);
  }
  EXPECT_EQ(panel.doubleClicks, 1);
  EXPECT_THAT(panel.buttonDowns, ElementsAre(1, 1, 1, 1));
}

TEST_F(PanelTest, UserTimersCountDown) {
  panel.show();
  panel.StartTimer(672, 100, 3);
  panel.StartTimer(704, 100, 3);
  // A second has room for ten intervals of 100 ms, but the count of 3 ends the timer. Timer 704
  // with the same settings is not reported to the page.
  touch.Pass(1000);
  EXPECT_THAT(panel.userTimers, ElementsAre(672, 672, 672));
}

TEST_F(PanelTest, ShowsTextsWhileItWaitsButHandsOutNothingElse) {
  touch.Show("Mixer");
  PaintWatch paints;
  panel.installEventFilter(&paints);
  bool served = false;
  plat::Event done;
  std::jthread machine([&] {
    // Posted work stays queued while UI_Wait blocks. The text still has to be painted, although
    // neither the posted call nor the timer's refresh is served.
    UI_Post([&] { served = true; });
    touch.clock.advance_ms(2000);
    panel.Widget(clockId).ShowText("busy");
    EXPECT_TRUE(Eventually([&] { return paints.any.load(); }));
    done.set();
  });
  EXPECT_TRUE(UI_Wait(done, -1));
  EXPECT_FALSE(served);
  EXPECT_EQ(page.ticks, 0);
  touch.Settle();
  EXPECT_TRUE(served);

  plat::Event never;
  const std::jthread time = touch.LetTimeFlow();
  // The event is not set, so the wait has to end through the clock, which needs the thread above
  // to move it.
  EXPECT_FALSE(UI_Wait(never, 50));
}

struct Box : TWFwnd {
  // A box counts as open from its construction to its destruction, even without being run. Any
  // command that reaches it ends its modal loop with the command's id.
  Box() : TWFwnd(&TWFpanel::Instance()) { TWFpanel::Instance().AddModalBox(*this); }
  ~Box() override { TWFpanel::Instance().RemoveModalBox(*this); }
  void OnCommand(const TWFcommand& command) override { EndModal(command.id); }
};

TEST_F(PanelTest, ErrorsWaitForAFreeBox) {
  std::vector<std::string> shown;
  panel.onError = [&](const TWFerrorEvent& error) { shown.push_back(error.text); };
  std::vector<std::unique_ptr<Box>> questions;
  // Five boxes are the limit, so the errors stay in the queue until one box is gone. The handler
  // here opens none itself, so both are then shown in turn.
  for (int i = 0; i < 5; ++i) questions.push_back(std::make_unique<Box>());
  RaiseError("a");
  RaiseError("b");
  touch.Settle();
  EXPECT_THAT(shown, IsEmpty());
  questions.pop_back();
  touch.Settle();
  EXPECT_THAT(shown, ElementsAre("a", "b"));
}

TEST_F(PanelTest, ShowsARepeatingErrorOnceAndNestsFiveBoxes) {
  std::vector<std::string> shown;
  std::size_t open = 0, mostOpen = 0;
  panel.onError = [&](const TWFerrorEvent& error) {
    shown.push_back(error.text);
    // The handler runs a modal box, in whose loop the next error arrives, so the handlers nest.
    // The count must stop at five although seven errors wait.
    mostOpen = std::max(mostOpen, ++open);
    Box().RunModal();
    --open;
  };
  panel.show();
  for (int round = 0; round < 3; ++round) {
    // Of the 21 errors raised, seven texts differ, and each of them may appear once.
    for (const char* text : {"a", "b", "c", "d", "e", "f", "g"}) RaiseError(text);
  }
  // Whoever is topmost is closed from outside until all are gone.
  std::function<void()> close = [&] {
    if (shown.size() == 7 && open == 0) return;
    // The event goes to the topmost box and ends it. The function then posts itself again, until
    // the seven texts are shown and no box is open.
    TWFapp::PostPanelEvent(FourCC("COMM"), 1, 0);
    UI_Post(close);
  };
  QTimer::singleShot(0, [&] { UI_Post(close); });
  EXPECT_TRUE(Eventually([&] { return TouchedPanel::Settle(), shown.size() == 7 && open == 0; }));
  EXPECT_THAT(shown, ElementsAre("a", "b", "c", "d", "e", "f", "g"));
  EXPECT_EQ(mostOpen, 5U);
}

TEST_F(PanelTest, ServesUpdatesOfItsControls) {
  std::vector<std::pair<int, int>> commands;
  panel.onOwnCommand = [&](const TWFcommand& command) { commands.emplace_back(command.id, command.param); };
  touch.Show("Mixer");
  // An update for window -1 names a control: a known one becomes a command with its id, an unknown
  // one is dropped. Other numbers pass through as id and parameter.
  TWFapp::PostPanelUpdate(-1, clockId);
  TWFapp::PostPanelUpdate(-1, 999'999);
  TWFapp::PostPanelUpdate(55, 3);
  touch.Settle();
  EXPECT_THAT(commands, ElementsAre(std::pair(clockId, 0), std::pair(55, 3)));
}

TEST_F(PanelTest, AHiddenPageReachesOnlyItsOwnWidgets) {
  constexpr int ownId = 110;
  struct Hidden : TWFpage {
    using TWFpage::TWFpage;
    void DeclareControls(TWFpage& target, bool) override {
      ClearControls();
      target.AddControls({.id = startId,
                          .name = "ID_SHARED",
                          .captions = {"Stop"},
                          .style = UI_BUTTON,
                          .width = 1,
                          .height = 1});
      target.AddControls({.id = ownId, .name = "ID_OWN", .style = UI_LABEL, .x = 1, .width = 1, .height = 1});
    }
    void Refresh(bool) override {
      // The hidden page uses an id that the visible page has too. Its changes must reach its own
      // label, while the visible Start button keeps caption, state and look.
      for (const int id : {startId, ownId}) {
        GetWidget(id).SetText("%d", value);
        ThePanel->Widget(id).SetState(value);
        ThePanel->EnableControls(value == 0, {id});
        ThePanel->SetBlink(value != 0, {id});
      }
    }
    int value = 0;
  } hidden("Hidden");
  touch.Show("Mixer");
  panel.hasWebClient = true;
  panel.RefreshAllPages(-1);
  hidden.value = 1;
  // One refresh of the hidden page is enough to carry the value of 1 into its controls.
  touch.Pass(500);

  const auto look = [&](int id) {
    const TWFwidget& widget = panel.Widget(id);
    return std::tuple(widget.GetCaption(), widget.State(), widget.IsEnabled(),
                      (widget.style & UI_BLINK) != 0);
  };
  EXPECT_EQ(look(startId), std::tuple("Start", 0, true, false));
  EXPECT_EQ(look(ownId), std::tuple("1", 1, false, true));
}

TEST_F(PanelTest, AControlThatStopsBlinkingStaysInSight) {
  constexpr int rounds = 300;
  touch.Show("Mixer");
  std::atomic<int> blinking = 0;
  const std::jthread command([&] {
    // Each round lets one thread end the blinking while the other runs a blink step. The counter
    // makes them start together and holds this thread until the other is done. 300 rounds give the
    // two many chances to overlap in different ways.
    for (int round = 1; round <= rounds; ++round) {
      while (blinking != round) std::this_thread::yield();
      panel.SetBlink(false, {clockId});
      blinking = 0;
    }
  });
  int dark = 0;
  for (int round = 1; round <= rounds; ++round) {
    panel.SetBlink(true, {clockId});
    blinking = round;
    panel.RefreshPages(true);
    while (blinking != 0) std::this_thread::yield();
    // Whatever the order was, a control that no longer blinks must not be left dark.
    dark += panel.Widget(clockId).blinkOff;
  }
  EXPECT_EQ(dark, 0);
}

TEST_F(PanelTest, EachKindOfWorkIsToldOfWhatIsMeantForIt) {
  using enum TWFcommand::Cause;
  const auto runsFor = [&](TWFwork work) {
    std::vector<TWFcommand::Cause> causes;
    for (const auto cause : {given, pressed, released, handedOver}) {
      // The work notes the cause it ran for and returns true, which marks the command as handled.
      UI_CarryOut({.id = 7, .cause = cause}, work, [&] { return causes.push_back(cause), true; });
    }
    return causes;
  };
  EXPECT_THAT(runsFor(TWFwork::atOnce), ElementsAre(given, pressed));
  EXPECT_THAT(runsFor(TWFwork::held), ElementsAre(given, pressed, released));
  // Work that takes time does not run in the call of a touch, but when the command comes back on
  // the thread it was handed to.
  EXPECT_THAT(runsFor(TWFwork::takesTime), ElementsAre(handedOver));
  EXPECT_FALSE(UI_CarryOut({.id = 7}, TWFwork::atOnce, [] { return false; })) << "not mine";
  // Commands handed over above may still be running, so the test waits for them before the panel
  // goes.
  EXPECT_TRUE(Eventually([&] { return panel.GetPendingCommand() == 0; }));
}

TEST_F(PanelTest, SkipsControlsWhoseIdsItCannotServe) {
  static constexpr TWFdeclaration controls[] = {
      {.id = 5, .name = "FIRST", .caption = "first"},
      {.id = 5, .name = "SECOND", .caption = "second"},
      {.id = 2047, .count = 2, .name = "LAST"},
      {.count = 2, .style = UI_GROUP},
  };
  const TWFpage faulty("Faulty", controls);
  const TWFlogger& logger = TWFlogger::Instance();
  // Taken before the page is shown, so just the lines written by building it are compared.
  auto number = logger.LineCount();
  panel.ShowPage("Faulty");
  std::vector<std::string> lines;
  for (TWFlogLine line; number < logger.LineCount() && logger.ReadLine(number, line); ++number) {
    lines.emplace_back(line.text);
  }
  EXPECT_THAT(lines, ElementsAre(testing::EndsWith("'SECOND' of page 'Faulty', id 5 is declared twice"),
                                 testing::EndsWith("'LAST+1' of page 'Faulty', id 2048 is out of range")));
  EXPECT_EQ(panel.Widget(5).GetCaption(), "first");
  EXPECT_TRUE(panel.Widget(2047).IsVisible());
  EXPECT_EQ(panel.Widget(2048).id, 0);
  panel.DisplayPage(nullptr);
}

TEST_F(PanelTest, AppendsAndRenamesControls) {
  static constexpr TWFdeclaration more[] = {{.id = 9, .name = "MORE"}};
  TWFpage table("Table", keys);
  table.AppendDeclarations(more);
  EXPECT_TRUE(table.SetControlName(7, "HOME"));
  // One unknown id makes the result false, but the other names are still set: 101 is called B
  // afterwards.
  EXPECT_FALSE(table.SetControlNames({{8, "NONE"}, {101, "B"}}));
  // Adding the same table again leaves a single MORE.
  table.AppendDeclarations(more);
  std::vector<std::string> names;
  for (const TWFcontrol& one : table.Controls()) names.push_back(one.name);
  EXPECT_THAT(names, ElementsAre("KEY", "B", "KEY+2", "HOME", "MORE"));
}

TEST_F(PanelTest, BuildsAndHidesAPageWithoutShowingIt) {
  touch.Show("Other");
  const QImage before = *UI_CopyTopWindow();
  page.shownValue = 42;
  // Building makes the page current and fills in its values, yet the picture on the screen stays
  // as it was. A name without a page changes nothing.
  panel.BuildPage("Mixer");
  panel.BuildPage("Nothing");
  EXPECT_EQ(panel.GetCurrentPage(), &page);
  EXPECT_EQ(page.GetWidget(clockId).GetCaption(), "42");
  EXPECT_TRUE(panel.Widget(startId).IsVisible());
  panel.HidePageControls("Mixer");
  EXPECT_FALSE(panel.Widget(startId).IsVisible());
  EXPECT_EQ(*UI_CopyTopWindow(), before);
}

TEST_F(PanelTest, SavesBackgroundsAndRedrawsRegions) {
  touch.Show("Other");
  const auto restored = [&] {
    panel.RestoreBackground(0, 0, 0, 0);
    return panel.Composition().Picture().pixelColor(5, 5);
  };
  panel.Background().Picture().fill(Qt::red);
  panel.Composition().Picture().fill(Qt::blue);
  // Five backgrounds can be kept, and the sixth push is refused. Restoring then takes the saved
  // blue one.
  for (int i = 0; i < 6; ++i) EXPECT_EQ(panel.PushBackground(), i < 5);
  EXPECT_EQ(restored(), Qt::blue);
  // One pop more than there were pushes does no harm, and the first background, red, is back.
  for (int i = 0; i < 6; ++i) panel.PopBackground();
  EXPECT_EQ(restored(), Qt::red);

  // The right and lower edges are not part of a rectangle: the first ends at pixel 9, and the
  // second is empty, so (20, 20) is not redrawn.
  const TWFrect region[] = {{0, 0, 10, 10}, {20, 20, 20, 20}};
  panel.RedrawRegion(region);
  EXPECT_EQ(UI_CopyTopWindow()->pixelColor(9, 9), Qt::red);
  EXPECT_NE(UI_CopyTopWindow()->pixelColor(20, 20), Qt::red);
}

TEST_F(PanelTest, OtherThreadsAskForTheCurrentPageAndForItsRefresh) {
  touch.Show("Mixer");
  panel.hasWebClient = true;
  std::atomic<bool> done = false;
  std::jthread machine([&] {
    // The reads run while the other thread keeps refreshing the pages, and none of them may return
    // a page that is merely being worked on.
    for (int i = 0; i < 10'000; ++i) EXPECT_EQ(ThePanel->GetCurrentPage(), &page);
    ThePanel->RefreshPages(true);
    done = true;
  });
  while (!done) panel.RefreshAllPages(-1);
  // A refresh asked for by another thread is queued for the GUI thread, so the page sees it after
  // Settle.
  EXPECT_EQ(page.ticks, 0);
  touch.Settle();
  EXPECT_EQ(page.ticks, 1);
}

TEST_F(PanelTest, IsPaintedWhileItSleeps) {
  touch.Show("Mixer");
  PaintWatch paints;
  panel.installEventFilter(&paints);
  panel.Widget(clockId).ShowText("wait");
  // The clock moves on once the paint event has been seen. If the sleeping panel painted nothing,
  // that would show as a failed wait here.
  const std::jthread time([&] {
    EXPECT_TRUE(Eventually([&] { return paints.any.load(); }));
    touch.clock.advance_ms(500);
  });
  UI_Sleep(500);
  EXPECT_EQ(page.ticks, 0);
}

TEST_F(PanelTest, OpensNoBoxOffTheGuiThread) {
  // Other threads are running, so the death test starts the program anew for its child instead of
  // just forking.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto ask = [&] { EXPECT_EQ(panel.ConfirmBox("Sure?", {"Yes"}), TWFwnd::unanswered); };
  // With assertions the call stops the program. Without them the macro simply runs the statement,
  // and the check inside ask expects the box to return unanswered.
  EXPECT_DEBUG_DEATH(std::thread(ask).join(), "UI_IsGuiThread");
}

}  // namespace
