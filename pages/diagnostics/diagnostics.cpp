#include "pages/diagnostics/diagnostics.h"

#include <fmt/format.h>

#include <string>
#include <utility>

#include "frameworklib/core/app.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "pages/diagnostics/diagnostics_rows.h"
#include "pages/frame/efw_panel_api.h"

namespace {

/// Returns a bit for each drive that is ready. The washer's drive is not among them, because there is no
/// status code for it. The page follows that drive by `washerWatch_`.
std::uint32_t ReadyDrives() {
  using enum StatusCode;
  return CTRL_GetStatusBits({xReady, yReady, zReady, winderReady, unwinderReady, wiperReady, feederReady,
                             frontWinderReady, movingRollReady});
}

/// Declares the jog cross, and beside it the buttons that move the heads up and down.
void AddJogCross(PageBuilder& page) {
  constexpr double x = 5.5, y = 6.75, size = 0.75;
  constexpr std::uint32_t held = UI_BUTTON | UI_MOMENTARY;
  page.Add(ID_HEADS_UP, Icon("Icon_Heads_up"), held, {x, y, size, size});
  // The oldest machines let everybody lower the heads. All others let only administrators do that.
  if (ModelIs(models::withLegacyCapping) || UserLevel() > levelPowerUser) {
    page.Add(ID_HEADS_DOWN, Icon("Icon_Heads_down"), held, {x, 9, size, size});
  }
  constexpr bool withFeed = false;  // the cross has no buttons that start and stop the media feed
  EfwPanelApi::AddJogButtons(page, x, y, size, withFeed);
}

}  // namespace

void UI_PAGE_Diagnostics::Declare(PageBuilder& page) {
  // The page's buttons depend on these values. When one of them changes, Refresh has the page built anew.
  declaredReadiness_ = ReadyDrives();
  washerWatch_.Clear();
  watchedWasher_ = ThePlotter->WasherDrv.View();
  if (watchedWasher_) washerWatch_.Set({&watchedWasher_->ready, &Plotter.washer.WasherInInput});

  // The page also gets the menu of the maintenance pages. The id is that of the menu's button for this page,
  // which is shown as selected.
  page.Embed("MenuParms", ID_DEBUG);
  AddUnitRows(page);
  AddJogCross(page);
  inputs_.Declare(page);
  page.Add(ID_EXIT_TO_SHELL, "Exit", UI_BUTTON | UI_LEVEL(levelPowerUser) | UI_HOLD_TO_SET,
           {7.25, 9.25, 0.75, 0.75});
}

void UI_PAGE_Diagnostics::Refresh(bool /*timerTick*/) {
  // The arrow up feeds the media backwards, which the page does not offer while glue is put on the belt.
  Show(GlueApplicationMode == 0, {ID_UP});
  if (ReadyDrives() != declaredReadiness_ || washerWatch_.Changed()) return Redisplay();

  ShowStatus(CTRL_GetStatus);  // lights the buttons and lamps that show a status of the machine
  inputs_.Refresh(*this);
  ShowPower();
  ShowPositions();
  ShowDurability();
  if (ModelIs(models::vxkFamily)) ShowWasher();
}

void UI_PAGE_Diagnostics::ShowPower() {
  const auto show = [this](int id, StatusCode power, StatusCode keepsPosition) {
    GetWidget(id).SetStateEx(CTRL_GetStatus(power), CTRL_GetStatus(keepsPosition) ? lampGreen : lampYellow,
                             /*blink=*/false);
  };
  show(ID_DEBUG_X_ENABLE, StatusCode::xPower, StatusCode::xKeepPosition);
  show(ID_DEBUG_Y_ENABLE, StatusCode::yPower, StatusCode::yKeepPosition);
  GetWidget(ID_DEBUG_Z_ENABLE).SetStateEx(CTRL_GetStatus(StatusCode::zPower), lampGreen, /*blink=*/false);
}

void UI_PAGE_Diagnostics::ShowPositions() {
  const auto show = [this](int id, std::int32_t counts) { GetWidget(id).ShowText(std::to_string(counts)); };
  show(ID_DEBUG_X_ENCODER, Plotter.XEncoderPosition);
  show(ID_DEBUG_Y_ENCODER, Plotter.YEncoderPosition);
  show(ID_DEBUG_Z_ENCODER, Plotter.ZEncoderPosition);
  show(ID_DEBUG_WIPER_ENCODER, ThePlotter->WiperEncoderPosition);
  if (Parm("Options.EnableMovingRoll").IsOn()) show(ID_DEBUG_S_ENCODER, Plotter.SEncoderPosition);

  // On a Corvina the row of the heads' height also shows the positions of the second motor and of both
  // sensors. These are the axes 2 to 4 of the driver (see DualZaxis).
  if (const AxisView z = ThePlotter->ZAxis.View(); z && ModelIs({MachineModel::Corvina})) {
    show(ID_DEBUG_Z_ENCODER2, z.Sibling(2)->position);
    show(ID_DEBUG_Z_ENCODER3, z.Sibling(3)->position);
    show(ID_DEBUG_Z_ENCODER4, z.Sibling(4)->position);
  }
}

void UI_PAGE_Diagnostics::ShowDurability() {
  const PLOTTER& plotter = *ThePlotter;
  const bool runs = plotter.ZDurabilityRun != 0;
  TWFwidget& button = GetWidget(ID_DEBUG_Z_DURABILITY);
  // While the test runs, the button shows two numbers. The first one counts the rounds up and down, and goes
  // on from one test to the next. The second one tells by how many encoder counts the heads have missed their
  // last target. The button is red once they have missed a target by too much.
  button.ShowText(
      runs ? fmt::format("{:04} {:+3}", plotter.ZDurabilityCycles.load(), plotter.ZDurabilityDeviation.load())
           : durabilityCaption);
  button.SetStateEx(runs, runs && plotter.ZDurabilityError ? lampRed : lampGreen, /*blink=*/false);
}

void UI_PAGE_Diagnostics::ShowWasher() {
  constexpr auto& washer = Plotter.washer;
  constexpr std::pair<int, const TWFflag*> lamps[] = {
      {ID_DEBUG_WASHER_TOGGLE, &washer.WasherUpInput},
      {ID_DEBUG_WASHER_BLADE_RAISE, &washer.BladeRaiseOutput},
      {ID_DEBUG_WASHER_BLADE_ROTATE, &washer.BladeRotateOutput},
      {ID_DEBUG_WASHER_BLADE_UP, &washer.BladeUpInput},
      {ID_DEBUG_WASHER_BLADE_ROT_UP, &washer.BladeRotUpInput},
      {ID_DEBUG_WASHER_BLADE_ROT_DOWN, &washer.BladeRotDownInput},
      {ID_DEBUG_WASHER_IN, &washer.WasherInInput},
      {ID_DEBUG_WASHER_UP, &washer.WasherUpInput},
  };
  for (const auto& [id, flag] : lamps) GetWidget(id).SetState(*flag);
  // The button "Raise" raises and lowers the washer, and works only while the washer's drawer is pushed in.
  Enable(washer.WasherInInput != 0, {ID_DEBUG_WASHER_TOGGLE});
}
