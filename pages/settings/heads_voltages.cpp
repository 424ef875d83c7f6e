#include "pages/settings/heads_voltages.h"

#include <algorithm>

#include "frameworklib/core/app.h"
#include "heads/heads.h"
#include "model/machine_model.h"
#include "pages/frame/test_print_commands.h"
#include "pages/settings/head_fields.h"

namespace {

using catalogue::headColumns;
using catalogue::headTrims;

constexpr int mostRowsShown = 4;
// The fields of the offsets and of the trims. The fields of the offsets also stand on the page of the heads'
// layout. Named() gives them another name, by which the layout file of this page finds them.
constexpr ControlRun offsetFields =
    ID_HEADVOFFSET_C1_H1.Named("ID_HEADVOFFSET_C1_H1+(n+HeadsVoltages_Scroll_Pos)*8+c");
constexpr ControlRun trimFields = ID_HEAD_SUBVOFFSET_C1_H1_1;
constexpr ControlRange testButtons = FromTo(ID_TEST_VADJUST_30KHZ, ID_TEST_VADJUST_20KHZ);

/// Adds the fields of one head: its voltage offset, and below that its four trims. Heads that several colours
/// share have no trims. `y` is the upper edge of the first field, in cells.
void AddHead(PageBuilder& page, int column, int row, double y) {
  constexpr std::uint32_t field = UI_EDIT | UI_RIGHT | UI_LEVEL(levelAdministrator);
  const double x = 1.5 + headColumnPitch * column;
  page.Add(HeadField(offsetFields, column, row), "", field, {x, y, 0.7, 0.55});
  // The menu does not offer this page where heads are shared, but for browsers the page is built there too.
  if (ModelIs(models::withSharedHeads)) return;
  for (int trim = 0; trim < headTrims; ++trim) {
    page.Add(trimFields[(row * headColumns + column) * headTrims + trim], "", field | UI_SMALL,
             {x, y + 0.55 + 0.4 * trim, 0.7, 0.4});
  }
}

/// Answers an edit of one trim: sends the head all its trims.
void SendTrims(CommandCall call) {
  const int head = call.which / headTrims, column = head % headColumns, row = head / headColumns;
  HEAD_SetHeadTrims(column, row, HEAD_Trims(column, row));
}

}  // namespace

void UI_PAGE_HeadsVoltages::Declare(PageBuilder& page) {
  // Arm notes the state of the heads, so that Refresh notices when it changes.
  heads_.Arm();
  constexpr double rowHeight = 2.28;  // cells; a row has the offset, the four trims and a gap
  const int rows = HeadRowsInUse(), shown = std::min(rows, mostRowsShown);
  // There may be fewer rows now than when the operator has scrolled.
  HeadsVoltages_Scroll_Pos = std::min(HeadsVoltages_Scroll_Pos, rows - shown);

  page.Embed("MenuParms", ID_HEADS_VOLTAGES);  // the menu, with this page's button selected
  if (rows > shown) page.Add(ID_SCROLL, "", UI_SCROLLBAR, {7.5, Pixels(7), 0.4, Pixels(527)});
  for (int slot = 0; slot < shown; ++slot) {
    const int row = HeadsVoltages_Scroll_Pos + slot;
    // The first of the shown rows is the lowest. When there are fewer than four, all rows stand a cell higher
    // for each missing one.
    const double y = rowHeight * (mostRowsShown - 1 - slot) - (mostRowsShown - shown);
    // In layout files the texts with the rows' numbers all have the same name, "ID_TEXT1+n".
    page.AddWithPlainName(ID_TEXT1[slot].Named("ID_TEXT1+n"), std::to_string(row + 1),
                          UI_LABEL | UI_CENTER | UI_FONT_MEDIUM, {1, y, 0.5, 0.55});
    for (int column = 0; column < HeadColumnCount(); ++column) AddHead(page, column, row, y);
  }

  page.Add(ID_PRINTSTART, "Print start", UI_EDIT | UI_RIGHT, {4, 9.25, 1, 0.75});
  page.Add(ID_VADJUST_COLOR, "Test color", UI_EDIT | UI_LEFT, {5, 9.25, 1, 0.75});
  page.Add(ID_TEST_VADJUST_20KHZ, "20 KHZ Test", UI_BUTTON | UI_CENTER, {6, 9.48, 1, 0.53});
  page.Add(ID_TEST_VADJUST_30KHZ, "30 KHZ Test", UI_BUTTON | UI_CENTER, {7, 9.48, 1, 0.53});
}

void UI_PAGE_HeadsVoltages::OnEnter() {
  Enable(HeadsAreReady(), {testButtons, offsetFields});
  // A touch of an offset asks an operator without the access level to log in. The trims are disabled for him.
  Enable(HeadsAreReady() && UserLevel() >= levelAdministrator, {trimFields});
  SetScrollRange({.total = HeadRowsInUse(), .visible = mostRowsShown, .position = HeadsVoltages_Scroll_Pos});
}

void UI_PAGE_HeadsVoltages::Refresh(bool /*timerTick*/) {
  if (heads_.Changed()) Redisplay();  // does nothing while the page is only refreshed for browsers
}

void UI_PAGE_HeadsVoltages::Scroll() {
  HeadsVoltages_Scroll_Pos = ScrollPosition();
  Redisplay();
}

bool UI_PAGE_HeadsVoltages::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_SCROLL, atOnce, [this] { Scroll(); }},
      {testButtons, atOnce, DrawTest},
      {offsetFields, takesTime, SendVoltageOffset},
      {trimFields, takesTime, SendTrims},
  };
  return RunCommand(command, table);
}
