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
  // Layout files know the text with the channel's number by the name "ID_TEXT1+c".
  page.Add(ID_TEXT1[channel].Named("ID_TEXT1+c"), std::to_string(channel + 1), text, {1, y + 0.5, 0.4, 0.5});
  page.Add(ID_INKWAVEFORM1[channel], "<Ink type>", list, {1.5, y, 3, 1});
  page.Add(ID_INKCOLOR1[channel], "<Colour>", list, {4.5, y, 1.5, 1});
  if (isPresent) {
    const auto drop = EfwPanelApi::InkDropPicture(InkChannelColour[channel], EfwPanelApi::DropSize::medium);
    page.Add(ID_COLOR1[channel], Icon(drop), UI_LABEL, {6, y + 0.35});
  }
  page.Add(ID_DISABLE_INK1[channel], "<Disable>", UI_BUTTON | UI_RIGHT | lampRed, {6.5, y + 0.45, 1, 0.55});
}

/// Adds the four settings that the page calls "Nozzle activation". Only the setting "Pulses" is sent to the
/// heads, together with their waveforms. The program stores the other three settings, but does not use them.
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

/// The only folder in which the program looks for new waveforms. The drive "D:" is the USB stick.
constexpr std::string_view offeringFolder = "D:/Waveforms/";

/// Returns the names of the waveform files on the USB stick, but no more than 32.
std::vector<std::string> OfferedWaveforms() {
  constexpr std::size_t mostNames = 32;
  std::vector<std::string> names;
  for (const SYS_FileEntry& file : SYS_ListFiles(std::string(offeringFolder) + "*.wf")) {
    if (names.size() < mostNames) names.push_back(file.name);
  }
  return names;
}

/// Lets the operator choose a waveform from the USB stick, and copies its file to the installed waveforms.
/// The operator can then choose this waveform for an ink channel.
void InstallWaveform() {
  constexpr int rowHeight = 35;  // pixels
  const std::vector<std::string> names = OfferedWaveforms();
  const int chosen = UI_ShowPopup(&ThePanel->Widget(ID_INSTALL_WAVEFORM), "Select waveform to install", names,
                                  /*parameter=*/nullptr, rowHeight);
  if (chosen < 1) return;  // nothing was chosen; the first name has the number 1
  const std::string& name = names[chosen - 1];
  if (!EfwPanelApi::AskYesNo("Installing waveform|" + name)) return;

  const std::string source = std::string(offeringFolder) + name;
  // A name that is too long, for example, is refused too, because FindWaveform would not find the waveform.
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

// The next two functions answer changes of which the heads have to learn. They return `goesOn`, so that the
// command goes on to its second row in the table of OnCommand. That row sends the waveforms to the heads.

/// Answers a new ink or colour of a channel. The page is built anew, because it shows the colours of the inks
/// that are installed.
CommandAnswer TakeInks() {
  LoadInks(/*savesUsage=*/true);  // also saves the table of ink usage, which names the loaded inks
  PRINT_InitPrintModes();
  Redisplay();
  return CommandAnswer::goesOn;
}

/// Answers a new choice of the pulses for the nozzle activation, and displays the page anew.
CommandAnswer TakePulses() {
  Redisplay();
  return CommandAnswer::goesOn;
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
  // was declared first, so the button is declared before the text.
  page.Add(ID_INSTALL_WAVEFORM, "Install waveform", UI_BUTTON | UI_CENTER, {1.5, 9.25, 2, 0.75});
  if (UserLevel() >= levelAdministrator) AddNozzleActivation(page);
}

void UI_PAGE_InkSet::OnEnter() {
  // Refresh shows the button "Install waveform" when there are waveforms on a USB stick.
  Show(false, {ID_INSTALL_WAVEFORM});
  // The text "Nozzle activation" keeps 4 pixels away from the field after it.
  GetWidget(ID_TEXT11).SetMargins(4, 0);
}

void UI_PAGE_InkSet::OnLeave() {
  // SaveCounters also saves which inks are loaded, and the operator may have changed that on this page.
  // OnLeave is also called after the page was only built out of sight for a browser. Nothing is saved then.
  if (IsShown()) SaveCounters();
}

void UI_PAGE_InkSet::Refresh(bool /*timerTick*/) {
  Show(!OfferedWaveforms().empty(), {ID_INSTALL_WAVEFORM});
}

bool UI_PAGE_InkSet::OnCommand(const TWFcommand& command) {
  // The ids of the fields for the colours follow those for the inks.
  constexpr ControlRange typesAndColours = FromTo(ID_INKWAVEFORM1, ID_INKCOLOR1[inkChannelLimit - 1]);
  // Where the same ids have two rows, the first row takes over the new setting, and the second then sends the
  // waveforms to the heads, which takes time. The pulses go to a head together with its waveform. So after a
  // change of the pulses `force` has the waveform sent even to a head that already has the same one.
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
