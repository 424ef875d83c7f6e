#include "pages/mechanics/speed_calibration.h"

#include <algorithm>

#include "machine/commands/measuring/speed_calibration.h"
#include "machine/commands/parking.h"
#include "pages/frame/jog_cross.h"

namespace {

constexpr const char* pageName = "SpeedCalibration";
/// The lines of the page. Each line shows one entry of CarriageSpeedCalibration, in the same order.
constexpr struct {
  ControlId id;
  const char* caption;
} steps[] = {
    {ID_TEXT1, "Std. Speed Fwd. Calibration: "}, {ID_TEXT2, "Std. Speed Rev. Calibration: "},
    {ID_TEXT3, "High Speed Fwd. Calibration: "}, {ID_TEXT4, "High Speed Rev. Calibration: "},
    {ID_TEXT5, "Max. Speed Fwd. Calibration: "}, {ID_TEXT6, "Max. Speed Rev. Calibration: "},
};

/// True while Calibrate runs. Meanwhile the page hides its back button, so the operator can't leave the page.
bool isRunning = false;

}  // namespace

UI_PAGE_SpeedCalibration::UI_PAGE_SpeedCalibration() : OperatorPage(pageName) {}

void UI_PAGE_SpeedCalibration::Calibrate() {
  std::ranges::fill(CarriageSpeedCalibration, CalibrationState::none);
  isRunning = true;
  ThePanel->ShowPage(pageName);
  // The calibration returns false when it has left the heads uncapped. They would dry, so the operator has to
  // know.
  if (!CTRL_CalibrateCarriageSpeed()) CTRL_TellOfUncappedHeads();
  isRunning = false;
  ForgetPressedKeys();
  ThePanel->RefreshPages(/*timerTick=*/false);  // shows the back button
}

void UI_PAGE_SpeedCalibration::Declare(PageBuilder& page) {
  constexpr std::uint32_t text = UI_SHADOW | UI_FONT_BIG;
  for (double y = 1; const auto& [id, caption] : steps) {
    page.Add(id, caption, text | UI_RIGHT, {1, y++, 4.5, 1});
  }
  // Behind each caption stands how far that calibration is. Refresh writes these texts.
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
