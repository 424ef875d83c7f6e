// Cleaning the heads, and the capping.
#include <tuple>

#include "machine/commands/commands.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/cleaning/heads_cleaning.h"
#include "machine/units/ink/ink_valves.h"
#include "model/inks.h"
#include "model/words/job_state.h"
#include "model/words/plotter_words.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "pages/frame/panel_commands.h"
#include "pages/kit/operator_page.h"

namespace {

/// By the place of their buttons.
constexpr CleaningKind cleaningKinds[] = {cleaningStrong, cleaningNormal, cleaningSoft};
constexpr ControlRange cleaningButtons = FromTo(ID_HEAD_STRONG_PURGE, ID_HEAD_CLEANING_SOFT);

int ColourCount() {
  return Parm("HeadsLayout.NumberOfColors").GetInt();
}

TWFparm& Selection(int colour) {
  return Parm("Color%dManualCleaning", colour);
}

/// Where two inks share a main tank, the first speaks for both.
bool CanBeCleaned(int colour) {
  return EfwPanelApi::MayCleanColour(std::min(colour, TankPartnerOf(colour)));
}

bool IsAnySelected() {
  for (int colour = 0; colour < ColourCount(); ++colour) {
    if (Selection(colour).IsOn()) return true;
  }
  return false;
}

/// The text that tells why none of the selected colours (without a selection: of all) can be cleaned, and
/// what leads back. Null while one of them can be.
const char* ObstacleToCleaning() {
  if (ThePlotter->pmu.fault) return "<PMU unit fault>|<Page> \"Ink supply\": \"Reset fault\"";
  const bool takesAll = !IsAnySelected();
  bool isAnyUsed = false, isAnyOut = false;
  for (int colour = 0; colour < ColourCount(); ++colour) {
    if (!InkChannelInUse(colour) || !(takesAll || Selection(colour).IsOn())) continue;
    if (CanBeCleaned(colour)) return nullptr;
    isAnyUsed = true;
    isAnyOut |= INK_HasFault(colour);
  }
  if (isAnyOut) return "<Ink out of service>|<Page> \"Ink supply\": <red button> \"D\"";
  return isAnyUsed ? "<Low ink level>" : "<No ink in use>";
}

CommandAnswer ChooseColours() {
  if (const char* const obstacle = ObstacleToCleaning()) {
    EfwPanelApi::ShowMessage(std::string("<Heads can't be cleaned!>|") + obstacle);
    return CommandAnswer::done;
  }
  if (IsAnySelected()) return CommandAnswer::notMine;
  if (!EfwPanelApi::AskYesNo("<Clean all colors?>", TWFatStop::closes)) return CommandAnswer::done;
  for (int colour = 0; colour < inkChannelLimit; ++colour) Selection(colour).SetInt(CanBeCleaned(colour));
  return ChooseColours();  // the last one may just have run low
}

void Clean(CommandCall call) {
  if (!WIPING_CleanHeads(cleaningKinds[call.which])) CTRL_TellOfUncappedHeads();
  for (int colour = 0; colour < inkChannelLimit; ++colour) Selection(colour).SetInt(0);
  Redisplay();
}

void ToggleCapping() {
  const bool isOpen = CTRL_GetStatus(StatusCode::cappingOpenFresh) != 0;
  CTRL_SetCapping(isOpen ? cappingClose : cappingOpen);
  ThePanel->ShowControls(!IsCapped(), {ID_HOME});
}

void KeepCappingOpen() {
  if (Parm("KeepCappingOpen").IsOn()) std::ignore = CTRL_LeaveCapping();
}

void MoveToMaintenance() {
  if (!CTRL_LeaveCapping()) return;
  CTRL_Execute(CMD_X_POSITION | commandWait, Parm("Motion.Carriage.MaintenancePosition").GetInt(), 0,
               XJogSpeed());
  Redisplay();
}

void SwitchCappingPumps() {
  if (IsCapped() && !CTRL_SetCapping(cappingOpen)) return;
  for (int colour = 0; colour < ColourCount(); ++colour) {
    CTRL_SetOutput(ForInk(OutputCode::cappingPump, colour), Parm("CappingPumps").GetInt());
  }
  Redisplay();
}

}  // namespace

void EfwPanelApi::ShowCapping(TWFwidget& button) {
  button.SetStateEx(CTRL_GetStatus(StatusCode::cappingOpen) == 0,
                    CTRL_GetStatus(StatusCode::cappingClosed) != 0 ? lampGreen : lampYellow, false);
}

bool EfwPanelApi::MayClean() {
  // The waste tank's warning follows its switch only while the local-mode page is shown.
  return !HasMachineWarning(warningFold | warningCarriageCover) &&
         CTRL_GetStatus(StatusCode::wasteTankFull) == 0 && JobState != JobStateCode::aborting &&
         Plotter.inkSupply.ready != 0;
}

bool EfwPanelApi::MayCleanColour(int colour) {
  return colour < ColourCount() && InkChannelInUse(colour) &&
         !Parm("InkSupply.Color%d.DisableInkLoading", colour).IsOn() &&
         CTRL_GetStatus(ForInk(StatusCode::mainTankReserve, colour)) == 0;
}

bool RunCleaningCommand(const TWFcommand& command) {
  using enum TWFwork;
  const CommandTable table = {
      {cleaningButtons, atOnce, ChooseColours},
      {cleaningButtons, takesTime, Clean},
      {ID_CAPPING, takesTime, ToggleCapping},
      {ID_KEEPCAPPINGOPEN, takesTime, KeepCappingOpen},
      {ID_CARRIAGE_MAINTENANCE, takesTime, MoveToMaintenance},
      {ID_CAPPING_PUMPS, atOnce, SwitchCappingPumps},
  };
  return RunCommandTable(command, table);
}
