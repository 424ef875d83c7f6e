#include "pages/diagnostics/diagnostics_inputs.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "pages/diagnostics/diagnostics_rows.h"
#include "platform/number.h"

namespace {

using namespace models;
using enum StatusCode;

/// How the caption of a lamp shows what a sensor reads.
struct Reading {
  const char* format;  ///< the caption, as fmt::format takes it, with a place for the sensor's value
  double (*read)();    ///< returns the sensor's value
  /// The models on which the caption shows the value. On all other models the caption stays as it was
  /// declared.
  ModelSet models = anyModel;
  /// True when the value is the diameter of a roll. The lamp then warns of a roll that is nearly empty.
  bool isDiameter = false;
};

/// Returns the sensor's value, rounded to a whole number.
double Rounded(const Scaler& sensor) {
  return plat::clamp_to_integer<int>(sensor.GetValue() + 0.5);
}

constexpr Reading unwinderSensor = {"Unwinder sensor [{:.0f}]",
                                    [] { return Rounded(ThePlotter->BuiltinUnwinderSensor); }, vx4Family};
constexpr Reading unwinderDiameter = {"Unwinder diameter [{:.1f}]",
                                      [] { return ThePlotter->BuiltinUnwinderDiameter.GetValue(); },
                                      vx4Family, true};
constexpr Reading winderSensor = {"Winder sensor [{:.0f}]",
                                  [] { return Rounded(ThePlotter->BuiltinWinderSensor); }, vx4Family};
constexpr Reading winderDiameter = {
    "Winder diameter [{:.1f}]", [] { return ThePlotter->BuiltinWinderDiameter.GetValue(); }, vx4Family, true};
constexpr Reading feederSensor = {"Feeder sensor [{:.0f}]", [] { return Rounded(ThePlotter->FeederSensor); },
                                  vx4Family};
constexpr Reading diameter500 = {"Unwinder 500 diam. [{:.1f}]",
                                 [] { return ThePlotter->Unwinder500Diameter.GetValue(); }, vx4Family};
constexpr Reading diameter1000 = {"Unwinder 1000 diam. [{:.1f}]",
                                  [] { return ThePlotter->Unwinder1000Diameter.GetValue(); }, vx4Family};
constexpr Reading extUnwinderSensor = {"Unwinder sensor [{:.0f}%]",
                                       [] { return Rounded(ThePlotter->ExtUnwinderSensor); }};
constexpr Reading extUnwinderDiameter = {
    "Unwinder diameter [{:.1f}]", [] { return ThePlotter->ExtUnwinderDiameter.GetValue(); }, anyModel, true};
constexpr Reading extWinderSensor = {"Winder sensor [{:.0f}%]",
                                     [] { return Rounded(ThePlotter->ExtWinderSensor); }};
constexpr Reading extWinderDiameter = {
    "Winder diameter [{:.1f}]", [] { return ThePlotter->ExtWinderDiameter.GetValue(); }, anyModel, true};
constexpr Reading pauseFold = {"Pause fold sensor [{:05.0f}]",
                               []() -> double { return CTRL_GetStatus(foldPauseValue); }};
constexpr Reading abortFold = {"Abort fold sensor [{:05.0f}]",
                               []() -> double { return CTRL_GetStatus(foldAbortValue); }};

/// An option of the machine, with the value that it has when a certain unit is fitted.
struct Option {
  ParmHandle parameter;
  int value;
};
constexpr Option bigRolls = {"Options.BuiltinWinderUnwinder", 1};
constexpr Option dualUnwinder = {"Options.BuiltinWinderUnwinder", 2};
constexpr Option drivenExtUnwinder = {"Options.ExternalUnwinderType", 2};
constexpr Option drivenExtWinder = {"Options.ExternalWinderType", 2};

}  // namespace

struct DiagnosticsInputs::Input {
  /// The caption with which the lamp is declared, and which decides how wide the lamp is. A lamp with a
  /// reading may get a new caption at each refresh, but keeps its width.
  const char* caption;
  PageLamp colour;
  ModelSet models;                   ///< the models that have this input
  std::optional<StatusCode> status;  ///< the status that lights the lamp, if there is one
  const Reading* reading = nullptr;
  std::optional<Option> option = {};  ///< the input is there only while this option has this value
};

namespace {

constexpr DiagnosticsInputs::Input inputs[] = {
    {"Unwinder up limit", lampRed, vx3Family, unwinderDancerLimit},
    {"Winder up limit", lampRed, vx3Family, winderDancerLimit},
    {"Unwinder sensor  [000.0]", lampRed, vx4Family, {}, &unwinderSensor},
    {"Unwinder diameter  [000.0]", lampYellow, anyModel, {}, &unwinderDiameter, bigRolls},
    {"Winder sensor  [000.0]", lampRed, vx4Family, {}, &winderSensor},
    {"Winder diameter  [000.0]", lampYellow, anyModel, {}, &winderDiameter, bigRolls},
    {"Feeder sensor  [000.0]", lampRed, anyModel, {}, &feederSensor, bigRolls},
    {"Unwinder 500 diam. [000.0]", lampYellow, anyModel, {}, &diameter500, dualUnwinder},
    {"Unwinder 1000 diam. [000.0]", lampYellow, anyModel, {}, &diameter1000, dualUnwinder},
    {"Unwinder sensor  [000.0]", lampRed, anyModel, {}, &extUnwinderSensor, drivenExtUnwinder},
    {"Unwinder diameter  [000.0]", lampYellow, anyModel, {}, &extUnwinderDiameter, drivenExtUnwinder},
    {"Winder sensor  [000.0]", lampRed, anyModel, {}, &extWinderSensor, drivenExtWinder},
    {"Winder diameter  [000.0]", lampYellow, anyModel, {}, &extWinderDiameter, drivenExtWinder},
    {"Intr. media present", lampGreen, withWasher | ModelSet{VX4}, mediaPresent},
    {"Pause fold sensor", lampYellow, withLegacyCapping, foldPauseLatch},
    {"Abort fold sensor", lampRed, withLegacyCapping, foldAbortLatch},
    {"Pause fold sensor [00000]", lampYellow, withFoldSensors, foldPauseLatch, &pauseFold},
    {"Abort fold sensor [00000]", lampRed, withFoldSensors, foldAbortLatch, &abortFold},
    {"Extraction sensor", lampGreen, withLegacyWasher, extractionSensor},
    {"Extraction stop", lampRed, withLegacyWasher, extractionStop},
    {"Covers", lampYellow, withLegacyWasher | ModelSet{VX4, VX3}, carriageHalt},
    {"Rear roll cover", lampYellow, withLegacyWasher, mediaHalt},
    {"External stop", lampRed, withLegacyWasher | ModelSet{VX4}, externalStop},
    {"Thermal switch", lampRed, withLegacyWasher | ModelSet{VX4, VX3}, thermalSwitch},
    {"Dryer Fan", lampRed, vx4Family, dryerFanThermalSwitch},
    {"Dryer Heater", lampRed, vx4Family, dryerHeaterThermalSwitch},
    {"IR Lamps ready", lampGreen, vx4Family, irLampsOk},
    {"Pressure roll", lampBlue, withLegacyWasher, pressureRollButton},
    {"Belt run", lampBlue, withLegacyWasher | ModelSet{VX4}, mediaForwardButton},
    {"Belt speed less", lampBlue, withLegacyWasher, speedMinusButton},
    {"Belt speed more", lampBlue, withLegacyWasher, speedPlusButton},
    {"Pause button", lampBlue, withLegacyWasher | ModelSet{VX4}, pauseButton},
};
static_assert(std::size(inputs) <= ID_LED1.count);

}  // namespace

void DiagnosticsInputs::Declare(PageBuilder& page) {
  page.Frame("Inputs", {6.25, 0.5, 1.6, 4.35});
  lines_.clear();
  for (const Input& input : inputs) {
    if (!ModelIs(input.models)) continue;
    if (input.option && Parm(input.option->parameter).GetInt() != input.option->value) continue;
    lines_.push_back(&input);
  }

  // `top` and `lowest` are the places of the first line and of the last possible one, in pixels. When a
  // machine has many inputs, their lines stand closer together, so that all of them fit into the frame.
  constexpr int top = 30, usualStep = 17, lowest = 278;
  const int count = static_cast<int>(lines_.size());
  const int step = std::min(usualStep, (lowest - top) / std::max(count - 1, 1));
  // The lamps stand near the right edge of the panel, each with its caption at its left. Layout files find
  // them by the name "ID_LED1+line". The text "[17,17]" is only a convention of the pages: a lamp always
  // shows the skin's own pictures.
  for (int line = 0; const Input* input : lines_) {
    const auto lamp = page.AddWithPlainName(ID_LED1[line].Named("ID_LED1+line"), {input->caption, "[17,17]"},
                                            UI_LED | UI_RIGHT | UI_FONT_TINY | input->colour,
                                            {Pixels(UI_GetScreenWidth() - 35), Pixels(top + step * line)});
    if (input->status) lamp.ShowsStatus(*input->status);
    ++line;
  }
}

void DiagnosticsInputs::Refresh(TWFpage& page) const {
  constexpr double nearlyEmpty = 50;  // the diameter of a roll in mm, below which its lamp warns
  for (int line = 0; const Input* input : lines_) {
    TWFwidget& lamp = page.GetWidget(ID_LED1[line++]);
    bool warns = false;
    if (const Reading* reading = input->reading; reading && ModelIs(reading->models)) {
      const double value = reading->read();
      lamp.ShowText(fmt::format(fmt::runtime(reading->format), value));
      warns = reading->isDiameter && value < nearlyEmpty;
    }
    // A lamp that shows no status is lit only to warn of a roll that is nearly empty. It is then red, also
    // when it was declared in another colour.
    if (!input->status) lamp.SetStateEx(warns, lampRed, /*blink=*/false);
  }
}
