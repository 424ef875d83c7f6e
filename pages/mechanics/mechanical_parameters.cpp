#include "pages/mechanics/mechanical_parameters.h"

#include "frameworklib/core/accounts.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "machine/commands/commands.h"
#include "machine/commands/measuring/wiper_search.h"
#include "machine/commands/startup.h"
#include "machine/families/drives.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/rolls/rolls.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/mechanics/mechanical_groups.h"
#include "pages/mechanics/position_keypads.h"
#include "pages/mechanics/speed_calibration.h"
#include "pages/mechanics/unwinder_test_page.h"

namespace {

using namespace models;

/// A switch for a field device. Most captions end in the numbers of the device's nodes on the bus.
struct Device {
  ControlId id;
  const char* caption;
  bool (*isPresent)();  ///< returns true when this machine can have the device
};

/// Returns true when the machine is one of `models`. The table below takes this function for its rows.
template <const ModelSet& models>
bool On() {
  return ModelIs(models);
}
constexpr ModelSet corvina = {Corvina}, vxk20 = {VXK_20};

bool IsWideVx4() {
  return ModelIs(vx4Family) && IsWideMachine();
}

/// The switches of the field devices, in their order on the page from the bottom up. `withPmu` is the set of
/// all models but the legacy ones.
constexpr Device devices[] = {
    {ID_DEV_MEDIA_FEEDER, "Feeder:16", [] { return FittedRolls() == BuiltinRolls::bigRoll; }},
    {ID_DEV_FRONT_WINDER, "Front Winder:16", IsWideVx4},
    {ID_DEV_WINDER, "Winder:15", On<withRollControl>},
    {ID_DEV_UNWINDER, "Unwinder:14", On<withPmu>},
    {ID_DEV_MOVING_ROLL, "Moving roll", On<vxkFamily>},
    {ID_DEV_ZAXIS, "Zaxis:5,1", On<corvina>},
    {ID_DEV_ZAXIS, "Zaxis:13", On<vxk20>},
    {ID_DEV_YAXIS, "Yaxis:12", On<withPmu>},
    {ID_DEV_XAXIS, "Xaxis:11", On<withPmu>},
    {ID_DEV_IOB183, "Carriage:10", On<withPmu>},
    {ID_DEV_IOB184, "PMU + ISS:9", On<withPmu>},
    {ID_DEV_IOB196, "Wiper:8", On<withWiperDriver>},
    {ID_DEV_WASHER, "Washer:6,7", On<vxkFamily>},
    {ID_DEV_IOB112, "IOmodule:1", On<vx4Family>},
    {ID_DEV_FOLD_SENSORS, "FoldSensors:4", On<vxkFamily>},
    {ID_DEV_KEYPAD, "Keypad:2", On<vxkFamily>},
    {ID_DEV_SAFETY_PLC, "SafetyPLC:16", On<vxkFamily>},
    {ID_DEV_CARRIAGE_TANK5678_HEATER, "Ink Heater(5-8):5", [] { return UvMachine.load(); }},
    {ID_DEV_CARRIAGE_TANK1234_HEATER, "Ink Heater(1-4):4", [] { return UvMachine.load(); }},
};

/// Declares the button "Reconnect", and above it the switches of the field devices that the machine can have.
/// The program runs the machine without a device that is switched off. A switch takes effect when "Reconnect"
/// restarts machine control. The column reaches up to `top`, in cells of the panel's grid. Switches that
/// would stand above that are left out.
void DeclareDevices(PageBuilder& page, double top) {
  constexpr double x = 6.75, width = 1.25, height = 0.55;
  constexpr std::uint32_t toggle = UI_BUTTON | UI_BOTTOMRIGHT | UI_FONT_TINY | UI_ALTERNATE_SKIN | lampGreen |
                                   UI_VERTICAL_LED | UI_LEVEL(levelTWAdministrator);
  double y = 9.25;
  page.Add(ID_DEV_RECONNECT, "Reconnect", UI_BUTTON | UI_CENTER | UI_ALTERNATE_SKIN, {x, y, width, 0.75});
  for (const Device& device : devices) {
    if (!device.isPresent()) continue;
    if ((y -= height) < top) return;
    page.Add(device.id, device.caption, toggle, {x, y, width, height});
  }
}

/// Moves the heads to the height that a parameter holds, and waits until they are there.
void MoveTo(ParmHandle height) {
  CTRL_Execute(CMD_Z_POSITION | commandWait, Parm(height).GetInt());
}

/// Displays the tree anew after a change of a parameter that decides which lines the tree has. Returns
/// `goesOn`, so that the main panel can answer the change too.
CommandAnswer ShowOtherLines() {
  Redisplay();
  return CommandAnswer::goesOn;
}

/// Restarts machine control. The switches of the field devices take effect with that, because the drivers are
/// made at the start.
void Reconnect() {
  CTRL_Startup(startupRestart);
}

/// Answers a change of the widener's type: displays the tree anew, and restarts machine control half a second
/// later. The driver of the moving roll is made for one type of widener, so it has to be made anew.
void ReconnectForWidener() {
  Redisplay();
  UI_Sleep(500);  // meanwhile the panel shows the new tree
  Reconnect();
}

/// Answers a change of the option for the ink's recirculation system. Without that system the inks of an idle
/// machine are no longer recirculated.
void FollowRecirculationSystem() {
  if (!Parm("InkSupply.Recirculation.Installed").IsOn()) Plotter.inkSupply.recirculationOnIdle = 0;
}

/// Measures the position at which the wiper is down, and stores it. Shows the main page when that has
/// succeeded.
void FindWiperDown() {
  if (CTRL_FindWiperDownPosition()) ThePanel->ShowPage("LocalModePage");
}

/// Measures and stores how far the sensor of a roll's diameter is from the surface of a bare core, and
/// calibrates the sensor with that. To be called while there is a bare core in front of the sensor.
void SetSensorDistance(Scaler& diameter, ParmHandle parameter) {
  const int distance = DiameterSensorDistance(diameter);
  if (distance <= 0) return EfwPanelApi::ShowMessage("The sensor gives no reading!");
  Parm(parameter).SetInt(distance);
  CalibrateDiameterSensor(diameter, distance);
  Redisplay();
}

}  // namespace

void UI_PAGE_MechanicalParametersTree::Declare(PageBuilder& page) {
  page.Embed("MenuParms", ID_MECHPARMS);
  AttachPositionKeypads();
  DeclareMechanicalGroups(page, openGroup_);
  // While the group of the rolls is open, the page can have the buttons that try the rolls, and
  // ID_MEDIA_FEED_FWD is one of them. These buttons take the upper part of the column in which the switches
  // of the devices stand.
  DeclareDevices(page, HasControl(ID_MEDIA_FEED_FWD) ? UI_PAGE_UnWinderTestPage::bottom : 0);
}

void UI_PAGE_MechanicalParametersTree::OnEnter() {
  // A disabled field only shows its value, which can still be changed on the web page "/parameters". The
  // field for the winder's type is disabled only on a wide machine of the VX4 family, and the other two
  // fields on all machines.
  Enable(!IsWideVx4(), {ParmId("Motion.Winder.Type")});
  Enable(false, {ParmId("Motion.Unwinder.Type"), ParmId("Options.ExtractionTimeout")});
  // The button is lit when all three printing speeds of the carriage are calibrated for the way forward. The
  // speeds of the way back are not looked at.
  GetWidget(ID_CARRIAGE_SPEED_CALIBRATION)
      .SetState(Parm("Motion.Carriage.CalibratedSpeed1Forward").IsOn() &&
                Parm("Motion.Carriage.CalibratedSpeed2Forward").IsOn() &&
                Parm("Motion.Carriage.CalibratedSpeed3Forward").IsOn());
}

void UI_PAGE_MechanicalParametersTree::Toggle(int group) {
  openGroup_ = group == openGroup_ ? std::nullopt : std::optional(group);
  Redisplay();
}

bool UI_PAGE_MechanicalParametersTree::OnCommand(const TWFcommand& command) {
  const auto toggle = [this](CommandCall call) { Toggle(call.which); };
  // Makes the handler for the button "Set" of a sensor that measures a roll's diameter. `distance` is the
  // parameter in which the handler stores what it has measured.
  const auto setSensor = [](Scaler& diameter, ParmHandle distance) {
    return [&diameter, distance] { SetSensorDistance(diameter, distance); };
  };
  PLOTTER& plotter = *ThePlotter;
  const CommandTable table = {
      // A touch of a group's title, or of the picture beside the title, opens or closes the group. An option
      // has a title too, but no lines. So a touch of its title only closes the group that is open.
      {ID_TREE1, atOnce, toggle},
      {ID_TITLE1, atOnce, toggle},

      // When the operator has changed a parameter in its field, the field gives the parameter's id as a
      // command.
      {ParmId("InkSupply.Recirculation.Installed"), atOnce, FollowRecirculationSystem},
      {ParmId("Options.EnableMovingRoll"), atOnce, ShowOtherLines},
      {ParmId("Options.BuiltinWinderUnwinder"), atOnce, ShowOtherLines},
      {ParmId("Motion.Winder.Type"), atOnce, ShowOtherLines},
      {ParmId("Motion.Unwinder.Type"), atOnce, ShowOtherLines},
      {ParmId("InkSupply.Cleaning.CappingType"), atOnce, ShowOtherLines},
      {ParmId("Options.EnableWidener"), atOnce, ReconnectForWidener},

      {ID_DEV_RECONNECT, atOnce, Reconnect},
      {ID_HEADS_ZERO_MOVETO, takesTime, [] { MoveTo("Motion.CarriageHeight.Offset"); }},
      {ID_HEADS_CAPPING_MOVETO, takesTime, [] { MoveTo("Motion.Carriage.CappingPositionZ"); }},
      {ID_HEADS_WIPING_MOVETO, takesTime, [] { MoveTo("Motion.Carriage.WipingPositionZ"); }},
      // The calibration takes minutes. It runs on the GUI thread, so the panel takes no touches meanwhile.
      // The panel only goes on repainting.
      {ID_CARRIAGE_SPEED_CALIBRATION, atOnce, UI_PAGE_SpeedCalibration::Calibrate},
      {ID_WIPER_FIND_DOWN, takesTime, FindWiperDown},
      {ID_WINDER_SENSOR_SET, atOnce,
       setSensor(plotter.winder.diameter, "Motion.WinderBigRoll.DiamSensDistance")},
      {ID_UNWINDER_SENSOR_SET, atOnce,
       setSensor(plotter.unwinder.diameter, "Motion.UnwinderBigRoll.DiamSensDistance")},
      {ID_UNWINDER1000_SENSOR_SET, atOnce,
       setSensor(plotter.Unwinder1000Diameter, "Motion.Unwinder1000.DiamSensDistance")},
      {ID_UNWINDER500_SENSOR_SET, atOnce,
       setSensor(plotter.Unwinder500Diameter, "Motion.Unwinder500.DiamSensDistance")},
  };
  return RunCommand(command, table);
}
