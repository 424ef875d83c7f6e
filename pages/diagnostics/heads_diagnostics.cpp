#include "pages/diagnostics/heads_diagnostics.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>

#include "frameworklib/core/log/logger.h"
#include "heads/heads.h"
#include "machine/commands/status.h"
#include "model/app_log.h"
#include "model/machine_model.h"
#include "model/records/head_history.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "pages/frame/efw_panel_api.h"
#include "printing/test_prints.h"

namespace {

/// The list of the heads. Layout files find its lines by the name "ID_LIST1+l".
constexpr ScrollingList::Layout layout = {.lines = 32,
                                          .ids = ID_LIST1.Named("ID_LIST1+l"),
                                          .style = UI_LABEL | UI_LEFT,
                                          .x = 2.5,
                                          .width = 3.75,
                                          .top = 32,
                                          .lineHeight = 17,
                                          .scrollBar = {6.3, Pixels(9), 0.4, Pixels(573)},
                                          .ground = {171, 9, 626, 582}};
/// The value that TWHC_SetDiagnosticValue gives the controllers while the page is shown. What the number
/// means is known only to the controllers.
constexpr int diagnosticMode = 1000;
/// How long a head with several faults shows each of them, in ticks of the panel's timer (500 ms each).
constexpr unsigned ticksPerFault = 4;

/// The texts for one state of a port, which connects a head to its controller. The first text is shown while
/// the heads start, and the second one at any other time.
struct StateText {
  const char *initializing, *otherwise = initializing;
};
/// The texts in the order of HeadPortCode. "TWHC" is a controller of the heads, and "HCC" a board between the
/// controller and its heads.
constexpr std::array<StateText, 7> stateTexts = {{
    {"Connecting to TWHC", "TWHC connection failure"},
    {"Connecting to HCC", "HCC connection failure"},
    {"Connecting to Printhead", "Printhead not found"},
    {"Ready"},
    {"Head error"},
    {"Head in warning state"},
    {"Incompatible print head"},
}};

/// The text for one bit of a head's faults.
struct FaultText {
  int bit;
  const char* text;
};
/// The faults of a head are its errors (HeadErrorBits) in the bits 0 to 31, and its warnings
/// (HeadWarningBits) in the bits from `firstWarning` on.
constexpr int firstWarning = 32, faultBits = 64;
constexpr FaultText faultTexts[] = {
    {0, "Board not initialized"},
    {1, "Board set temperature error"},
    {2, "Board communication failure"},
    {3, "Voltage protection"},
    {4, "Power module failure"},
    {5, "Power module voltage out of range"},
    {7, "Head not found"},
    {9, "Printjob error"},
    {10, "Head not found"},
    {12, "Printjob error"},
    {13, "Processor halted"},
    {14, "Head overtemperature"},
    {15, "Head overtemperature"},
    {31, "Connection lost!"},
    {32, "High temperature"},
    {33, "WARNING_MC_ONB_LAST_WRITE"},
    {34, "WARNING_POW_WAITING_DATA"},
    {35, "WARNING_EEPROM_ACCESS"},
    {37, "Temperature sensor failure"},
    {38, "Stepper board failure"},
    {40, "Temperature sensor failure"},
    {41, "Voltage out of range"},
    {42, "Head not connected"},
    {43, "Head not connected"},
    {44, "Data link failure"},
    {45, "Data link failure"},
    {46, "Control link failure"},
    {47, "Control link failure"},
    {48, "Head 1 overclock"},
    {49, "Head 2 overclock"},
};

/// Returns the text for a fault. A fault without a text of its own gets one with its number.
std::string TextOfFault(int bit) {
  const auto named = std::ranges::find(faultTexts, bit, &FaultText::bit);
  if (named != std::end(faultTexts)) return named->text;
  return fmt::format("{} bit {}", bit < firstWarning ? "Error" : "Warning", bit % firstWarning);
}

/// Returns the number of the first bit that is set in `faults`, from `bit` on. After the last bit the search
/// goes on at bit 0. At least one bit has to be set.
int FindFault(std::uint64_t faults, int bit) {
  return (bit + std::countr_zero(std::rotr(faults, bit))) % faultBits;
}

/// Returns the number of places for heads, which is the length of the list.
int PositionCount() {
  return HeadColumnCount() * HeadRowsInUse();
}

bool BoardsHavePower() {
  return Parm("Status.BoardsPower").IsOn();
}
bool HeadsInitialize() {
  return HeadsInitState == HeadsStateCode::initializing;
}

/// Returns the columns of the list, with their widths in pixels. While a job runs, the list has other columns
/// than at any other time.
std::vector<TWFwidget::Column> Columns(bool forJob) {
  constexpr int right = 2;  // the alignment of a column whose text stands at its right edge
  if (forJob) return {{235}, {70}, {60, right}};
  return {{200}, {70}, {60, right}, {35, right}};
}

/// Starts the heads or switches them off, as the button for the boards' power says. When the boards go off,
/// the power of the heads goes off as well.
void SwitchBoards() {
  const bool on = BoardsHavePower();
  HEAD_Control(on ? headsStart : headsOff);
  if (!on) CTRL_SetOutput(OutputCode::headsPower, 0);
  TWFlogger::Printf(MainAppLog(), "Boards Power %s", on ? "ON" : "OFF");
}

/// Switches the power of the heads, as its button says. Only writes a line into the log while the boards have
/// no power, or the heads are simulated.
void SwitchHeads() {
  const bool on = Parm("Status.HeadsPower").IsOn();
  if (BoardsHavePower() && !HeadSimulation) TWHC_SetHeadsPower(on);
  TWFlogger::Printf(MainAppLog(), "Heads Power %s", on ? "ON" : "OFF");
}

/// Starts the test of the data links to the heads, which is a job that prints nothing. While a job runs,
/// aborts that job instead. Does not wait until a job has begun or ended, because Refresh notices both.
void ToggleSpeedTest() {
  if (JobRuns()) {
    AbortJob();
  } else {
    PRINT_StartHeadsConnectionTest();
  }
}

}  // namespace

UI_PAGE_HeadsDiagnostics::UI_PAGE_HeadsDiagnostics()
    : OperatorPage("HeadsDiagnostics"), list_(*this, layout) {}

void UI_PAGE_HeadsDiagnostics::Declare(PageBuilder& page) {
  declaredForJob_ = JobRuns();
  // These two are the header of the list, which stands on the line -1.
  page.Add(ID_LED0, "Head", UI_LABEL | UI_CENTER, list_.PlaceOnLine(-1, 1.75, 0.75));
  page.Add(ID_LIST0, "", UI_LABEL | UI_CENTER, list_.PlaceOnLine(-1, layout.x, layout.width));
  // Each line begins with the lamp of a head. Below the last head an empty text takes the lamp's place, so
  // that the stripes of the list go on. The text "[17,17]" is only a convention of the pages: a lamp always
  // shows the skin's own pictures.
  for (int line = 0; line < layout.lines; ++line) {
    if (line < PositionCount()) {
      page.Add(ID_LED1[line], Icon("[17,17]"), UI_LED | UI_SMALL | UI_LEFT,
               list_.PlaceOnLine(line, 2.31, 0.75));
    } else {
      page.Add(ID_LED1[line], "", UI_LABEL | UI_CENTER, list_.PlaceOnLine(line, 1.75, 0.75));
    }
  }
  list_.Declare(page);
  // The page also gets the menu of the maintenance pages. The id is that of the menu's button for this page,
  // which is shown as selected.
  page.Embed("MenuParms", ID_HEADS_DIAGNOSTICS);

  constexpr std::uint32_t toggle = UI_BUTTON | lampGreen;
  // While a job runs, the page has no buttons that restart the heads or switch their power.
  if (!declaredForJob_) {
    const bool isVx3 = ModelIs(models::vx3Family);
    page.Add(ID_HEADS_REINIT, "Reinit", UI_BUTTON, {7, 0, 1, 1});
    page.Add(ID_BOARDSPOWER, isVx3 ? "Enable" : "Board\nPower", isVx3 ? toggle : toggle | UI_HOLD_TO_SET,
             {7, 1, 1, 1});
    page.Add(ID_HEADSPOWER, "Heads\nPower", toggle | UI_HOLD_TO_SET, {7, 8, 1, 1});
  }
  page.Add(ID_HEADS_SPEED_TEST, "Speed test", toggle, {7, 9, 1, 1});
}

void UI_PAGE_HeadsDiagnostics::Draw(TWFwndApi& window) {
  list_.Draw(window);
}

void UI_PAGE_HeadsDiagnostics::OnEnter() {
  ScrollingList::SetShade(GetWidget(ID_LED0), ScrollingList::Shade::title);
  list_.ShowHeader(
      {declaredForJob_ ? " Status|Speed|Errors" : " Status|Serial|Encoder|°C", Columns(declaredForJob_)});
  for (int line = 0; line < layout.lines; ++line) {
    ScrollingList::SetShade(GetWidget(ID_LED1[line]), ScrollingList::Stripe(line));
  }
  Show(PositionCount() > layout.lines, {ID_SCROLL});
  // The head controllers report diagnostic values while the page is shown. OnLeave ends that.
  TWHC_SetDiagnosticValue(diagnosticMode);
}

void UI_PAGE_HeadsDiagnostics::OnLeave() {
  // The panel also calls OnLeave when the page was only built out of sight for a browser. OnEnter was not
  // called then, so there is nothing to end.
  if (IsShown()) TWHC_SetDiagnosticValue(0);
}

void UI_PAGE_HeadsDiagnostics::Refresh(bool timerTick) {
  if (JobRuns() != declaredForJob_) return Redisplay();
  if (timerTick) ++ticks_;
  ShowHeads(timerTick && ticks_ % ticksPerFault == 0);

  // While a controller installs its firmware, its power has to stay on.
  Enable(!HeadsBootLongWait, {ID_BOARDSPOWER, ID_HEADSPOWER});
  // The parameter has the value -1 until the heads have started for the first time. The button is hidden
  // until then.
  Show(Parm("Status.HeadsPower").GetInt() != -1, {ID_HEADSPOWER});
  Enable(!HeadsInitialize() && BoardsHavePower(), {ID_HEADS_REINIT, ID_HEADS_SPEED_TEST});
  // The speed test is a job too. The button is lit while any job runs, because a touch then aborts that job.
  GetWidget(ID_HEADS_SPEED_TEST).SetState(declaredForJob_);
}

void UI_PAGE_HeadsDiagnostics::ShowHeads(bool nextFault) {
  const int rows = HeadRowsInUse();
  list_.Show(PositionCount(), [&](int position, int line) -> ScrollingList::Row {
    const int column = position / rows, row = position % rows;
    TWFwidget& lamp = GetWidget(ID_LED1[line]);
    // A place without a port has no head. Without power no head tells anything.
    const std::optional<HeadPort> at = HeadPortAt(column, row);
    if (!at || !BoardsHavePower()) {
      lamp.ShowText("");
      lamp.SetStateEx(0, lampGrey, /*blink=*/false);
      return {BoardsHavePower() ? " Not configured|| " : " Power off|| ", Columns(declaredForJob_)};
    }
    ShowLamp(lamp, column, row, *at);
    return {fmt::format(" {}|{}", Condition(column, row, *at, nextFault), Readings(column, row, *at)),
            Columns(declaredForJob_)};
  });
}

void UI_PAGE_HeadsDiagnostics::ShowLamp(TWFwidget& lamp, int column, int row, HeadPort at) const {
  // The ports of a controller belong to boards, each of which connects two heads. HeadDpiFactor() tells how
  // many colours share a head, and the head has a port for each of these colours.
  const int portsPerBoard = 2 * HeadDpiFactor();
  const int board = at.port / portsPerBoard;
  lamp.ShowText(fmt::format("{}.{} [{}/{}] ", column + 1, row + 1, at.controller + 1, board + 1));

  // Grey and blue both stand for a head that is not connected. Its lamp is dark when its controller is
  // missing. When the controller is there, the lamp is dark at every second tick while the heads start.
  const PageLamp colour = EfwPanelApi::HeadLamp(column, row);
  const bool isUnconnected = colour == lampGrey || colour == lampBlue;
  const bool hasController = HeadPortState[at.controller][at.port] != HeadPortCode::noController;
  const bool isDark = isUnconnected && (!hasController || (HeadsInitialize() && ticks_ % 2 == 0));
  lamp.SetStateEx(!isDark, isDark ? lampGrey : colour, /*blink=*/false);
}

std::string UI_PAGE_HeadsDiagnostics::Condition(int column, int row, HeadPort at, bool nextFault) {
  // All heads that do not fully fit get this text, also those that work. Their lamps tell them apart.
  if (HeadCompatibility[column][row] != 0) return "Incompatible printhead";
  const std::uint64_t warnings = HeadWarningBits[at.controller][at.port];
  if (const std::uint64_t faults = warnings << firstWarning | HeadErrorBits[at.controller][at.port]) {
    int& shown = shownFault_[column][row];
    // The search begins at the fault that is shown now, or behind that fault when the next one is to be
    // shown. So a fault that is over gives way at once.
    shown = FindFault(faults, nextFault ? shown + 1 : shown);
    return TextOfFault(shown);
  }
  const StateText& text =
      stateTexts.at(static_cast<std::size_t>(HeadPortState[at.controller][at.port].load()));
  return HeadsInitialize() ? text.initializing : text.otherwise;
}

std::string UI_PAGE_HeadsDiagnostics::Readings(int column, int row, HeadPort at) const {
  const auto [controller, port] = at;
  if (declaredForJob_) {
    return fmt::format("{} MB/s| {}", int{HeadSpeedMBs[controller][port]},
                       HeadSpeedErrors[controller][port].load());
  }
  const HeadPortCode state = HeadPortState[controller][port];
  // The serial number is known once the head answers. The encoder's count is known once the board answers,
  // which is already so in the state `noHead`.
  const auto history = GetHeadHistory();
  const HeadHistoryRecord* const head = state >= HeadPortCode::ready ? history->At(column, row) : nullptr;
  const auto encoder = static_cast<std::int32_t>(HeadEncoderCount[controller][port]);
  return fmt::format("{}| {}|{:4.1f}", head ? head->serialText : "",
                     state >= HeadPortCode::noHead ? std::to_string(encoder) : "",
                     HeadTemperature[column][row].load());
}

bool UI_PAGE_HeadsDiagnostics::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_SCROLL, atOnce, [this] { Refresh(false); }},
      {ID_BOARDSPOWER, atOnce, SwitchBoards},
      {ID_HEADSPOWER, atOnce, SwitchHeads},
      {ID_HEADS_REINIT, atOnce, [] { HEAD_Control(headsRestart); }},
      {ID_HEADS_SPEED_TEST, atOnce, ToggleSpeedTest},
  };
  return RunCommand(command, table);
}
