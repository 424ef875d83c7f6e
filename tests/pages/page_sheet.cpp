// Draws the operator pages, each into a picture, as several machines and operators see them. Run it where
// "Languages.csv" is: page_sheet DATA_FOLDER PICTURE_FOLDER
#include <cstdio>
#include <deque>
#include <string>
#include <vector>

#include "app/parameters.h"
#include "frameworklib/core/app.h"
#include "frameworklib/ui/offscreen_application.h"
#include "frameworklib/ui/panel.h"
#include "frameworklib/ui/skin.h"
#include "model/machine_model.h"
#include "model/plotter_words.h"
#include "pages/general_settings.h"
#include "pages/menu_pages.h"
#include "pages/passwords.h"

namespace {

using enum MachineModel;

constexpr int english = 0, italian = 1;

class App : public TWFapp {
 public:
  void CreateParameters() override { CreateParameterCatalogue(parameters); }
  void End() { JoinBootThread(); }
};

class Panel : public TWFpanel {
  void OnCommand(int /*id*/, int /*param*/, bool /*onCommandThread*/) override {}
};

struct Scene {
  const char* file;
  const char* page;
  MachineModel model;
  int level = 0;
  int language = english;
  std::vector<const char*> options = {};  ///< parameters that are 1
};

const std::vector<const char*> allUnits = {"Options.EnableDryer", "Options.EnableStaticBars",
                                           "Options.PressureRoll", "Options.InkDustExauster"};

const Scene scenes[] = {
    {"settings_vx3", "GeneralSettings", VX3},
    {"settings_vxk_full", "GeneralSettings", VXK, 0, italian, allUnits},
    {"settings_corvina_full", "GeneralSettings", Corvina, 0, english, allUnits},
    {"settings_vx3evo_full", "GeneralSettings", VX3evo, 0, italian, allUnits},
    {"passwords_out", "Passwords2", VX3},
    {"passwords_out_it", "Passwords2", VX3, 0, italian},
    {"passwords_user", "Passwords2", VX3, 1},
    {"passwords_admin_it", "Passwords2", VX3, 3, italian, {"Options.AutomaticLogout"}},
    {"passwords_developer", "Passwords2", VX3, 5, english, {"Options.LoginRequiredToPrint"}},
    {"menu_info", "MenuInfo", VX3},
    {"menu_info_it", "MenuInfo", VX3, 0, italian},
    {"menu_maintenance", "MenuParms", VX3},
    {"menu_maintenance_vxk", "MenuParms", VXK},
};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fputs("page_sheet DATA_FOLDER PICTURE_FOLDER\n", stderr);
    return 2;
  }
  const OffscreenApplication application;
  App app;
  app.dataFolder = argv[1];
  app.LoadLanguages();
  app.InitParameters();
  UI_PAGE_GeneralSettings settings;
  UI_PAGE_Passwords2 passwords;
  UI_PAGE_MenuSettings settingsMenu;
  UI_PAGE_MenuParms maintenanceMenu;
  UI_PAGE_MenuInfo infoMenu;
  TWFparm::FindByName("HeadsLayout.HeadsPerColor").SetInt(2);
  TWFparm::GetById(212).SetChoices(
      std::make_shared<const std::vector<std::string>>(std::vector<std::string>{"2: 1..2", "1: 1..1"}));
  SimulatorMode = true;
  Plotter.climate.hasSensor = true;

  Panel panel;
  UI_LoadFonts();
  UI_LoadSkinImages();
  panel.show();
  bool saved = true;
  for (const Scene& scene : scenes) {
    ModelIndex = scene.model;
    app.SetLanguage(scene.language);
    app.login.set({.userName = scene.level > 0 ? "Anna Bianchi" : "", .userLevel = scene.level});
    for (const char* option : scene.options) TWFparm::FindByName(option).SetInt(1);
    panel.ShowPage(scene.page);
    saved =
        panel.grab().save(QString::fromStdString(std::string(argv[2]) + "/" + scene.file + ".png")) && saved;
    for (const char* option : scene.options) TWFparm::FindByName(option).SetInt(0);
  }
  panel.DisplayPage(nullptr);
  app.End();
  return saved ? 0 : 1;
}
