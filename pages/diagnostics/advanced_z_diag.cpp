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

// The styles of the buttons. `adjust` needs the access level of an administrator, and `service` that of the
// maker. `overwrite` is for buttons that give a sensor another position. They work only when they are held
// for 3 s.
constexpr std::uint32_t adjust = UI_BUTTON | UI_LEVEL(levelAdministrator);
constexpr std::uint32_t service = UI_BUTTON | UI_LEVEL(levelTWAdministrator);
constexpr std::uint32_t overwrite = service | UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR;

/// A button of the page. The page has a row of buttons for each motor, for each sensor, and for both motors
/// together.
struct Button {
  PageFace face;
  std::uint32_t style;
  /// The technician's command that the button gives the driver (see DualZaxis). Null for a button that jogs.
  const char* key = nullptr;
  /// True when this command turns the motor. The commands of the buttons "Home" do not: with them a motor
  /// only takes over the position that a sensor shows.
  bool moves = false;
};
// The two buttons that jog a single motor for as long as they are held. Their ids also have names, such as
// ID_M1_UP for the way up of motor 1.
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

/// The row of one axis of the driver: of both motors together, of one motor, or of one sensor ("encoder").
struct Row {
  const char* name;
  DualZaxis::Axis axis;
  int line;  ///< where the row stands on the page, from 0; headings stand on the lines between
  std::span<const Button> buttons;

  /// True for the row of a sensor, which always has its buttons. Every other row begins with the button
  /// "Home", and has buttons only while its axis is ready.
  [[nodiscard]] constexpr bool IsEncoder() const { return axis >= DualZaxis::sensor1; }
};
constexpr Row rows[] = {
    {"Z axis", DualZaxis::joint, 0, jointButtons},         {"Motor 1", DualZaxis::motor1, 2, motor1Buttons},
    {"Encoder 1", DualZaxis::sensor1, 3, encoder1Buttons}, {"Motor 2", DualZaxis::motor2, 5, motor2Buttons},
    {"Encoder 2", DualZaxis::sensor2, 6, encoder2Buttons},
};
// Each row has a block of ten ids, from ID_ZM_ENCODER on. The first id is that of the row's position field,
// and the next ones are those of its buttons.
constexpr int rowCount = std::size(rows), idsPerRow = 10;

constexpr ControlId PositionId(int row) {
  return ID_ZM_ENCODER[idsPerRow * row];
}
constexpr ControlId ButtonId(int row, int column) {
  // Layout files find the buttons by this name.
  return ID_ZM_ENCODER[idsPerRow * row + 1 + column].Named("ZD_buttons[i][b].id");
}

/// Returns the row of the command table for a button that jogs `motor` for as long as the button is held.
CommandRow JogRow(ControlId id, DualZaxis::Axis motor, TWFdirection direction) {
  return {id, TWFwork::held, [=](CommandCall call) {
            TWFlogger::Printf(MainAppLog(), "%s=%d", std::string(id.name).c_str(), call.pressed);
            // The program may have to wait for the drive before the motor turns. If the operator lets go of
            // the button meanwhile, `revocable` notices that, and the jog does not begin.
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
    // AddDriveHeader has drawn a frame around the row. The position stands at the frame's left end, and the
    // buttons follow it.
    page.Add(PositionId(i), "Position", UI_EDIT | UI_SMALL | UI_RIGHT | UI_LEVEL(levelTWAdministrator),
             {driveRowLeft, y, driveButtonSize, driveButtonSize});
    // Motors have their buttons only while they are ready. A sensor always has them.
    if (!state.isReady && !row.IsEncoder()) continue;
    for (int column = 0; const Button& button : row.buttons) {
      // The buttons that jog have only a picture, so they are narrower than the others.
      page.AddWithPlainName(ButtonId(i, column++), button.face, button.style,
                            {afterLast, y, button.key ? 1.3125 : 0.7, driveButtonSize});
    }
  }
  page.Add(ID_BACK, Icon("Icon_Back"), UI_BUTTON, {0, 9, 1, 1});
}

void UI_PAGE_AdvancedZdiag::Refresh(bool /*timerTick*/) {
  const AxisView z = ThePlotter->ZAxis.View();
  // While machine control is only simulated, Declare has noted every axis as ready. The axes' real states
  // can differ from that, and a comparison would then build the page anew at each refresh.
  if (!z || ControlSimulation) return;
  for (int i = 0; i < std::ssize(declaredCodes_); ++i) {
    const Row& row = rows[i];
    const AxisView axis = z.Sibling(row.axis);
    if (axis.StatusText().code != declaredCodes_[i]) return Redisplay();
    GetWidget(PositionId(i)).ShowText(std::to_string(axis->position));
    // The button "Home" shows whether the axis has its reference. An axis that is not ready has no such
    // button, and the call then does nothing.
    if (!row.IsEncoder()) GetWidget(ButtonId(i, 0)).SetState(axis->refDone);
  }
  // A single motor can be jogged only while the service button on the machine is pressed.
  Enable(ThePlotter->ServiceButtonInput != 0, {ID_M1_UP, ID_M1_DOWN, ID_M2_UP, ID_M2_DOWN});
}

bool UI_PAGE_AdvancedZdiag::OnCommand(const TWFcommand& command) {
  // The position field of the first row has the same id as ID_LEAVE_MEDIA_PAGE. While this page is shown, the
  // id means a touch of that field, and the command counts as answered. Otherwise the main panel would get
  // the command, and show another page.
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
  // The ids of a row begin with that of its position field, for which `column` is -1.
  const int column = command.id - ButtonId(row, 0);
  if (column < 0 || column >= std::ssize(rows[row].buttons)) return false;
  const Button& button = rows[row].buttons[column];
  // The buttons that jog are answered by the table in OnCommand. A button that the page does not have now,
  // because its motor is not ready, does nothing.
  //
  // The command is offered first on the GUI thread, and then once more on the command thread, which carries
  // the command out. The command thread does not ask HasControl, because the GUI thread may declare the
  // page's controls anew meanwhile.
  if (!button.key || (!command.IsOnCommandThread() && !HasControl(command.id))) return false;

  // The log counts the rows from 0, and the controls of a row from 1. The first control is the position
  // field, so the first button has the number 2.
  TWFlogger::Printf(MainAppLog(), "l=%d, b=%d", row, column + 2);
  return UI_CarryOut(command, takesTime, [&button, motor = rows[row].axis] {
    CTRL_SetUpHeight(button.key, motor, button.moves);
    return true;
  });
}
