// Draws the operator pages, each into a picture, as several machines and operators see them:
// page_sheet DATA_FOLDER LANGUAGES.csv PICTURE_FOLDER
#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/offscreen_application.h"
#include "frameworklib/ui/panel/panel.h"
#include "model/machine_model.h"
#include "model/plotter_words.h"
#include "pages_app.h"
#include "support/temporary_folder.h"

namespace {

using enum MachineModel;

constexpr int english = 0, italian = 1;

class Panel : public TWFpanel {
  void OnCommand(const TWFcommand&) override {}
};

struct Scene {
  const char* file;
  const char* page;
  MachineModel model;
  int level = 0;
  int language = english;
  std::vector<ParmHandle> options = {};  ///< parameters that are 1
};

const std::vector<ParmHandle> allUnits = {"Options.EnableDryer", "Options.EnableStaticBars",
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
  if (argc != 4) {
    std::fputs("page_sheet DATA_FOLDER LANGUAGES.csv PICTURE_FOLDER\n", stderr);
    return 2;
  }
  const std::filesystem::path data = std::filesystem::absolute(argv[1]);
  const std::filesystem::path languages = std::filesystem::absolute(argv[2]);
  const std::filesystem::path pictures = std::filesystem::absolute(argv[3]);
  const OffscreenApplication application;
  const TemporaryFolder folder;
  std::filesystem::copy(languages, "Languages.csv");
  PagesApp app;
  app.dataFolder = data;
  app.LoadLanguages();
  app.AddAccount(TWFaccounts::users, "Anna Bianchi", "", "", levelUser);
  OperatorPages pages;
  Parm("HeadsLayout.HeadsPerColor").SetInt(2);
  Parm("Settings.ActiveHeadsRows")
      .SetChoices(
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
    for (const ParmHandle option : scene.options) Parm(option).SetInt(1);
    panel.ShowPage(scene.page);
    const std::filesystem::path picture = pictures / (std::string(scene.file) + ".png");
    saved = panel.grab().save(QString::fromStdString(picture)) && saved;
    for (const ParmHandle option : scene.options) Parm(option).SetInt(0);
  }
  panel.DisplayPage(nullptr);
  return saved ? 0 : 1;
}
