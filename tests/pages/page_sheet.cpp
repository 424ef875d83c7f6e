// Draws the program's pages, or those named, as a machine of each family and several operators see them:
// page_sheet DATA_FOLDER LANGUAGES.csv PICTURE_FOLDER [PAGE ...]
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/offscreen_application.h"
#include "model/machine_model.h"
#include "pages/frame/efw_panel.h"
#include "pages_app.h"
#include "printing/print_modes.h"
#include "support/host/temporary_folder.h"

namespace {

using enum MachineModel;

constexpr int english = 0, italian = 1;

// One machine with one operator in front of it, under which the wanted pages are drawn. The
// scene's name becomes the end of each picture's file name.
struct Scene {
  const char* name;
  MachineModel model;
  int level;
  int language;
  bool fullyEquipped;
  // Adds UV lamps to a machine that is otherwise bare; a fully equipped one has them from
  // EquipMachine anyway.
  bool uv = false;
  const char* skin = "Default";
};

constexpr Scene scenes[] = {
    {"vx3", VX3, levelNone, english, false},
    {"vxk_it", VXK, levelUser, italian, true},
    {"vx4evo_it", VX4evo_17, levelAdministrator, italian, true},
    {"corvina", Corvina, levelDeveloper, english, true},
    {"vx4_uv", VX4, levelPowerUser, english, false, true},
    {"vxk20_modern", VXK_20, levelDeveloper, italian, true, false, "Modern"},
};

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) {
    std::fputs("page_sheet DATA_FOLDER LANGUAGES.csv PICTURE_FOLDER [PAGE ...]\n", stderr);
    return 2;
  }
  // The three paths are resolved before the temporary folder is made, since the copy below and the
  // application use bare names in the working folder.
  const std::filesystem::path data = std::filesystem::absolute(argv[1]);
  const std::filesystem::path languages = std::filesystem::absolute(argv[2]);
  const std::filesystem::path pictures = std::filesystem::absolute(argv[3]);
  const std::vector<std::string> wanted(argv + 4, argv + argc);
  const OffscreenApplication application;
  const TemporaryFolder folder;
  std::filesystem::copy(languages, "Languages.csv");
  PagesApp app;
  app.dataFolder = data;
  app.LoadLanguages();
  app.AddAccount(TWFaccounts::users, "Anna Bianchi", "", "", levelUser);
  SimulatorMode = true;

  EfwPanel panel;
  panel.show();
  bool saved = true;
  for (const Scene& scene : scenes) {
    // The model comes before EquipMachine, which picks the capping type by it.
    ModelIndex = scene.model;
    UI_SelectSkin(scene.skin);
    UI_LoadFonts();
    UI_LoadSkinImages();
    app.SetLanguage(scene.language);
    app.login.set({.userName = scene.level > 0 ? "Anna Bianchi" : "", .userLevel = scene.level});
    EquipMachine(scene.fullyEquipped);
    // Has to follow EquipMachine, which overwrites UvMachine with its own argument.
    if (scene.uv) UvMachine = true;
    PRINT_InitPrintModes();
    for (TWFpage* page : TWFpage::All()) {
      if (!wanted.empty() && std::ranges::find(wanted, page->Name()) == wanted.end()) continue;
      // Without this, pages such as TestPrintPage would leave as soon as they are displayed.
      PrepareMachineFor(*page);
      panel.DisplayPage(page);
      const std::filesystem::path picture = pictures / (page->Name() + "_" + scene.name + ".png");
      // Saving stands to the left of && so that one failed picture doesn't keep the later ones
      // from being drawn; it only turns the exit code into 1.
      saved = panel.grab().save(QString::fromStdString(picture)) && saved;
    }
  }
  panel.DisplayPage(nullptr);
  return saved ? 0 : 1;
}
