#include "pages/ink/pmu_calibration.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "machine/commands/apply.h"
#include "machine/commands/background/timed_events.h"
#include "machine/commands/commands.h"
#include "machine/commands/environment.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/service.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_valves.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "platform/number.h"

namespace {

constexpr std::string_view pageName = "PMU_calibration_page";

/// The vacuum under which sensor and instrument are compared, in mbar.
constexpr int referenceVacuum = 70;
/// How long the program waits until a new vacuum is steady, and until the tanks have the pressure of the air.
constexpr int settlingMs = 5000, ventingMs = 10'000;

/// Asks the operator for the vacuum that his instrument reads, and returns it in mbar. The vacuum may be
/// typed with or without a minus sign. Returns nothing when he has closed the keyboard without an answer.
std::optional<int> AskVacuum() {
  TWFparm& entry = Parm("EnteredPressure");
  if (!ThePanel->ShowKeyboard("Enter current pressure (mbar)", entry, /*password=*/false))
    return std::nullopt;
  return std::abs(entry.GetInt());
}

/// Shows a text as the status of the pressure unit. The text blinks for `ms` milliseconds, and the function
/// returns after that time. A key for the feed or the pressure roll that is pressed meanwhile starts
/// nothing, not even afterwards. But it can stop a feed that runs.
void BlinkStatus(const char* text, int ms) {
  constexpr int phaseMs = 500;
  for (int phase = 0; phase < ms / phaseMs; ++phase) {
    ThePlotter->pmu.statusText = phase % 2 == 0 ? text : "";
    ThePanel->RefreshPages(/*timerTick=*/false);
    CTRL_Delay(phaseMs);
  }
  ForgetPressedKeys();
}

/// Puts the carriage tanks of all inks under a vacuum of `mbar`.
void DrawVacuum(int mbar) {
  ThePlotter->pmu.SetMeniscusOutputMbar(mbar);
  INK_SetPressure(0, InkPressure::negative);  // the first ink's valves serve all inks
}

/// Stores that the sensor reads `raw` under a vacuum of `mbar`, so that the next start of the machine finds
/// the calibration. The pressure unit's board keeps these numbers. For a board without a memory the
/// parameters keep them. What the sensor reads without a vacuum is not stored, because each start measures it
/// anew.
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

/// Calibrates the sensor from two readings. The first is taken at once, while the tanks are under a vacuum of
/// `mbar`. For the second this function opens the tanks to the air. Returns null, or a text that tells why
/// the old calibration still holds.
[[nodiscard]] const char* MeasureScale(int mbar) {
  if (mbar == 0) return "PMU calibration failed!|The pressure must not be 0.";
  Scaler& sensor = ThePlotter->pmu.meniscus;
  const int vacuumRaw = sensor.GetRaw();
  INK_SetPressure(0, InkPressure::atmospheric);  // the first ink's valves serve all inks
  BlinkStatus("PMU Calibration: atmospheric pressure", ventingMs);
  // The sensor's scale is a line through two points: the pressure of the air counts as 0, and a vacuum as a
  // positive number, in 1/100 mbar.
  if (!sensor.Calibrate(sensor.GetRaw(), 0, vacuumRaw, mbar * 100)) {
    return "PMU calibration failed!|The sensor does not follow the pressure.";
  }
  StoreReference(vacuumRaw, mbar);
  return nullptr;
}

/// Ends the calibration: brings the ink back to its target pressure, and lets the ink into the heads again.
void RestorePressure() {
  constexpr const char* restoring = "PMU Calibration: restoring pressure";
  PmuWords& pmu = ThePlotter->pmu;
  DrawVacuum(INK_TargetMeniscus());
  BlinkStatus(restoring, settlingMs);
  // From here on the pressure unit corrects the pressure by itself again. It has some seconds for that before
  // the heads get their ink. If the calibration has ended a recirculation, the inlets may open earlier, as
  // soon as the pressure is right.
  pmu.calibrationHold = 0;
  BlinkStatus(restoring, settlingMs);
  pmu.statusText = "";
  // A cleaning that a job has begun meanwhile opens the inlets itself. So does a recirculation at its end.
  if (ThePlotter->ink.cleaningRunning == 0 && RecirculationRunning == 0) CTRL_OpenInkValves();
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
  // Inks that share their pressure have one sensor, which belongs to the first of them.
  const int leader = LeaderOfInk(ink, ThePlotter->ink.channelMode);
  TWFparm& offset = Parm("InkSupply.Color%d.NegPressFeedbackOffset", leader);
  // CTRL_UpdateEnvironment computes InkChannelMeniscus from what the sensors read. With the offset 0 the
  // sensor's reading enters the result as it is.
  offset.SetInt(0);
  CTRL_UpdateEnvironment();
  // Both pressures are those at the heads, in mbar, where a vacuum is negative. The instrument reads the
  // vacuum in the tank. The ink that stands above the heads adds 1 mbar for each cm of its height.
  const double trueAtHeads = Parm("Motion.Carriage.InkTanksHeight").GetDouble() - *vacuum;
  const double error = InkChannelMeniscus[leader] - trueAtHeads;
  offset.SetInt(plat::clamp_to_integer<int>(std::clamp<double>(error, offset.min(), offset.max())));
  CTRL_UpdateEnvironment();  // computes the pressure again, now with the new offset
}

void CalibratePmuSensor() {
  PmuWords& pmu = ThePlotter->pmu;
  // A unit that has shut down after a fault makes no vacuum. A fill-up uses the same valves, so it ends
  // first.
  if (pmu.fault || !CTRL_FreeInkSupply()) return;
  pmu.statusText = "PMU Calibration...";
  // While this is set, the pressure unit neither corrects the pressure nor shows a status of its own, and the
  // end of a recirculation opens no inlets.
  pmu.calibrationHold = 1;
  CTRL_CloseInkValves();
  DrawVacuum(referenceVacuum);
  BlinkStatus("PMU Calibration: negative pressure", settlingMs);

  // Below its keys the keyboard shows a warning: which readings of the instrument mean that the piping leaks.
  Parm("EnteredPressure").SetHelpPage(TWFpage::Find(pageName));
  const std::optional<int> vacuum = AskVacuum();
  const char* const failure = vacuum ? MeasureScale(*vacuum) : nullptr;

  // The heads get their ink back before anybody has to answer a box.
  RestorePressure();
  if (failure) EfwPanelApi::ShowMessage(failure);
}
