#include "pages/settings/general_settings.h"

#include "model/machine_model.h"
#include "model/machine_state.h"
#include "model/parameters.h"
#include "pages/kit/page_kit.h"

namespace {

// Conditions of rows.
bool HasHeadRows() {
  return Parm("HeadsLayout.HeadsPerColor").GetInt() >= 2;
}
bool HasWasher() {
  return ModelIs(models::withWasher);
}
bool HasDryer() {
  return Parm("Options.EnableDryer").IsOn();
}
bool HasStaticBars() {
  return Parm("Options.EnableStaticBars").IsOn();
}
bool HasPressureRoll() {
  return Parm("Options.PressureRoll").IsOn();
}
bool HasOverruns() {
  return ModelIs(models::vxkFamily);
}
bool HasInkDustExhauster() {
  return Parm("Options.InkDustExauster").IsOn();
}
bool HasNearEndWarning() {
  return ModelIs(models::vx4Family);
}
bool IsSimulator() {
  return SimulatorMode;
}
bool CanApplyGlue() {
  return ModelIs(models::withGlueApplication);
}

// The captions of the fields are not drawn: they are the titles of the keyboard and of the lists.
constexpr std::uint32_t number = UI_EDIT | UI_CENTER | UI_FONT_NONE;
constexpr std::uint32_t choice = UI_EDIT | UI_LEFT | UI_FONT_NONE;
constexpr std::uint32_t plainChoice = UI_EDIT | UI_BOTTOMLEFT | UI_FONT_NONE;

struct Field {
  int id = 0;  ///< also of its parameter
  const char* name = "";
  std::uint32_t style = number;
  double width = 0.75;
  const char* title = nullptr;  ///< null: the text of the row
};

struct Row {
  const char* text;
  Field field;
  const char* unit = "";
  bool (*when)() = always;
  Field second = {};  ///< beside the first
};

constexpr Row rows[] = {
    {"<Active heads>", {ParmId("Settings.ActiveHeadsRows"), "ID_ACTIVE_HEADS"}, "", HasHeadRows},
    {"<Limit carriage speed to>", {ParmId("Settings.Carriage.SpeedLimit"), "ID_SPEED_LIMIT"}, "%"},
    {"<Shaded scan lines>", {ParmId("Settings.Belt.ShadedPassSize"), "ID_SHADED_LINES"}},
    {"<Head heater enabled for>",
     {ParmId("Settings.HeadsHeaterTimeout"), "ID_HEADS_HEATER_TIMEOUT"},
     "<minutes>"},
    {"<End of print feeding>", {ParmId("Settings.EndOfPrintFeeding"), "ID_END_OF_PRINT_FEEDING"}, "mm"},
    {"<SmartBidi feeding lines>", {ParmId("Settings.Belt.SmartBidiOffset"), "ID_SMARTBIDI_OFFSET"}},
    {"<Washer timeout>",
     {ParmId("Settings.Belt.WasherTimeout"), "ID_WASHER_TIMEOUT"},
     "<seconds>",
     HasWasher},
    {"<Heater/Dryer timeout>",
     {ParmId("Settings.Belt.HeatersTimeout"), "ID_HEATERS_TIMEOUT"},
     "<seconds>",
     HasDryer},
    {"<Electrostatic bars timeout>",
     {ParmId("Settings.Belt.StaticBarsTimeout"), "ID_STATIC_BARS_TIMEOUT"},
     "<seconds>",
     HasStaticBars},
    {"<Pressure roll timeout>",
     {ParmId("Settings.Belt.PressureRollTimeout"), "ID_PRESSURE_ROLL_TIMEOUT"},
     "<seconds>",
     HasPressureRoll},
    {"<X overrun (start/end)>",
     {ParmId("Settings.Carriage.XOverRunMMstart"), "ID_X_OVERRUN_START", number, 0.75, "<X start overrun>"},
     "mm",
     HasOverruns,
     {ParmId("Settings.Carriage.XOverRunMMend"), "ID_X_OVERRUN_END", number, 0.75, "<X end overrun>"}},
    {"<Ink dust exauster>",
     {ParmId("Settings.Enable.InkDustExauster"), "ID_INK_DUST_EXHAUSTER", choice, 2},
     "",
     HasInkDustExhauster},
    {"<Roll diameter of media near end warning>",
     {ParmId("Settings.Unwinder.NearEndDiameter"), "ID_NEAR_END_DIAMETER"},
     "mm",
     HasNearEndWarning},
    {"<Left info pane>", {ParmId("Settings.LeftInfoPane"), "ID_LEFT_INFO_PANE", plainChoice, 2, ""}},
    {"<Right info pane>", {ParmId("Settings.ShowMediaCounter"), "ID_RIGHT_INFO_PANE", plainChoice, 2, ""}},
    {"Ink consumption computation",
     {ParmId("InkComputation"), "ID_INK_COMPUTATION", plainChoice, 2, ""},
     "",
     IsSimulator},
};

constexpr std::uint32_t glueStyle = UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM | lampGreen;
constexpr PageControl glueButton[] = {
    {ParmId("GlueApplicationMode"),
     "ID_GLUE_APPLICATION_MODE",
     "<Glue application mode>",
     glueStyle,
     {5, 9.25, 3, 0.75},
     CanApplyGlue},
};

constexpr int firstLabelId = 1633;
constexpr double labelX = 1.25, fieldX = 5.25, secondFieldX = 6.05;
constexpr double unitX = 6, unitAfterTwoX = 6.85;
constexpr double rowHeight = 0.55, rowStep = 0.6;

}  // namespace

void UI_PAGE_GeneralSettings::DeclareControls(TWFpage& target, bool /*embedded*/) {
  ClearControls();
  target.EmbedPage("MenuSettings", 211);

  int labelId = firstLabelId;
  const bool isLong =
      ModelIs(models::vx4Family | models::vxkFamily) && (HasStaticBars() || HasPressureRoll());
  double y = isLong ? 0.1 : 0.7;
  const auto add = [&](double x, double width, std::uint32_t style, int id, const char* name,
                       const char* caption) {
    target.AddControls({.id = id,
                        .name = name,
                        .captions = {caption},
                        .style = style,
                        .x = x,
                        .y = y,
                        .width = width,
                        .height = rowHeight});
  };
  const auto addField = [&](const Field& field, double x, const char* text) {
    add(x, field.width, field.style, field.id, field.name, field.title ? field.title : text);
  };
  for (const Row& row : rows) {
    if (row.when && !row.when()) continue;
    const bool hasTwo = row.second.id != 0;
    add(labelX, 3.95, UI_LABEL | UI_RIGHT | UI_FONT_MEDIUM, labelId++, "label++", row.text);
    addField(row.field, fieldX, row.text);
    if (hasTwo) addField(row.second, secondFieldX, row.text);
    if (*row.unit != 0) {
      add(hasTwo ? unitAfterTwoX : unitX, 1, UI_LABEL | UI_LEFT | UI_FONT_MEDIUM, labelId++, "label++",
          row.unit);
    }
    y += rowStep;
  }
  DeclareTable(target, glueButton);
}

/// Keeps the texts clear of the fields beside them.
void UI_PAGE_GeneralSettings::OnEnter() {
  for (const TWFcontrol& control : Controls()) {
    if ((control.style & UI_KIND_MASK) == UI_LABEL) GetWidget(control.id).SetMargins(4, 0);
  }
}
