// Draws every window that opens over the panel, to look at: popup_sheet DATA_FOLDER PICTURE_FOLDER [WIDTH
// HEIGHT]
#include <QApplication>
#include <QTimer>
#include <clocale>
#include <cstdio>
#include <functional>
#include <string>

#include "frameworklib/core/app.h"
#include "frameworklib/core/parm.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/page.h"
#include "frameworklib/ui/panel.h"
#include "frameworklib/ui/skin.h"

namespace {

class Panel : public TWFpanel {
  void OnCommand(int, int, bool) override {}
};

class Page : public TWFpage {
 public:
  using TWFpage::TWFpage;
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    AddControls(target, 8, 1, 0, 0, 0, 1, 1, "", UI_BUTTON | UI_CENTER, 100, "B",
                {"Start", "Stop", "Media", "Inks", "Belt", "Heads", "Log", "Off"});
    AddControls(target, 4, 0, 1, 0, 2, 2, 1, "", UI_EDIT | UI_FONT_SMALL, 110, "E",
                {"Speed", "Width", "Gap", "Name"});
    AddControls(target, 4, 2, 0, 0, 9, 2, 1, "", UI_BUTTON | UI_CENTER, 120, "F",
                {"Left", "Right", "Up", "Down"});
  }
};
class Keypad : public TWFpage {
 public:
  using TWFpage::TWFpage;
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    AddControls(target, 1, 0, 0, 0, 9, 3, 1, "", UI_BUTTON | UI_LEFT | UI_FONT_MEDIUM, 207, "C",
                {"Current position"});
    AddControls(target, 4, 0, 1, 7, 6, 1, 1, "Arrow_up", UI_BUTTON | UI_MOMENTARY, 210, "J", {""});
  }
};
class Washer : public TWFpage {
 public:
  using TWFpage::TWFpage;
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    AddControls(target, 4, 0, 1, 0.1, 0.2, 1.8, 0.8, "", UI_BUTTON | UI_CENTER, 230, "W",
                {"Water", "Brush", "Blade", "Air"});
  }
};

}  // namespace

int main(int argc, char** argv) {
  qputenv("QT_QPA_PLATFORM", "offscreen");
  const QApplication application(argc, argv);
  std::setlocale(LC_NUMERIC, "C");
  TWFapp app;
  app.dataFolder = argv[1];
  Page page("Page");
  Keypad keypad("Keypad");
  Washer washer("Washer");
  Upward.findPage = &TWFpage::Find;
  TWFparm speed("", 0, 25, 100, TWFunbound<int>, 110, "%.0lf m/min");
  TWFparm width("Media.Width", -1000, 1625.5, 5000, TWFunbound<double>, 111, "%.1lf");
  TWFparm name("Media.Name", "Curtain, blue flowers", nullptr, 113);
  TWFparm time("", "083000", nullptr, 112, "%T");
  Panel panel;
  if (argc > 4) panel.SetDesignSize(std::atoi(argv[3]), std::atoi(argv[4]), 8, 10);
  UI_LoadFonts();
  UI_LoadSkinImages();
  panel.show();
  panel.ShowPage("Page");

  const auto shoot = [&](const std::string& file, const std::function<void()>& open,
                         const std::function<void()>& then = {}) {
    QTimer::singleShot(0, [&, file] {
      if (then) then();
      QCoreApplication::processEvents();
      panel.grab().save(QString::fromStdString(std::string(argv[2]) + "/" + file + ".png"));
      for (QObject* child : panel.children())
        if (auto* wnd = dynamic_cast<TWFwnd*>(child)) wnd->EndModal(0);
    });
    open();
  };
  const auto top = [&]() -> TWFwnd& {
    TWFwnd* found = nullptr;
    for (QObject* child : panel.children())
      if (auto* wnd = dynamic_cast<TWFwnd*>(child)) found = wnd;
    return *found;
  };
  shoot("confirm", [&] { panel.ConfirmBox("Switch the machine off?", {"<No>  ", "<Yes>  "}); });
  shoot("confirm3", [&] {
    panel.ConfirmBox("The carriage is not at home|Move it by hand|Then go on", {"No", "Yes"});
  });
  shoot("confirmicons", [&] {
    panel.ConfirmBox("Use the new media profile?", {"No", "Yes"}, {"Icon_Trash", "Icon_Add"});
  });
  shoot("error1", [&] {
    panel.ErrorBox(
        "Inverter of the belt: the output current is too high. Check the load and the supply, then try "
        "again.",
        "#514,U3:0,1", {"<Retry>", "<Ignore>"});
  });
  TWFerrorEvent all;
  all.text = "Something is wrong with everything.";
  all.idText = "#1,U99,A2:0,1,2";
  all.flags = 0x3FF;
  shoot("error8", [&] { panel.ShowErrorDialog(all); });
  std::string longText;
  for (int i = 0; i < 60; ++i) longText += "word" + std::to_string(i) + " ";
  shoot("errorlong", [&] {
    panel.ErrorBox(longText, "#514,U3:0,1", {"<Continue with the next swath>", "<Retry>"});
  });
  shoot("info", [&] { panel.InfoBox("Please,\nRESTART the machine\n(TURNING OFF)!", {"Ok"}); });
  shoot("infoverylong", [&] { panel.InfoBox(longText + longText + longText, {"Ok"}); });
  shoot("infopath", [&] {
    panel.InfoBox("Saved:\nD:/Jobs/2024/Customers/Tessitura-Lombarda/Curtain_blue_flowers_final_v2.tif",
                  {"Ok"});
  });
  shoot(
      "number", [&] { panel.ShowKeyboard("<Speed>", speed, false); },
      [&] {
        for (const char c : {'2', '5'}) top().OnCommand(10009 + c, 0, false);
      });
  shoot("numberopen", [&] { panel.ShowKeyboard("<Width>", width, false); });
  width.SetHelpPage(&keypad);
  shoot("numberpage", [&] { panel.ShowKeyboard("<Width>", width, false); });
  shoot("text", [&] { panel.ShowKeyboard("<Name>", name, false); });
  shoot(
      "textupper", [&] { panel.ShowKeyboard("<Name>", name, false); },
      [&] {
        top().OnCommand(10006, 0, false);
        for (const char c : {'A', 'B'}) top().OnCommand(10009 + c, 0, false);
      });
  shoot(
      "textlong", [&] { panel.ShowKeyboard("<Name>", name, false); },
      [&] {
        for (int i = 0; i < 60; ++i) top().OnCommand(10009 + 'W', 0, false);
      });
  shoot(
      "time", [&] { panel.ShowKeyboard("<Time>", time, false); },
      [&] {
        for (const char c : {'1', '2'}) top().OnCommand(10009 + c, 0, false);
      });
  TWFparm entry("", "", nullptr, 0);
  shoot(
      "password", [&] { panel.ShowKeyboard("Enter password", entry, true); },
      [&] {
        for (const char c : {'a', 'b', 'c'}) top().OnCommand(10009 + c, 0, false);
      });
  const auto list = [](int count, const std::string& text) {
    std::vector<std::string> items;
    for (int i = 0; i < count; ++i) items.push_back(text + " " + std::to_string(i + 1));
    return items;
  };
  shoot("list5", [&] { UI_ShowPopup(&panel.Widget(110), "<Speed>", list(5, "Fast"), nullptr, 35); });
  shoot("list30", [&] { UI_ShowPopup(&panel.Widget(110), "<Speed>", list(30, "Fast"), nullptr, 35); });
  shoot("list30right", [&] { UI_ShowPopup(&panel.Widget(107), "<Speed>", list(30, "Fast"), nullptr, 35); });
  shoot("list200", [&] {
    UI_ShowPopup(&panel.Widget(113), "<Speed>", list(200, "A rather long name of a media profile"), nullptr,
                 35);
  });
  shoot("listwide",
        [&] { UI_ShowPopup(&panel.Widget(113), "<Speed>", list(5, std::string(150, 'w')), nullptr, 35); });
  shoot("listempty", [&] { UI_ShowPopup(&panel.Widget(113), "<Speed>", {}, nullptr, 35); });
  shoot("float", [&] { panel.OpenFloatingPage("Washer"); });
  shoot("floatgiven", [&] { panel.OpenFloatingPage("Washer", 2.05, 4.6); });
  panel.DisplayPage(nullptr);
  return 0;
}
