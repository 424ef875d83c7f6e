// The commands that clean the heads, and those of the capping. Colours count from 0.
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

/// The kinds of cleaning, in the order of the ids of their buttons.
constexpr CleaningKind cleaningKinds[] = {cleaningStrong, cleaningNormal, cleaningSoft};
constexpr ControlRange cleaningButtons = FromTo(ID_HEAD_STRONG_PURGE, ID_HEAD_CLEANING_SOFT);

int ColourCount() {
  return Parm("HeadsLayout.NumberOfColors").GetInt();
}

/// Returns the parameter that tells whether the operator has selected this colour for the next cleaning.
TWFparm& Selection(int colour) {
  return Parm("Color%dManualCleaning", colour);
}

/// Returns true when the heads of this colour can be cleaned. Of two inks that share a main tank, the first
/// decides for both. An ink with a tank of its own is its own partner.
bool CanBeCleaned(int colour) {
  return EfwPanelApi::MayCleanColour(std::min(colour, TankPartnerOf(colour)));
}

bool IsAnySelected() {
  for (int colour = 0; colour < ColourCount(); ++colour) {
    if (Selection(colour).IsOn()) return true;
  }
  return false;
}

/// Returns the text that tells the operator why none of the selected colours can be cleaned, and what he can
/// do about it. Without a selection all colours are looked at. Returns null when at least one of them can be
/// cleaned. In the text "|" begins a new line, and the words between < and > are translated.
const char* ObstacleToCleaning() {
  // The PMU is the pressure unit, through which the program controls the ink's pressure.
  if (ThePlotter->pmu.fault) return "<PMU unit fault>|<Page> \"Ink supply\": \"Reset fault\"";
  const bool takesAll = !IsAnySelected();
  bool isAnyUsed = false, isAnyOut = false;
  for (int colour = 0; colour < ColourCount(); ++colour) {
    if (!InkChannelInUse(colour) || !(takesAll || Selection(colour).IsOn())) continue;
    if (CanBeCleaned(colour)) return nullptr;
    isAnyUsed = true;
    isAnyOut |= INK_IsOutOfService(colour);
  }
  if (isAnyOut) return "<Ink out of service>|<Page> \"Ink supply\": <red button> \"D\"";
  return isAnyUsed ? "<Low ink level>" : "<No ink in use>";
}

/// Answers a cleaning button before Clean does. If no colour is selected, asks the operator whether to clean
/// all. Returns `goesOn` when the cleaning can begin: the command then goes on to the next row of the table
/// below, which calls Clean. Returns `done` when the operator does not want a cleaning, or when an obstacle
/// forbids it, of which he is told.
CommandAnswer ChooseColours() {
  if (const char* const obstacle = ObstacleToCleaning()) {
    EfwPanelApi::ShowMessage(std::string("<Heads can't be cleaned!>|") + obstacle);
    return CommandAnswer::done;
  }
  if (IsAnySelected()) return CommandAnswer::goesOn;
  if (!EfwPanelApi::AskYesNo("<Clean all colors?>", TWFatStop::closes)) return CommandAnswer::done;
  // This loop need not stop at ColourCount, because a cleaning ignores the selection of a colour that the
  // machine does not have.
  for (int colour = 0; colour < inkChannelLimit; ++colour) Selection(colour).SetInt(CanBeCleaned(colour));
  // The new selection is checked like one that the operator has made, because an ink may have run low during
  // the question.
  return ChooseColours();
}

/// Cleans the heads of the selected colours, and then clears the selection. When the cleaning has failed, the
/// operator is told of heads that are left uncapped.
void Clean(CommandCall call) {
  if (!WIPING_CleanHeads(cleaningKinds[call.which])) CTRL_TellOfUncappedHeads();
  for (int colour = 0; colour < inkChannelLimit; ++colour) Selection(colour).SetInt(0);
  Redisplay();
}

/// Closes an open capping, and opens a closed one. Then shows the house button, or hides it when the
/// heads are capped and so are at home already.
void ToggleCapping() {
  const bool isOpen = CTRL_GetStatus(StatusCode::cappingOpenFresh) != 0;
  CTRL_SetCapping(isOpen ? cappingClose : cappingOpen);
  ThePanel->ShowControls(!IsCapped(), {ID_HOME});
}

/// Opens a closed capping when the operator has chosen that it stays open.
void KeepCappingOpen() {
  if (Parm("KeepCappingOpen").IsOn()) std::ignore = CTRL_LeaveCapping();
}

/// Opens the capping, unless it is open already, and then moves the carriage to its maintenance position.
void MoveToMaintenance() {
  if (!CTRL_LeaveCapping()) return;
  CTRL_Execute(CMD_X_POSITION | commandWait, Parm("Motion.Carriage.MaintenancePosition").GetInt(),
               moveAbsolute, XJogSpeed());
  Redisplay();
}

/// Switches the capping's pumps on or off, as the parameter "CappingPumps" says. The pumps suck ink out of
/// the capping, and their button has already changed this parameter. If the heads are capped, the capping is
/// opened first, whether the pumps go on or off.
void SwitchCappingPumps() {
  // The parameter is read before the capping opens, because the cleaning page meanwhile sets it back to what
  // the pumps still do.
  const int on = Parm("CappingPumps").GetInt();
  if (IsCapped() && !CTRL_SetCapping(cappingOpen)) return;
  for (int colour = 0; colour < ColourCount(); ++colour) {
    CTRL_SetOutput(ForInk(OutputCode::cappingPump, colour), on);
  }
  Redisplay();
}

}  // namespace

void EfwPanelApi::ShowCapping(TWFwidget& button) {
  button.SetStateEx(CTRL_GetStatus(StatusCode::cappingOpen) == 0,
                    CTRL_GetStatus(StatusCode::cappingClosed) != 0 ? lampGreen : lampYellow, /*blink=*/false);
}

bool EfwPanelApi::MayClean() {
  // There is also a warning of a full waste tank. But only the local-mode page keeps that warning up to date,
  // while it is shown. So the tank's status is read instead.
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
      // Each cleaning button has two rows: the first can ask the operator, the second takes time.
      {cleaningButtons, atOnce, ChooseColours},
      {cleaningButtons, takesTime, Clean},
      {ID_CAPPING, takesTime, ToggleCapping},
      {ID_KEEPCAPPINGOPEN, takesTime, KeepCappingOpen},
      {ID_CARRIAGE_MAINTENANCE, takesTime, MoveToMaintenance},
      {ID_CAPPING_PUMPS, atOnce, SwitchCappingPumps},
  };
  return RunCommandTable(command, table);
}
