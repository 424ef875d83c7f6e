#include "web/machine/menu.h"

#include <fmt/format.h>

#include <initializer_list>

#include "model/parameters.h"
#include "model/records/climate_log.h"
#include "model/words/machine_state.h"
#include "platform/files/files.h"

namespace {

/// A row of the menu. Without a link it only shows its title.
struct Entry {
  std::string_view title, link;
  bool isShown = true;
};
/// An empty row between two groups of links.
constexpr Entry spacer{" ", ""};

/// Writes a frame with a title and the rows that are shown. `glyph` is the name of the icon beside the title.
void WriteSection(TWFhttpresource& page, std::string_view title, std::string_view glyph,
                  std::initializer_list<Entry> entries) {
  page.PanelTable(title, glyph);
  for (const Entry& entry : entries) {
    if (!entry.isShown) continue;
    const std::string label =
        entry.link.empty()
            ? std::string(entry.title)
            : fmt::format("<a href='{}' target='formframe'><b>{}</b></a>", entry.link, entry.title);
    page.Write(fmt::format("<tr><td class='text-center'>{}</td></tr>\r\n", label));
  }
  page.EndPanelTable();
}

}  // namespace

TWFhttpResult TWF_HTTP_HTML_MainMenu::Handle(const TWFhttpRequest& /*request*/) {
  SetStyle("tr td { padding: 2px !important; }\r\n.panel-heading { padding: 3px !important; }");
  Body("root");
  Write("<link href='css/menu.css' rel='stylesheet'/>\r\n");
  Write("<div class='logo'><img src='TW-Logo.png' alt='ELKfw'></div>\r\n");
  WriteSection(
      *this, "Printer", "print",
      {
          {"Info", "info.html"},
          {"Status", "status"},
          {"Printed job list", "pjlist", !Parm("Settings.DisablePrintjobList").IsOn()},
          {"Events", "eventlog"},
          spacer,
          {"Inks", "inkusage"},
          {"Environment", "envgraph.html", plat::file_exists(envLogFile) && plat::file_exists(headTempFile)},
          {"Printheads", "heads"},
          spacer,
          {"Logs", "log.html"},
          {"Parameters", "parameters"},
          spacer,
          {"Access control", "access"},
      });
  // The Navigo unit is a device of its own, through which print data can come. This program has no pages for
  // the unit. So a link of this section leads somewhere only if the folder "Http" has a file with its path.
  if (Parm("Devices.Enable.Navigo").IsOn()) {
    WriteSection(*this, "Navigo", "picture",
                 {
                     {"Info", "navigo/info.html"},
                     spacer,
                     {"Logs", "navigo/log.html"},
                     {"Parameters", "navigo/parameters"},
                 });
  }
  // The dryer's program has a web server of its own. ELKfw's web server passes requests for "/calorx/" on to
  // the dryer's.
  if (MODEL_GetOption() == dryerProgram) {
    WriteSection(*this, "CalorX", "fire",
                 {
                     {"Info", "calorx/info.html"},
                     spacer,
                     {"Logs", "calorx/log.html"},
                     {"Parameters", "calorx/parameters"},
                     spacer,
                     {"Access control", "calorx/access"},
                 });
  }
  EndBody();
  EndHtml();
  return TWFhttpResult::done;
}
