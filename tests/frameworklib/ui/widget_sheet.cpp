// Draws every kind of widget in every state into one picture, to be looked at:
// widget_sheet PICTURE.png [SKIN]
#include <QImage>
#include <array>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <functional>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "offscreen_application.h"
#include "platform/processes/program.h"

namespace {

// Fills one panel with sample widgets from top to bottom, then saves its composed picture to the
// path given. Each drawing function takes the height at which it may begin and, except for the
// last, returns the first free one below it, so they have to run in that order. The widgets are
// set up first and drawn together at the end, without an event loop. With the present rows the
// lamps begin at 846 and the lists at 980. The lowest buttons end at 1196 of 1200, so another row
// needs a higher sheet.
constexpr int sheetWidth = 1200, sheetHeight = 1200;
// Nine columns fit: the last begins at 150 + 8 * 108 = 1014 and ends at 1113 with a widget 99
// wide.
constexpr int left = 150, step = 108;

class Sheet : public TWFpanel {
 public:
  Sheet() { SetDesignSize(sheetWidth, sheetHeight, 12, 20); }
  void OnCommand(const TWFcommand&) override {}

  // Gives each widget the next id, from 1 on. A field without a parameter under its id gets a
  // number here; AddChoice has registered one before it calls this, and that one is kept.
  TWFwidget& Add(int x, int y, int width, int height, const char* caption, const char* icon,
                 std::uint32_t style) {
    // Fields show a number, whatever asks for it a choice.
    const int id = nextId_++;
    if ((style & UI_KIND_MASK) == UI_EDIT && !TWFparm::GetById(id).IsValid()) {
      parameters_.emplace_back("", 0, 12.5, 100, TWFunbound<double>, id, "%.1f mm");
    }
    return NewWidget({.id = id,
                      .style = style,
                      .x = TWFwnd::InPixels(x),
                      .y = TWFwnd::InPixels(y),
                      .width = TWFwnd::InPixels(width),
                      .height = TWFwnd::InPixels(height),
                      .icon = std::string(icon),
                      .caption = std::string(caption)});
  }
  // Has the same parameters as Add, so that DrawStates can pick either through one member pointer.
  TWFwidget& AddChoice(int x, int y, int width, int height, const char* caption, const char* icon,
                       std::uint32_t style) {
    static const auto choices = std::make_shared<const std::vector<std::string>>(
        std::vector<std::string>{"Unidirectional", "Bidirectional"});
    // Takes nextId_ without counting it up, as Add then gives that very id to the widget. After
    // Add the parameter would belong to the next widget.
    parameters_.emplace_back("", 0, 1, 1, TWFunbound<std::int32_t>, nextId_, "%d", choices);
    return Add(x, y, width, height, caption, icon, style);
  }

 private:
  int nextId_ = 1;
  // A deque leaves its elements where they are when it grows at the end, so a parameter keeps its
  // address while others are added.
  std::deque<TWFparm> parameters_;
};

/// Columns of the upper part.
struct State {
  const char* title;
  std::uint32_t style;
  // Called with the finished widget, for what cannot be said by a style bit.
  std::function<void(TWFwidget&)> set;
  // Has the widget made by AddChoice, whatever its kind.
  bool choice = false;
};
// The order is that of the columns. The size must match the entries: one left out would give a
// column with a null title and an empty function.
const std::array<State, 9> states = {{
    {"plain", 0, [](TWFwidget&) {}},
    {"on", 0, [](TWFwidget& w) { w.SetState(1); }},
    {"pressed", 0, [](TWFwidget& w) { w.Activate(true); }},
    {"busy, pressed", 0, [](TWFwidget& w) { w.busyLook = 1; }},
    {"busy, highlight", 0, [](TWFwidget& w) { w.busyLook = 2; }},
    {"disabled", 0, [](TWFwidget& w) { w.Enable(false); }},
    {"level too low", UI_LEVEL(3), [](TWFwidget&) {}},
    {"hold 3 s", UI_HOLD_TO_SET, [](TWFwidget&) {}},
    {"choice", 0, [](TWFwidget&) {}, true},
}};

// One line of the upper part. The height also decides how far down the next line begins.
struct Row {
  const char* title;
  int width, height;
  const char* caption;
  const char* icon;
  std::uint32_t style;
};
constexpr std::uint32_t centred = UI_CENTER | UI_FONT_MEDIUM;
// The bare numbers in the styles are lamp colours, counted as in DrawLamps: 1 is green, 2 red, 3
// yellow and 4 blue.
constexpr std::array<Row, 14> rows = {{
    {"button", 99, 59, "Start", "", UI_BUTTON | centred},
    {"second style", 99, 76, "Washer", "", UI_BUTTON | UI_ALTERNATE_SKIN | UI_TOPCENTER | UI_FONT_MEDIUM},
    {"icon", 99, 59, "", "Icon_Settings", UI_BUTTON},
    {"icon and text", 99, 59, "Jog", "Icon_Heads_up", UI_BUTTON | UI_LEFT | UI_ICON_RIGHT | UI_FONT_MEDIUM},
    {"lamp", 99, 59, "Vacuum", "", UI_BUTTON | UI_BOTTOMLEFT | 1},
    {"two lamps", 99, 44, "Heater", "", UI_BUTTON | UI_BOTTOMLEFT | UI_DOUBLE_LED | 3},
    {"upright lamp", 99, 32, "Valve 1", "", UI_BUTTON | UI_LEFT | UI_VERTICAL_LED | 4},
    {"round lamp", 99, 44, "Online", "", UI_BUTTON | UI_RIGHT | UI_LED_ROUND | UI_ICON_LEFT | 2},
    {"two lines", 99, 59, "<Clean all|heads>", "", UI_BUTTON | UI_BOTTOMLEFT},
    {"two lines, centred", 99, 59, "<Clean all|heads>", "", UI_BUTTON | UI_CENTER},
    {"small", 44, 38, "", "Icon_Roll_Auto", UI_BUTTON},
    {"label", 99, 30, "Ready", "", UI_LABEL | UI_LEFT | UI_FONT_MEDIUM},
    {"field", 99, 59, "Width", "", UI_EDIT},
    {"small field", 99, 47, "Width", "", UI_EDIT | UI_SMALL | UI_RIGHT},
}};

// Writes the column titles, then one line for each row with its name on the left. Returns the
// height below them, with a gap of 6 more.
int DrawStates(Sheet& sheet) {
  int y = 8;
  for (std::size_t i = 0; i < states.size(); ++i) {
    sheet.Add(left + static_cast<int>(i) * step, y, 99, 18, states[i].title, "", UI_LABEL | UI_CENTER);
  }
  y += 24;
  for (const Row& row : rows) {
    sheet.Add(8, y, left - 16, row.height, row.title, "", UI_LABEL | UI_LEFT);
    for (std::size_t i = 0; i < states.size(); ++i) {
      const State& state = states[i];
      const int x = left + static_cast<int>(i) * step;
      const auto add = state.choice ? &Sheet::AddChoice : &Sheet::Add;
      // The state's style bits are added to those of the row, then its function works on the
      // widget just made.
      state.set((sheet.*add)(x, y, row.width, row.height, row.caption, row.icon, row.style | state.style));
    }
    y += row.height + 6;
  }
  return y + 6;
}

// Shows each colour under its own name. The index of a name is the number that is put into the
// style, so the names must stay in this order.
int DrawLamps(Sheet& sheet, int y) {
  constexpr std::array colours = {"none", "green", "red", "yellow", "blue", "grey"};
  struct LampRow {
    const char* title;
    std::uint32_t style;
    int state;
  };
  for (const LampRow& row : {LampRow{"lamps, off", UI_LED | UI_FONT_SMALL, 0},
                             {"lamps, on", UI_LED | UI_FONT_SMALL, 1},
                             {"small, mirrored", UI_LED | UI_SMALL | UI_RIGHT, 1},
                             {"on buttons", UI_BUTTON | UI_BOTTOMLEFT, 1}}) {
    // A button needs room for its caption beside the lamp; a lone lamp is content with 20.
    const int height = (row.style & UI_KIND_MASK) == UI_BUTTON ? 44 : 20;
    sheet.Add(8, y, left - 16, height, row.title, "", UI_LABEL | UI_LEFT);
    for (std::uint32_t colour = 0; colour < colours.size(); ++colour) {
      sheet
          .Add(left + static_cast<int>(colour) * step, y, 90, height, colours[colour], "", row.style | colour)
          .SetState(row.state);
    }
    y += height + 6;
  }
  return y + 6;
}

// Comes last and uses fixed places below y, hence it returns nothing.
void DrawLists(Sheet& sheet, int y) {
  const auto scrollBar = [&](int x, int top, int width, int height, int total, int position) {
    TWFwidget& bar = sheet.Add(x, top, width, height, "", "", UI_SCROLLBAR);
    bar.rowsVisible = 10;
    bar.rowsTotal = total;
    bar.scrollPosition = position;
  };
  // At the start, half-way, at the end of a long list, and with nothing to scroll. With 10 of 40
  // rows visible the last position is 30, so 15 is the middle; 390 is the end of 400.
  scrollBar(left, y, 39, 200, 40, 0);
  scrollBar(left + 50, y, 39, 200, 40, 15);
  scrollBar(left + 100, y, 39, 200, 400, 390);
  scrollBar(left + 150, y, 39, 200, 10, 0);
  // No style tells these two from the upright ones, just their shape: at the start and at the end.
  scrollBar(left + 200, y, 250, 41, 40, 0);
  scrollBar(left + 200, y + 50, 250, 41, 40, 30);

  // The first line is the heading with its own colour; the others alternate in the last value of
  // the fill, 64 and 128.
  for (int i = 0; i < 4; ++i) {
    TWFwidget& line = sheet.Add(left + 470, y + 23 * i, 480, 23, "", "", UI_LABEL | UI_LEFT);
    line.SetColumns({{100, 0}, {70, 2}, {0, 0}});
    line.SetFillColor(i == 0 ? 200 : 220, 220, i == 0 ? 250 : 220, i % 2 == 0 ? 128 : 64);
    line.ShowText(i == 0 ? " Date|meters |  Name" : " 12/03/24|118.2 |  Curtain, blue flowers");
  }
  constexpr std::array alignments = {"bottom left",      "bottom centre",
                                     "bottom right",     "left",
                                     "centre",           "right",
                                     "top left",         "top centre",
                                     "top right",        "left, cut where it ends",
                                     "left, made to fit"};
  // The index shifted by 6 is the alignment in the style, so the names must keep this order. Four
  // stand in a line: number 10 comes into the third column of the third line.
  for (std::uint32_t i = 0; i < alignments.size(); ++i) {
    sheet.Add(left + 470 + static_cast<int>(i % 4) * 122, y + 100 + static_cast<int>(i / 4) * 40, 118, 36,
              alignments[i], "", UI_BUTTON | i << 6 | UI_FONT_SMALL);
  }
  sheet.Add(left + 200, y + 105, 130, 50, "Printing", "", UI_LABEL | UI_LEFT | UI_SHADOW | UI_FONT_BIG);
  sheet.Add(left + 340, y + 110, 99, 44, "Ok", "", UI_BUTTON | UI_CENTER | UI_SHADOW | UI_FONT_MEDIUM);
}

}  // namespace

// Returns 0 when the picture is saved, 1 when it cannot be written and 2 for wrong arguments.
int main(int argc, char** argv) {
  if (argc != 2 && argc != 3) {
    std::fputs("widget_sheet PICTURE.png [SKIN]\n", stderr);
    return 2;
  }
  const OffscreenApplication application;
  TWFapp app;
  // The folder beside the one that holds the program: for build/bin/widget_sheet it is build/data.
  app.dataFolder = std::filesystem::path(plat::program_path()).parent_path().parent_path() / "data";

  Sheet sheet;
  // Before the images are loaded, as they are those of the selected skin.
  if (argc == 3) UI_SelectSkin(argv[2]);
  UI_LoadFonts();
  UI_LoadSkinImages();
  sheet.Background().DrawBitmapStretched(0, 0, sheetWidth, sheetHeight, UI_Skin()->background, 255);
  sheet.RestoreBackground(0, 0, 0, 0);
  DrawLists(sheet, DrawLamps(sheet, DrawStates(sheet)));
  sheet.RedrawWidgets();
  // No format is named, so Qt takes it from the suffix of the file.
  return sheet.Composition().Picture().save(argv[1]) ? 0 : 1;
}
