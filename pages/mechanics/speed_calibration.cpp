#include "pages/mechanics/speed_calibration.h"

#include <algorithm>

#include "machine/commands/measuring/speed_calibration.h"
#include "machine/commands/parking.h"

namespace {

constexpr const char* pageName = "SpeedCalibration";
/// The lines of the page, in the order of CarriageSpeedCalibration.
constexpr struct {
  ControlId id;
  const char* caption;
} steps[] = {
    {ID_TEXT1, "Std. Speed Fwd. Calibration: "}, {ID_TEXT2, "Std. Speed Rev. Calibration: "},
    {ID_TEXT3, "High Speed Fwd. Calibration: "}, {ID_TEXT4, "High Speed Rev. Calibration: "},
    {ID_TEXT5, "Max. Speed Fwd. Calibration: "}, {ID_TEXT6, "Max. Speed Rev. Calibration: "},
};

/// True while Calibrate runs. The operator can't leave the page then.
bool isRunning = false;

}  // namespace

UI_PAGE_SpeedCalibration::UI_PAGE_SpeedCalibration() : OperatorPage(pageName) {}

void UI_PAGE_SpeedCalibration::Calibrate() {
  std::ranges::fill(CarriageSpeedCalibration, CalibrationState::none);
  isRunning = true;
  ThePanel->ShowPage(pageName);
  // A calibration that fails can leave the heads uncapped, where they would dry.
  if (!CTRL_CalibrateCarriageSpeed()) CTRL_TellOfUncappedHeads();
  isRunning = false;
  ThePanel->RefreshPages(false);
}

void UI_PAGE_SpeedCalibration::Declare(PageBuilder& page) {
  constexpr std::uint32_t text = UI_SHADOW | UI_FONT_BIG;
  for (double y = 1; const auto& [id, caption] : steps) {
    page.Add(id, caption, text | UI_RIGHT, {1, y++, 4.5, 1});
  }
  // Behind each line stands how far its calibration is.
  for (int i = 0; i < ID_TEXT11.count; ++i)
    page.Add(ID_TEXT11[i], "", text | UI_LEFT, {5.5, 1.0 + i, 1.5, 1});
  page.Add(ID_CARRIAGE_SPEED_CALIBRATION_DONE, Icon("Icon_Back"), UI_BUTTON, {0, 9, 1, 1});
}

void UI_PAGE_SpeedCalibration::Refresh(bool /*timerTick*/) {
  for (int i = 0; const CalibrationState state : CarriageSpeedCalibration) {
    GetWidget(ID_TEXT11[i++])
        .ShowText(state == CalibrationState::done      ? "done!"
                  : state == CalibrationState::running ? "..."
                                                       : "");
  }
  Show(!isRunning, {ID_CARRIAGE_SPEED_CALIBRATION_DONE});
}

bool UI_PAGE_SpeedCalibration::OnCommand(const TWFcommand& command) {
  const auto goBack = [] { ThePanel->ShowPage("MechanicalParametersTree"); };
  return RunCommand(command, {{ID_CARRIAGE_SPEED_CALIBRATION_DONE, atOnce, goBack}});
}
