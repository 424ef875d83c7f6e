#include "pages/settings/general_settings.h"

#include "model/machine_model.h"
#include "model/words/machine_state.h"

namespace {

/// Adds rows to the page, one below the other. Each row has a text, a field for a parameter, and the unit of
/// the parameter if it has one. All measures are in cells.
class Rows {
 public:
  /// The first row begins at the height `y`.
  Rows(PageBuilder& page, double y) : page_(page), nextY_(y) {}

  /// Adds a row for a number.
  void Number(const char* text, ControlId id, std::string_view unit = {}) {
    Begin(text);
    Field(id, text, UI_CENTER, fieldX, numberWidth);
    if (!unit.empty()) Unit(unit, fieldX + numberWidth);
  }
  /// Adds a row whose field opens a list of choices. The list gets the `title`.
  void Choice(const char* text, ControlId id, const char* title = "", std::uint32_t align = UI_BOTTOMLEFT) {
    Begin(text);
    Field(id, title, align, fieldX, 2);
  }
  /// Adds the row with the two overruns: how far the carriage goes beyond the start and the end of the
  /// printed area in each pass.
  void Overruns() {
    Begin("<X overrun (start/end)>");
    Field(ID_X_OVERRUN_START, "<X start overrun>", UI_CENTER, fieldX, numberWidth);
    Field(ID_X_OVERRUN_END, "<X end overrun>", UI_CENTER, 6.05, numberWidth);
    Unit("mm", 6.85);
  }

 private:
  static constexpr double step = 0.6, height = 0.55, fieldX = 5.25, numberWidth = 0.75;

  /// Begins the next row with its text.
  void Begin(const char* text) {
    y_ = nextY_;
    nextY_ += step;
    page_.Label(text, UI_RIGHT | UI_FONT_MEDIUM, {1.25, y_, 3.95, height});
  }
  /// Adds a field to the row. The page does not show the `title`: it stands above the keyboard or the list
  /// that the field opens.
  void Field(ControlId id, const char* title, std::uint32_t align, double x, double width) {
    page_.Add(id, title, UI_EDIT | UI_FONT_NONE | align, {x, y_, width, height});
  }
  void Unit(std::string_view unit, double x) {
    page_.Label(unit, UI_LEFT | UI_FONT_MEDIUM, {x, y_, 1, height});
  }

  PageBuilder& page_;
  double y_ = 0, nextY_;  ///< the heights of the present row and of the next one
};

}  // namespace

void UI_PAGE_GeneralSettings::Declare(PageBuilder& page) {
  page.Embed("MenuSettings", ID_SETTINGS);  // the menu, with this page's button selected

  const bool hasStaticBars = Parm("Options.EnableStaticBars").IsOn();
  const bool hasPressureRoll = Parm("Options.PressureRoll").IsOn();
  // These machines can have so many rows that the first one has to begin further up.
  const bool isLong = ModelIs(models::vx4Family | models::vxkFamily) && (hasStaticBars || hasPressureRoll);
  Rows rows(page, isLong ? 0.1 : 0.7);

  if (Parm("HeadsLayout.HeadsPerColor").GetInt() >= 2) rows.Number("<Active heads>", ID_ACTIVEHEADSROWS);
  rows.Number("<Limit carriage speed to>", ID_SPEED_LIMIT, "%");
  rows.Number("<Shaded scan lines>", ID_SHADED_LINES);
  rows.Number("<Head heater enabled for>", ID_HEADS_HEATER_TIMEOUT, "<minutes>");
  rows.Number("<End of print feeding>", ID_END_OF_PRINT_FEEDING, "mm");
  rows.Number("<SmartBidi feeding lines>", ID_SMARTBIDI_OFFSET);
  if (ModelIs(models::withWasher)) rows.Number("<Washer timeout>", ID_WASHER_TIMEOUT, "<seconds>");
  if (Parm("Options.EnableDryer").IsOn())
    rows.Number("<Heater/Dryer timeout>", ID_HEATERS_TIMEOUT, "<seconds>");
  if (hasStaticBars) rows.Number("<Electrostatic bars timeout>", ID_STATIC_BARS_TIMEOUT, "<seconds>");
  if (hasPressureRoll) rows.Number("<Pressure roll timeout>", ID_PRESSURE_ROLL_TIMEOUT, "<seconds>");
  if (ModelIs(models::vxkFamily)) rows.Overruns();
  if (Parm("Options.InkDustExauster").IsOn()) {
    // The second text is the title of the list that the field opens.
    rows.Choice("<Ink dust exauster>", ID_INK_DUST_EXHAUSTER, "<Ink dust exauster>", UI_LEFT);
  }
  if (ModelIs(models::vx4Family)) {
    rows.Number("<Roll diameter of media near end warning>", ID_NEAR_END_DIAMETER, "mm");
  }
  rows.Choice("<Left info pane>", ID_LEFT_INFO_PANE);
  rows.Choice("<Right info pane>", ID_RIGHT_INFO_PANE);
  // The ink that each job uses is counted by default. This page offers to switch that off only when the
  // program runs with the option "-simulator".
  if (SimulatorMode) rows.Choice("Ink consumption computation", ID_INK_COMPUTATION);

  if (ModelIs(models::withGlueApplication)) {
    page.Add(ID_GLUE_APPLICATION_MODE, "<Glue application mode>",
             UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM | lampGreen, {5, 9.25, 3, 0.75});
  }
}

void UI_PAGE_GeneralSettings::OnEnter() {
  // The texts get a margin of 4 pixels at their sides, so that they don't touch the fields beside them.
  for (const TWFcontrol& control : Controls()) {
    if ((control.style & UI_KIND_MASK) == UI_LABEL) GetWidget(control.id).SetMargins(4, 0);
  }
}
