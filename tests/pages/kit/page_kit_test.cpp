#include "pages/kit/page_kit.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "frameworklib/ui/touched_panel.h"
#include "pages/kit/watches.h"
#include "support/eventually.h"

namespace {

using testing::ElementsAre;

// A small machine.
int colours = 3;
int headRows = 2;
plat::Shared<std::int32_t> jobState;
plat::Shared<std::uint8_t> coverOpen, tankEmpty;
std::uint8_t valves[3];
int flushes;
bool jogging;
constexpr int valveStatus = 99;
int Status(int code) {
  return valves[code - valveStatus];
}

/// A page as all are written, with one control of each kind.
class UI_PAGE_Valves final : public TWFpage {
 public:
  UI_PAGE_Valves() : TWFpage("Valves") {}
  void DeclareControls(TWFpage& target, bool embedded) override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

  int builds = 0;

 private:
  int lastValve_ = -1;
  ValueWatch job_;
  FlagSetWatch covers_, tanks_;
};

int Colours() {
  return colours;
}
int HeadRows() {
  return headRows;
}
bool IsIdle() {
  return jobState == 0;
}

constexpr PageControl controls[] = {
    {100, "ID_VALVE1", "A|B|C", UI_BUTTON | lampGreen, {1, 0, 1, 1}, always, {Colours, 1}},
    {120, "ID_FLUSH", "Flush", UI_BUTTON, {1, 1, 1, 1}, IsIdle},
    {121, "ID_JOG", Icon("Arrow_up"), UI_BUTTON | UI_MOMENTARY, {afterLast, 1, 1, 1}},
    {122, "ID_PRESSURE", "", UI_LABEL, {Pixels(400), 1, 1, 1}},
    {123, "ID_LAST_VALVE", "", UI_LABEL, {5, 1, 1, 1}},
    {200, "ID_HEAD1", "", UI_LABEL, {1, 4, 1, 1}, always, {Colours, 1}, {HeadRows, 0, -1}},
};

constexpr PageStatus statuses[] = {{{100, 102}, valveStatus}};

constexpr PageReadOut readOuts[] = {
    {122, [](int) { return 12.34; }, "{:.1f} bar"},
    {{200, 202}, [](int column) { return column + 0.9; }},
};

void UI_PAGE_Valves::DeclareControls(TWFpage& target, bool /*embedded*/) {
  ClearControls();
  job_.Watch(jobState);
  covers_.Set({&coverOpen});
  tanks_.Clear();
  tanks_.Add(tankEmpty);
  DeclareTable(target, controls, 0.5);
  ++builds;
}

void UI_PAGE_Valves::Refresh(bool /*timerTick*/) {
  if (job_.Changed() || covers_.Changed() || tanks_.Changed()) return ThePanel->ShowPage("");
  ShowStatus(*this, statuses, Status);
  ShowReadOuts(*this, readOuts);
  GetWidget(123).SetText("%d", lastValve_);
  GetWidget(121).Enable(covers_.IsClear());
}

bool UI_PAGE_Valves::OnCommand(const TWFcommand& command) {
  using enum TWFwork;
  static constexpr PageCommand<UI_PAGE_Valves> commands[] = {
      {{100, 107},
       atOnce,
       [](const auto& call) {
         valves[call.which] ^= 1;
         call.page.lastValve_ = call.which;
       }},
      {120, takesTime, [](const auto&) { ++flushes; }},
      {121, held, [](const auto& call) { jogging = call.pressed; }},
  };
  return RunCommand(*this, commands, command) || OnOtherCommand(command);
}

class PageKit : public testing::Test {
 protected:
  PageKit() { touch.Show("Valves"); }

  std::vector<std::string> Places() {
    std::vector<std::string> places;
    for (const TWFcontrol& one : page.Controls()) {
      places.push_back(fmt::format("{} {} {},{}", one.id, one.caption, one.x, one.y));
    }
    return places;
  }

  UI_PAGE_Valves page;
  TouchedPanel touch;
};

TEST_F(PageKit, DeclaresTheRowsOfATable) {
  EXPECT_THAT(Places(), ElementsAre("100 A 1,0.5", "101 B 2,0.5", "102 C 3,0.5", "120 Flush 1,1.5",
                                    "121  -1,1.5", "122  4496,1.5", "123  5,1.5", "200  1,4.5", "201  2,4.5",
                                    "202  3,4.5", "208  1,3.5", "209  2,3.5", "210  3,3.5"));
  EXPECT_EQ(touch.panel.Widget(121).x, 4 + 2 * 99);
  EXPECT_EQ(touch.panel.Widget(122).x, 400);
}

TEST_F(PageKit, RunsCommandsOfEachKind) {
  touch.Tap(250, 60);
  EXPECT_THAT(valves, ElementsAre(0, 1, 0));

  touch.Press(250, 120);
  EXPECT_TRUE(jogging);
  touch.Release(250, 120);
  EXPECT_FALSE(jogging);

  touch.Tap(150, 120);
  EXPECT_TRUE(touch.PassUntil([&] { return touch.panel.GetPendingCommand() == 0; }));
  EXPECT_EQ(flushes, 1);

  touch.panel.ExecuteAsync(100, {.looksBusy = false});
  EXPECT_TRUE(Eventually([&] { return touch.panel.GetPendingCommand() == 0; }));
  EXPECT_THAT(valves, ElementsAre(0, 1, 0)) << "what runs at once is not for the command thread";
}

TEST_F(PageKit, ShowsStatusesAndValues) {
  valves[2] = 1;
  touch.Pass(500);
  EXPECT_EQ(touch.panel.Widget(100).State(), 0);
  EXPECT_EQ(touch.panel.Widget(102).State(), 1);
  EXPECT_EQ(touch.panel.Widget(122).GetCaption(), "12.3 bar");
  EXPECT_EQ(touch.panel.Widget(202).State(), 2);
  EXPECT_EQ(touch.panel.Widget(123).GetCaption(), "-1");
}

TEST_F(PageKit, BuildsThePageAgainWhenWhatItWatchesChanges) {
  touch.Pass(1000);
  EXPECT_EQ(page.builds, 1);
  jobState = 5;
  touch.Pass(1000);
  EXPECT_EQ(page.builds, 2);
  EXPECT_FALSE(page.HasControl(120));
  tankEmpty = 1;
  coverOpen = 2;  // its lowest bit is the flag
  touch.Pass(1000);
  EXPECT_EQ(page.builds, 3);
  EXPECT_TRUE(touch.panel.Widget(121).IsEnabled());
  coverOpen = 3;
  touch.Pass(1000);
  EXPECT_EQ(page.builds, 4);
  EXPECT_FALSE(touch.panel.Widget(121).IsEnabled());
}

}  // namespace
