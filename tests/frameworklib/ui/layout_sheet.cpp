// Draws the tightest layouts that a skin has to serve, each into a picture: the operator's main page with few
// and with many units, and a service page.
// layout_sheet DATA_FOLDER PICTURE_FOLDER [SKIN]
#include <QImage>
#include <cstdio>
#include <span>
#include <string>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/panel/panel.h"
#include "offscreen_application.h"

namespace {

// Colours are or-ed into a style as a small number, not as separate bits, so a style takes only
// one of them: green | red would be 3, which is yellow.
constexpr std::uint32_t green = 1, red = 2, yellow = 3, blue = 4;
constexpr std::uint32_t unit = UI_BUTTON | UI_ALTERNATE_SKIN | UI_FONT_MEDIUM;

class Sheet : public TWFpanel {
 public:
  // The sheet is only looked at, so commands of its widgets go nowhere.
  void OnCommand(const TWFcommand&) override {}

  TWFwidget& Add(double x, double y, double width, double height, std::uint32_t style,
                 const std::string& caption, const std::string& icon = "") {
    // Ids count up from 1 in the order of the calls, so each widget of a sheet has its own.
    TWFwidget& widget = NewWidget({++lastId_, style, x, y, width, height, icon, "", caption});
    // Hooks a linked widget to the one added just before. The order of calls thus matters: a
    // button comes first, then its small buttons, each becoming the next link of the chain. A
    // linked widget cannot be the first on a sheet, because last_ is still null then.
    if ((style & UI_LINKED) != 0) last_->linked = &widget;
    last_ = &widget;
    return widget;
  }
  TWFwidget& AddField(double x, double y, double width, double height, std::uint32_t style,
                      const char* caption, const char* value) {
    // Adds the edit style itself, so callers pass only alignment and size. The value is set
    // afterwards, as the caption is the only text that Add takes.
    TWFwidget& field = Add(x, y, width, height, UI_EDIT | style, caption);
    field.ShowText(value);
    return field;
  }

 private:
  int lastId_ = 0;
  // The widget added last, whose link the next linked one fills. It points into the panel, so the
  // panel must keep its widgets where they are.
  TWFwidget* last_ = nullptr;
};

// Describes one button of the bottom row. Trailing members may be left out; a plain unit such as
// {"Feeder"} is off, enabled and has no small buttons.
struct Unit {
  const char* caption;
  const char* value = "";  ///< on a small button
  int state = 0;
  std::uint32_t style = 0;
  std::vector<const char*> icons = {};  ///< on narrow buttons
  bool enabled = true;
};

// Shares the width among the units, of which there must be at least one because the width is
// divided by their number. For each it adds the large button first and then its small ones, which
// link to what precedes them.
void AddUnits(Sheet& sheet, std::span<const Unit> units) {
  constexpr auto px = TWFwnd::InPixels;
  constexpr std::uint32_t small = unit | UI_LINKED | UI_CENTER;
  // Whole pixels only: 4 units get 198 each and 9 get 88, both 792 in all. The rest is split, so
  // the row starts at (802 - 792) / 2 = 5.
  const int count = static_cast<int>(units.size()), cell = 794 / count;
  int x = (802 - cell * count) / 2;
  for (const Unit& one : units) {
    // Two pixels less than the cell, which leaves a gap to the next button.
    TWFwidget& button = sheet.Add(px(x), 8.7, px(cell - 2), 1.3, unit | green | one.style, one.caption);
    button.SetState(one.state);
    button.Enable(one.enabled);
    x += cell;
    // The right edge of the button just added, as x has already moved on. Small buttons are laid
    // from there to the left: with a cell of 198 the first button ends at 201, and its two icons
    // start at 157 and 113.
    int left = x - 2;
    if (*one.value != 0) {
      TWFwidget& value = sheet.Add(px(left -= 65), 8.7, px(65), 0.65, small, one.value);
      // A value in degrees is red while the unit is on and blue while it is off. The state is
      // multiplied by 255, so such a unit may only have state 0 or 1.
      if (std::string_view(one.value).ends_with("°"))
        value.SetTextColor(one.state * 255, 0, !one.state * 255);
    }
    for (const char* icon : one.icons) sheet.Add(px(left -= 44), 8.7, px(44), 0.65, small, "", icon);
  }
}

/// Returns the status line.
TWFwidget& AddMainPage(Sheet& sheet, bool hasJob) {
  // Most buttons of this page fill exactly one cell and show an icon without text, so only place,
  // icon and extra style vary.
  const auto button = [&](double x, double y, const char* icon, std::uint32_t style = 0) -> TWFwidget& {
    return sheet.Add(x, y, 1, 1, UI_BUTTON | style, "", icon);
  };
  button(0, 0, "Icon_Pause", yellow).SetState(1);
  button(1, 0, "Icon_Play", green);
  // The job decides more than this icon: while one runs, settings, maintenance and several fields
  // are disabled and the ink drops show temperatures.
  button(7, 0, hasJob ? "Icon_Abort" : "Icon_Poweroff");
  button(0, 3.5, "Icon_Info");
  button(0, 4.5, "Icon_Settings").Enable(!hasJob);
  button(0, 5.5, "Icon_Maint").Enable(!hasJob);
  button(7, 3.5, "Icon_Media");
  button(7, 4.5, "Icon_Cleaning");
  button(7, 5.5, "Icon_BeltBack", UI_HOLD_TO_SET);
  button(4.5, 3.5, "Arrow_up");
  button(4.5, 5.5, "Arrow_down");
  button(3.5, 4.5, "Arrow_left");
  button(5.5, 4.5, "Arrow_right");
  button(4.5, 4.5, "Icon_Home");
  sheet.Add(3.5, 3.5, 0.75, 0.75, UI_BUTTON | green, "", "Arrow_up_small");
  sheet.Add(5.75, 5.75, 0.75, 0.75, UI_BUTTON | green, "", "Arrow_down_small").SetState(!hasJob);

  // Width and height are 0 because the size stands in the picture's name. Alpha 00 in the colour
  // paints the whole shape, here red and further down black.
  sheet.Add(2, 0.2, 0, 0, UI_LABEL, "", "Icon_Temperature[36,36]#00FF0000");
  sheet.Add(2.4, 0, 1, 1, UI_LEFT | UI_FONT_HUGE, "29°");
  sheet.Add(3.5, 0.2, 0, 0, UI_LABEL, "", "Icon_Humidity[36,36]#00000000");
  sheet.Add(3.9, 0, 1, 1, UI_LEFT | UI_FONT_HUGE, "55%");
  sheet.Add(5, 0, 2, 1, UI_RIGHT | UI_FONT_HUGE, "1284.5 m");
  sheet.Add(6, 1.25, 2, 1, UI_SHADOW | UI_RIGHT | UI_FONT_HUGE, "36.2 m");
  sheet.AddField(1, 2.25, 2.75, 0.75, UI_LEFT, "Media", "Cotton poplin 120").Enable(!hasJob);
  sheet.AddField(3.75, 2.25, 0.75, 0.75, UI_LEFT, "Tensioning", "50 %");
  sheet.AddField(4.5, 2.25, 1, 0.75, UI_RIGHT, "Head gap", "3.50");
  sheet.AddField(5.5, 2.25, 1.5, 0.75, UI_LEFT, "Media code", "A-20417");
  sheet.AddField(1.5, 3.5, 1, 1, UI_RIGHT, "Print start", "120").Enable(!hasJob);
  sheet.AddField(1.5, 5.25, 1, 1, UI_RIGHT, "Print width", "1600").Enable(!hasJob);

  sheet.Add(0.1, 7, 0, 0, UI_BOTTOMCENTER | UI_FONT_MEDIUM, "80%", "Icon_Speed");
  double x = 0.25;
  for (const std::string ink :
       {"00E6E6", "D718D7", "F5E31D", "404040", "FF8000", "0000FF", "FF0000", "A0A0A0"}) {
    // Adds the step before it is used, so the first drop lies at 1.0 and the eighth at 6.25. Alpha
    // FF changes the hue and keeps the shading of the drop.
    sheet.Add(x += 0.75, 7, 0, 0, UI_TOPLEFT, hasJob ? "41.5°" : "", "Icon_InkDrop#FF" + ink);
  }
  if (hasJob) sheet.Add(7.1, 7, 0, 0, UI_LABEL, "", "Icon_FabricDrop");
  // Returned so that a scene can replace the text and its colour after the page is built.
  return sheet.Add(1, 1.25, 5, 1, UI_SHADOW | UI_LEFT_FIT | UI_FONT_HUGE, "Ready");
}

void FewUnits(Sheet& sheet) {
  AddMainPage(sheet, false);
  // Four units leave wide buttons. The first carries two icons, the others at most a value, so
  // both kinds of small button appear.
  const Unit units[] = {{"Pressure roll", "", 0, 0, {"Icon_Warm", "Icon_Roll_Auto"}},
                        {"Extraction", "+5%", 1, UI_DOUBLE_LED},
                        {"Washer", "60%", 1},
                        {"Dryer: 118.5°", "140°"}};
  AddUnits(sheet, units);
}

void ManyUnits(Sheet& sheet) {
  TWFwidget& status = AddMainPage(sheet, true);
  status.ShowText("Winder not ready");
  status.SetTextColor(255, 255, 0);
  // Nine units leave 86 pixels for each button, of which a value takes 65; this is where long
  // captions become tight. One unit is disabled, and state 2 appears beside the double lamp.
  const Unit units[] = {{"Widener", "40%", 1, UI_HOLD_TO_CLEAR},
                        {"Static bars", "75%"},
                        {"Pressure roll 45.0°", "", 1, 0, {"Icon_Cold"}},
                        {"Extraction", "+5%", 2, UI_DOUBLE_LED},
                        {"Washer", "", 1, 0, {"Icon_Options"}, false},
                        {"Dryer: 158.5°", "140°", 1},
                        {"IR Lamps", "100%"},
                        {"Heater 38.2°", "45°"},
                        {"Feeder"}};
  AddUnits(sheet, units);
}

void Service(Sheet& sheet) {
  double y = 0;
  for (const char* item : {"<Motion|Diagnostics>", "<Heads|Diagnostics>", "<Ink supply|Diagnostics>"}) {
    sheet.Add(0, y, 1, 1, UI_BUTTON, item).SetState(y == 0);
    ++y;
  }
  sheet.Add(0, 9, 1, 1, UI_BUTTON, "", "Icon_Back");

  const std::uint32_t colours[] = {green, red, yellow, 0};
  y = 0.5;
  for (const char* title : {"Feeding (Y) - Ready", "Carriage (X) - Error: overload", "Wiper - Warning: hot",
                            "Winder - Offline"}) {
    // Recovers the row from the position: 0.5, 1.7, 2.9 and 4.1 divided by 1.2 and cut off give 0
    // to 3. The start of 0.5 keeps the quotients well away from whole numbers, where rounding
    // could pick the wrong row.
    const int row = static_cast<int>(y / 1.2);
    // The frame has id 0 and goes through the declaration path of the panel instead of Add, so it
    // does not become last_.
    const TWFcontrol frame[] = {
        {0, UI_GROUP | UI_LED_ROUND | colours[row], 1.5, y, 4.5, 0.75, "", "", title}};
    sheet.CreateControls(frame, {});
    // The last row, the offline one, gets another level than the rest.
    const std::uint32_t level = UI_LEVEL(row == 3 ? 2 : 0);
    sheet.AddField(1.5, y, 0.75, 0.75, UI_SMALL | UI_RIGHT | level, "Position", "-1284500");
    sheet.Add(-1, y, 0.75, 0.75, UI_BUTTON | level | blue, "Home").SetState(row == 0);
    sheet.Add(-1, y, 0.75, 0.75, UI_BUTTON | level | green, "Enable").SetState(row != 1);
    sheet.Add(-1, y, 0.75, 0.75, UI_BUTTON | level | red, "Durability").SetState(row == 2);
    // Continues in pixels, since the three lamps are 14 pixels apart, closer than the grid of the
    // panel expresses conveniently.
    int top = sheet.ComputePosition(0, y).y;
    for (const char* input : {"Home", "Left sw ok", "Right sw ok"}) {
      sheet.Add(5.87, TWFwnd::InPixels(top), 0, 0, UI_LED | UI_SMALL | UI_RIGHT | UI_FONT_TINY | green, input)
          .SetState(top % 3 != 0);
      // Steps of 14 leave three different remainders by 3, so exactly one lamp of each row is off,
      // whatever the first position is.
      top += 14;
    }
    y += 1.2;
  }

  for (int i = 0; i < 6; ++i) {
    const double x = 1.5 + 0.75 * i;
    // Two neighbouring columns share an ink, and below it a colour: i / 2 + 2 gives red, yellow
    // and blue. Every second button is on, so each pair shows both states.
    const std::string ink = i < 2 ? "FF404040" : i < 4 ? "FF0000FF" : "FFF5E31D";
    sheet
        .Add(x, 5.5, 0.75, 0.75, UI_BUTTON | UI_ICON_RIGHT | green, std::to_string(i + 1),
             "Icon_InkDrop#" + ink + "[20,28]")
        .SetState(i % 2);
    sheet
        .Add(x, 6.5, 0.7, 0.55,
             UI_BUTTON | UI_RIGHT | UI_FONT_TINY | UI_ICON_LEFT | UI_LED_ROUND | (i / 2 + 2), "Vp")
        .SetState(i % 2);
    // The loop number serves as the colour here, which shows the lamp in six of them one below the
    // other.
    sheet.Add(TWFwnd::InPixels(765), TWFwnd::InPixels(30 + 17 * i), 0, 0,
              UI_LED | UI_RIGHT | UI_FONT_TINY | i, "Rear roll cover");
  }
  sheet.Add(1.5, 7.3, 1.5, 0.85, UI_BUTTON | UI_CENTER | green, "<Enable|reverse alignment>");
  sheet.Add(3, 7.3, 0.8, 0.6, UI_BUTTON | UI_FONT_TINY | green, "Recirculation").SetState(1);
  sheet.Add(4, 7.3, 1.4, 0.5, UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM | green, "Air blade");
  sheet.Add(5.5, 7.3, 0.75, TWFwnd::InPixels(22), UI_BUTTON | UI_ALTERNATE_SKIN, "Apply");
  sheet.Add(1.5, 8.5, 1, 1, UI_BUTTON | UI_HOLD_TO_SET | green, "<Heads|Power>").SetState(1);
  sheet.Add(2.5, 8.5, 1, 1, UI_BUTTON | UI_HOLD_TO_SET | green, "<Board|Power>");
  sheet.Add(7.25, 9.25, 0.75, 0.75, UI_BUTTON | UI_HOLD_TO_SET, "Exit");
}

}  // namespace

int main(int argc, char** argv) {
  // Exits with 2 for a wrong call and, further down, with 1 for a picture that could not be saved.
  if (argc != 3 && argc != 4) {
    std::fputs("layout_sheet DATA_FOLDER PICTURE_FOLDER [SKIN]\n", stderr);
    return 2;
  }
  // Must exist before the first sheet, which is a widget.
  const OffscreenApplication application;
  TWFapp app;
  // Set before any skin is loaded, because pictures that the skin lacks are looked for in this
  // folder.
  app.dataFolder = argv[1];

  const struct {
    const char* file;
    void (*add)(Sheet&);
  } scenes[] = {{"few_units", FewUnits}, {"many_units", ManyUnits}, {"service", Service}};
  for (const auto& scene : scenes) {
    // A new sheet for each scene, so ids start at 1 again and no widget of the previous scene
    // remains.
    Sheet sheet;
    // Selecting only names the skin; fonts and pictures follow with the two loads after it, which
    // therefore have to come later.
    if (argc == 4) UI_SelectSkin(argv[3]);
    UI_LoadFonts();
    UI_LoadSkinImages();
    sheet.SetBackground(nullptr);
    sheet.RestoreBackground(0, 0, 0, 0);
    scene.add(sheet);
    // Comes after the whole scene, when states, colours and links are final, and before the
    // picture is taken.
    sheet.RedrawWidgets();
    // QImage::save creates no folder, so a missing PICTURE_FOLDER ends the run here.
    if (!sheet.Composition().Picture().save(QString("%1/%2.png").arg(argv[2], scene.file))) return 1;
  }
  return 0;
}
