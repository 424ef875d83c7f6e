/*
 * Drives the on-screen keyboard by touches and key events and checks the parameter it edits.
 * ShowKeyboard blocks until the edit ends, so each test hands Edit a callback that acts while the
 * keyboard is open and that has to end it, by Enter, Esc or from outside. Edit then tells whether
 * the value was accepted. Characters are turned into touch positions through two tables of key
 * rows. The later tests put a help page beside the keyboard, which borrows the page and hands it
 * back.
 */
#include "frameworklib/ui/dialogs/keyboard.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QKeyEvent>
#include <array>
#include <string>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/answered.h"
#include "frameworklib/ui/touched_panel.h"

namespace {

struct Place {
  int x, y;
};

// The middles of the keys at 800 x 600.
constexpr Place escKey{40, 211}, eraseKey{757, 211}, capsKey{40, 329}, enterKey{757, 329}, shiftKey{50, 388};
constexpr Place spaceKey{400, 447};
constexpr Place emptyField{667, 94};
constexpr Place numberEsc{251, 211}, numberDefault{350, 211}, numberClear{450, 211}, numberErase{548, 211};
constexpr Place numberEnter{548, 418};

// One row of equally wide keys: their unshifted legends, the left edge of the first key, and the
// middle of the row.
struct Row {
  const char* keys;
  int left, y;
};
// Keys are 57 wide here. For example 'q' is column 2 of its row, so its middle is 1 + 2 * 57 + 28
// = 143 at height 270.
constexpr std::array textRows = {Row{"1234567890/", 86, 211}, Row{"()qwertyuiop+*", 1, 270},
                                 Row{"!asdfghjkl#", 86, 329}, Row{"'zxcvbnm.-", 115, 388}};
// Keys are 99 wide here. A '0' finds the first of the two zeros, at 202 + 49 = 251.
constexpr std::array numberRows = {Row{"123-", 202, 270}, Row{"456+", 202, 329}, Row{"789", 202, 388},
                                   Row{"00.", 202, 447}};

class KeyboardTest : public testing::Test {
 protected:
  KeyboardTest() { touch.panel.show(); }

  void Tap(Place place) { touch.Tap(place.x, place.y); }
  void Type(std::string_view text) {
    for (const char c : text) Tap(FindKey(textRows, 57, c));
  }
  void TypeNumber(std::string_view text) {
    for (const char c : text) Tap(FindKey(numberRows, 99, c));
  }
  /// On a keyboard with keys of its own.
  static void Strike(int key, const QString& text = {}) {
    // Sent straight to the top window, so the key has been handled when Strike returns.
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QCoreApplication::sendEvent(&TopWindow(), &event);
  }
  /// Whether the value was accepted.
  bool Edit(TWFparm& parameter, const std::function<void()>& act, bool password = false) {
    // Stays false if the keyboard never reports a result.
    bool accepted = false;
    Answer([&] { accepted = touch.panel.ShowKeyboard("Value", parameter, password); }, act);
    return accepted;
  }
  // Texts from the "Parms" channel only, oldest index first, since the logger is shared by the
  // whole process.
  static std::vector<std::string> LoggedChanges() {
    std::vector<std::string> lines;
    const TWFlogger& logger = TWFlogger::Instance();
    for (std::uint32_t i = 0; i < logger.LineCount(); ++i) {
      TWFlogLine line;
      if (logger.ReadLine(i, line) && logger.ChannelName(line.channel) == "Parms")
        lines.emplace_back(line.text);
    }
    return lines;
  }

  TouchedPanel touch;

 private:
  // A character without a key fails the test but does not stop it; the tap then goes to 0, 0. Only
  // unshifted legends are found, so capitals need a tap on shift or caps first.
  static Place FindKey(const auto& rows, int width, char c) {
    for (const Row& row : rows) {
      const std::size_t column = std::string_view(row.keys).find(c);
      if (column != std::string_view::npos) {
        return {row.left + static_cast<int>(column) * width + width / 2, row.y};
      }
    }
    ADD_FAILURE() << "no key " << c;
    return {};
  }
};

TEST_F(KeyboardTest, TakesANumberWithinItsLimits) {
  // The limits are -50 and 100, with 25 as both the default and the starting value.
  TWFparm width("Media.Width", -50, 25, 100, TWFunbound<double>, 7, "%.1lf");
  EXPECT_TRUE(Edit(width, [&] {
    // Enter before anything is typed must leave the keyboard open, or the taps below would find
    // none.
    Tap(numberEnter);
    TypeNumber("250");
    EXPECT_FALSE(TopWindow().IsValueValid());
    // 250 lies above 100, so this Enter must not close the keyboard either. Two erasures then
    // leave "2"; the sign is refused behind it and "0.5" is appended, which gives 20.5.
    Tap(numberEnter);
    Tap(numberErase);
    Tap(numberErase);
    TypeNumber("-0.5");
    EXPECT_EQ(width.Format(TWFparm::forDisplay), "20.5") << "a sign stands only in front";
    Tap(numberClear);
    TypeNumber("-0.5");
    Tap(numberEnter);
  }));
  EXPECT_EQ(width.GetDouble(), -0.5);
  EXPECT_THAT(LoggedChanges(), testing::ElementsAre(" Media.Width changed from 25.0 to -0.5"));

  // Esc drops the typed 7, and the value from the first edit stays.
  EXPECT_FALSE(Edit(width, [&] {
    TypeNumber("7");
    Tap(numberEsc);
  }));
  EXPECT_EQ(width.GetDouble(), -0.5);

  EXPECT_TRUE(Edit(width, [&] {
    TypeNumber("7");
    // Default replaces the 7 by 25. The 3 typed next replaces that in turn instead of making 253.
    Tap(numberDefault);
    TypeNumber("3");
    EXPECT_EQ(width.Format(TWFparm::forDisplay), "3.0") << "typing begins afresh";
    Tap(numberDefault);
    Tap(numberEnter);
  }));
  EXPECT_EQ(width.GetDouble(), 25);
}

TEST_F(KeyboardTest, KeepsTheOldValueWhenTheProgramEnds) {
  TWFparm speed("", 0, 25, 100, TWFunbound<int>, 0, "%.0lf");
  EXPECT_FALSE(Edit(speed, [&] {
    TypeNumber("7");
    // Ends the modal loop from outside, without Enter or Esc. The edit has to be undone and closed
    // all the same.
    touch.panel.EndModal(0);
  }));
  EXPECT_EQ(speed.Format(TWFparm::forDisplay), "25");
  EXPECT_FALSE(speed.IsEditing());
}

TEST_F(KeyboardTest, TypesTextInTwoLayers) {
  TWFparm name("", "Seide für", nullptr, 0, "%s", "'");
  EXPECT_TRUE(Edit(name, [&] {
    // The two erasures remove "r" and "ü". The latter is two bytes in UTF-8, so erasing by bytes
    // would leave half a character.
    for (int i = 0; i < 2; ++i) Tap(eraseKey);
    EXPECT_EQ(name.GetText(), "Seide f") << "whole characters go";
    Tap(emptyField);
    EXPECT_EQ(name.GetText(), "");
    Tap(shiftKey);
    // Gives "Ab": the apostrophe is refused, being the character passed last to the parameter.
    Type("ab'");  // shift holds for one
    Tap(capsKey);
    Type("c(");
    // Under caps, shift turns the next key to lower case: "d" stays small and "e" is a capital
    // again. Caps also selects the upper layer of signs, where "(" yields "[".
    Tap(shiftKey);
    Type("d");
    Type("e");
    Tap(capsKey);
    Tap(spaceKey);
    Type("1");
    Tap(enterKey);
  }));
  EXPECT_EQ(name.GetText(), "AbC[dE 1");
}

TEST_F(KeyboardTest, LimitsWhatIsTyped) {
  // Each row holds a format, the keys tapped and the text shown. Signs are ignored in all three,
  // and dots count only in the address. The time is full after six digits, so its last 5 is
  // dropped.
  const std::array<std::string, 3> digitsOnly[] = {{"%T", "12+-.30595", "12:30:59"},
                                                   {"%D", "24+-.1226", "24/12/26"},
                                                   {"%N", "192.+-168.0.117", "192.168.0.117"}};
  for (const auto& [format, typed, shown] : digitsOnly) {
    TWFparm parameter("", "", nullptr, 0, format);
    EXPECT_TRUE(Edit(parameter, [&] {
      TypeNumber(typed);
      Tap(numberEnter);
    }));
    EXPECT_EQ(parameter.Format(TWFparm::forDisplay), shown);
  }

  TWFparm name("", "", nullptr, 0);
  EXPECT_TRUE(Edit(name, [&] {
    // The text holds 63 bytes. After 62 signs "ü" would need two more and is refused, the tab is
    // no text, the first "-" fills the last byte and the second finds no room.
    for (int i = 0; i < 62; ++i) Strike(Qt::Key_Plus, "+");
    Strike(Qt::Key_Udiaeresis, "ü");
    Strike(Qt::Key_Tab, "\t");
    Strike(Qt::Key_Minus, "-");
    Strike(Qt::Key_Minus, "-");
    Strike(Qt::Key_Return, "\r");
  }));
  EXPECT_EQ(name.GetText(), std::string(62, '+') + "-");
}

TEST_F(KeyboardTest, KeepsPasswordsOutOfTheLog) {
  TWFparm code("Settings.Code", "old", nullptr, 9);
  // The parameter has a name, like the one whose change was logged above; only the password
  // argument keeps this change out of the log.
  EXPECT_TRUE(Edit(
      code,
      [&] {
        Type("x");
        Strike(Qt::Key_Enter);
      },
      true));
  EXPECT_EQ(code.GetText(), "oldx");
  EXPECT_THAT(LoggedChanges(), testing::IsEmpty());
}

/// Helps to type a position: takes over the axis' place, and moves it while a button is held.
class PositionKeypad : public TWFpage {
 public:
  PositionKeypad() : TWFpage("Keypad") {}
  // The controls go to the window given as target, which is the keyboard while it borrows the
  // page. The page's own list is cleared first because the page can be declared again for another
  // owner.
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    target.AddControls({.id = 1492,
                        .name = "ID_CURRENT",
                        .captions = {"Current position"},
                        .style = UI_BUTTON,
                        .y = 9,
                        .width = 3,
                        .height = 1});
    target.AddControls({.id = 1491,
                        .name = "ID_JOG",
                        .captions = {"Jog"},
                        .style = UI_BUTTON | UI_MOMENTARY,
                        .x = 7,
                        .y = 9,
                        .width = 1,
                        .height = 1});
  }
  // Counts only refreshes caused by the timer, not those for other reasons.
  void Refresh(bool timerTick) override { ticks += timerTick; }
  bool OnCommand(const TWFcommand& command) override {
    const int id = command.id;
    // Window() is whatever shows the page now, so during an edit this fills in the value being
    // typed.
    if (id == 1492) Window().SetParmValue(1234);
    // A momentary button sends a command when pressed and another when released; the state read
    // here tells them apart.
    if (id == 1491) jogs.push_back(GetWidget(id).IsPressed());
    return false;
  }
  int ticks = 0;
  std::vector<bool> jogs;
};

constexpr Place currentPosition{150, 565}, jog{745, 565};

TEST_F(KeyboardTest, StandsBesideAPageThatHelps) {
  PositionKeypad keypad;
  TWFpage settings("Settings");
  touch.Show("Keypad");
  touch.Show("Settings");
  TWFparm position("", 0, 0, 5000, TWFunbound<int>, 0, "%.0lf");
  position.SetHelpPage(&keypad);
  EXPECT_TRUE(Edit(position, [&] {
    // With a web client, refreshing rebuilds all pages of the panel. The keypad must not be taken
    // back from the keyboard by that.
    touch.panel.hasWebClient = true;
    touch.panel.RefreshAllPages(-1);
    touch.panel.hasWebClient = false;
    EXPECT_EQ(keypad.owner, &TopWindow()) << "though all pages of the panel were built anew";
    // One second brings the two timer ticks expected below.
    touch.Pass(1000);
    Tap(currentPosition);
    Tap(numberEnter);
  }));
  EXPECT_EQ(position.GetInt(), 1234);
  EXPECT_EQ(keypad.ticks, 2);
  EXPECT_EQ(keypad.owner, &touch.panel);
  // The pages are locals and die before the fixture's panel, so the panel must let go of them
  // first.
  touch.panel.DisplayPage(nullptr);
}

TEST_F(KeyboardTest, EndsAJogWhateverEndsTheEdit) {
  PositionKeypad keypad;
  TWFparm position("", 0, 0, 5000, TWFunbound<int>, 0, "%.0lf");
  position.SetHelpPage(&keypad);
  EXPECT_TRUE(Edit(position, [&] {
    TypeNumber("5");
    touch.Press(jog.x, jog.y);
    // The box opens while the jog button is held, so the page must hear of a release at once, or
    // the axis would run on behind the box.
    Answer([&] { touch.panel.ErrorBox("The axis stands still", "", {"OK"}); },
           [&] {
             EXPECT_EQ(keypad.jogs, (std::vector{true, false})) << "an error box covers the held button";
             TopWindow().OnCommand({.id = 10000});
           });
    // The finger leaves only now. The release was already reported, so this adds no entry to jogs.
    touch.Release(jog.x, jog.y);

    touch.Press(jog.x, jog.y);
    // Return accepts the 5 with the button still held, and closing the keyboard must report the
    // second release.
    Strike(Qt::Key_Return, "\r");
  }));
  EXPECT_EQ(keypad.jogs, (std::vector{true, false, true, false}));
  EXPECT_EQ(position.GetInt(), 5);
}

TEST_F(KeyboardTest, FloatsOnAWideScreen) {
  touch.panel.SetDesignSize(1280, 1024, 8, 10);
  TWFparm name("", "", nullptr, 0);
  // 1024 x 550 in the middle, keys of 68 x 60.
  EXPECT_TRUE(Edit(name, [&] {
    // The keyboard starts at (1280 - 1024) / 2 = 128 and (1024 - 550) / 2 = 237. Fourteen keys of
    // 68 leave a margin of 36 on each side. The three taps hit "1", one and a half keys in, then
    // "q" and Enter.
    touch.Tap(128 + 36 + 102 + 34, 237 + 5 + 180 + 30);
    touch.Tap(128 + 36 + 2 * 68 + 34, 237 + 5 + 240 + 30);
    touch.Tap(128 + 36 + 14 * 68 - 50, 237 + 5 + 300 + 30);
  }));
  EXPECT_EQ(name.GetText(), "1q");
}

TEST_F(KeyboardTest, ThePromptTakesTheFirstRow) {
  TWFparm text("", "", nullptr, 0);
  Edit(text, [&] {
    EXPECT_EQ(TopWindow().GetWidget(4999).height, touch.panel.Design().cellHeight);
    Tap(escKey);
  });
}

}  // namespace
