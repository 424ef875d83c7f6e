// What the main panel shows on the pages of others.
#include "pages/frame/panel_frame.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "frameworklib/ui/drawing/skin.h"
#include "machine/commands/environment.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/kit/operator_page.h"
#include "printing/print_modes.h"

namespace {

constexpr double secondsPerHour = 3600, mmPerMetre = 1000;

std::string SpeedText(std::int32_t printWidth) {
  const double metresPerHour = AverageProductionSpeed.Value() * secondsPerHour;
  if (!JobIsPrinting() || metresPerHour == 0) return "";
  if (!SpeedAsArea) return fmt::format("{:.1f}m/h", metresPerHour);
  return fmt::format("{:.1f}m²/h", metresPerHour * printWidth / mmPerMetre);
}

// The map of the heads: a lamp for each, in the lower right corner.
constexpr int lampSize = 13, lampPitch = 17, mapMargin = 24;

/// By HeadPortCode.
constexpr std::array portLamps = {lampGrey, lampBlue, lampGrey, lampGreen, lampRed, lampYellow, lampRed};
/// By HeadCompatibility, from 1.
constexpr std::array compatibilityLamps = {lampRed, lampYellow, lampGreen};

}  // namespace

void RefreshJobFields() {
  const auto [name, mode, length, width] = CurrentJobRecord.with([](const PrintJobRecord& job) {
    return std::tuple(job.name, job.printMode, job.printedLength, job.printWidth);
  });
  ThePanel->Widget(ID_JOBNAME).ShowText(name);
  ThePanel->Widget(ID_PRINTMODE).ShowText(mode == 0 ? "" : PRINT_GetModeName(mode));
  ThePanel->Widget(ID_METERS).ShowText(length == 0 ? "" : fmt::format("{:.1f}m", length / mmPerMetre));
  ThePanel->Widget(ID_SPEED).ShowText(SpeedText(width));
  ThePanel->Widget(ID_ABORTPRINT)
      .Enable(JobRuns() && JobState != JobStateCode::aborting && !HasMachineWarning(warningCarriageCover));
}

std::string EfwPanelApi::InkDropPicture(int colour, DropSize size) {
  constexpr const char* sizes[] = {"[20,28]", "[40,35]", ""};
  if (KnownInkColour(colour) == 0) return "";
  return fmt::format("Icon_InkDrop{}{}", inkColourTable[colour].panelColour, sizes[static_cast<int>(size)]);
}

void EfwPanelApi::DrawInkStatus(bool timerTick) {
  static bool isDark = false;
  if (timerTick) isDark = !isDark;
  for (int channel = 0; channel < inkChannelLimit; ++channel) {
    const bool isLow = InkChannelInUse(channel) && (InkChannelStatus[channel] & inkRunningOut) != 0;
    ThePanel->Widget(ID_INK1[channel]).Show(!(isLow && isDark));
  }
}

PageLamp EfwPanelApi::HeadLamp(int column, int row) {
  const auto at = HeadPortAt(column, row);
  if (!at || !Parm("Status.BoardsPower").IsOn()) return lampGrey;
  if (const std::size_t fit = HeadCompatibility[column][row]; fit > 0 && fit <= compatibilityLamps.size()) {
    return compatibilityLamps[fit - 1];
  }
  if (HeadErrorBits[at->controller][at->port] != 0) return lampRed;
  if (HeadWarningBits[at->controller][at->port] != 0) return lampYellow;
  return portLamps.at(static_cast<std::size_t>(HeadPortState[at->controller][at->port].load()));
}

void EfwPanelApi::DrawHeadsMap(bool draw) {
  const int columns = HeadColumnCount(), rows = std::min<int>(HeadRowCount, headRowLimit);
  const int width = columns * lampPitch, height = rows * lampPitch;
  if (width == 0 || height == 0) return;
  const int left = UI_GetScreenWidth() - mapMargin - width, top = UI_GetScreenHeight() - mapMargin - height;

  const auto drawing = ThePanel->LockDrawing();
  ThePanel->RestoreBackground(left, top, width, height);
  for (int column = 0; draw && column < columns; ++column) {
    for (int row = 0; row < rows; ++row) {
      if (!HeadPortAt(column, row)) continue;
      ThePanel->Composition().DrawBitmapStretched(left + column * lampPitch, top + row * lampPitch, lampSize,
                                                  lampSize, UI_Skin()->roundLeds[HeadLamp(column, row)][1],
                                                  255);
    }
  }
  ThePanel->Present(left, top, width, height);
}

TWFimage EfwPanelApi::BootBackground() {
  return UI_LoadImage(std::ranges::find(modelRows, ModelIndex.load(), &ModelRow::model)->skin);
}
