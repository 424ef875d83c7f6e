#include "pages/printing/warning_line.h"

#include "frameworklib/ui/panel/panel_api.h"
#include "machine/plotter.h"
#include "model/words/head_state.h"
#include "model/words/warnings.h"

namespace {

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

std::uint32_t LowestBit(std::uint32_t bits) {
  return bits & -bits;
}

}  // namespace

void WarningLine::Follow(std::uint32_t warnings, bool timerTick) {
  constexpr int ticksPerWarning = 3;
  const bool next = timerTick && ThePanel->RefreshTicks() % ticksPerWarning == 0;
  if ((warnings & shown_) == 0) {
    shown_ = LowestBit(warnings);
  } else if (next) {
    const std::uint32_t higher = warnings & ~(shown_ | (shown_ - 1));
    shown_ = LowestBit(higher != 0 ? higher : warnings);
  }
}

std::string WarningText(std::uint32_t warning) {
  if (warning == warningCarriageCover) return ThePlotter->safety.carriageCoverText.load();
  if (warning == warningMediaCover) return ThePlotter->safety.mediaCoverText.load();
  if (warning == warningHeadsNotReady) {
    // Heads that were never started tell nothing, and the operator would not know why printing is locked.
    const std::string text = HeadsStatusText.get();
    return text.empty() ? "<Heads switched off!>" : text;
  }
  for (const auto& [fixed, text] : fixedTexts) {
    if (fixed == warning) return text;
  }
  return "";
}
