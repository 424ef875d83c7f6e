#pragma once

#include <memory>
#include <vector>

#include "app/efw_app.h"
#include "frameworklib/ui/panel/page.h"
#include "machine/plotter.h"

/// All that must exist before the program starts up, in the order of its making. Once in a process.
struct StartList {
  /// `termination` ends the program's run.
  explicit StartList(plat::Event& termination);

  EfwApp application;
  PLOTTER plotter;
  const std::vector<std::unique_ptr<TWFpage>> pages;
};

// The parts of the start list.

/// The operator's pages, in the order in which they are offered commands. They must outlive the panel.
[[nodiscard]] std::vector<std::unique_ptr<TWFpage>> CreatePages();
/// The monitors of the automation, still without their windows.
void CreateMonitors();
/// The web's pages and endpoints, in the order in which they are offered requests, and with the access level
/// that each asks for.
void CreateWebResources();
