/*
 * Drives the layout editor as a user would, with touches, keys and clicks on its rows, and checks
 * where the controls end up. The fixture shows a page of a button, a frame and two lamps and opens
 * the editor with F4. A change counts as kept only after a restart, which builds the page anew so
 * that nothing but the layout file can carry it over. Touches that belong to the editor must not
 * reach the page as commands.
 */
#include "frameworklib/ui/monitors/editor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/monitors/hud_touch.h"
#include "frameworklib/ui/touched_panel.h"
#include "frameworklib/ui/window/gui_thread.h"

namespace {

constexpr int jogId = 10, lampId = 11, otherLampId = 12;
constexpr double Px(int count) {
  return TWFwndApi::InPixels(count);
}
// The lamps share a name and differ in their id, which is what the editor has to cope with. They
// also follow a frame, though their places are given on the panel.
constexpr TWFdeclaration controls[] = {
    {jogId, 1, UI_BUTTON | UI_MOMENTARY, 0, 0, Px(500), Px(100), Px(100), Px(50), "", "ID_JOG", "Jog"},
    {0, 1, UI_GROUP, 0, 0, Px(180), Px(280), Px(200), Px(60), "", "GROUP", "State"},
    {lampId, 1, UI_LED | UI_RIGHT, 0, 0, Px(283), Px(300), Px(100), Px(20), "", "ID_LAMP", "Ready"},
    {otherLampId, 1, UI_LED | UI_RIGHT, 0, 0, Px(283), Px(400), Px(100), Px(20), "", "ID_LAMP", "Busy"},
};
// The place that the button is declared with, and the one it must return to whenever its override
// is removed or unreadable.
const QRect declared(500, 100, 100, 50);

class Editor : public testing::Test {
 protected:
  // Numbers of rows in the editor's list, as ClickRow takes them. They must follow the order of
  // that list.
  enum Row { showAll = 5, posX = 8, font = 12, alignment = 13, filled = 16, remove = 23, save = 25 };

  // The page has to exist before it is shown by name, and it has to be shown before F4 opens the
  // editor on it.
  Editor() {
    panel.onOwnCommand = [this](const TWFcommand& command) { commands.push_back(command.cause); };
    page.emplace("Axes", controls);
    touch.Show("Axes");
    SendKey(panel, Qt::Key_F4);
  }

  [[nodiscard]] QRect Place(int id = jogId) {
    const TWFwidget& widget = panel.Widget(id);
    return {widget.x, widget.y, widget.width, widget.height};
  }
  // Moves in two steps, halfway and to the end, so the editor has to add up a movement and not
  // just see its end.
  void Drag(QPoint from, QPoint by) {
    touch.Press(from.x(), from.y());
    for (const QPoint at : {from + by / 2, from + by}) touch.Move(at.x(), at.y());
    touch.Release(from.x() + by.x(), from.y() + by.y());
  }
  /// Nothing is left of the page but its file.
  void Restart() {
    // Takes the page off the panel first, since emplace destroys the old one before it builds the
    // new one.
    panel.DisplayPage(nullptr);
    page.emplace("Axes", controls);
    panel.LoadSkinImages();
    touch.Show("Axes");
  }
  [[nodiscard]] QColor Corner() { return panel.grab().toImage().pixelColor(Place().topLeft()); }

  // Declared before touch, so the panel is destroyed before the page it shows and before the list
  // its callback fills.
  std::optional<TWFpage> page;
  std::vector<TWFcommand::Cause> commands;
  TouchedPanel touch;
  NotingPanel& panel = touch.panel;
  UIeditor& editor = *panel.Editor();
};

TEST_F(Editor, AControlThatWasMovedAndSizedIsThereAfterARestart) {
  Drag({550, 125}, {40, 40});
  EXPECT_EQ(Place(), declared) << "the first touch selects";
  EXPECT_EQ(Corner(), Qt::yellow);
  Drag({550, 125}, {-400, 30});
  EXPECT_EQ(Place(), QRect(100, 130, 100, 50));
  // Takes the corner at the bottom right, as the button now reaches to (199, 179), and makes it
  // 120 x 60.
  Drag({197, 177}, {20, 10});
  // Takes the left edge, which moves only sideways: x becomes 90 and the width 130, while the 99
  // downwards is ignored. Shift and an arrow then add one to the width, and an arrow alone moves
  // by one, which makes 90, 129, 131 and 60.
  Drag({102, 150}, {-10, 99});
  SendKey(panel, Qt::Key_Right, {}, Qt::ShiftModifier);
  SendKey(panel, Qt::Key_Up);
  ClickRow(editor, font);
  ClickRow(editor, filled);
  for (int i = 0; i < 12; ++i) ClickRow(editor, alignment);
  ClickRow(editor, save);
  EXPECT_TRUE(commands.empty());

  Restart();
  EXPECT_FALSE(editor.IsOpen()) << "it goes with its skin";
  EXPECT_EQ(Place(), QRect(90, 129, 131, 60));
  EXPECT_EQ(panel.Widget(jogId).style, UI_BUTTON | UI_MOMENTARY | UI_FONT_TINY | UI_BOTTOMCENTER | UI_FILLED);
  touch.Tap(150, 150);
  EXPECT_EQ(commands.size(), 2u);

  // The length is given because the text holds a zero byte. The entry breaks off after its second
  // number, so the button falls back to its declared place.
  touch.folder.write("Skins/Default/Layout/Axes.pld", std::string("1\nID_JOG 4186 42\0\xff\n\n|", 20));
  Restart();
  EXPECT_EQ(Place(), declared);
}

TEST_F(Editor, KeepsControlsOnThePanelAndGivesTheDeclaredPlaceBack) {
  touch.Tap(550, 125);
  // Would lead to (-40, -20), so both are held at 0. Dragging the corner then leaves 100 - 97 = 3
  // and 50 - 47 = 3, and five steps narrower stop at a width of 1.
  Drag({550, 125}, {-540, -120});
  EXPECT_EQ(Place(), QRect(0, 0, 100, 50));
  Drag({97, 47}, {-97, -47});
  EXPECT_EQ(Place(), QRect(0, 0, 3, 3));
  for (int i = 0; i < 5; ++i) SendKey(panel, Qt::Key_Left, {}, Qt::ShiftModifier);
  EXPECT_EQ(Place(), QRect(0, 0, 1, 3));
  ClickRow(editor, remove);
  EXPECT_EQ(Place(), declared);

  const QRect lamp = Place(lampId);
  touch.Tap(250, 310);
  // Merely touching a value creates an override, which must store the place as it is on the
  // screen, not as it is declared.
  ClickRow(editor, posX);
  EXPECT_TRUE(page->HasLayoutOverride(lampId));
  EXPECT_EQ(Place(lampId), lamp) << "a lamp is declared by its right end";
  SendKey(panel, Qt::Key_Down);
  ClickRow(editor, save);
  Restart();
  EXPECT_EQ(Place(lampId), lamp.translated(0, 1)) << "though it is declared after a frame";
}

TEST_F(Editor, TellsControlsOfTheSameNameApart) {
  const QRect lamp = Place(lampId), other = Place(otherLampId);
  touch.Tap(250, 410);
  SendKey(panel, Qt::Key_Down);
  ClickRow(editor, save);
  Restart();
  EXPECT_EQ(Place(lampId), lamp);
  EXPECT_EQ(Place(otherLampId), other.translated(0, 1));

  // As they were written before, for whichever of them.
  touch.folder.write("Skins/Default/Layout/Axes.pld",
                     "2\nID_LAMP 4100 4200 4196 4116 UI_LEFT\nID_LAMP 4100 4300 4196 4116 UI_LEFT\n");
  Restart();
  EXPECT_EQ(Place(lampId).y(), 204);
  EXPECT_EQ(Place(otherLampId), other);
  SendKey(panel, Qt::Key_F4);
  touch.Tap(Place(lampId).center().x(), Place(lampId).center().y());
  SendKey(panel, Qt::Key_Down);
  EXPECT_EQ(Place(lampId).y(), 205);
}

TEST_F(Editor, ShowsTheEdgeUnderThePointer) {
  touch.Tap(550, 125);
  const std::pair<QPoint, Qt::CursorShape> cases[] = {
      {{550, 100}, Qt::SizeVerCursor},   {{550, 125}, Qt::SizeAllCursor},   {{599, 125}, Qt::SizeHorCursor},
      {{501, 101}, Qt::SizeFDiagCursor}, {{501, 149}, Qt::SizeBDiagCursor}, {{500, 125}, Qt::ArrowCursor}};
  for (const auto& [at, shape] : cases) {
    // Moves without a button held, so only the pointer's shape changes. The button covers x 500 to
    // 599 and y 100 to 149.
    touch.Move(at.x(), at.y(), Qt::NoButton);
    EXPECT_EQ(panel.cursor().shape(), shape) << at.x() << ',' << at.y();
  }
}

TEST_F(Editor, ReleasesAHeldButtonAndLeavesMessageBoxesAlone) {
  // Closes the editor, so the press reaches the button. Opening it again under the finger must
  // send the release at once, or the momentary button would stay pressed.
  SendKey(panel, Qt::Key_F4);
  touch.Press(550, 125);
  SendKey(panel, Qt::Key_F4);
  EXPECT_THAT(commands, testing::ElementsAre(TWFcommand::Cause::pressed, TWFcommand::Cause::released));
  touch.Release(550, 125);
  panel.Widget(jogId).PressUnlessEditing(550, 125);
  EXPECT_EQ(editor.Selected(), nullptr);

  // Posted beforehand because InfoBox returns only when it is answered; the function runs while
  // the box waits. Its first button answers with 0 although the editor is open.
  UI_Post([&] {
    const TWFwidget& button = panel.GetTopModalBox()->GetWidget(10000);
    touch.QueuePress(button.x + 5, button.y + 5);
    touch.QueueRelease(button.x + 5, button.y + 5);
  });
  EXPECT_EQ(panel.InfoBox("Ink is low", {"Ok"}), 0);
}

TEST_F(Editor, ShowsHiddenWidgetsUntilTheSkinChanges) {
  ClickRow(editor, showAll);
  // Closes the editor, yet hidden widgets stay visible; only loading the skin again ends that.
  SendKey(panel, Qt::Key_F4);
  panel.Widget(jogId).Show(false);
  EXPECT_TRUE(panel.Widget(jogId).IsVisible());
  Restart();
  panel.Widget(jogId).Show(false);
  EXPECT_FALSE(panel.Widget(jogId).IsVisible());
}

TEST_F(Editor, LogsALayoutThatCannotBeWritten) {
  // A file in the place of the folder Skins keeps the layout's folder from being created, so
  // saving fails.
  touch.folder.write("Skins", "no folder");
  touch.Tap(550, 125);
  const TWFlogger& logger = TWFlogger::Instance();
  // Taken before saving, so the line read below is the first one that saving adds.
  const auto next = logger.LineCount();
  ClickRow(editor, save);
  TWFlogLine line;
  ASSERT_TRUE(logger.ReadLine(next, line));
  EXPECT_THAT(line.text, testing::HasSubstr("'Axes' could not be written"));
}

}  // namespace
