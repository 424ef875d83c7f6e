#include "pages/settings/heads_layout.h"

#include <algorithm>

#include "frameworklib/core/app.h"
#include "heads/heads.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/words/head_state.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/settings/head_fields.h"
#include "printing/print_modes.h"

namespace {

constexpr std::uint32_t forAdmins = UI_LEVEL(levelAdministrator);
/// With up to 4 rows of heads the page has room for all three sections, and with up to 6 rows for two of
/// them. With more rows only one section can be open.
constexpr int rowsForThree = 4, rowsForTwo = 6;

/// Adds the top row. It has the numbers of inks, heads and rows, and the settings of the heads' nozzle
/// activation. Only the setting "Pulses" is sent to the heads. The other three are only stored. The interface
/// to the head controllers (HeadLink) does not take them.
void AddCounts(PageBuilder& page) {
  constexpr std::uint32_t count = UI_EDIT | UI_SMALL | forAdmins, number = count | UI_RIGHT;
  const auto at = [](double x) { return PagePlace{x, 0.2, 0.7, 0.75}; };
  page.Frame("Layout", {1.5, 0.25, 1.45, 0.75}, lampGreen);
  page.Add(ID_NUMBER_OF_COLORS, "Colors", count, at(1.5));
  // By default no model has both of the next two fields, so they share one place.
  if (ModelIs(models::vx3Family)) page.Add(ID_NUMBER_OF_HEADS, "Heads", count, at(2.25));
  if (Parm("MaxHeadRows").GetInt() > 1) page.Add(ID_HEADS_PER_COLOR, "Rows", count, at(2.25));

  page.Frame("Nozzle activation", {4.8, 0.25, 2.95, 0.75}, lampGreen);
  page.Add(ID_FIRE6_DURATION, "Count", number, at(4.8));
  page.Add(ID_FIRE6_INTERVAL, "Distance", number, at(5.55));
  page.Add(ID_FIRE6_DENSITY, "Density", number, at(6.3));
  page.Add(ID_FIRE6_PULSES, "Pulses", number, at(7.05));
}

/// Adds a section's fields, in rows and columns as the heads stand. Only the first of every `span` columns
/// has a field, which is as wide as all of these columns. The last row of heads is at the height `top`, and
/// the first row is the lowest.
void AddFields(PageBuilder& page, const ControlRun& run, int span, double top) {
  const int rows = HeadRowsInUse(), rowPitch = ThePanel->Design().cellHeight / 2;  // pixels
  for (int row = 0; row < rows; ++row) {
    const double y = PixelsBelow(top, rowPitch * (rows - row - 1));
    for (int column = 0; column < HeadColumnCount(); column += span) {
      page.Add(HeadField(run, column, row), "", UI_EDIT | UI_CENTER | forAdmins,
               {1.75 + headColumnPitch * column, y, headColumnPitch * span - 0.05, 0.55});
    }
  }
}

void AddButtons(PageBuilder& page) {
  constexpr std::uint32_t button = UI_BUTTON | UI_CENTER | forAdmins;
  const auto at = [](double x) { return PagePlace{x, 9.25, 1.5, 0.75}; };
  page.Add(ID_RESET_PORTS, "Reset ports", button, at(1.5));
  page.Add(ID_SET_DEFAULT_PORTS, "Set default ports", button, at(3));
  page.Add(ID_SET_DEFAULT_XOFFSETS, "Set default X offsets", button, at(4.5));
  page.Add(ID_HEADS_REINIT, "Heads reinit", button, at(6.5));
}

/// Notes that the layout has changed. The button that restarts the heads is enabled from then on.
void NoteChange() {
  HeadsLayoutChanged = true;
  Redisplay();
}

/// Answers an edit of the number of inks, heads or rows.
void TakeCount(CommandCall call) {
  // ID_NUMBER_OF_HEADS is the number of sets of heads, each of which has an ink channel for each colour. So
  // this number and that of the colours decide which ink channels are in use, and the lists of the inks are
  // made anew. Otherwise the ink of an added channel would not be counted.
  if (call.id != ID_HEADS_PER_COLOR) LoadInks(/*savesUsage=*/true);
  PRINT_InitPrintModes();  // also makes the list anew from which the operator chooses the active rows
  NoteChange();
}

/// Takes all heads off their ports, if the operator confirms that. The port 0 means that there is no head.
void ResetPorts() {
  if (!EfwPanelApi::AskYesNo("Reset ports to 0?")) return;
  for (int row = 0; row < HeadRowsInUse(); ++row) {
    for (int column = 0; column < HeadColumnCount(); ++column) {
      Parm("HeadsLayout.Color%dRow%d.Port", column, row).SetInt(0);
    }
  }
  NoteChange();
}

/// Resets the parameters of all fields in the run to their defaults. A field has the id of its parameter.
void ResetToDefaults(const ControlRun& run) {
  for (int place = 0; place < run.count; ++place) TWFparm::GetById(run[place]).ResetToDefault();
}

void SetDefaultPorts() {
  if (!EfwPanelApi::AskYesNo("Set ports to default values?")) return;
  ResetToDefaults(ID_HEADPORT_C1_H1);
  NoteChange();
}

void SetDefaultOffsets() {
  if (!EfwPanelApi::AskYesNo("Set offsets to default values?")) return;
  ResetToDefaults(ID_HEADOFFSET_C1_H1);
  Redisplay();
}

/// Restarts the heads, and shows the page that tells how their start gets on.
void RestartHeads() {
  HEAD_Control(headsRestart);
  ThePanel->ShowPage("HeadsDiagnostics");
}

}  // namespace

void UI_PAGE_HeadsLayout2::Declare(PageBuilder& page) {
  FitSections();
  page.Embed("MenuParms", ID_HEADS_LAYOUT);  // the menu, with this page's button selected
  AddCounts(page);
  AddSections(page);
  AddButtons(page);
}

void UI_PAGE_HeadsLayout2::AddSections(PageBuilder& page) const {
  // The colours of one head (HeadDpiFactor) have one field for its position. On the VX3 four colours share a
  // head, and have two fields for voltage offsets.
  const struct {
    const char* title;
    ControlRun fields;
    int span;                          ///< how many columns of heads have one field together
    const char *treeName, *titleName;  ///< the names by which layout files know the icon and the title
  } sections[] = {
      {"Connection ports", ID_HEADPORT_C1_H1, 1, "ID_TREE1", "ID_TITLE1"},
      {"Physical X position offset", ID_HEADOFFSET_C1_H1, HeadDpiFactor(), "ID_TREE1+1", "ID_TITLE1+1"},
      {"Voltage offset", ID_HEADVOFFSET_C1_H1, ModelIs(models::vx3Family) ? 2 : 1, "ID_TREE1+2",
       "ID_TITLE1+2"},
  };
  double y = 1.25;  // where the next section begins, in cells
  for (int i = 0; i < sectionCount; ++i) {
    const auto& section = sections[i];
    page.Add(ID_TREE1[i].Named(section.treeName), Icon(isOpen_[i] ? "Tree_Open" : "Tree_Closed"), UI_LABEL,
             {1.5, y + 0.1});
    page.Add(ID_TITLE1[i].Named(section.titleName), section.title, UI_LABEL | UI_LEFT | UI_FONT_MEDIUM,
             {1.75, y, 4, 0.55});
    if (isOpen_[i]) AddFields(page, section.fields, section.span, y + 0.5);
    y += 0.6 + (isOpen_[i] ? 0.5 * HeadRowsInUse() : 0);
  }
}

void UI_PAGE_HeadsLayout2::FitSections() {
  const int rows = HeadRowsInUse();
  const auto open = std::ranges::count(isOpen_, true);
  if (rows <= rowsForThree) {
    isOpen_.fill(true);
  } else if (rows <= rowsForTwo) {
    if (open == sectionCount) isOpen_[ports] = false;
  } else if (open > 1) {
    isOpen_ = {true, false, false};
  }
}

void UI_PAGE_HeadsLayout2::Toggle(int section) {
  // With more than 6 rows of heads there is room for one open section, and with 5 or 6 rows for two. So when
  // a section opens, another one may have to close. When a section closes, the others stay as they are. With
  // fewer rows, Redisplay opens all sections again (FitSections).
  const bool opens = !isOpen_[section];
  if (HeadRowsInUse() > rowsForTwo) {
    isOpen_.fill(false);
  } else if (section == voltages) {
    // With voltages and offsets open, the ports have to close.
    if (isOpen_[offsets]) isOpen_[ports] = false;
  } else if (isOpen_[section == ports ? offsets : ports]) {
    // With ports and offsets open, the voltages have to close.
    isOpen_[voltages] = false;
  }
  isOpen_[section] = opens;
  Redisplay();
}

void UI_PAGE_HeadsLayout2::OnEnter() {
  Parm("HeadsLayout.HeadsPerColor").SetLimits(1, Parm("MaxHeadRows").GetInt());
}

void UI_PAGE_HeadsLayout2::Refresh(bool /*timerTick*/) {
  const bool initializes = HeadsInitState == HeadsStateCode::initializing;
  // Machine control does not keep this warning up to date, so the pages do. While this page is shown, the
  // warning stands only while the heads start. The main page sets it anew: there the warning stands whenever
  // the heads are not ready.
  if (IsShown()) SetMachineWarning(warningHeadsNotReady, initializes);
  // The last id stands for the fields of all ports.
  Enable(!initializes, {ID_NUMBER_OF_COLORS, ID_HEADS_PER_COLOR, ID_RESET_PORTS, ID_SET_DEFAULT_PORTS,
                        ID_FIRE6_PULSES, ID_HEADPORT_C1_H1});
  Enable(HeadsLayoutChanged && Parm("Status.BoardsPower").IsOn(), {ID_HEADS_REINIT});
}

bool UI_PAGE_HeadsLayout2::OnCommand(const TWFcommand& command) {
  const auto toggle = [this](CommandCall call) { Toggle(call.which); };
  const CommandTable table = {
      {FromTo(ID_NUMBER_OF_COLORS, ID_HEADS_PER_COLOR), atOnce, TakeCount},
      {ID_NUMBER_OF_HEADS, atOnce, TakeCount},
      // The heads get the number of pulses together with their waveforms.
      {ID_FIRE6_PULSES, takesTime, [] { HEAD_DownloadWaveforms(/*force=*/true); }},
      // Each section has an icon (from ID_TREE1 on) and a title (from ID_TITLE1 on). A touch of either asks
      // Toggle to open or close the section. `voltages` is the last section.
      {FromTo(ID_TREE1, ID_TREE1[voltages]), atOnce, toggle},
      {FromTo(ID_TITLE1, ID_TITLE1[voltages]), atOnce, toggle},
      {ID_HEADPORT_C1_H1, atOnce, NoteChange},
      {ID_HEADVOFFSET_C1_H1, takesTime, SendVoltageOffset},
      {ID_RESET_PORTS, atOnce, ResetPorts},
      {ID_SET_DEFAULT_PORTS, atOnce, SetDefaultPorts},
      {ID_SET_DEFAULT_XOFFSETS, atOnce, SetDefaultOffsets},
      {ID_HEADS_REINIT, atOnce, RestartHeads},
  };
  return RunCommand(command, table);
}
