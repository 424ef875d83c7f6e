#include "pages/ink/pmu_calibration.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/environment.h"
#include "machine/commands/service.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_valves.h"
#include "pages/frame/efw_panel_api.h"
#include "platform/number.h"

namespace {

constexpr std::string_view pageName = "PMU_calibration_page";

constexpr int referenceVacuum = 70;  ///< mbar
constexpr int settlingMs = 5000, ventingMs = 10'000;

/// mbar, whichever sign the operator gives it. None when the keyboard was closed.
std::optional<int> AskVacuum() {
  TWFparm& entry = Parm("EnteredPressure");
  if (!ThePanel->ShowKeyboard("Enter current pressure (mbar)", entry, false)) return std::nullopt;
  return std::abs(entry.GetInt());
}

void BlinkStatus(const char* text, int ms) {
  constexpr int phaseMs = 500;
  for (int phase = 0; phase < ms / phaseMs; ++phase) {
    ThePlotter->pmu.statusText = phase % 2 == 0 ? text : "";
    ThePanel->RefreshPages(false);
    CTRL_Delay(phaseMs);
  }
}

void DrawVacuum(int mbar) {
  ThePlotter->pmu.SetMeniscusOutputMbar(mbar);
  INK_SetPressure(0, InkPressure::negative);
}

/// In the board's memory, else in the parameters.
void StoreReference(int raw, int mbar) {
  PmuWords& pmu = ThePlotter->pmu;
  pmu.calibrationRaw = raw;
  pmu.calibrationMbar = mbar;
  if (CTRL_StoreMeniscusReference(raw, mbar)) {
    pmu.calibrationSource = PmuCalibrationSource::eeprom;
    return;
  }
  pmu.calibrationSource = PmuCalibrationSource::parameters;
  Parm("InkSupply.PMU.Calib_InputMbarValue").SetInt(mbar);
  Parm("InkSupply.PMU.Calib_ReadRawValue").SetInt(raw);
}

/// With the tanks under a vacuum of `mbar`. Null, or why everything has stayed as it was.
[[nodiscard]] const char* MeasureScale(int mbar) {
  if (mbar == 0) return "PMU calibration failed!|The pressure must not be 0.";
  Scaler& sensor = ThePlotter->pmu.meniscus;
  const int vacuumRaw = sensor.GetRaw();
  INK_SetPressure(0, InkPressure::atmospheric);
  BlinkStatus("PMU Calibration: atmospheric pressure", ventingMs);
  if (!sensor.Calibrate(sensor.GetRaw(), 0, vacuumRaw, mbar * 100)) {
    return "PMU calibration failed!|The sensor does not follow the pressure.";
  }
  StoreReference(vacuumRaw, mbar);
  return nullptr;
}

void RestorePressure() {
  constexpr const char* restoring = "PMU Calibration: restoring pressure";
  PmuWords& pmu = ThePlotter->pmu;
  DrawVacuum(INK_TargetMeniscus());
  BlinkStatus(restoring, settlingMs);
  pmu.calibrationHold = 0;
  BlinkStatus(restoring, settlingMs);
  pmu.statusText = "";
  CTRL_OpenInkValves();
}

}  // namespace

UI_PAGE_PMU_calibration_page::UI_PAGE_PMU_calibration_page() : OperatorPage(pageName) {}

void UI_PAGE_PMU_calibration_page::Declare(PageBuilder& page) {
  constexpr std::uint32_t line = UI_CENTER | UI_FONT_MEDIUM;
  page.Add(ID_TEXT1, "Warning! If the value on the calibration instrument is less than 60", line,
           {0, 8.5, 8, 0.5});
  page.Add(ID_TEXT2, "or more than 80 it mean that there is an air leakage in the piping system.", line,
           {0, 9, 8, 0.5});
}

void UI_PAGE_PMU_calibration_page::OnEnter() {
  for (const TWFcontrol& line : Controls()) GetWidget(line.id).SetTextColor(255, 0, 0);
}

void CalibratePressureOffset(int ink) {
  const std::optional<int> vacuum = AskVacuum();
  if (!vacuum) return;
  const int leader = LeaderOfInk(ink, ThePlotter->ink.channelMode);
  TWFparm& offset = Parm("InkSupply.Color%d.NegPressFeedbackOffset", leader);
  offset.SetInt(0);
  CTRL_UpdateEnvironment();
  const double atHeads = Parm("Motion.Carriage.InkTanksHeight").GetDouble() - *vacuum;
  const double error = InkChannelMeniscus[leader] - atHeads;
  offset.SetInt(plat::clamp_to_integer<int>(std::clamp<double>(error, offset.min(), offset.max())));
  CTRL_UpdateEnvironment();
}

void CalibratePmuSensor() {
  PmuWords& pmu = ThePlotter->pmu;
  if (pmu.fault) return;
  pmu.statusText = "PMU Calibration...";
  CTRL_CloseInkValves();
  pmu.calibrationHold = 1;
  DrawVacuum(referenceVacuum);
  BlinkStatus("PMU Calibration: negative pressure", settlingMs);

  Parm("EnteredPressure").SetHelpPage(TWFpage::Find(pageName));
  const std::optional<int> vacuum = AskVacuum();
  const char* const failure = vacuum ? MeasureScale(*vacuum) : nullptr;

  // The heads get their ink back before anybody has to answer a box.
  RestorePressure();
  if (failure) EfwPanelApi::ShowMessage(failure);
}
