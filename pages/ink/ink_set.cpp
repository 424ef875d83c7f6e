#include "pages/ink/ink_set.h"

#include <string>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"
#include "heads/heads.h"
#include "heads/waveform.h"
#include "model/inks.h"
#include "model/records/counters.h"
#include "model/words/head_state.h"
#include "pages/frame/efw_panel_api.h"
#include "platform/files/files.h"
#include "printing/print_modes.h"

namespace {

constexpr std::uint32_t text = UI_RIGHT | UI_FONT_MEDIUM;

/// Adds the row of an ink channel, counted from 0. `isPresent` is true when the channel is in use and its
/// waveform is installed.
void AddChannel(PageBuilder& page, int channel, bool isPresent) {
  constexpr std::uint32_t list = UI_EDIT | UI_LEFT | UI_LEVEL(levelPowerUser);
  const double y = channel + 0.75;  // cells
  page.Add(ID_TEXT1[channel].Named("ID_TEXT1+c"), std::to_string(channel + 1), text, {1, y + 0.5, 0.4, 0.5});
  page.Add(ID_INKWAVEFORM1[channel], "<Ink type>", list, {1.5, y, 3, 1});
  page.Add(ID_INKCOLOR1[channel], "<Colour>", list, {4.5, y, 1.5, 1});
  if (isPresent) {
    const auto drop = EfwPanelApi::InkDropPicture(InkChannelColour[channel], EfwPanelApi::DropSize::medium);
    page.Add(ID_COLOR1[channel], Icon(drop), UI_LABEL, {6, y + 0.35});
  }
  page.Add(ID_DISABLE_INK1[channel], "<Disable>", UI_BUTTON | UI_RIGHT | lampRed, {6.5, y + 0.45, 1, 0.55});
}

/// Adds the settings of the heads' nozzle activation. Of the four only the pulses are sent to the heads.
void AddNozzleActivation(PageBuilder& page) {
  constexpr std::uint32_t field =
      UI_EDIT | UI_SMALL | UI_BOTTOMCENTER | UI_FONT_TINY | UI_LEVEL(levelAdministrator);
  const auto at = [](double x) { return PagePlace{x, 9.25, 0.75, 0.75}; };
  page.Add(ID_TEXT11, "Nozzle activation", UI_RIGHT, {3.4, 9.55, 1.5, 0.5});
  page.Add(ID_FIRE6_DURATION, "Count", field, at(4.9));
  page.Add(ID_FIRE6_INTERVAL, "Distance", field, at(5.65));
  page.Add(ID_FIRE6_DENSITY, "Density", field, at(6.4));
  page.Add(ID_FIRE6_PULSES, "Pulses", field, at(7.15));
}

// Waveforms from a USB stick

/// The only folder in which new waveforms are looked for. A stick has to be the drive "D:" for that.
constexpr std::string_view offeringFolder = "D:/Waveforms/";

/// Returns the names of the waveforms on the stick, 32 at most.
std::vector<std::string> OfferedWaveforms() {
  constexpr std::size_t mostNames = 32;
  std::vector<std::string> names;
  for (const SYS_FileEntry& file : SYS_ListFiles(std::string(offeringFolder) + "*.wf")) {
    if (names.size() < mostNames) names.push_back(file.name);
  }
  return names;
}

/// Lets the operator choose a waveform from the stick, and copies it to the installed waveforms, from which
/// he can then choose it for an ink channel.
void InstallWaveform() {
  constexpr int rowHeight = 35;  // pixels
  const std::vector<std::string> names = OfferedWaveforms();
  const int chosen = UI_ShowPopup(&ThePanel->Widget(ID_INSTALL_WAVEFORM), "Select waveform to install", names,
                                  nullptr, rowHeight);
  if (chosen < 1) return;  // nothing was chosen
  const std::string& name = names[chosen - 1];
  if (!EfwPanelApi::AskYesNo("Installing waveform|" + name)) return;

  const std::string source = std::string(offeringFolder) + name;
  if (!IsWaveformName(name) || !ReadWaveform(source)) {
    return EfwPanelApi::ShowMessage("The waveform cannot be read!|" + name);
  }
  const std::string target = std::string(waveformFolder) + name;
  if (!plat::make_folder(waveformFolder) || !plat::copy_file(source, target)) {
    return EfwPanelApi::ShowMessage("The waveform cannot be copied!|" + name);
  }
  // On a write-protected disk the file would otherwise be gone after a restart of the computer.
  WriteFilter_CommitFile(target);
  LoadInks();
}

// The next two functions answer changes of which the heads have to learn. They answer `notMine`, so that the
// command goes on to its second row in the table, which sends the waveforms to the heads.

/// Answers a new ink or colour of a channel. The page is built anew, because it shows the colours of the inks
/// that are installed.
CommandAnswer TakeInks() {
  LoadInks(/*reset=*/true);  // also saves the ink usage at once, as the set of inks has changed
  PRINT_InitPrintModes();
  Redisplay();
  return CommandAnswer::notMine;
}

/// Answers a new choice of the pulses for the nozzle activation. The page is built anew here too, although
/// none of its controls depends on the pulses.
CommandAnswer TakePulses() {
  Redisplay();
  return CommandAnswer::notMine;
}

}  // namespace

void UI_PAGE_InkSet::Declare(PageBuilder& page) {
  page.Embed("MenuSettings", ID_INKSET);
  const auto inks = GetInks();
  for (int channel = 0; channel < HeadColumnCount(); ++channel)
    AddChannel(page, channel, inks->present[channel]);
  if (inks->dualCmykCapable) {
    page.Add(ID_TEXT10, "<Dual CMYK mode>", text, {1.5, 0.1, 2.9, 0.5});
    page.Add(ID_ENABLE_DUAL_CMYK_MODE, "", UI_EDIT | UI_LEFT, {4.5, 0, 1.5, 0.6});
  }
  // The text "Nozzle activation" reaches over the edge of this button. A touch there goes to the control that
  // was declared first, so the button comes before the text.
  page.Add(ID_INSTALL_WAVEFORM, "Install waveform", UI_BUTTON | UI_CENTER, {1.5, 9.25, 2, 0.75});
  if (UserLevel() >= levelAdministrator) AddNozzleActivation(page);
}

void UI_PAGE_InkSet::OnEnter() {
  // Refresh shows the button when there are waveforms on a stick.
  Show(false, {ID_INSTALL_WAVEFORM});
  GetWidget(ID_TEXT11).SetMargins(4, 0);  // pixels
}

void UI_PAGE_InkSet::OnLeave() {
  // The file of the counters also tells which inks are loaded. OnLeave is called too when the page was only
  // built out of sight. The page is not shown then.
  if (IsShown()) SaveCounters();
}

void UI_PAGE_InkSet::Refresh(bool /*timerTick*/) {
  Show(!OfferedWaveforms().empty(), {ID_INSTALL_WAVEFORM});
}

bool UI_PAGE_InkSet::OnCommand(const TWFcommand& command) {
  // The ids of the fields for the colours follow those for the inks.
  constexpr ControlRange typesAndColours = FromTo(ID_INKWAVEFORM1, ID_INKCOLOR1[inkChannelLimit - 1]);
  const CommandTable table = {
      {ID_INSTALL_WAVEFORM, atOnce, InstallWaveform},
      {typesAndColours, atOnce, TakeInks},
      {typesAndColours, takesTime, [] { HEAD_DownloadWaveforms(/*force=*/false); }},
      {ID_ENABLE_DUAL_CMYK_MODE, atOnce, PRINT_InitPrintModes},
      {ID_FIRE6_PULSES, atOnce, TakePulses},
      {ID_FIRE6_PULSES, takesTime, [] { HEAD_DownloadWaveforms(/*force=*/true); }},
  };
  return RunCommand(command, table);
}
