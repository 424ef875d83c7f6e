#include "pages/printing/operating.h"

#include <fmt/format.h>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/drawing/dc.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/plotter.h"
#include "model/app_log.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/words/dryer_panel.h"
#include "model/words/warnings.h"
#include "printing/status_text.h"

namespace {

constexpr std::uint32_t text = UI_LABEL | UI_CENTER | UI_FONT_MEDIUM;
// In cells: the height of a frame, how far below the frame's top its line of fields begins, and the height of
// that line.
constexpr double frameHeight = 0.75, lineInset = 0.1, lineHeight = 0.55;

}  // namespace

void DrawOperatingPage(TWFwndApi& window) {
  const auto drawing = window.LockDrawing();
  window.SetBackground(nullptr);  // the skin's own background
  if (DryerPanelShown) window.Background().DrawBitmap(0, 0, UI_LoadImage("Tab_Separator"), 255);
  window.RestoreBackground(0, 0, 0, 0);  // in the whole window
}

std::optional<std::string> JobStateText(JobStateCode state) {
  switch (state) {
    case JobStateCode::idle:
      return "<Ready>";
    case JobStateCode::starting:
      return "<Starting print job...>";
    case JobStateCode::receiving:
      if (JobAmountExpected == 0) break;  // there is no percentage yet
      return fmt::format("<Receiving data>: {} %", PRINT_GetProgress());
    case JobStateCode::awaitingRemoteMode:
      break;  // the main page has a text of its own for a job that waits for "play"
    case JobStateCode::heating:
      return "<Warming up inks...>";
    case JobStateCode::printing:
      if (const std::int64_t total = JobSwathes; total != 0) {
        return fmt::format("<Printing>: {} %", std::int64_t{PrintedSwathes} * 100 / total);
      }
      break;
    case JobStateCode::aborting:
      return "<Aborting...>";
  }
  return std::nullopt;
}

std::uint32_t WarningsAgainstPrinting() {
  // With this debug setting on, no warning forbids printing.
  return Parm("Devices.Debug.IgnoreWarnings").IsOn() ? 0
                                                     : MachineWarnings & BlockingWarnings & ~IgnoredWarnings;
}

bool ShowsMediaTension() {
  // Only a winder of the standard type, which is 0, winds as tight as the profile asks for. The winder for
  // big rolls, which a machine with the option 1 has, does not.
  return ModelIs(models::vx4Family) && Parm("Motion.Winder.Type").GetInt() == 0 &&
         Parm("Options.BuiltinWinderUnwinder").GetInt() != 1;
}

std::optional<double> UnwinderForce() {
  // The drive counts its torque in 0.1 % of what the motor can give. The unwinder's highest torque, which is
  // 100 % here, is 16 % of that. So one count is 0.1 / 16 of the unwinder's highest torque, or 0.625 %.
  constexpr double percentPerCount = 0.625;
  const AxisView drive = ThePlotter->UnwinderDrv.View();
  if (!drive || !Parm("Devices.Enable.Unwinder").IsOn() || ThePlotter->unwinder.tensionMode == 0) return {};
  return drive->torqueSetPoint * percentPerCount;
}

CommandAnswer OnToHeadGapMove() {
  return ModelIs(models::withLegacyCapping) ? CommandAnswer::goesOn : CommandAnswer::done;
}

CommandAnswer ShowMedia() {
  ThePanel->ShowPage("");
  return OnToHeadGapMove();
}

CommandAnswer SaveHeadGap() {
  TWFlogger::Printf(MainAppLog(), "Head height changed to '%.2f'", Parm("HeadGap").GetDouble());
  MEDIA_SaveChanges();
  return OnToHeadGapMove();
}

void AddFeedingCompensation(PageBuilder& page, double top, double width) {
  const double y = top + lineInset;
  page.Frame("<Feeding compensation>", {1, top, width, frameHeight});
  // A text with the width 0 is as wide as its words.
  page.Add(ID_FEEDING_COMP_TEXT, "<Compensation value>", text, {1, y, 0, lineHeight});
  page.Add(ID_FEEDING_COMP, "<Compensation value>", UI_EDIT | UI_CENTER | UI_FONT_NONE,
           {afterLast, y, 1, lineHeight});
}

void AddAntiFoamTiming(PageBuilder& page, double top) {
  const double y = top + lineInset;
  // A text with the width 0 is as wide as its words.
  const PagePlace words = {afterLast, y, 0, lineHeight}, field = {afterLast, y, 0.5, lineHeight};
  page.Frame("<Anti foam>", {1, top, 6, frameHeight});
  page.Add(ID_ANTIFOAM_TEXT1, "<Active for>", text, {1, y, 0, lineHeight});
  page.Add(ID_ANTIFOAM_DURATION, "", UI_EDIT | UI_CENTER, field);
  page.Add(ID_ANTIFOAM_TEXT2, "<seconds every>", text, words);
  page.Add(ID_ANTIFOAM_FREQUENCY, "", UI_EDIT | UI_CENTER, field);
  page.Add(ID_ANTIFOAM_TEXT3, "<meters>", text, words);
}
