#pragma once

#include <QtGlobal>
#include <filesystem>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/window/display.h"
#include "platform/processes/program.h"

/// What the panel draws with: a display in memory, and the skin that the build made.
class BuiltSkin {
 public:
  BuiltSkin() {
    app_.dataFolder = std::filesystem::path(plat::program_path()).parent_path().parent_path() / "data";
    UI_LoadFonts();
    UI_LoadSkinImages();
  }

 private:
  const bool inMemory_ = qputenv("QT_QPA_PLATFORM", "offscreen");
  const TWFdisplay display_;
  TWFapp app_;
};
