/*
 * Opens choice lists and floating pages over a panel and touches them at computed positions. Pick
 * blocks in UI_ShowPopup while its callback taps, then returns the result: the chosen entry
 * counted from 1, 0 when nothing was chosen, or -1 when no list could be shown. With a parameter
 * the result is 1 if its value changed. The last test floats a page near the latest touch and
 * follows its owner, refreshes and commands until a touch outside closes it.
 */
#include "frameworklib/ui/dialogs/popup.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/answered.h"
#include "frameworklib/ui/touched_panel.h"

namespace {

using testing::ElementsAre;

class PopupTest : public testing::Test {
 protected:
  PopupTest() { touch.panel.show(); }

  // Every call moves the same widget, 100, and returns a reference to it. A field obtained earlier
  // therefore changes its place too, so a test must finish with one before asking for the next.
  TWFwidget& Field(int x, int y, int width, int height) {
    TWFwidget& widget = touch.panel.Widget(100);
    widget.x = x;
    widget.y = y;
    widget.width = width;
    widget.height = height;
    return widget;
  }
  /// Of short texts, so that a column is as wide as its field.
  static std::vector<std::string> Choices(int count) {
    std::vector<std::string> choices;
    for (int i = 0; i < count; ++i) choices.push_back(std::to_string(i));
    return choices;
  }
  int Pick(TWFwidget* widget, const std::vector<std::string>& choices, const std::function<void()>& act,
           TWFparm* parameter = nullptr, int rowHeight = 35) {
    // The -2 is none of the popup's results, so a popup that never returned is noticed.
    int result = -2;
    Answer([&] { result = UI_ShowPopup(widget, "Speed", choices, parameter, rowHeight); }, act);
    return result;
  }

  TouchedPanel touch;
};

TEST_F(PopupTest, OpensUnderItsFieldAndWithinTheScreen) {
  struct Case {
    int x, y;       ///< of a field of 200 x 50
    int left, top;  ///< of the list of four
  };
  // The list opens at half the height of its field, 100 + 25 = 125. Further right it is shifted to
  // end at 590 + 200 = 790, and at the bottom it is raised to end at 430 + 4 * 35 = 570.
  for (const Case& one : {Case{100, 100, 100, 125}, Case{700, 100, 590, 125}, Case{100, 580, 100, 430}}) {
    TWFwidget& field = Field(one.x, one.y, 200, 50);
    EXPECT_EQ(Pick(&field, Choices(4), [&] { touch.Tap(one.left + 1, one.top + 1); }), 1);
    EXPECT_EQ(Pick(&field, Choices(4), [&] { touch.Tap(one.left + 199, one.top + 139); }), 4);
    // The left edge itself and the first pixel below the last row, at 4 * 35 = 140, already lie
    // outside and choose nothing.
    EXPECT_EQ(Pick(&field, Choices(4), [&] { touch.Tap(one.left, one.top + 10); }), 0);
    EXPECT_EQ(Pick(&field, Choices(4), [&] { touch.Tap(one.left + 10, one.top + 140); }), 0);
  }
}

TEST_F(PopupTest, LaysLongListsOutInColumnsThenInPages) {
  // 14 rows of 35 fit. A column is as wide as the title, which is some 65 pixels.
  TWFwidget& left = Field(10, 10, 50, 50);
  // The touch at 105 falls into the second column, whose first entry follows the 14 of the first.
  EXPECT_EQ(Pick(&left, Choices(30), [&] { touch.Tap(10 + 95, 35 + 3); }), 15);
  EXPECT_EQ(Pick(&left, Choices(30), [&] { touch.Tap(10 + 5, 35 + 13 * 35 + 3); }), 14);

  // At the right edge there is room for one column of 14: three pages.
  TWFwidget& right = Field(700, 10, 90, 50);
  // The arrows stand at the top and bottom of the list, to the right of the entries; the list
  // spans 35 to 35 + 14 * 35 = 525.
  const int up = 60, down = 35 + 14 * 35 - 20, pager = 770;
  const auto pickAfter = [&](const std::vector<int>& arrows) {
    return Pick(&right, Choices(30), [&] {
      for (const int arrow : arrows) touch.Tap(pager, arrow);
      // Always the second row, so the result tells the page: 2, then 14 + 2 = 16, then 28 + 2 =
      // 30.
      touch.Tap(740, 35 + 35 + 3);
    });
  };
  EXPECT_EQ(pickAfter({}), 2);
  // Up on the first page does nothing, so the one step down leads to the second.
  EXPECT_EQ(pickAfter({up, down}), 16);
  // The third step down stays on the last page, and a touch between the arrows turns no page.
  EXPECT_EQ(pickAfter({down, down, down, 300}), 30);
  EXPECT_EQ(pickAfter({down, down, up}), 16);
  // The last page holds only entries 29 and 30, so its sixth row is empty.
  EXPECT_EQ(Pick(&right, Choices(30),
                 [&] {
                   touch.Tap(pager, down);
                   touch.Tap(pager, down);
                   touch.Tap(740, 35 + 5 * 35);
                 }),
            0)
      << "beyond the last entry";
}

TEST_F(PopupTest, TakesAnyRowHeight) {
  TWFwidget& field = Field(100, 10, 200, 50);
  const auto pick = [&](int rowHeight, int y) {
    return Pick(
        &field, Choices(3), [&] { touch.Tap(110, y); }, nullptr, rowHeight);
  };
  // The list starts at 35. With rows of 35 the touch 40 further down meets the second entry, as it
  // would not if 0 were taken as a height.
  EXPECT_EQ(pick(0, 35 + 40), 2) << "the usual 35";
  // An oversized row is cut to the screen, so even a touch at 500 is still in the first entry.
  EXPECT_EQ(pick(9999, 500), 1) << "one row fills the screen";
}

TEST_F(PopupTest, WritesTheChoiceIntoItsParameter) {
  TWFwidget& field = Field(100, 100, 200, 50);
  const auto choices = std::make_shared<const std::vector<std::string>>(Choices(3));
  plat::Shared<int> speed = 0;
  TWFparm chosen("", 0, 1, 2, &speed, 0, "%.0lf", choices);
  // The touch is 80 below the top, in the third row. The parameter receives the index from 0,
  // which is 2, while the result only reports the change.
  EXPECT_EQ(Pick(
                &field, *choices, [&] { touch.Tap(150, 125 + 80); }, &chosen),
            1);
  EXPECT_EQ(speed, 2);
  // The same row again leaves the value at 2, so the result is 0 just as for a touch outside.
  EXPECT_EQ(Pick(
                &field, *choices, [&] { touch.Tap(150, 125 + 80); }, &chosen),
            0)
      << "nothing new";
  EXPECT_EQ(Pick(
                &field, *choices, [&] { touch.Tap(500, 500); }, &chosen),
            0);
  EXPECT_EQ(speed, 2);

  // This parameter has no list of choices of its own; it still receives the index, 0 for the first
  // row.
  TWFparm index("", 0, 1, 9, &speed, 0, "%.0lf");
  EXPECT_EQ(Pick(
                &field, *choices, [&] { touch.Tap(150, 126); }, &index),
            1);
  EXPECT_EQ(speed, 0);
}

TEST_F(PopupTest, SaysWhenThereIsNothingToChoose) {
  // Closes the message box that appears instead of the list.
  const auto confirm = [&] { touch.Tap(650, 510); };
  EXPECT_EQ(Pick(&Field(1, 1, 50, 50), {}, confirm), -1);
  const TWFlogger& logger = TWFlogger::Instance();
  TWFlogLine line;
  // Read before the next Pick, while the newest line is still the one about the empty list.
  ASSERT_TRUE(logger.ReadLine(logger.LineCount() - 1, line));
  EXPECT_THAT(line.text, testing::HasSubstr("[Speed]"));
  EXPECT_EQ(Pick(nullptr, Choices(3), confirm), -1);
}

/// A small page that is opened over the panel.
class WasherPage : public TWFpage {
 public:
  WasherPage() : TWFpage("Washer") {}
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    target.AddControls({.id = 200,
                        .name = "ID_WATER",
                        .captions = {"Water"},
                        .style = UI_BUTTON | UI_MOMENTARY,
                        .width = 1,
                        .height = 1});
  }
  void OnEnter() override { ++entered; }
  void Refresh(bool) override { ++refreshed; }
  bool OnCommand(const TWFcommand& command) override {
    // A press is noted as the id and a release as its negative, so one list shows both in order.
    commands.push_back(command.IsPress() ? command.id : -command.id);
    return true;
  }
  int entered = 0, refreshed = 0;
  std::vector<int> commands;
};

TEST_F(PopupTest, FloatsAPageNearTheTouch) {
  WasherPage washer;
  // The page opens around the latest touch, so this tap decides its place.
  touch.Tap(400, 300);
  // No page has this name; the call must return without opening anything, as no callback is there
  // to close it.
  touch.panel.OpenFloatingPage("Nothing");
  // 198 x 118 around 400, 300.
  Answer([&] { touch.panel.OpenFloatingPage("Washer", 2, 2); },
         [&] {
           // Entering refreshes the page once, and the timer adds another refresh after half a
           // second.
           EXPECT_EQ(washer.refreshed, 1);
           touch.Pass(500);
           EXPECT_EQ(washer.refreshed, 2);
           touch.Tap(301 + 50, 241 + 30);
           // Inside the page but off its button, so it sends no command and must not close the
           // page.
           touch.Tap(301 + 190, 241 + 110);
           EXPECT_EQ(washer.owner, &TopWindow());
           // Held down on purpose: the box opening over it has to release the button for the page.
           touch.Press(301 + 50, 241 + 30);
           Answer([&] { touch.panel.InfoBox("Tank empty", {"OK"}); }, [&] { touch.Tap(650, 510); });
           EXPECT_THAT(washer.commands, ElementsAre(200, -200, 200, -200)) << "released when the box opened";
           // The page begins at 400 - 99 = 301, so this is one pixel outside and closes it.
           touch.Tap(300, 300);
         });
  EXPECT_EQ(washer.entered, 1);
  EXPECT_EQ(washer.owner, nullptr);

  touch.Tap(400, 300);
  Answer([&] { touch.panel.OpenFloatingPage("Washer"); },
         [&] {
           // This corner belongs to the page only at its earlier size of 2 by 2. On a smaller page
           // the touch would fall outside and close it.
           touch.Tap(301 + 190, 241 + 110);
           EXPECT_TRUE(TopWindow().isVisible() && washer.owner == &TopWindow()) << "it has kept its size";
           touch.Tap(300, 300);
         });
}

}  // namespace
