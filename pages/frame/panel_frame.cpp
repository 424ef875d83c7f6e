// What the main panel shows on several pages: the fields of the job, the ink drops and the map of the heads.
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

/// Returns the job's speed for its field, in m/h or m²/h. The text is empty while no job prints or the speed
/// is still 0. `printWidth` is in mm.
std::string SpeedText(std::int32_t printWidth) {
  const double metresPerHour = AverageProductionSpeed.Value() * secondsPerHour;
  if (!JobIsPrinting() || metresPerHour == 0) return "";
  if (!SpeedAsArea) return fmt::format("{:.1f}m/h", metresPerHour);
  return fmt::format("{:.1f}m²/h", metresPerHour * printWidth / mmPerMetre);
}

// The map of the heads has a lamp for each head. All measures are in pixels: the size of a lamp, the distance
// from one lamp to the next, and the distance of the map from the panel's edges.
constexpr int lampSize = 13, lampPitch = 17, mapMargin = 24;

/// The lamps for the states of a head's port, in the order of HeadPortCode: no controller, no board, no head,
/// ready, error, warning, incompatible.
constexpr std::array portLamps = {lampGrey, lampBlue, lampGrey, lampGreen, lampRed, lampYellow, lampRed};
/// The lamps for HeadCompatibility from 1 on: the head does not fit, it fits with reservations, or it is of
/// another kind that works. A head that fits has the value 0.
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
  // While a cover of the carriage is open, this button can't abort the job. The heads could not go home then.
  ThePanel->Widget(ID_ABORTPRINT)
      .Enable(JobRuns() && JobState != JobStateCode::aborting && !HasMachineWarning(warningCarriageCover));
}

std::string EfwPanelApi::InkDropPicture(int colour, DropSize size) {
  // The brackets hold the size of the picture in pixels. Without them the picture keeps its own size.
  constexpr const char* sizes[] = {"[20,28]", "[40,35]", ""};
  if (KnownInkColour(colour) == 0) return "";  // the colour "Unused", or an unknown one
  return fmt::format("Icon_InkDrop{}{}", inkColourTable[colour].panelColour, sizes[static_cast<int>(size)]);
}

void EfwPanelApi::DrawInkStatus(bool timerTick) {
  // The drop of an ink that runs out is hidden at every second tick.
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
  // In HeadCompatibility, 0 stands for a head that fits the machine. The values from 1 to 3 decide the colour
  // alone, whatever errors and warnings the head has.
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
      if (!HeadPortAt(column, row)) continue;  // there is no head in this place
      constexpr int opaque = 255;
      // The skin has two pictures of each lamp. The second one, which is drawn here, is 13 pixels wide.
      ThePanel->Composition().DrawBitmapStretched(left + column * lampPitch, top + row * lampPitch, lampSize,
                                                  lampSize, UI_Skin()->roundLeds[HeadLamp(column, row)][1],
                                                  opaque);
    }
  }
  ThePanel->Present(left, top, width, height);
}

TWFimage EfwPanelApi::BootBackground() {
  return UI_LoadImage(std::ranges::find(modelRows, ModelIndex.load(), &ModelRow::model)->startPicture);
}
