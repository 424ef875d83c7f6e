#include "pages/printing/warning_line.h"

#include "frameworklib/ui/panel/panel_api.h"
#include "machine/plotter.h"
#include "model/words/head_state.h"
#include "model/words/warnings.h"

namespace {

/// The warnings whose text never changes.
constexpr struct {
  MachineWarning warning;
  const char* text;
} fixedTexts[] = {
    {warningFold, "<Fold detected!>"},
    {warningExternalUnit, "<External module stopped!>"},
    {warningMediaEnd, "<End of media>"},
    {warningUnwinderFailure, "<Unwinder failure>"},
    {warningFeederNotReady, "<Feeder not ready>"},
    {warningUnwinderNotReady, "<Unwinder not ready>"},
    {warningBuiltinUnwinderNotReady, "<Built-in unwinder not ready>"},
    {warningWinderFailure, "<Winder failure>"},
    {warningWinderNotReady, "<Winder not ready>"},
    {warningWinderMaxDiameter, "<Winder max diameter reached>"},
    {warningMediaNearEnd, "<Media near end>"},
    {warningGlueApplication, "<Glue application mode>"},
    {warningDryerFailure, "<Dryer failure>"},
    {warningDryerNotReady, "<Dryer not ready>"},
    {warningVacuumTrap, "<Carriage vacuum trap!>"},
    {warningDegasserTrap, "<Degasser vacuum trap!>"},
    {warningInkEmpty, "<Ink empty>"},
    {warningInkLow, "<Low ink level>"},
    {warningWiperWaterEmpty, "<Wiper water tank empty>"},
    {warningWasteTankFull, "<Waste tank full>"},
};

/// Returns the lowest bit that is set in `bits`, or 0 when none is set.
std::uint32_t LowestBit(std::uint32_t bits) {
  return bits & -bits;
}

}  // namespace

void WarningLine::Follow(std::uint32_t warnings, bool timerTick) {
  constexpr int ticksPerWarning = 3;  // of 500 ms
  const bool isNextDue = timerTick && ThePanel->RefreshTicks() % ticksPerWarning == 0;
  if ((warnings & shown_) == 0) {
    shown_ = LowestBit(warnings);
  } else if (isNextDue) {
    // These are the warnings above the one that is shown. After the highest, the lowest has its turn again.
    const std::uint32_t higher = warnings & ~(shown_ | (shown_ - 1));
    shown_ = LowestBit(higher != 0 ? higher : warnings);
  }
}

std::string WarningText(std::uint32_t warning) {
  if (warning == warningCarriageCover) return ThePlotter->safety.carriageCoverText.load();
  if (warning == warningMediaCover) return ThePlotter->safety.mediaCoverText.load();
  if (warning == warningHeadsNotReady) {
    // The text is empty for heads that were never started. The operator still has to know why he can't print.
    const std::string text = HeadsStatusText.get();
    return text.empty() ? "<Heads switched off!>" : text;
  }
  for (const auto& [fixed, text] : fixedTexts) {
    if (fixed == warning) return text;
  }
  return "";
}
