#pragma once

#include <gtest/gtest.h>

#include <string>

#include "frameworklib/ui/touched_panel.h"
#include "pages/frame/efw_panel.h"
#include "pages/kit/control_ids.h"
#include "pages/pages_app.h"
#include "platform/settings.h"

/// The program's own panel with all its pages, touched by the ids of their controls. The USB stick is the
/// folder "stick".
class PagesTest : public testing::Test, public BasicTouchedPanel<PagesApp, EfwPanel> {
 protected:
  static void Set(ParmHandle parameter, int value) { Parm(parameter).SetInt(value); }
  [[nodiscard]] std::string PageName() const { return panel.GetCurrentPage()->Name(); }

 private:
  const plat::SettingOverride driveD_{"drive.D", (folder.path() / "stick").string()};
};
