#pragma once

#include <memory>
#include <vector>

#include "frameworklib/ui/panel/page.h"

// What must exist before the program starts up, besides the application object. Called once, by main.

/// The operator's pages, in the order in which they are offered commands. They must outlive the panel.
[[nodiscard]] std::vector<std::unique_ptr<TWFpage>> CreatePages();
/// The monitors of the automation, still without their windows.
void CreateMonitors();
/// The web's pages and endpoints, in the order in which they are offered requests, and with the access level
/// that each asks for.
void CreateWebResources();
