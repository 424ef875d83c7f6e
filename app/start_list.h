#pragma once

#include <memory>
#include <vector>

#include "app/efw_app.h"
#include "frameworklib/ui/panel/page.h"
#include "machine/plotter.h"

/// The objects that have to exist before the program starts up, in the order in which they are made. A
/// process can have only one StartList.
struct StartList {
  /// `termination` is set when the program has to end.
  explicit StartList(plat::Event& termination);

  EfwApp application;
  PLOTTER plotter;
  const std::vector<std::unique_ptr<TWFpage>> pages;
};

// The constructor of StartList calls these functions. Some tests call them alone.

/// Makes the operator's pages. Some commands are offered to all pages, in the order in which the pages are
/// made here, until one of them answers. So the order matters for pages that answer the same command. The
/// pages must outlive the panel.
[[nodiscard]] std::vector<std::unique_ptr<TWFpage>> CreatePages();
/// Makes the monitors of the automation. Their windows open only when a service engineer asks for them.
void CreateMonitors();
/// Makes the pages and endpoints of the web server, and registers each with the access level that it asks
/// for. A request is offered first to the resources of table 0 and then to those of table 1, in each table in
/// the order of their registration.
void CreateWebResources();
