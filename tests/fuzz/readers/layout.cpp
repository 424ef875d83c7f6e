// A page's layout file, up to the drawn page.
#include "frameworklib/core/app.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/offscreen_application.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "fuzz/fuzz_target.h"

namespace {

// Feeds a layout file to a page of six controls and has the page shown once. Seeds come from the
// page's own SaveLayout, and Read takes the way back: it writes the file, loads it into a new page
// and shows that. Both use the same panel, which outlives their pages, so each takes its page off
// the panel before it returns.
constexpr const char* layoutFile = "Skins/Default/Layout/Sheet.pld";

constexpr TWFdeclaration controls[] = {
    {.id = 1,
     .style = UI_BUTTON,
     .width = 2,
     .height = 1,
     .icon = "stop",
     .name = "B",
     .caption = "Start the job"},
    {.id = 2, .style = UI_LABEL, .y = 1, .width = 2, .height = 1, .name = "L", .caption = "Two|lines"},
    {.id = 3, .style = UI_EDIT, .y = 2, .width = 2, .height = 1, .name = "E", .caption = "Speed"},
    {.id = 4, .style = UI_SCROLLBAR, .y = 3, .width = 2, .height = 1, .name = "S"},
    {.id = 5, .style = UI_LED, .y = 4, .width = 2, .height = 1, .name = "A lamp", .caption = "On"},
    {.id = 6, .style = UI_GROUP, .y = 5, .width = 2, .height = 1, .name = "G", .caption = "Frame"},
};

class Panel : public TWFpanel {
  void OnCommand(const TWFcommand&) override {}
};

class LayoutFile : public FuzzTarget {
 public:
  LayoutFile() {
    app_.dataFolder = DATA_FOLDER;
    UI_LoadFonts();
    UI_LoadSkinImages();
  }

 private:
  std::vector<std::string> Seeds() override {
    TWFpage page("Sheet", controls);
    panel_.ShowPage("Sheet");
    constexpr std::uint32_t styles[] = {
        UI_FONT_BIG | UI_RIGHT | UI_ICON_LEFT, UI_LEFT_ELLIPSIS | UI_SHADOW | UI_FILLED,
        UI_LEFT_FIT | UI_SMALL | UI_ICON_RIGHT, UI_LED_ROUND | UI_BLINK | UI_ALTERNATE_SKIN};
    std::vector<std::string> seeds;
    // One page serves all three styles: each round overrides all six controls again before saving.
    // The second coordinate depends on the id, from 4140 for control 1 to 4340 for control 6.
    for (const std::uint32_t style : styles) {
      for (const TWFdeclaration& control : controls) {
        page.SetLayoutOverride(control.id, 4200, 4100 + 40 * control.id, 4250, 4130, style);
      }
      page.SaveLayout();
      seeds.push_back(folder.read(layoutFile));
    }
    panel_.DisplayPage(nullptr);
    return seeds;
  }

  bool Read(std::string_view bytes) override {
    folder.write(layoutFile, bytes);
    TWFpage page("Sheet", controls);
    page.LoadLayout();
    panel_.ShowPage("Sheet");
    // Lets Qt deliver the pending events while the page is still shown; after the next line there
    // would be nothing left to draw.
    QCoreApplication::processEvents();
    panel_.DisplayPage(nullptr);
    // Control 1 stands for the whole file: an input counts as good if it gave that control an
    // override.
    return page.HasLayoutOverride(1);
  }

  // Declared first, so that the Qt application exists before the panel is built and is destroyed
  // after it.
  const OffscreenApplication application_;
  TWFapp app_;
  Panel panel_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<LayoutFile>();
}
