#include "pages/diagnostics/advanced_z_diag.h"

#include <optional>
#include <span>
#include <string>

#include "drivers/units/dual_z_axis.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/window/revocable.h"
#include "machine/commands/service.h"
#include "machine/plotter.h"
#include "model/app_log.h"
#include "model/words/machine_state.h"

namespace {

constexpr std::uint32_t adjust = UI_BUTTON | UI_LEVEL(levelAdministrator);
constexpr std::uint32_t service = UI_BUTTON | UI_LEVEL(levelTWAdministrator);
constexpr std::uint32_t overwrite = service | UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR;

struct Button {
  PageFace face;
  std::uint32_t style;
  const char* key = nullptr;  ///< for the drive's SetConfig; null: it jogs
  bool moves = false;
};
constexpr Button up = {Icon("Icon_Heads_up"), service | UI_MOMENTARY};
constexpr Button down = {Icon("Icon_Heads_down"), service | UI_MOMENTARY};

constexpr Button jointButtons[] = {
    {"Home", adjust | lampBlue, "HomePosition"},
    {"Set Zero", overwrite, "Initialize"},
    {"Home from E1", service, "HomeFromE1"},
    {"Home from E2", service, "HomeFromE2"},
};
constexpr Button motor1Buttons[] = {
    {"Home", adjust | lampBlue, "M1_Home"},
    {"Home from E2", service, "M1_HomeFromE2"},
    {"Align to M2", adjust, "M1_MoveToM2", true},
    up,
    down,
};
constexpr Button encoder1Buttons[] = {
    {"Set Zero", overwrite, "E1_Zero"},
    {"Copy from E2", overwrite, "E1_CopyFromE2"},
};
constexpr Button motor2Buttons[] = {
    {"Home", adjust | lampBlue, "M2_Home"},
    {"Home from E1", service, "M2_HomeFromE1"},
    {"Align to M1", adjust, "M2_MoveToM1", true},
    up,
    down,
};
constexpr Button encoder2Buttons[] = {
    {"Set Zero", overwrite, "E2_Zero"},
    {"Copy from E1", overwrite, "E2_CopyFromE1"},
};

struct Row {
  const char* name;
  DualZaxis::Axis axis;
  int line;  ///< of the page
  std::span<const Button> buttons;

  /// All other rows begin with a button "Home", and have buttons only while their axis or motor is ready.
  [[nodiscard]] constexpr bool IsEncoder() const { return axis >= DualZaxis::sensor1; }
};
constexpr Row rows[] = {
    {"Z axis", DualZaxis::joint, 0, jointButtons},         {"Motor 1", DualZaxis::motor1, 2, motor1Buttons},
    {"Encoder 1", DualZaxis::sensor1, 3, encoder1Buttons}, {"Motor 2", DualZaxis::motor2, 5, motor2Buttons},
    {"Encoder 2", DualZaxis::sensor2, 6, encoder2Buttons},
};
constexpr int rowCount = std::size(rows), idsPerRow = 10;

constexpr ControlId PositionId(int row) {
  return ID_ZM_ENCODER[idsPerRow * row];
}
constexpr ControlId ButtonId(int row, int column) {
  return ID_ZM_ENCODER[idsPerRow * row + 1 + column].Named("ZD_buttons[i][b].id");
}

CommandRow JogRow(ControlId id, DualZaxis::Axis motor, TWFdirection direction) {
  return {id, TWFwork::held, [=](CommandCall call) {
            TWFlogger::Printf(MainAppLog(), "%s=%d", std::string(id.name).c_str(), call.pressed);
            std::optional<TWFrevocable> revocable;
            if (call.pressed) revocable.emplace();
            CTRL_JogHeightMotor(motor, call.pressed, direction);
          }};
}

}  // namespace

void UI_PAGE_AdvancedZdiag::Declare(PageBuilder& page) {
  page.Add(ID_TEXT1, "Linked motor control", UI_FONT_MEDIUM, {driveRowLeft, 0, 5, 0.5});
  page.Add(ID_TEXT2, "Machine front - Fabric exit", UI_FONT_MEDIUM, {driveRowLeft, 2.5, 5, 0.5});
  page.Add(ID_TEXT3, "Machine back - Fabric entry", UI_FONT_MEDIUM, {driveRowLeft, 6, 5, 0.5});

  const AxisView z = ThePlotter->ZAxis.View();
  declaredCodes_.clear();
  for (int i = 0; i < rowCount; ++i) {
    const Row& row = rows[i];
    const double y = 1 + driveRowStep * row.line;
    const DriveState state =
        AddDriveHeader(page, row.name, z.Sibling(row.axis), {driveRowLeft, y, 6, driveButtonSize});
    declaredCodes_.push_back(state.code);
    page.Add(PositionId(i), "Position", UI_EDIT | UI_SMALL | UI_RIGHT | UI_LEVEL(levelTWAdministrator),
             {driveRowLeft, y, driveButtonSize, driveButtonSize});
    if (!state.isReady && !row.IsEncoder()) continue;
    for (int column = 0; const Button& button : row.buttons) {
      page.AddCopy(ButtonId(i, column++), button.face, button.style,
                   {afterLast, y, button.key ? 1.3125 : 0.7, driveButtonSize});
    }
  }
  page.Add(ID_BACK, Icon("Icon_Back"), UI_BUTTON, {0, 9, 1, 1});
}

void UI_PAGE_AdvancedZdiag::Refresh(bool /*timerTick*/) {
  const AxisView z = ThePlotter->ZAxis.View();
  if (!z || ControlSimulation) return;
  for (int i = 0; i < std::ssize(declaredCodes_); ++i) {
    const Row& row = rows[i];
    const AxisView axis = z.Sibling(row.axis);
    if (axis.StatusText().code != declaredCodes_[i]) return Redisplay();
    GetWidget(PositionId(i)).ShowText(std::to_string(axis->position));
    if (!row.IsEncoder()) GetWidget(ButtonId(i, 0)).SetState(axis->refDone);
  }
  Enable(ThePlotter->ServiceButtonInput != 0, {ID_M1_UP, ID_M1_DOWN, ID_M2_UP, ID_M2_DOWN});
}

bool UI_PAGE_AdvancedZdiag::OnCommand(const TWFcommand& command) {
  // The first position shares its id with ID_LEAVE_MEDIA_PAGE, which the main panel would carry out.
  if (command.id == PositionId(0)) return IsShown();
  const CommandTable table = {
      {ID_BACK, atOnce, [] { ThePanel->ShowPage("Diagnostics"); }},
      JogRow(ID_M1_UP, DualZaxis::motor1, directionForward),
      JogRow(ID_M1_DOWN, DualZaxis::motor1, directionReverse),
      JogRow(ID_M2_UP, DualZaxis::motor2, directionForward),
      JogRow(ID_M2_DOWN, DualZaxis::motor2, directionReverse),
  };
  return RunCommand(command, table);
}

bool UI_PAGE_AdvancedZdiag::OnOtherCommand(const TWFcommand& command) {
  if (!ControlRange(ID_ZM_ENCODER).Contains(command.id)) return false;
  const int row = (command.id - ID_ZM_ENCODER) / idsPerRow;
  const int column = command.id - ButtonId(row, 0);
  if (column < 0 || column >= std::ssize(rows[row].buttons)) return false;
  const Button& button = rows[row].buttons[column];
  if (!button.key || (!command.IsOnCommandThread() && !HasControl(command.id))) return false;

  TWFlogger::Printf(MainAppLog(), "l=%d, b=%d", row, column + 2);
  return UI_CarryOut(command, takesTime, [&button, motor = rows[row].axis] {
    CTRL_SetUpHeight(button.key, motor, button.moves);
    return true;
  });
}
