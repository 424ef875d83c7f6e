#include "pages/printing/washer_options.h"

#include <algorithm>

#include "model/machine_model.h"
#include "printing/job_control.h"

namespace {

/// Connects a setting that holds a number with a list in which the operator chooses that number. The list
/// offers `first`, `first + step` and so on.
struct Chooser {
  ParmHandle list;     ///< a parameter that holds the place of the chosen entry, counted from 0
  ParmHandle setting;  ///< the parameter that gets the number
  int first, step;

  /// Selects the entry of the list that is nearest to the present setting.
  void Follow() const {
    const int entry = (Parm(setting).GetInt() - first + step / 2) / step;
    Parm(list).SetInt(std::clamp(entry, 0, Parm(list).ChoiceCount() - 1));
  }
  /// Answers the operator's choice: writes the chosen number into the setting. So a Chooser can be the
  /// handler in a command table.
  void operator()() const { Parm(setting).SetInt(first + step * Parm(list).GetInt()); }
};

// Water flow and brush speed are in %. The last setting is in metres between two cleanings of the blade, and
// 0 for none.
constexpr Chooser waterFlow = {"WaterFlowChoice", "Settings.Washer.WaterFlow", 10, 10};
constexpr Chooser brushSpeed = {"BrushSpeedChoice", "Settings.Washer.BrushSpeed", 10, 10};
constexpr Chooser bladeCleaning = {"BladeCleaningChoice", "Settings.Washer.BladeCleaningFrequency", 0, 50};

}  // namespace

UI_PAGE_WasherOptions::UI_PAGE_WasherOptions() : OperatorPage("WasherOptions") {
  // The size of the frame, in cells. The height is only a default. The status pane replaces it by one that
  // fits the options of the machine.
  floatingWidth = 2.05;
  floatingHeight = 4.6;
}

void UI_PAGE_WasherOptions::Declare(PageBuilder& page) {
  // Before the page shows its lists, each list selects the entry that is nearest to its present setting.
  for (const Chooser& chooser : {waterFlow, brushSpeed, bladeCleaning}) chooser.Follow();

  constexpr std::uint32_t list = UI_ALTERNATE_SKIN | UI_EDIT | UI_CENTER;
  constexpr std::uint32_t button = UI_ALTERNATE_SKIN | UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM;
  constexpr double x = 0.1, width = 1.8;
  page.Add(ID_WASHER_WATER_FLOW_LIST, "<Water flow>", list, {x, 0.2, width, 0.75});
  // Where the next control stands, in cells. A control that the machine does not have leaves no gap.
  double y = 1.2;
  if (ModelIs(models::vxkFamily)) {
    page.Add(ID_WASHER_BRUSH_SPEED_LIST, "<Brushes speed>", list, {x, y, width, 0.75});
    y += 1;
  }
  if (Parm("Options.WasherMovingBlade").IsOn()) {
    page.Add(ID_WASHER_BLADE_CLEANING_LIST, "<Blade cleaning>", list, {x, y + 0.2, width, 0.75});
    page.Add(ID_WASHER_BLADE_CLEAN_NOW, "<Clean now>", button, {x, y + 1.1, width, 0.5});
    y += 2;
  }
  if (Parm("Options.BeltAirBlade").IsOn()) {
    page.Add(ID_BELT_AIR_BLADE, "<Air blade>", button | lampGreen, {x, y, width, 0.5});
  }
}

bool UI_PAGE_WasherOptions::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_WASHER_WATER_FLOW_LIST, atOnce, waterFlow},
      {ID_WASHER_BRUSH_SPEED_LIST, atOnce, brushSpeed},
      {ID_WASHER_BLADE_CLEANING_LIST, atOnce, bladeCleaning},
      {ID_WASHER_BLADE_CLEAN_NOW, atOnce, [] { BladeCleaningRequest = true; }},
  };
  return RunCommand(command, table);
}
