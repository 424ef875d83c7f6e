/*
 * Checks what widgets paint and what they send when they are touched. The fixture gives the panel
 * a skin of plain colours, so that single pixels of the panel's composition tell which look was
 * drawn. Touches and the passing of time go through the touched panel, and the commands they cause
 * are gathered by a hook as signed ids. Widgets find their parameters by a shared id, so a test
 * makes a parameter and a widget with one number. Some tests change widgets from a second thread
 * while the first one draws or shows pages.
 */
#include "frameworklib/ui/controls/widget.h"

#include <gtest/gtest.h>

#include <QImage>
#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/touched_panel.h"

namespace {

// Must differ from the button faces below, since a pixel of this colour is the proof that a hidden
// or dark widget left nothing behind.
const QColor ground(200, 200, 200);

/// Each look of a button is a plain colour.
class WidgetTest : public testing::Test {
 protected:
  // The order counts: fonts and pictures have to be in the folder before the two load calls, and a
  // test that writes another picture later has to call UI_LoadSkinImages again.
  WidgetTest() {
    touched.folder.write("Skins/Default/Fonts.txt",
                         "DEFAULT,Liberation Sans,15\nTINY,Liberation Sans,12\nSMALL,Liberation Sans,16\n"
                         "MEDIUM,Liberation Sans,20\nBIG,Liberation Sans,28\nHUGE,Liberation Sans,40\n");
    WritePicture("TWF/BackGround", ground, 800, 600);
    WritePicture("TWF/Button1_disabled", Qt::gray);
    WritePicture("TWF/Button1_enabled", Qt::white);
    WritePicture("TWF/Button1_pressed", Qt::cyan);
    WritePicture("TWF/Button1_hilight", Qt::magenta);
    // One orange picture serves the lamps of all colours: the lamp test finds a green above 200
    // where this has 89.
    WritePicture("TWF/Led_Round", QColor(255, 89, 0));
    WritePicture("Icon", Qt::black, 24, 20);
    UI_LoadFonts();
    UI_LoadSkinImages();
    // The sign keeps the pressed state at the moment the command came, which is gone when the test
    // looks. A momentary button 50 thus leaves 50 for its press and -50 for its release.
    panel.onOwnCommand = [this](const TWFcommand& command) {
      const int id = command.id;
      commands.push_back(panel.GetWidget(id).IsPressed() ? id : -id);
    };
    panel.show();
    panel.DisplayPage(nullptr);
    panel.SetBackground(nullptr);
    panel.RestoreBackground(0, 0, 0, 0);
  }

  // QImage::save makes no folders, so the empty file is written first through the temporary folder
  // and then overwritten. The path given to save is relative, hence the temporary folder has to be
  // the working folder. ASSERT_TRUE leaves just this function; the constructor goes on.
  void WritePicture(const std::string& name, const QColor& colour, int width = 40, int height = 40) const {
    QImage picture(width, height, QImage::Format_ARGB32);
    picture.fill(colour);
    touched.folder.write("Skins/Default/" + name + ".png", "");
    ASSERT_TRUE(picture.save(QString::fromStdString("Skins/Default/" + name + ".png")));
  }

  // Places are given in pixels instead of cells. The default covers x 100 to 198 and y 100 to 158,
  // so the taps at (150, 130) hit near its middle.
  TWFwidget& Add(int id, std::uint32_t style, std::string_view caption = "", int x = 100, int y = 100,
                 int width = 99, int height = 59) {
    return panel.NewWidget({.id = id,
                            .style = style,
                            .x = TWFwnd::InPixels(x),
                            .y = TWFwnd::InPixels(y),
                            .width = TWFwnd::InPixels(width),
                            .height = TWFwnd::InPixels(height),
                            .caption = std::string(caption)});
  }

  [[nodiscard]] QColor At(int x, int y) { return panel.Composition().Picture().pixelColor(x, y); }
  // Three pixels in from the left and lower edges, (103, 156) for the default place. A caption or
  // mark that reached this pixel would spoil both the face tests and Ink.
  [[nodiscard]] QColor CornerOf(const TWFwidget& widget) {
    return At(widget.x + 3, widget.y + widget.height - 3);
  }

  /// How many pixels of a button's plain face hold something else.
  [[nodiscard]] int Ink(const TWFwidget& widget) {
    // The comparison adds 1 for each pixel unlike the corner, so the count means something only
    // while the face has a single colour.
    int inked = 0;
    for (int y = widget.y; y < widget.y + widget.height; ++y) {
      for (int x = widget.x; x < widget.x + widget.width; ++x) inked += At(x, y) != CornerOf(widget);
    }
    return inked;
  }

  /// Whether the widget is drawn during `action`.
  [[nodiscard]] bool Draws(const TWFwidget& widget, const std::function<void()>& action) {
    // Plants a colour that no picture of the skin has just inside the widget's upper left corner.
    // Drawing the face paints over it, so a mark that survives means nothing was drawn. The action
    // itself has to bring the drawing about, because the pixel is read as soon as it returns.
    const QColor mark(1, 2, 3);
    panel.Composition().Picture().setPixelColor(widget.x + 1, widget.y + 1, mark);
    action();
    return At(widget.x + 1, widget.y + 1) != mark;
  }

  /// Taps where a window will be that opens over the panel.
  void TapWhenOpen(int x, int y) {
    // Set this up before the tap that opens the window, as the tests look at the outcome once that
    // tap returns. The timer looks every millisecond until a visible window is found among the
    // panel's children, then asks for its own deletion and taps.
    auto* timer = new QTimer(&panel);
    QObject::connect(timer, &QTimer::timeout, [=, this] {
      const auto* window = dynamic_cast<TWFwnd*>(panel.findChild<QWidget*>());
      if (!window || !window->isVisible()) return;
      timer->deleteLater();
      ++opened;
      touched.Tap(x, y);
    });
    timer->start(1);
  }

  // Lets a test prove that a window did appear; otherwise a tap that opened nothing would look
  // like one that was dismissed.
  int opened = 0;

  // Has to stay ahead of the reference below: members are initialised in the order of their
  // declaration, and the reference binds to a part of this one.
  TouchedPanel touched;
  NotingPanel& panel = touched.panel;
  /// Ids that came to the panel, negative when their widget was not pressed at that time.
  std::vector<int> commands;
};

TEST_F(WidgetTest, TakesTheSizeOfWhatItShows) {
  // Leaves the width out, so the widget has to work it out from caption, icon and style.
  const auto width = [&](std::uint32_t style, const char* caption, const char* icon) {
    return panel
        .NewWidget({.id = 5,
                    .style = style,
                    .x = TWFwnd::InPixels(100),
                    .y = TWFwnd::InPixels(50),
                    .height = TWFwnd::InPixels(20),
                    .icon = std::string(icon),
                    .caption = std::string(caption)})
        .width;
  };
  // The bare text width depends on the font, so it is taken from a label, which adds 10. The other
  // widths follow from it: 14 more for a button, 27 for a lamp. An icon takes the place of the
  // text, and its picture is 24 wide.
  const int text = width(UI_LABEL, "Speed", "") - 10;
  EXPECT_GT(text, 20);
  EXPECT_EQ(width(UI_BUTTON, "Speed", ""), text + 14);
  EXPECT_EQ(width(UI_BUTTON, "Speed", "Icon"), 24);
  EXPECT_EQ(width(UI_LED, "Speed", ""), text + 27);
  EXPECT_EQ(width(UI_LED, "", ""), 17);
  EXPECT_EQ(width(UI_LABEL, "", ""), 99) << "one cell";

  // A lamp without caption is 17 wide, so its right edge is 100 + 17 = 117. With the caption the
  // widget is wider, and x has to move below 100 to keep that edge.
  const TWFwidget& lamp = panel.NewWidget({.id = 5,
                                           .style = UI_LED | UI_RIGHT,
                                           .x = TWFwnd::InPixels(100),
                                           .y = TWFwnd::InPixels(50),
                                           .caption = "Speed"});
  EXPECT_EQ(lamp.x + lamp.width, 117) << "the lamp stays, its caption runs to the left";
}

TEST_F(WidgetTest, ShowsItsStateByItsFace) {
  struct Case {
    const char* what;
    std::uint32_t style;
    std::function<void(TWFwidget&)> set;
    QColor face;
  };
  const std::array cases = {
      Case{"plain", 0, [](TWFwidget&) {}, Qt::white},
      Case{"pressed", 0, [](TWFwidget& w) { w.Activate(true); }, Qt::cyan},
      Case{"disabled", 0, [](TWFwidget& w) { w.Enable(false); }, Qt::gray},
      Case{"level too low", UI_LEVEL(2), [](TWFwidget&) {}, Qt::gray},
      Case{"busy", 0, [](TWFwidget& w) { w.busyLook = 2; }, Qt::magenta},
      Case{"hidden", 0, [](TWFwidget& w) { w.Show(false); }, ground},
      Case{"dark half of its blinking", UI_BLINK, [](TWFwidget& w) { w.blinkOff = true; }, ground},
  };
  for (const Case& c : cases) {
    TWFwidget& button = Add(1, UI_BUTTON | c.style);
    c.set(button);
    // busyLook and blinkOff are plain fields that draw nothing when set, so the drawing is asked
    // for here.
    button.Draw();
    EXPECT_EQ(CornerOf(button), c.face) << c.what;
    // The next case stands in the same place, and two of the cases expect bare ground there.
    button.Show(false);
  }
}

TEST_F(WidgetTest, LampsHaveAColourForEveryState) {
  // The lamp is 17 by 17 at (100, 100), so (108, 108) is its centre. State 0 comes first to give
  // each call the same start.
  const auto lamp = [&](std::uint32_t colour, int state) {
    TWFwidget& widget = Add(1, UI_LED | colour, "", 100, 100, 17, 17);
    widget.SetState(0);
    widget.SetStateEx(state, 0, false);
    return At(108, 108);
  };
  const QColor unlit = lamp(1, 0);
  // The colours are the numbers 1, 2 and 4. A second state moves one colour on, from 1 to 2, but 4
  // has none after it and stays. A negative state counts as lit.
  const QColor green = lamp(1, 1), red = lamp(2, 1), blue = lamp(4, 1);
  EXPECT_GT(green.green(), 200);
  EXPECT_LT(green.red(), 50);
  EXPECT_GT(red.red(), 200);
  EXPECT_EQ(lamp(1, 2), red) << "the second state of a green lamp";
  EXPECT_EQ(lamp(4, 2), blue) << "no colour beyond the last";
  EXPECT_EQ(lamp(7, 1), unlit) << "no such colour";
  EXPECT_EQ(lamp(4, -3), blue);

  TWFwidget& blinking = Add(1, UI_LED | UI_BLINK | 2, "", 100, 100, 17, 17);
  blinking.blinkOff = true;
  blinking.Draw();
  EXPECT_EQ(At(108, 108), unlit);
  blinking.blinkOff = false;
  blinking.Draw();
  EXPECT_EQ(At(108, 108), red);
}

TEST_F(WidgetTest, IsDrawnOnlyWhenItChanges) {
  TWFwidget& button = Add(1, UI_BUTTON | UI_CENTER, "Start");
  button.Draw();
  // The order matters, since every setter must find something to change: SetState(1) leaves the
  // state that SetStateEx(0, 3, false) then takes back to 0.
  const std::array<std::function<void()>, 10> setters = {
      [&] { button.SetText("%s %d", "Head", 3); },
      [&] { button.ShowText("100 %d"); },
      [&] { button.SetState(1); },
      [&] { button.SetStateEx(0, 3, false); },
      [&] { button.SetIcon("Icon", false); },
      [&] { button.ModifyStyle(UI_LEFT, UI_ALIGN_MASK); },
      [&] { button.SetTextColor(255, 0, 0); },
      [&] { button.SetFillColor(0, 255, 0, 128); },
      [&] { button.SetMargins(20, 3); },
      [&] { button.Enable(false); },
  };
  for (std::size_t i = 0; i < setters.size(); ++i) {
    // The same setter runs twice. The first run must paint; the second brings the same values and
    // must leave the picture alone.
    EXPECT_TRUE(Draws(button, setters[i])) << i;
    EXPECT_FALSE(Draws(button, setters[i])) << i;
  }
  button.Show(false);
  EXPECT_FALSE(Draws(button, [&] { button.SetText("hidden"); })) << "another may stand in its place";
}

/// Two pages that show the same control.
class StatusPage : public TWFpage {
 public:
  using TWFpage::TWFpage;
  // Clearing first keeps the controls from piling up when the page is declared again.
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    target.AddControls({.id = 88,
                        .name = "ID_STATUS",
                        .style = UI_LABEL | UI_FONT_BIG,
                        .x = 1,
                        .y = 1,
                        .width = 2,
                        .height = 1});
  }
  void Refresh(bool) override { GetWidget(88).ShowText(status); }

  // Shared by all pages of this class and kept from one test to the next, so a later test may
  // start with "Printing".
  static inline std::string status = "Ready";
};

/// With a sign on the status, which only commands change.
class SignedPage : public StatusPage {
 public:
  using StatusPage::StatusPage;
  void DeclareControls(TWFpage& target, bool embedded) override {
    // The base class goes first because it clears the controls; a sign added before it would be
    // lost when the page is its own target.
    StatusPage::DeclareControls(target, embedded);
    target.AddControls({.id = 89,
                        .name = "ID_SIGN",
                        .style = UI_LABEL | UI_LINKED,
                        .x = 1,
                        .y = 1,
                        .width = 1,
                        .height = 1});
  }
};

TEST_F(WidgetTest, ShowsWhatAHiddenPageChanged) {
  StatusPage shown("Shown"), hidden("Hidden");
  panel.hasWebClient = true;
  panel.DisplayPage(&shown);
  panel.RefreshAllPages(-1);
  StatusPage::status = "Printing";
  // Both pages write control 88. Whichever is refreshed first takes the new text, and the other
  // then finds nothing to change, yet the text must reach the picture within this half second and
  // not be painted again in the next.
  EXPECT_TRUE(Draws(panel.Widget(88), [&] { touched.Pass(500); }));
  EXPECT_FALSE(Draws(panel.Widget(88), [&] { touched.Pass(500); }));
  // The pages are locals and the panel outlives them, so it has to let go of them before the test
  // ends.
  panel.DisplayPage(nullptr);
}

TEST_F(WidgetTest, ShowsWhatACommandChangesWhileHiddenPagesAreRefreshed) {
  SignedPage shown("Shown");
  struct Hidden : TWFpage {
    using TWFpage::TWFpage;
    void Refresh(bool) override {
      // The refresh waits for this thread, so SetText must not in turn wait for the panel's
      // thread. The shown page's own refresh writes just 88, so a change to 89 that is missed here
      // would not be made good by it.
      std::thread([] { ThePanel->Widget(89).SetText("!"); }).join();
    }
  } hidden("Hidden");
  panel.hasWebClient = true;
  panel.DisplayPage(&shown);
  panel.RefreshAllPages(-1);
  TouchedPanel::Settle();
  EXPECT_TRUE(Draws(panel.Widget(89), [&] { touched.Pass(500); }));
  EXPECT_FALSE(Draws(panel.Widget(89), [&] { touched.Pass(500); }));
  panel.DisplayPage(nullptr);
}

TEST_F(WidgetTest, LeavesItsPlaceToAnotherWhileItIsHidden) {
  constexpr int drop = 90, warning = 91;  // in one place
  struct Tank : TWFpage {
    using TWFpage::TWFpage;
    void DeclareControls(TWFpage& target, bool) override {
      ClearControls();
      // A count of 2 makes ids 90 and 91 from one entry.
      target.AddControls(
          {.id = drop, .style = UI_LABEL, .x = 1, .y = 1, .width = 1, .height = 1, .count = 2});
    }
    void Refresh(bool) override { GetWidget(warning).Show(false); }
  } tank("Tank");
  StatusPage shown("Shown");
  panel.hasWebClient = true;
  panel.DisplayPage(&shown);
  panel.RefreshAllPages(-1);
  panel.DisplayPage(&tank);
  // The page hides the warning at each refresh. Hiding what is hidden already must not paint
  // ground over the label that shares its place.
  EXPECT_FALSE(Draws(panel.Widget(drop), [&] { touched.Pass(500); }));
  panel.DisplayPage(nullptr);
}

TEST_F(WidgetTest, SecondLineChangesAloneAndTextsAreCutAtWholeCharacters) {
  TWFwidget& button = Add(1, UI_BUTTON, "<Clean all|heads>");
  // The angle brackets are dropped and the bar becomes a line break. ShowText without a bar then
  // replaces the second line alone.
  EXPECT_EQ(button.GetCaption(), "Clean all\nheads");
  button.ShowText("units");
  EXPECT_EQ(button.GetCaption(), "Clean all\nunits");
  EXPECT_GT(Ink(button), Ink(Add(2, UI_BUTTON, "units", 300)));
  const int both = Ink(button);
  button.ShowText("");
  EXPECT_GT(Ink(button), 0) << "the first line stays";
  EXPECT_LT(Ink(button), both);

  std::string long200;
  // Each letter takes two bytes in UTF-8, 400 in all. What is kept is 318 bytes, 159 whole letters
  // with no half one at the end.
  for (int i = 0; i < 200; ++i) long200 += "ü";
  button.ShowText(long200);
  EXPECT_EQ(button.GetRawCaption(), long200.substr(0, 2 * 159));
  // The result is 2, the length of the text, and the inserted "%d" is not taken as a format again.
  EXPECT_EQ(button.SetText("%s", "%d"), 2);
  EXPECT_EQ(button.GetRawCaption(), "%d");
}

TEST_F(WidgetTest, CaptionsAreThereWithoutAFontOfTheSkin) {
  // The fixture's Fonts.txt has no line for this font, yet the caption must appear; UI_FONT_NONE
  // is the way to have none.
  EXPECT_GT(Ink(Add(1, UI_BUTTON | UI_FONT_BOOT, "Stop")), 0);
  EXPECT_EQ(Ink(Add(2, UI_BUTTON | UI_FONT_NONE, "Stop", 300)), 0);
}

TEST_F(WidgetTest, CaptionsStandBesideTheMark) {
  WritePicture("TWF/Button_clock", Qt::red, 14, 14);
  UI_LoadSkinImages();
  for (const std::uint32_t alignment : {UI_TOPLEFT, UI_TOPCENTER, UI_TOPRIGHT}) {
    // The mark lies 5 pixels from the corner, and half of it shines through.
    const TWFwidget& plain = Add(1, UI_BUTTON | alignment, "Washer 22", 100);
    const TWFwidget& marked = Add(2, UI_BUTTON | alignment | UI_HOLD_TO_SET, "Washer 22", 300);
    // The mark adds exactly 14 * 14 = 196 pixels. Fewer would mean that the caption runs under it
    // or is cut short.
    EXPECT_EQ(Ink(marked), Ink(plain) + 14 * 14) << alignment;
  }
}

TEST_F(WidgetTest, BusyFieldsCanBeReadInBothLooks) {
  // Not named again, but the field finds it by id 30 and shows its value, so it has to live as
  // long as the field is drawn.
  const TWFparm speed("", 0, 10, 100, TWFunbound<std::int32_t>, 30, "%d");
  WritePicture("TWF/InputField1_enabled", QColor(240, 240, 240));
  UI_LoadSkinImages();
  TWFwidget& field = Add(30, UI_EDIT);
  for (const int look : {1, 2}) {
    field.busyLook = look;
    field.Draw();
    int darkest = 255, lightest = 0;
    // Reads 32 pixels of one row through the value. Text and field must differ by more than 120 in
    // lightness somewhere along it, whichever colours the look uses.
    for (int x = field.x + 8; x < field.x + 40; ++x) {
      const int light = At(x, field.y + field.height - 15).lightness();
      darkest = std::min(darkest, light);
      lightest = std::max(lightest, light);
    }
    EXPECT_GT(lightest - darkest, 120) << look;
  }
}

TEST_F(WidgetTest, FieldsWriteTheirParameterButReadOutsDoNot) {
  TWFparm speed("", 0, 10, 100, TWFunbound<std::int32_t>, 30, "%d");
  TWFwidget& field = Add(30, UI_EDIT, "Speed");
  EXPECT_EQ(field.GetValueText(), "10");
  // SetText goes through to the parameter, while ShowText changes just what is seen: 55 stands in
  // the field and the parameter keeps 42 until RefreshValue shows the real value again.
  field.SetText("%d", 42);
  EXPECT_EQ(speed.GetInt(), 42);
  field.ShowText("55");
  EXPECT_EQ(speed.GetInt(), 42);
  EXPECT_EQ(field.GetValueText(), "55");

  speed.SetValue(7, true);
  EXPECT_TRUE(Draws(field, [&] { field.RefreshValue(); }));
  EXPECT_EQ(field.GetValueText(), "7");
  EXPECT_FALSE(Draws(field, [&] { field.RefreshValue(); }));
}

TEST_F(WidgetTest, TapTogglesTheBoundValueAndSendsTheCommand) {
  TWFparm light("", 0, 0, 2, TWFunbound<std::uint8_t>, 40, "%d");
  TWFwidget& button = Add(40, UI_BUTTON | 1, "Light");
  std::vector<int> values;
  const auto tapThreeTimes = [&] {
    values.clear();
    for (int i = 0; i < 3; ++i) {
      touched.Tap(150, 130);
      values.push_back(light.GetInt());
    }
    return values;
  };
  EXPECT_EQ(tapThreeTimes(), (std::vector{1, 0, 1}));
  EXPECT_EQ(button.State(), 1);
  EXPECT_EQ(commands, (std::vector{40, 40, 40}));

  // With the double lamp a tap steps through three values. The last round ended at 1, so the taps
  // give 2, 0 and 1.
  button.ModifyStyle(UI_DOUBLE_LED, 0);
  EXPECT_EQ(tapThreeTimes(), (std::vector{2, 0, 1}));

  button.Enable(false);
  commands.clear();
  touched.Tap(150, 130);
  EXPECT_TRUE(commands.empty());
}

TEST_F(WidgetTest, MomentaryButtonEndsWhatItStarted) {
  TWFparm jog("", 0, 0, 1, TWFunbound<std::uint8_t>, 50, "%d");
  TWFwidget& button = Add(50, UI_BUTTON | UI_MOMENTARY, "Jog");
  touched.Press(150, 130);
  EXPECT_EQ(jog.GetInt(), 1);
  // Neither disabling the button nor letting go far outside it may leave the jog running: the
  // release still writes 0 and sends its command, by then with the widget no longer pressed.
  button.Enable(false);
  touched.Release(700, 500);
  EXPECT_EQ(jog.GetInt(), 0);
  EXPECT_EQ(commands, (std::vector{50, -50}));

  // A press that did nothing has nothing to end.
  commands.clear();
  jog.SetValue(1, true);
  touched.Tap(150, 130);
  EXPECT_EQ(jog.GetInt(), 1);
  EXPECT_TRUE(commands.empty());
}

TEST_F(WidgetTest, HoldingSwitchesOnAndATapSwitchesOff) {
  TWFparm power("", 0, 0, 1, TWFunbound<std::uint8_t>, 60, "%d");
  TWFwidget& button = Add(60, UI_BUTTON | UI_HOLD_TO_SET, "Power");
  touched.Press(150, 130);
  EXPECT_TRUE(button.IsPressed());
  touched.Release(150, 130);
  EXPECT_FALSE(button.IsPressed());
  EXPECT_EQ(power.GetInt(), 0);
  EXPECT_TRUE(commands.empty());

  // Held for 3.1 seconds the value becomes 1, and the release that follows must not count as the
  // tap that switches off.
  touched.Press(150, 130);
  touched.Pass(3100);
  touched.Release(150, 130);
  EXPECT_EQ(power.GetInt(), 1);
  touched.Tap(150, 130);
  EXPECT_EQ(power.GetInt(), 0);
  EXPECT_EQ(commands, (std::vector{60, 60}));
}

TEST_F(WidgetTest, ChoicesAreMadeInAList) {
  const auto choices =
      std::make_shared<const std::vector<std::string>>(std::vector<std::string>{"Slow", "Fast"});
  TWFparm speed("", 0, 0, 1, TWFunbound<std::uint8_t>, 61, "%d", choices);
  TWFparm mode("", 0, 0, 1, TWFunbound<std::uint8_t>, 62, "%d", choices);
  Add(61, UI_EDIT, "Speed", 100, 100);
  Add(62, UI_BUTTON, "Mode", 300, 100);
  // The list begins 25 pixels below the top of the widget; its lines are 35 high.
  TapWhenOpen(120, 178);
  // The list starts at y 125, so its first line covers 125 to 159 and the second 160 to 194. The
  // tap at 178 picks "Fast", which is value 1.
  touched.Tap(150, 130);
  EXPECT_EQ(speed.GetInt(), 1);
  TapWhenOpen(320, 178);
  touched.Tap(350, 130);
  EXPECT_EQ(mode.GetInt(), 1);
  // This point lies outside the list, so the list closes with the value kept and no third command.
  TapWhenOpen(700, 500);
  touched.Tap(350, 130);
  EXPECT_EQ(mode.GetInt(), 1) << "dismissed";
  EXPECT_EQ(commands, (std::vector{-61, -62}));
}

TEST_F(WidgetTest, BelowItsLevelItAsksForThePassword) {
  TWFparm door("", 0, 1, 1, TWFunbound<std::uint8_t>, 63, "%d");
  const TWFwidget& button = Add(63, UI_BUTTON | UI_MOMENTARY | UI_LEVEL(2), "Door");
  TapWhenOpen(30, 210);  // "Esc"
  touched.Tap(150, 130);
  // Without this the checks below would also hold if the touch had missed the button.
  EXPECT_EQ(opened, 1);
  EXPECT_FALSE(button.IsPressed());
  EXPECT_EQ(door.GetInt(), 1);
  EXPECT_TRUE(commands.empty());
}

TEST_F(WidgetTest, CommandsOnOtherThreadsChangeItWhileItIsDrawn) {
  TWFwidget& button = Add(64, UI_BUTTON | UI_CENTER);
  std::atomic<bool> done = false;
  std::thread command([&] {
    for (int i = 0; i < 300; ++i) {
      button.SetText("%d m", i);
      button.SetStateEx(i % 3, i % 4 + 1, false);
      button.Show(i % 5 != 0);
    }
    done = true;
  });
  // Drawing goes on until the thread is done, so that setters and drawing overlap throughout. The
  // flag is atomic because both threads use it.
  while (!done) {
    panel.RedrawWidgets();
    TouchedPanel::Settle();
  }
  command.join();
  // The last round has i = 299, which also leaves the button visible, as 299 % 5 is 4.
  EXPECT_EQ(button.GetCaption(), "299 m");
}

TEST_F(WidgetTest, CommandsOnOtherThreadsChangeItWhileItsPageIsShownAnew) {
  // Nothing is compared here; the test holds when both threads come to an end. The thread asks for
  // 88 anew each time, and may do so before the page was first shown.
  SignedPage page("Shown");
  std::atomic<bool> done = false;
  std::thread command([&] {
    for (int i = 0; i < 300; ++i) {
      panel.Widget(88).SetText("%d m", i);
      panel.Widget(88).Enable(i % 2 == 0);
      panel.GetWidget(88).RefreshValue();
    }
    done = true;
  });
  while (!done) panel.DisplayPage(&page);
  command.join();
  panel.DisplayPage(nullptr);
}

TEST_F(WidgetTest, ScrollBarMovesWithinItsList) {
  TWFwidget& bar = Add(70, UI_SCROLLBAR, "", 100, 100, 200, 20);
  const auto tap = [&](int x) {
    touched.Tap(100 + x, 110);
    return bar.scrollPosition;
  };
  bar.rowsVisible = 10;
  bar.rowsTotal = 10;
  // All ten rows are visible, so there is nowhere to go and no command is sent.
  EXPECT_EQ(tap(195), 0);

  bar.rowsTotal = 100;
  EXPECT_EQ(tap(195), 1) << "arrow";
  // Without a pageStep the ten visible rows are the step: 1 + 10 = 11. With 85 it would be 96, but
  // the last position is 100 - 10 = 90. Going back by 89 gives 1.
  EXPECT_EQ(tap(175), 11) << "page";
  bar.pageStep = 85;
  EXPECT_EQ(tap(175), 90) << "not beyond the last row";
  bar.pageStep = 89;
  EXPECT_EQ(tap(25), 1);
  EXPECT_EQ(tap(5), 0);
  EXPECT_EQ(commands.size(), 5U) << "one for each move";

  // The thumb is 30 long and has 136 to move.
  touched.Press(100 + 20, 110);
  touched.Move(100 + 21, 110);
  touched.Move(100 + 20 + 68, 110);
  // The way is counted from the point of the press, so the move by one pixel before adds nothing:
  // 68 of 136 pixels is half of 90.
  EXPECT_EQ(bar.scrollPosition, 45);
  touched.Move(100 + 700, 110);
  EXPECT_EQ(bar.scrollPosition, 90);
  bar.rowsTotal = 5;
  touched.Move(100 + 300, 110);
  // 5 rows less 10 visible would give -5; the position stops at 0 instead.
  EXPECT_EQ(bar.scrollPosition, 0) << "the list became short meanwhile";
  touched.Release(100 + 300, 110);

  // Too small for a thumb of 30 between two arrows, and with so many rows that their product with
  // a few pixels exceeds 32 bits. Drawing and dragging have to get through this; no position is
  // expected.
  TWFwidget& stub = Add(71, UI_SCROLLBAR, "", 100, 200, 20, 30);
  stub.rowsVisible = 1;
  stub.rowsTotal = 2'000'000'000;
  stub.Draw();
  touched.Press(110, 215);
  touched.Move(110, 260);
  touched.Release(110, 260);
}

TEST_F(WidgetTest, LinkedWidgetStaysOnTheOneBelow) {
  TWFwidget& below = Add(80, UI_BUTTON, "", 100, 100, 200, 76);
  TWFwidget& above = Add(81, UI_LABEL | UI_LEFT | UI_FONT_TINY, "10 %", 150, 110, 60, 20);
  below.linked = &above;
  panel.RedrawWidgets();
  const QImage before = panel.Composition().Picture().copy(100, 100, 200, 76);
  // Inside the label, which covers x 150 to 209 and y 110 to 129, but to the right of its short
  // text, so the button's white has to show there.
  EXPECT_EQ(At(205, 128), QColor(Qt::white));

  above.SetText("20 %%");
  EXPECT_EQ(At(205, 128), QColor(Qt::white)) << "the button's face is still under the text";
  above.SetText("10 %%");
  // Now the lower widget is redrawn, which would wipe out the label unless that is drawn again
  // after it. The whole area must match the first picture.
  below.SetState(1);
  below.SetState(0);
  EXPECT_EQ(panel.Composition().Picture().copy(100, 100, 200, 76), before);

  // The first point lies on both widgets and goes to the upper one; the second lies on the button
  // alone.
  touched.Tap(160, 120);
  touched.Tap(250, 120);
  EXPECT_EQ(commands, (std::vector{81, 80}));
}

TEST_F(WidgetTest, CaptionsFillTheirColumns) {
  TWFwidget& row = Add(90, UI_LABEL, "", 100, 100, 300, 23);
  // Each pair is a width and an alignment: 0 is left, 2 right and 1 centred. Width 0 takes what is
  // left, here 170 to 299, whose middle is 235; the second column ends at 170, so its letter
  // stands near 167.
  row.SetColumns({{100, 0}, {70, 2}, {0, 1}});
  row.ShowText("I|I|I");
  std::vector<int> inked;
  const QImage& picture = panel.Composition().Picture();
  for (int x = 0; x < 300; ++x) {
    // Inked pixels up to 5 after a recorded start belong to the same letter, so each "I" is
    // counted once.
    if (picture.pixelColor(100 + x, 112) != ground && (inked.empty() || x > inked.back() + 5))
      inked.push_back(x);
  }
  ASSERT_EQ(inked.size(), 3U);
  EXPECT_LT(inked[0], 5);
  EXPECT_NEAR(inked[1], 167, 3);
  EXPECT_NEAR(inked[2], 235, 3);
}

}  // namespace
