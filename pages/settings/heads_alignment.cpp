#include "pages/settings/heads_alignment.h"

#include <fmt/format.h>

#include "frameworklib/core/app.h"
#include "model/machine_model.h"
#include "model/words/head_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/test_print_commands.h"
#include "pages/settings/head_fields.h"

namespace {

constexpr std::uint32_t forUsers = UI_LEVEL(levelUser), testButton = UI_BUTTON | forUsers;
constexpr HeadParmHandle forwardAlignment = "HeadsAlignment.Color%dRow%d.ForwardAlignment";
constexpr HeadParmHandle reverseAlignment = "HeadsAlignment.Color%dRow%d.ReverseAlignment";

/// A button in the lower half of the page.
struct Button {
  ControlId id;
  const char* caption;
  std::uint32_t style;
  double x, y, width = 1.5;  ///< cells
};
constexpr Button buttons[] = {
    {ID_HEAD_CLEANING_SOFT_2, "Soft cleaning", UI_BUTTON | UI_CENTER, 6, 5.75},
    {ID_HEAD_SLANT_STACK, "Slant/stack (single)", testButton, 1.5, 5.75},
    {ID_CARRIAGE_SLANTTEST, "Slant test (all)", testButton, 3, 5.75},
    {ID_STACK_FINE_TEST, "Stack fine (single)", testButton, 1.5, 6.5},
    {ID_STACK_ADJUST_TEST, "Stack adjust (all)", testButton, 3, 6.5},
    {ID_Y_ALIGNMENT_TEST, "Y Alignment", testButton, 1.5, 7.25},
    {ID_X_ALIGNMENT, "X Alignment", testButton, 3, 7.25},
    {ID_HEAD_SLANT, "Slant test", testButton, 1.5, 8},
    {ID_CHECK_PATTERN, "Check pattern", testButton, 3, 8},
    {ID_STEP_BACK_BEFORE_TEST, "Step back", testButton | lampGreen, 4.5, 5.75},
    {ID_HEAD_PARMS_TEST_A, "XT test\nA", testButton, 4.5, 7.25, 0.75},
    {ID_HEAD_PARMS_TEST_B, "XT test\nB", testButton, 4.5, 8, 0.75},
    {ID_CAPPING, "Move capping", UI_BUTTON | lampGreen, 1.5, 9},
    {ID_KEEPCAPPINGOPEN, "Keep capping open", UI_BUTTON | UI_LEVEL(levelPowerUser) | lampRed, 3, 9},
    {ID_CARRIAGE_MAINTENANCE, "Maint position", UI_BUTTON, 4.5, 9},
};

/// Returns the parameter that tells whether this ink is selected for test prints. Inks count from 0.
TWFparm& TestColour(int colour) {
  return Parm("Color%dTestPrint", colour);
}

/// Returns where the column of heads begins on the page, in cells.
double ColumnX(int column) {
  return 1.5 + headColumnPitch * column;
}

/// Adds the top row, which has the settings for the alignment and for its test prints.
void AddSettings(PageBuilder& page) {
  constexpr std::uint32_t button = UI_BUTTON | UI_CENTER | forUsers;
  page.Add(ID_ACTIVEHEADSROWS, "Active rows", UI_EDIT | UI_LEFT, {1.5, 0, 0.9, 1});
  page.Add(ID_PRINTSTART, "Print start", UI_EDIT | UI_RIGHT, {2.5, 0, 0.75, 1});
  page.Add(ID_X_ALIGN_DIRECTION, "Alignment", UI_EDIT | UI_LEFT, {3.5, 0, 0.9, 1});
  page.Add(ID_ENABLE_REVERSE_ALIGNMENT, "Enable\nreverse alignment", button | lampGreen,
           {4.5, 0.2, 1.5, 0.85});
  page.Add(ID_COPY_REVERSE_ALIGNMENTS, "Copy forward to\nreverse alignments", button, {6, 0.2, 1.5, 0.85});
}

/// Adds a button for each ink, by which the operator selects the ink for the test prints. Each column of
/// heads prints one ink.
void AddTestColours(PageBuilder& page) {
  for (int column = 0; column < HeadColumnCount(); ++column) {
    const std::string drop =
        EfwPanelApi::InkDropPicture(InkChannelColour[column], EfwPanelApi::DropSize::small);
    page.AddWithPlainName(ID_TESTCOLOR1[column], {std::to_string(column + 1), drop},
                          UI_BUTTON | UI_ICON_RIGHT | lampGreen,
                          {ColumnX(column), 4.5, headColumnPitch, 0.75});
  }
}

/// Adds a field for the alignment of each head, with the first row of heads at the bottom. The operator has
/// chosen whether these are the alignments for forward or for reverse passes.
void AddAlignments(PageBuilder& page) {
  // With six rows or more, the rows have to be lower to fit on the page.
  const bool isReverse = Parm("ShownAlignment").IsOn(), isTight = HeadRowsInUse() >= 6;
  const ControlRun& fields = isReverse ? ID_HEADALIGN_REV_C1_H1 : ID_HEADALIGN_FWD_C1_H1;
  const std::uint32_t style = UI_EDIT | UI_CENTER | UI_FONT_NONE | forUsers | (isTight ? UI_SMALL : 0);
  // `height` is that of a row, in pixels. `span` is how many inks one head prints. The head takes as many
  // columns, and has one field.
  const int height = ThePanel->Design().cellHeight * (isTight ? 4 : 6) / 10, span = HeadDpiFactor();
  for (int row = 0; row < HeadRowsInUse(); ++row) {
    const double y = PixelsBelow(4.3, -height * (row + 1));
    // In layout files the texts with the rows' numbers all have the same name, "ID_TEXT1+n".
    page.AddWithPlainName(ID_TEXT1[row].Named("ID_TEXT1+n"), std::to_string(row + 1),
                          UI_LABEL | UI_CENTER | (isTight ? UI_FONT_SMALL : UI_FONT_MEDIUM),
                          {1, y, 0.5, Pixels(height)});
    for (int column = 0; column < HeadColumnCount(); column += span) {
      // When the operator resets a reverse alignment to its default, it becomes equal to the forward one.
      if (isReverse)
        Parm(reverseAlignment, column, row).SetDefault(Parm(forwardAlignment, column, row).GetInt());
      page.AddWithPlainName(
          HeadField(fields, column, row),
          fmt::format("Color {} Row {} {}", column + 1, row + 1, isReverse ? "Reverse" : "Forward"), style,
          {ColumnX(column), y, headColumnPitch * span, Pixels(height)});
    }
  }
}

void CopyForwardToReverse() {
  if (!EfwPanelApi::AskYesNo("Copy reverse alignment data?")) return;
  for (int row = 0; row < HeadRowsInUse(); ++row) {
    for (int column = 0; column < HeadColumnCount(); ++column) {
      Parm(reverseAlignment, column, row).SetInt(Parm(forwardAlignment, column, row).GetInt());
    }
  }
  Redisplay();
}

/// Starts a soft cleaning of the heads whose inks are selected for test prints.
void CleanTestColours() {
  for (int colour = 0; colour < inkChannelLimit; ++colour) {
    Parm("Color%dManualCleaning", colour).SetInt(TestColour(colour).IsOn());
  }
  EfwPanelApi::GiveCommand(ID_HEAD_CLEANING_SOFT);
}

}  // namespace

void UI_PAGE_HeadsAlignment2::Declare(PageBuilder& page) {
  page.Embed("MenuParms", ID_HEADS_ALIGNMENT_PAGE);  // the menu, with this page's button selected
  AddSettings(page);
  AddTestColours(page);
  const bool hasOneHead = ModelIs(models::vx3Family) && Parm("HeadsLayout.NumberOfHeads").GetInt() == 1;
  // The alignments fit the print of each head to that of the other heads, so a single head needs none.
  if (!hasOneHead) AddAlignments(page);
  for (const auto& [id, caption, style, x, y, width] : buttons)
    page.Add(id, caption, style, {x, y, width, 0.75});
  EfwPanelApi::AddJogButtons(page, /*x=*/5.5, /*y=*/6.75, /*cell=*/0.75, /*withFeed=*/true);
}

void UI_PAGE_HeadsAlignment2::Refresh(bool /*timerTick*/) {
  EfwPanelApi::ShowCapping(GetWidget(ID_CAPPING));
  bool hasColour = false;
  for (int colour = 0; colour < inkChannelLimit; ++colour) hasColour |= TestColour(colour).IsOn();
  Enable(hasColour && EfwPanelApi::MayClean(), {ID_HEAD_CLEANING_SOFT_2});
}

void UI_PAGE_HeadsAlignment2::SelectOnly(int colour) {
  for (int other = 0; other < inkChannelLimit; ++other) {
    TestColour(other).SetInt(other == colour);
    GetWidget(ID_TESTCOLOR1[other]).RefreshValue();
  }
}

bool UI_PAGE_HeadsAlignment2::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_TESTCOLOR1, atOnce, [this](CommandCall call) { SelectOnly(call.which); }},
      {FromTo(ID_HEAD_PARMS_TEST_A, ID_X_ALIGNMENT), atOnce, DrawTest},
      {FromTo(ID_CHECK_PATTERN, ID_Y_ALIGNMENT_TEST), atOnce, DrawTest},
      {ID_HEAD_SLANT, atOnce, DrawTest},
      {FromTo(ID_X_ALIGN_DIRECTION, ID_ENABLE_REVERSE_ALIGNMENT), atOnce, Redisplay},
      {ID_COPY_REVERSE_ALIGNMENTS, atOnce, CopyForwardToReverse},
      // A test print lowers the washer before it steps back. This button also switches the washer off, so
      // that the washer does not rise again when the belt then runs forward.
      {ID_STEP_BACK_BEFORE_TEST, atOnce, [] { Parm("Status.Washer").SetInt(0); }},
      {ID_HEAD_CLEANING_SOFT_2, atOnce, CleanTestColours},
  };
  return RunCommand(command, table);
}
