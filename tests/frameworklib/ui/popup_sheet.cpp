// Draws the windows that open over the panel, each into a picture, to look at them in a skin:
// popup_sheet DATA_FOLDER PICTURE_FOLDER [WIDTH HEIGHT [LANGUAGE]]
// Languages are counted from 0, in the table Languages.csv of the working folder.
#include <QTimer>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <string_view>

#include "frameworklib/core/app.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "offscreen_application.h"

namespace {

// Each scene opens one window over the same panel, and Take saves a picture of the two together.
// Opening blocks in the window's own event loop, so Take queues its work beforehand: a timer fires
// inside that loop, lets the scene type something, grabs the panel and ends the window, which lets
// the next scene begin. The app, language, pages and parameters are set up before the panel and
// outlive it. The scenes share the parameters and run in the order of their table.
constexpr int firstCharacterKey = 10009;
constexpr int capsLockKey = 10006;

// Commands are swallowed, as the controls are there only to be seen.
class Panel : public TWFpanel {
  void OnCommand(const TWFcommand&) override {}
};

// Each entry makes a row or column of controls with consecutive numbers, one for each part of the
// caption: 100 to 107 for the buttons, 110 to 113 for the fields. The parameters and lists in main
// refer to these numbers.
constexpr TWFdeclaration panelControls[] = {
    {.id = 100,
     .count = 8,
     .style = UI_BUTTON | UI_CENTER,
     .stepX = 1,
     .width = 1,
     .height = 1,
     .caption = "Start|Stop|Media|Inks|Belt|Heads|Log|Off"},
    {.id = 110,
     .count = 4,
     .style = UI_EDIT | UI_FONT_SMALL,
     .stepY = 1,
     .y = 2,
     .width = 2,
     .height = 1,
     .caption = "Speed|Width|Time|Name"},
};

/// Controls beside a number keypad, and in a frame of their own.
class SmallPage : public TWFpage {
 public:
  SmallPage(std::string_view name, double x, double y) : TWFpage(name), x_(x), y_(y) {}
  // The controls go to the target, which need not be this page. With y_ = 6, a count of 4 and a
  // step of 1 they stand at y 6, 7, 8 and 9.
  void DeclareControls(TWFpage& target, bool /*embedded*/) override {
    ClearControls();
    target.AddControls({.id = 200,
                        .name = "ID_JOG",
                        .icon = "Arrow_up",
                        .style = UI_BUTTON,
                        .x = x_,
                        .y = y_,
                        .width = 1,
                        .height = 1,
                        .count = 4,
                        .stepY = 1});
  }

 private:
  const double x_, y_;
};

/// Opens a window, lets `act` use it, takes the picture and closes it.
void Take(const std::string& file, const std::function<void()>& open,
          const std::function<void(TWFwnd&)>& act) {
  // The references stay valid only because open() does not return before the window has ended. An
  // open that does not block would leave the timer with dangling ones.
  QTimer::singleShot(0, [&] {
    // Qt appends new children at the end, so the last one is the window just opened. If it is of
    // another type, the cast throws.
    auto& window = dynamic_cast<TWFwnd&>(*TWFpanel::Instance().children().back());
    if (act) act(window);
    // The panel is grabbed, not the window, so the picture shows the window in its place. A failed
    // save is reported, and the window is still closed below.
    if (!TWFpanel::Instance().grab().save(QString::fromStdString(file))) std::perror(file.c_str());
    window.EndModal(0);
  });
  open();
}

// The function keeps a view, not a copy, so the text must outlive it, as a literal does. A key's
// number is the base plus the character's code: '4' is 52, which gives 10061.
std::function<void(TWFwnd&)> Type(std::string_view text) {
  return [text](TWFwnd& keyboard) {
    for (const char c : text) keyboard.OnCommand({.id = firstCharacterKey + c});
  };
}

// Counted from 1: Choices(5, "Pass") gives "Pass 1" to "Pass 5". A count of 0 gives an empty list.
std::vector<std::string> Choices(int count, const std::string& text) {
  std::vector<std::string> choices;
  for (int i = 1; i <= count; ++i) choices.push_back(text + " " + std::to_string(i));
  return choices;
}

}  // namespace

int main(int argc, char** argv) {
  // Four is refused because a width without a height is of no use.
  if (argc != 3 && argc != 5 && argc != 6) {
    std::fputs("popup_sheet DATA_FOLDER PICTURE_FOLDER [WIDTH HEIGHT [LANGUAGE]]\n", stderr);
    return 2;
  }
  // Qt needs its application object before the first widget and until the last is gone, so this
  // comes first.
  const OffscreenApplication application;
  TWFapp app;
  app.dataFolder = argv[1];
  app.LoadLanguages();
  if (argc == 6) app.SetLanguage(std::atoi(argv[5]));
  TWFpage page("Panel", panelControls);
  SmallPage keypad("Keypad", 7, 6);
  const SmallPage washer("Washer", 0, 0);
  TWFparm speed("", 0, 25, 100, TWFunbound<int>, 110, "%.0lf m/min");
  TWFparm width("", -1000, 1625.5, 5000, TWFunbound<double>, 111, "%.1lf");
  TWFparm time("", "083000", nullptr, 112, "%T");
  TWFparm name("", "Curtain, blue", nullptr, 113);
  // Gives the keyboard for the width a page to show beside its keys, for the scene number_page.
  width.SetHelpPage(&keypad);

  Panel panel;
  if (argc >= 5) panel.SetDesignSize(std::atoi(argv[3]), std::atoi(argv[4]), 8, 10);
  UI_LoadFonts();
  UI_LoadSkinImages();
  panel.show();
  panel.ShowPage("Panel");

  TWFerrorEvent error;
  error.text = "The inverter of the belt reports an overload. Look whether the media is caught, then go on.";
  error.idText = "#514,U3:0,1";
  error.flags = 0x1FF;
  std::string longText;
  for (const std::string& word : Choices(90, "word")) longText += word + ' ';
  // The choices are copied into the function, because the lists passed in are temporaries that are
  // gone before the scene opens.
  const auto list = [&](int field, std::string_view title, const std::vector<std::string>& choices) {
    return
        [&panel, field, title, choices] { UI_ShowPopup(&panel.Widget(field), title, choices, nullptr, 35); };
  };

  struct Scene {
    const char* file;
    std::function<void()> open;
    // Empty by default, so a scene without input leaves it out and Take skips the call.
    std::function<void(TWFwnd&)> act = {};
  };
  // The file name must be unique, or a later scene overwrites the earlier picture.
  const Scene scenes[] = {
      {"confirm",
       [&] {
         panel.ConfirmBox("Switch the machine off?", {"No", "Yes"});
       }},
      {"confirm_icons",
       [&] {
         panel.ConfirmBox("Keep it?", {"No", "Yes"}, {"Icon_Trash", "Icon_Add"});
       }},
      {"error", [&] { panel.ShowErrorDialog(error); }},
      {"info", [&] { panel.InfoBox("Please,\nRESTART the machine\n(TURNING OFF)!", {"Ok"}); }},
      {"info_long", [&] { panel.InfoBox(longText, {"Continue with the next swath"}); }},
      {"number", [&] { panel.ShowKeyboard("Speed", speed, false); }, Type("42")},
      {"number_page", [&] { panel.ShowKeyboard("Width", width, false); }},
      {"time", [&] { panel.ShowKeyboard("Time", time, false); }, Type("12")},
      {"text", [&] { panel.ShowKeyboard("Name", name, false); }, Type(" roses")},
      {"text_upper", [&] { panel.ShowKeyboard("Name", name, false); },
       [](TWFwnd& keyboard) { keyboard.OnCommand({.id = capsLockKey}); }},
      {"password", [&] { panel.ShowKeyboard("Enter password", name, true); }, Type("abc")},
      {"list", list(110, "Speed", Choices(5, "Pass"))},
      {"list_columns", list(110, "Speed", Choices(30, "Pass"))},
      {"list_pages", list(107, "Speed", Choices(200, "Media profile"))},
      {"list_wide", list(113, "", Choices(5, std::string(150, 'w')))},
      {"page", [&] { panel.OpenFloatingPage("Washer"); }},
  };
  for (const Scene& scene : scenes) {
    // The picture folder has to exist, since saving does not create it.
    Take(std::string(argv[2]) + "/" + scene.file + ".png", scene.open, scene.act);
  }
  panel.DisplayPage(nullptr);
}
