/*
 * Tries out the kit that pages are written with, on small pages made for the purpose. Valves
 * declares controls of several kinds and answers commands through a table; PageKit shows it on a
 * panel with two embedded strips and taps, presses and holds its buttons. Jobs does the same for a
 * list that scrolls. The pages expose their counters and flags, so the tests see what ran, how
 * often and on which thread. A page must be taken off the panel before it is destroyed.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "frameworklib/ui/touched_panel.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/scrolling_list.h"
#include "support/eventually.h"

namespace {

using testing::ElementsAre;

// A page of one button, to be embedded in another. The button's row is the parity of its id.
class Strip final : public OperatorPage {
 public:
  explicit Strip(std::string_view name, ControlId id) : OperatorPage(name), id_(id) {}

 private:
  void Declare(PageBuilder& page) override { page.Add(id_, "", UI_BUTTON, {0, id_ % 2 * 1.0, 1, 1}); }
  const ControlId id_;
};

/// A page as all are written, with one control and one command of each kind.
class Valves final : public OperatorPage {
 public:
  Valves() : OperatorPage("Valves") {}

  void Refresh(bool /*timerTick*/) override {
    ShowStatus([this](StatusCode code) {
      // Turns a status code back into the index of its valve: the first code gives 0, the next 1.
      // The bounds check of at() throws on a code outside the eight.
      return open.at(static_cast<std::size_t>(code) - static_cast<std::size_t>(StatusCode::inkValveA));
    });
  }
  bool OnCommand(const TWFcommand& command) override {
    // An id may have several entries, tried in order: an answer of goesOn lets the command pass to
    // the next one, and done ends it there. Cleaning uses this to ask first and work afterwards.
    // The work adds 1 on another thread but 100 on the GUI thread, so the count also tells where
    // it ran. Capping has no further entry, so it goes on to the panel.
    const CommandTable table = {
        {ID_INK1_INTERC_VALVE, atOnce, [this](CommandCall call) { open.at(call.which) ^= 1; }},
        {ID_BEEP, atOnce,
         [this](CommandCall call) {
           // Latches, so a single call with pressed set would stay visible after the release.
           hums |= call.pressed;
           return CommandAnswer::goesOn;
         }},
        {ID_BEEP, held, [this](CommandCall call) { beeps = call.pressed; }},
        {ID_HEAD_CLEANING, atOnce, [this] { return agrees ? CommandAnswer::goesOn : CommandAnswer::done; }},
        {ID_HEAD_CLEANING, takesTime, [this] { cleanings.fetch_add(UI_IsGuiThread() ? 100 : 1); }},
        {ID_CAPPING, atOnce, [] { return CommandAnswer::goesOn; }},
    };
    return RunCommand(command, table);
  }

  // How many valve buttons Declare makes. A change takes effect when the page is displayed again.
  int colours = 3;
  std::array<int, 8> open = {};
  bool hums = false, beeps = false, agrees = false;
  // Shared, because the command thread writes it while the test reads it.
  plat::Shared<int> cleanings = 0;

 private:
  void Declare(PageBuilder& page) override {
    // Names the menu's button to be shown as selected; the pane is embedded without one.
    page.Embed("Menu", ID_DEBUG);
    page.Embed("Pane");
    page.Label("Inlet", UI_CENTER, {1, 0, 1, 1});
    for (int c = 0; c < colours; ++c) {
      page.Add(ID_INK1_INTERC_VALVE[c], "Vi", UI_BUTTON | lampGreen, {2 + 0.5 * c, 0, 0.5, 1})
          .ShowsStatus(ForInk(StatusCode::inkValveA, c));
    }
    page.Frame("Signals", {1, 2, 3, 1});
    // Right after a frame, afterLast means the frame's own left column, here 1; the next button
    // follows at column 2.
    page.AddWithPlainName(ID_BEEP, Icon("Arrow_up"), UI_BUTTON | UI_MOMENTARY, {afterLast, 2, 1, 1});
    page.Add(ID_HEAD_CLEANING, "Clean", UI_BUTTON, {afterLast, 2, 1, 1});
    page.Add(ID_CAPPING, "", UI_BUTTON | UI_LINKED | UI_HOLD_TO_SET,
             {2.25, PixelsBelow(2, 14), 0.5, Pixels(30)});
    page.Label("Speeds", UI_CENTER, {1, 4, 1, 1});
    // The captions share one row, each a width further on: columns 2 and 3.5.
    page.AddRow(ID_BIDIR1, {"Std", "Max"}, UI_EDIT, {2, 4, 1.5, 1});
  }
};

class PageKit : public testing::Test, public TouchedPanel {
 protected:
  PageKit() {
    // Records what reaches the panel itself, that is, the commands the page did not finish.
    panel.onOwnCommand = [this](const TWFcommand& command) { passedOn.push_back(command.id); };
    Show("Valves");
  }
  // Runs before the members are destroyed, so the panel never holds a page that is gone.
  ~PageKit() override { panel.DisplayPage(nullptr); }

  Strip menu{"Menu", ID_DEBUG}, pane{"Pane", ID_STATUS.Named("PANE")};
  Valves page;
  std::vector<int> passedOn;
};

TEST_F(PageKit, DeclaresControls) {
  // Two valves instead of three keep the expected list short; the page must be built again to show
  // it.
  page.colours = 2;
  Redisplay();
  std::vector<std::string> controls;
  for (const TWFcontrol& one : page.Controls()) {
    controls.push_back(
        fmt::format("{}|{}{}|{},{}", one.name, one.caption, one.icon, Widget(one.id).x, Widget(one.id).y));
  }
  // Positions are in pixels: a column is 99 wide and starts at 4, a row is 59 high and starts at
  // 5. Column 2.5 gives 251.5, cut to 251; row 2 gives 123, and 14 pixels below it is 137.
  EXPECT_THAT(controls,
              ElementsAre("ID_DEBUG (1352)||4,5", "PANE (88)||4,5", "label++ (1633)|Inlet|103,5",
                          "ID_INK1_INTERC_VALVE+c (1124)|Vi|202,5", "ID_INK1_INTERC_VALVE+c (1125)|Vi|251,5",
                          "|Signals|0,0", "ID_BEEP|Arrow_up|103,123", "ID_HEAD_CLEANING (129)|Clean|202,123",
                          "ID_CAPPING (28)||226,137", "label++ (1634)|Speeds|103,241",
                          "ID_BIDIR1 (188)|Std|202,241", "ID_BIDIR1+1 (189)|Max|350,241"));
  EXPECT_EQ(Widget(ID_DEBUG).State(), 1) << "the pane leaves the menu its selection";
}

TEST_F(PageKit, ARunNeverTakesTheIdsOfItsNeighbours) {
  // The run counts up from 119, so index 9 would be 128, which belongs to another command. An
  // index outside the run gives id 0 instead.
  EXPECT_EQ(ID_COLOR1[7].id, 126);
  EXPECT_EQ(ID_COLOR1[9].id, 0) << "128 starts a strong purge";
  EXPECT_EQ(ID_COLOR1[-1].id, 0);
}

TEST_F(PageKit, ShowsTheStatusOfWhatIsDeclaredNow) {
  Tap(ID_INK1_INTERC_VALVE[1]);
  // Long enough for the timer to refresh the page, which is when the lamps change.
  Pass(500);
  EXPECT_EQ(Widget(ID_INK1_INTERC_VALVE[0]).State(), 0);
  EXPECT_EQ(Widget(ID_INK1_INTERC_VALVE[1]).State(), 1);

  page.colours = 1;
  Redisplay();
  int asked = 0;
  // Counts how many codes are asked for. The two valves no longer declared must not be among them.
  page.ShowStatus([&](StatusCode) { return ++asked; });
  EXPECT_EQ(asked, 1);
}

TEST_F(PageKit, RunsCommandsOfEachKind) {
  Press(ID_BEEP);
  EXPECT_TRUE(page.beeps);
  EXPECT_FALSE(page.hums) << "nobody would end it";
  Release();
  EXPECT_FALSE(page.beeps);

  for (const bool agrees : {false, true}) {
    page.agrees = agrees;
    Tap(ID_HEAD_CLEANING);
    // The cleaning runs on another thread, so the test keeps events flowing until no command is
    // pending.
    EXPECT_TRUE(PassUntil([&] { return panel.GetPendingCommand() == 0; }));
    EXPECT_EQ(page.cleanings, agrees ? 1 : 0);
  }
  // Beeping and cleaning were dealt with by the page, so nothing has reached the panel yet.
  EXPECT_THAT(passedOn, ElementsAre());

  Tap(ID_CAPPING);  // too short
  Hold(ID_CAPPING);
  // Not in the page's table, so it is passed on, as is the one capping command that was held long
  // enough.
  Tap(ID_TEXT1);
  EXPECT_THAT(passedOn, ElementsAre(ID_CAPPING.id, ID_TEXT1.id));

  // Given on the command thread, where the entry that runs at once must be left out; had it run,
  // the valve would read 1.
  panel.ExecuteAsync(ID_INK1_INTERC_VALVE, {.looksBusy = false});
  EXPECT_TRUE(Eventually([&] { return panel.GetPendingCommand() == 0; }));
  EXPECT_EQ(page.open[0], 0) << "what runs at once is not for the command thread";
}

// A page with a long list. It counts the rows it is asked for, which shows that the list fetches
// just those in sight.
class Jobs final : public OperatorPage {
 public:
  Jobs() : OperatorPage("Jobs") {}

  void Draw(TWFwndApi& window) override { list_.Draw(window); }
  void Refresh(bool /*timerTick*/) override {
    // Starts anew with each refresh, so the count is that of the latest one.
    asked = 0;
    list_.Show(count, [this](int row, int line) {
      ++asked;
      return ScrollingList::Row{fmt::format("{}|{}", row, line), {{100}, {}}};
    });
  }
  bool OnCommand(const TWFcommand& command) override {
    return RunCommand(command, {{ID_SCROLL, atOnce, [this] { Refresh(false); }}});
  }

  int count = 100'000;
  int asked = 0;

 private:
  void Declare(PageBuilder& page) override { list_.Declare(page); }

  const ScrollingList list_{*this,
                            {.lines = 3,
                             .style = UI_LEFT,
                             .x = 1.5,
                             .width = 6,
                             .top = 35,
                             .lineHeight = 23,
                             .scrollBar = {7.6, Pixels(6), 0.4, Pixels(587)},
                             .ground = {147, 6, 752, 593}}};
};

TEST_F(PageKit, ScrollsAList) {
  Jobs jobs;
  const auto lines = [] { return std::vector{Text(ID_LIST1[0]), Text(ID_LIST1[1]), Text(ID_LIST1[2])}; };
  Show("Jobs");
  EXPECT_THAT(lines(), ElementsAre("0|0", "1|1", "2|2"));
  // The third line lies two line heights below the top: 35 + 46 = 81.
  EXPECT_EQ(Widget(ID_LIST1[2]).y, 35 + 2 * 23);
  // Three rows for three lines, although the list has 100,000.
  EXPECT_EQ(jobs.asked, 3);

  Tap(ID_SCROLL);  // below the thumb: one page on
  EXPECT_THAT(lines(), ElementsAre("3|0", "4|1", "5|2"));

  // The last full page of five rows starts at row 5 - 3 = 2, so the list moves back from row 3.
  jobs.count = 5;
  Pass(500);
  EXPECT_THAT(lines(), ElementsAre("2|0", "3|1", "4|2")) << "a list that shrinks stays in sight";
  // Fewer rows than lines: the list starts at row 0 and the lines left over are emptied.
  jobs.count = 1;
  Pass(500);
  EXPECT_THAT(lines(), ElementsAre("0|0", "", ""));
  // The page is local to this test and must leave the panel before it ends.
  panel.DisplayPage(nullptr);
}

}  // namespace
