// Every page as it is drawn: on every model, for every operator, in each state that changes a page.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <set>
#include <string>

#include "frameworklib/ui/drawing/skin.h"
#include "model/machine_model.h"
#include "model/words/job_state.h"
#include "pages/chosen_model.h"
#include "pages/pages_fixture.h"

namespace {

// What the machine and its job are doing while the pages are drawn; without a job given it is
// idle.
struct State {
  MachineStateCode machine;
  JobStateCode job = JobStateCode::idle;
};
constexpr State states[] = {{MachineStateCode::initializationRequired},
                            {MachineStateCode::ready},
                            {MachineStateCode::ready, JobStateCode::printing},
                            {MachineStateCode::emergency}};

/// They are seen with the page that embeds them.
const std::set<std::string> embedded = {"MenuSettings",      "MenuParms",         "MenuInfo",
                                        "StatusAndControls", "FeedCompAndWasher", "UnWinderTestPage"};
/// The machine's state, or a calibration, leads to them and away from them.
const std::set<std::string> withoutWayBack = {"StartupPage",   "LocalModePage", "RemoteModePage",
                                              "TestPrintPage", "Standby",       "PMU_calibration_page"};

// Shows pages one by one and gathers their faults instead of stopping at the first. Visit brings a
// page up in the way it is opened in use, and Check then examines the controls as they lie in the
// window.
class Layout : public ChosenModel, public PagesTest {
 protected:
  Layout() {
    // Set before the fonts and pictures are loaded, so that these come from the skin's folder.
    app.dataFolder = SKIN_DATA_FOLDER;
    std::filesystem::copy(DATA_FOLDER "/Languages.csv", ".");
    app.LoadLanguages();
    UI_LoadFonts();
    UI_LoadSkinImages();
    panel.show();
  }
  ~Layout() override {
    // Reported at the end and from a set, so a fault met in many states and for many operators is
    // told once.
    for (const std::string& fault : faults_) ADD_FAILURE() << fault;
  }

  void Visit(TWFpage& page, const std::string& circumstances) {
    if (embedded.contains(page.Name())) return;
    PrepareMachineFor(page);
    // Most pages are the same for several operators, and drawing them takes the time.
    page.BuildControlTable();
    // The page's name, the circumstances and each control's id, place and caption. Two operators
    // with equal looks share one drawing, but another machine state is drawn again, since the
    // circumstances differ.
    std::string look = page.Name() + circumstances;
    for (const TWFcontrol& one : page.Controls())
      look += fmt::format("{} {} {} {};", one.id, one.x, one.y, one.caption);
    if (!seen_.insert(look).second) return;

    // For pages that open in a window of their own: that window is on top, and it must be closed
    // for the call that opened it to return.
    const auto checkAndClose = [&] {
      Check(page, TopWindow());
      TopWindow().EndModal(0);
    };
    if (page.Name().ends_with("_Keyboard")) {
      // A keyboard page is opened for a parameter, so one is made up here that asks for this very
      // page.
      TWFparm number("", 0, 0, 100, {}, 0, "%d");
      number.SetPage(page.Name().c_str());
      return Answer([&] { panel.ShowKeyboard("", number, false); }, checkAndClose);
    }
    if (page.Name() == "WasherOptions") {
      return Answer([&] { panel.OpenFloatingPage(page.Name()); }, checkAndClose);
    }
    panel.DisplayPage(&page);
    // The machine's state may lead to another page instead; then there is nothing of this one to
    // check.
    if (panel.GetCurrentPage() != &page) return;
    Check(page, panel);
    const auto leadsBack = [&](const TWFcontrol& one) {
      // A back button that is shown but disabled does not count as a way out.
      return one.icon.starts_with("Icon_Back") && IsEnabled(one.id);
    };
    if (!withoutWayBack.contains(page.Name()) && std::ranges::none_of(page.Controls(), leadsBack)) {
      faults_.insert(page.Name() + " has no way back");
    }
  }

 private:
  void Check(TWFpage& page, TWFwnd& window) {
    for (const TWFcontrol& control : page.Controls()) {
      const TWFwidget& widget = window.GetWidget(control.id);
      if (!widget.IsVisible()) continue;
      const auto fault = [&](const std::string& what) {
        faults_.insert(page.Name() + ": " + control.name + ' ' + what);
      };

      // Touching the edge is allowed: a control may end exactly at the screen's width or height.
      if (widget.x < 0 || widget.y < 0 || widget.x + widget.width > UI_GetScreenWidth() ||
          widget.y + widget.height > UI_GetScreenHeight()) {
        fault(
            fmt::format("lies off the screen: {},{} {}x{}", widget.x, widget.y, widget.width, widget.height));
      }
      if (widget.IsCaptionCut()) fault("is cut: " + widget.GetCaption());
      const std::string icon = widget.GetIconName();
      // A width of 0 means that the picture could not be loaded.
      if (!icon.empty() && UI_ImageSize(UI_LoadImage(icon)).width == 0) fault("lacks the picture " + icon);

      const std::uint32_t kind = widget.style & UI_KIND_MASK;
      // Asks which control would get a touch at the middle of this one. If it is another, that one
      // covers it. Labels and lamps are exempt, as they need no touch, and so is a covering
      // control that is linked.
      const TWFwidget* const hit = window.FindHit(widget.x + widget.width / 2, widget.y + widget.height / 2);
      if (kind != UI_LABEL && kind != UI_LED && hit && hit != &widget && (hit->style & UI_LINKED) == 0) {
        fault("loses its touch to " + hit->name);
      }
    }
  }

  std::set<std::string> seen_, faults_;
};

TEST_P(Layout, NothingIsOutOfSightCutMissingOrOutOfReach) {
  for (const bool fully : {false, true}) {
    EquipMachine(fully);
    // The flag doubles as the language's index: the bare machine speaks language 0, the full one
    // language 1.
    app.SetLanguage(fully);  // Italian has the longest texts
    for (int number = 0; const State& state : states) {
      // The number of the state goes into the text, so that the same page is drawn once more in
      // each state.
      const std::string circumstances = fmt::format(" {} {} ", fully, number++);
      for (int level = levelNone; level <= levelDeveloper; ++level) {
        app.login.set({.userName = "Anna", .userLevel = level});
        for (TWFpage* page : TWFpage::All()) {
          // Set again for each page, so that nothing an earlier page or its preparation changed
          // carries over.
          MachineState = state.machine;
          JobState = state.job;
          Visit(*page, circumstances);
        }
      }
    }
  }
}

// The tree shows a group's contents only when it is open, which the walk over all pages does not
// do. Here the groups are opened one at a time, for each setting of the built-in rolls.
TEST_P(Layout, NorInAnOpenGroupOfTheMechanicalTree) {
  app.login.set({.userName = "Anna", .userLevel = levelDeveloper});
  MachineState = MachineStateCode::ready;
  TWFpage& tree = *TWFpage::Find("MechanicalParametersTree");
  for (const int rolls : {0, 1, 2}) {
    EquipMachine(rolls != 0);
    // Comes after the equipping, so that this value is the one that stands.
    Parm("Options.BuiltinWinderUnwinder").SetInt(rolls);
    panel.DisplayPage(&tree);
    for (int group = 0; group < ID_TREE1.count; ++group) {
      // Id 0 means that this machine has no such group.
      if (panel.GetWidget(ID_TREE1[group]).id == 0) continue;
      tree.OnCommand({.id = ID_TREE1[group]});
      // Makes sure the command opened the group; otherwise the closed tree would be checked in its
      // place.
      ASSERT_EQ(panel.GetWidget(ID_TREE1[group]).GetIconName(), "Tree_Open");
      Visit(tree, "");
      // The same command closes the group again, so no two are open together.
      tree.OnCommand({.id = ID_TREE1[group]});
    }
  }
}

// One run for each model in the table, with its index as the parameter.
INSTANTIATE_TEST_SUITE_P(Model, Layout, testing::Range(0, static_cast<int>(std::size(modelRows))));

}  // namespace
