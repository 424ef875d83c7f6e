#include "pages/mechanics/mechanical_groups.h"

#include "frameworklib/core/accounts.h"
#include "machine/units/rolls/rolls.h"
#include "model/codes/capping_type.h"
#include "model/machine_model.h"
#include "pages/mechanics/parameter_tree.h"

namespace {

using enum MachineModel;

// The access levels that an operator needs to change a parameter. `maker` is the level of the maker's
// engineers.
constexpr int anybody = levelNone, user = levelUser, powerUser = levelPowerUser;
constexpr int admin = levelAdministrator, maker = levelTWAdministrator;

// Each of these functions declares a part of the tree. A group gets its lines only while it is open, and
// ParameterTree::Group returns true for the open group.

// clang-format off
/// Declares the group with the parameters for the carriage's way across the media. While the group is closed,
/// the page shows only its title.
void Carriage(ParameterTree& tree) {
  if (!tree.Group("Carriage motion parameters (X axis)")) return;
  tree.Line("Printing width", admin, {"Motion.Carriage.PrintingWidth"}, "mm");
  // Only a developer sees this line. His level is above `maker`, so he can also change the value.
  if (UserLevel() == levelDeveloper) {
    tree.Line("Encoder resolution", maker, {"Motion.Carriage.EncoderResolution"}, "dpi");
  }
  tree.Line("Jog/Return speed", admin, {{"Motion.Carriage.JogSpeed", "Jog speed"},
                                        {"Motion.Carriage.ReturnSpeed", "Return speed"}}, "%");
  if (ModelIs(models::legacyFamily)) {
    // The unit "levels" is the legacy motion unit's own measure.
    tree.Line("Printing speeds", admin, {{ID_CARRIAGE_SPEED_CALIBRATION, "Start calibration", lampGreen}});
    tree.Line("Forward/Reverse zero-search speed", admin,
              {{"Motion.Carriage.ForwardResetSpeed", "Forward zero-search speed"},
               {"Motion.Carriage.ReverseResetSpeed", "Reverse zero-search speed"}}, "levels");
    tree.Line("Approach/Minimum threshold", admin,
              {{"Motion.Carriage.Approach", "Approach"},
               {"Motion.Carriage.MinimumThreshold", "Minimum threshold"}}, "levels");
    tree.Line("Acceleration/Deceleration ramps", admin,
              {{"Motion.Carriage.AccelerationRamp", "Acceleration ramp"},
               {"Motion.Carriage.DecelerationRamp", "Deceleration ramp"}});
  }
  tree.Line("Software min/max position limit", admin,
            {{"Motion.Carriage.MinPulsesLimit", "Software min position limit"},
             {"Motion.Carriage.MaxPulsesLimit", "Software max position limit"}}, "pulses");
  tree.Line("Print start position", admin, {"Motion.Carriage.PrintingPosition"}, "pulses");
  tree.Line("Capping station position", admin, {"Motion.Carriage.CappingPosition"}, "pulses");
  tree.Line("Wiping station position", admin, {"Motion.Carriage.WipingPosition"}, "pulses");
  tree.Line("Maintenance position", admin, {"Motion.Carriage.MaintenancePosition"}, "pulses");
  tree.Line("Anticipation", admin, {"Motion.Carriage.Anticipation"}, "mm");
}

/// Declares the group with the parameters for the height of the heads. While the group is closed, the page
/// shows only its title.
void CarriageHeight(ParameterTree& tree) {
  if (!tree.Group("Carriage vertical parameters (Z axis)")) return;
  tree.Line("Encoder resolution", maker, {"Motion.CarriageHeight.EncoderResolution"}, "dpi");
  tree.Line("Carriage height zero offset", admin,
            {{ID_HEADS_ZERO_MOVETO, "MoveTo"}, "Motion.CarriageHeight.Offset"}, "pulses");
  tree.Line("Effective head gap", admin, {"Motion.CarriageHeight.OffsetMM"}, "mm");
  tree.Line("Capping station height", admin,
            {{ID_HEADS_CAPPING_MOVETO, "MoveTo"}, "Motion.Carriage.CappingPositionZ"}, "pulses");
  tree.Line("Wiper blade height", admin,
            {{ID_HEADS_WIPING_MOVETO, "MoveTo"}, "Motion.Carriage.WipingPositionZ"}, "pulses");
  if (ModelIs(models::legacyFamily)) return;  // a legacy motion unit takes no limits for this axis
  tree.Line("Software min/max position limit", admin,
            {{"Motion.CarriageHeight.MinPulsesLimit", "Software min position limit"},
             {"Motion.CarriageHeight.MaxPulsesLimit", "Software max position limit"}}, "pulses");
}

/// Declares the group with the parameters of the belt, which feeds the media. While the group is closed, the
/// page shows only its title.
void Feeding(ParameterTree& tree) {
  if (!tree.Group("Feeding parameters (Y axis)")) return;
  if (ModelIs(models::vx3Family)) tree.Line("Motor location", maker, {"Motion.Belt.VX3MotorLocation"});
  tree.Line("Encoder resolution", maker, {"Motion.Belt.EncoderResolution"}, "dpi");
  tree.Line("Jog/Slow speed", admin, {{"Motion.Belt.JogSpeed", "Jog speed"},
                                      {"Motion.Belt.SlowSpeed", "Slow speed"}}, "%");
  if (ModelIs(models::vxkFamily)) {
    tree.Line("Feeding speed/acceleration", admin,
              {{"Motion.Belt.MaxSpeed", "Feeding speed"},
               {"Motion.Belt.AccelerationLimiter", "Feeding acceleration"}}, "%");
  } else {
    tree.Line("Feeding speed", admin, {"Motion.Belt.MaxSpeed"}, "%");
  }
  if (ModelIs(models::legacyFamily)) {
    // The unit "levels" is the legacy motion unit's own measure.
    tree.Line("Acceleration/Deceleration ramps", admin,
              {{"Motion.Belt.AccelerationRamp", "Acceleration ramp"},
               {"Motion.Belt.DecelerationRamp", "Deceleration ramp"}});
    tree.Line("Approach/Minimum threshold", admin,
              {{"Motion.Belt.Approach", "Approach"},
               {"Motion.Belt.MinimumThreshold", "Minimum threshold"}}, "levels");
    tree.Line("Slow/Fast torque", admin, {{"Motion.Belt.SlowTorque", "Slow torque"},
                                          {"Motion.Belt.FastTorque", "Fast torque"}}, "levels");
    tree.Line("Reference analog out multiplier", admin, {"Motion.Belt.KExtraction"});
  }
  if (!ModelIs(models::vx4Family | models::vxkFamily)) {
    tree.Line("Anticipation", admin, {"Motion.Belt.Anticipation"}, "mm");
  }
  tree.Line("Move back button offset", anybody, {"Motion.Belt.MoveBackButtonOffset"}, "mm");
}

/// Declares the units at the belt, such as washer, heater and dryer, as far as this model can have them. An
/// option is a single line with a field, in which the maker's engineers say whether the machine has the unit.
/// A group also has parameters, which stand below its title while the group is open.
void BeltUnits(ParameterTree& tree) {
  if (ModelIs(models::withLegacyWasher) && tree.Group("Extraction cylinder", {{"Options.EnableExtraction"}})) {
    tree.Line("Timeout", admin, {"Options.ExtractionTimeout"});
  }
  if (ModelIs({ZO6, VX5evo, ZO6evo, ZE7, Corvina})) tree.Option("Belt heater", "Options.EnableBeltHeater");
  if (ModelIs(models::vxkFamily)) tree.Option("Belt air blade", "Options.BeltAirBlade");
  if (ModelIs(models::withWasher) && tree.Group("Washer")) {
    tree.Line("Washer activation overrun", admin, {"Settings.Belt.WasherOverrun"}, "mm");
    tree.Line("Washer moving blade", maker, {"Options.WasherMovingBlade"});
  }
  tree.Option("Dryer", "Options.EnableDryer");
}

/// Declares the group with the parameters for the cleaning of the heads. While the group is closed, the page
/// shows only its title.
void Cleaning(ParameterTree& tree) {
  if (!tree.Group("Capping, wiper and cleaning cycles")) return;
  if (ModelIs(models::withLegacyCapping)) tree.Line("Capping type", maker, {"InkSupply.Cleaning.CappingType"});
  // A capping station of revision 2.0 has no pumps, so there is no delay after which they are switched off. In
  // place of the delay stands the choice to shake the carriage in a cleaning, so that ink drips off the heads.
  if (Parm("InkSupply.Cleaning.CappingType").GetInt() == cappingRevision20) {
    tree.Line("Carriage shaking", powerUser, {"InkSupply.Cleaning.CarriageShake"});
  } else {
    tree.Line("Capping pump switch off delay", powerUser, {"InkSupply.Cleaning.CappingPumpsTimer"}, "s");
  }
  if (ModelIs(models::withWiperDriver)) {
    tree.Line("Wiper start/stop", admin, {{"Motion.Wiper.StartPos", "Wiper start"},
                                          {"Motion.Wiper.EndPos", "Wiper end"}}, "pulses");
    tree.Line("Wiper down position", admin,
              {{ID_WIPER_FIND_DOWN, "Find it"}, {"Motion.Wiper.DownPos", "Wiper down"}}, "pulses");
  }
  tree.Line("Pre cleaning or recirculation delay", powerUser, {"InkSupply.Cleaning.PreOpDelay"}, "s");
  tree.Line("Recirculation time", powerUser, {"InkSupply.Cleaning.StrongPurgeTime1"}, "s");
  tree.Line("Cleaning time (soft/std/strong)", powerUser,
            {{"InkSupply.Cleaning.SoftCleaningTime", "Soft cleaning time"},
             {"InkSupply.Cleaning.CleaningTime", "Std cleaning time"},
             {"InkSupply.Cleaning.StrongPurgeTime2", "Strong cleaning time"}}, "s");
  tree.Line("Open capping, wiping delay", powerUser, {"InkSupply.Cleaning.WipingDelay3"}, "s");
  tree.Line("Estimated ink usage (soft/std/strong)", powerUser,
            {{"InkSupply.Cleaning.SoftCleanInkUsage", "Estimated soft clean ink usage"},
             {"InkSupply.Cleaning.CleanigInkUsage", "Estimated std clean ink usage"},
             {"InkSupply.Cleaning.StrongPurgeInkUsage", "Estimated strong clean ink usage"}}, "ml");
  tree.Line("Loading second tank during purge", powerUser, {"InkSupply.Cleaning.Load2TankDuringPurge"});
  tree.Line("Restore negative pres. before wiping", powerUser,
            {"InkSupply.Cleaning.RestoreNegPresBeforeWiping"});
  tree.Line("Open all v.inlet only after all wipings", powerUser, {"InkSupply.Cleaning.OpenAllVIAfterWiping"});
  tree.Line("Pigment recirculation system", powerUser, {"InkSupply.Recirculation.Installed"});
}

/// Adds the gains of the controller that runs the unwinder for big rolls. The dual unwinder uses the same
/// parameters.
void BigUnwinderGains(ParameterTree& tree) {
  tree.Line("Unwinder Kp/Ki", admin, {{"Motion.UnwinderBigRoll.Kp", "Kp"}, {"Motion.UnwinderBigRoll.Ki", "Ki"}});
}

/// Adds the lines of a machine that is fitted for big rolls.
void BigRolls(ParameterTree& tree) {
  BigUnwinderGains(tree);
  tree.Line("Winder Kp/Ki", admin, {{"Motion.WinderBigRoll.Kp", "Kp"}, {"Motion.WinderBigRoll.Ki", "Ki"}});
  tree.Line("Unwinder diam. sensor distance", admin,
            {{ID_UNWINDER_SENSOR_SET, "Set"},
             {"Motion.UnwinderBigRoll.DiamSensDistance", "Unwinder diameter sensor distance"}}, "mm");
  tree.Line("Winder diameter sensor distance", admin,
            {{ID_WINDER_SENSOR_SET, "Set"}, "Motion.WinderBigRoll.DiamSensDistance"}, "mm");
  tree.Line("Media Feeder Kp/Ki", admin, {{"Motion.Feeder.Kp", "Kp"}, {"Motion.Feeder.Ki", "Ki"}});
}

/// Adds the lines of the standard unwinder. Its type is standard or wide, and each type has gains of its own.
/// The dancer of the wide type is measured in %, and that of the standard type in mm. So only the standard
/// type has a range: the dancer's positions that count as 0 % and 100 %.
void StandardUnwinder(ParameterTree& tree) {
  if (Parm("Motion.Unwinder.Type").GetInt() == standardRollType) {
    tree.Line("Unwinder Kp/Ki", admin, {{"Motion.Unwinder.Kp3", "Kp"}, {"Motion.Unwinder.Ki3", "Ki"}});
    tree.Line("Unwinder K feed/fwd", admin, {"Motion.Unwinder.Kff3"});
    tree.Line("Unwinder Range", admin,
              {{"Motion.Unwinder.RangeMin", "Min"}, {"Motion.Unwinder.RangeMax", "Max"}}, "mm");
  } else {
    tree.Line("Unwinder Kp/Ki", admin, {{"Motion.UnwinderWide.Kp", "Kp"}, {"Motion.UnwinderWide.Ki", "Ki"}});
    tree.Line("Unwinder K feed/fwd", admin, {"Motion.UnwinderWide.Kff"});
  }
  tree.Line("Unwinder standstill", admin, {"Motion.Unwinder.Standstill"});
}

/// Adds the lines of the standard winder. Its type is standard or wide, and each type has gains of its own.
/// The dancer of the wide type is measured in %, and that of the standard type in mm. So only the standard
/// type has a range: the dancer's positions that count as 0 % and 100 %.
void StandardWinder(ParameterTree& tree) {
  tree.Line("Winder type", maker, {"Motion.Winder.Type"});
  if (Parm("Motion.Winder.Type").GetInt() == standardRollType) {
    tree.Line("Winder Kp/Ki", admin, {{"Motion.Winder.Kp", "Kp"}, {"Motion.Winder.Ki", "Ki"}});
    tree.Line("Winder K feed/fwd", admin, {"Motion.Winder.Kff"});
    tree.Line("Winder Range", admin, {{"Motion.Winder.RangeMin", "Min"}, {"Motion.Winder.RangeMax", "Max"}}, "mm");
  } else {
    tree.Line("Winder Kp/Ki", admin, {{"Motion.WinderWide.Kp", "Kp"}, {"Motion.WinderWide.Ki", "Ki"}});
    tree.Line("Winder K feed/fwd", admin, {"Motion.WinderWide.Kff"});
  }
  tree.Line("Winder standstill", admin, {"Motion.Winder.Standstill"});
  // The external feeder stands at the winder, and works only with a standard winder.
  tree.Line("External feeder", admin, {"Options.ExternalFeeder"});
}

/// Declares the group of the winder and the unwinder, if this model has parameters for them. While the group
/// of the VX4 family is open, the page also shows the maker's engineers the buttons that try the rolls.
void Rolls(ParameterTree& tree, PageBuilder& page) {
  // Two kinds of machines have a group of this title: those whose legacy motion unit is of the kind
  // "Motion3", and the VX4 family. No machine has both groups.
  if (ModelIs(models::withMotion3Unit) && tree.Group("Winder and Unwinder")) {
    tree.Line("Winder speed", admin, {"Motion.Belt.WinderSpeed"}, "%");
    tree.Line("Unwinder speed", admin, {"Motion.Belt.UnwinderSpeed"}, "%");
  }
  if (!ModelIs(models::vx4Family) || !tree.Group("Winder and Unwinder", {{"Options.BuiltinWinderUnwinder"}})) return;
  if (UserLevel() >= maker) page.Embed("UnWinderTestPage");
  if (FittedRolls() == BuiltinRolls::bigRoll) return BigRolls(tree);

  tree.Line("Unwinder type", maker, {"Motion.Unwinder.Type"});
  if (FittedRolls() == BuiltinRolls::standard) {
    StandardUnwinder(tree);
    return StandardWinder(tree);
  }
  // What is left is the dual unwinder, which stands beside a standard winder.
  BigUnwinderGains(tree);
  tree.Line("Unwinder K feed/fwd", admin, {"Motion.UnwinderBigRoll.Kff"});
  StandardWinder(tree);
  tree.Line("1000mm Unwinder diam. sensor dist.", admin,
            {{ID_UNWINDER1000_SENSOR_SET, "Set"}, "Motion.Unwinder1000.DiamSensDistance"}, "mm");
  tree.Line("500mm Unwinder diam. sensor dist.", admin,
            {{ID_UNWINDER500_SENSOR_SET, "Set"}, "Motion.Unwinder500.DiamSensDistance"}, "mm");
}

/// Adds the speeds of the pressure roll. Their unit is rpm, or a level of the legacy motion unit.
void RollSpeeds(ParameterTree& tree, std::string_view unit) {
  tree.Line("Slow/Return speed", admin, {{"Motion.PressureRoll.SlowSpeed", "Slow speed"},
                                         {"Motion.PressureRoll.ReturnSpeed", "Return speed"}}, unit);
}

/// Adds the range in which the pressure roll moves, and the margins at the two ends of this range. When the
/// roll comes into a margin, its return speed is raised or lowered, so that the roll stays within the range.
/// The first line has the steps of this change, in the unit `speedUnit`.
void RollTravel(ParameterTree& tree, std::string_view speedUnit) {
  tree.Line("Return speed increment/decrement", user,
            {{"Motion.PressureRoll.ReturnSpeedInc", "Return speed increment"},
             {"Motion.PressureRoll.ReturnSpeedDec", "Return speed decrement"}}, speedUnit);
  tree.Line("Margin start/stop", user, {{"Motion.PressureRoll.StartMargin", "Margin start"},
                                        {"Motion.PressureRoll.StopMargin", "Margin stop"}}, "pulses");
  tree.Line("Range start/stop", user, {{"Motion.PressureRoll.MinRange", "Range start"},
                                       {"Motion.PressureRoll.MaxRange", "Range stop"}}, "pulses");
}

/// Declares the group of the pressure roll. The VXK family and the models with a legacy washer each have a
/// group of their own, and all other models have none.
void PressureRoll(ParameterTree& tree) {
  // The value of "Options.EnableWidener" for a machine with the E+L unit, which controls the edges and the
  // tension of the media.
  constexpr int widenerWithGrip = 2;
  if (ModelIs(models::vxkFamily) && tree.Group("Pressure roll")) {
    RollSpeeds(tree, "rpm");
    RollTravel(tree, "rpm");
    tree.Line("Feeding speed multiplier", maker, {"Motion.PressureRoll.Kspeed"});
    tree.Line("Speed balance", maker, {"Motion.PressureRoll.AccDecReduction"});
    tree.Line("Selvedges", maker, {"Status.WidenerSelvedgesPresent"});
    if (Parm("Options.EnableWidener").GetInt() == widenerWithGrip) {
      tree.Line("Kp/Ki E+L", user, {{"Motion.EL.pid_kp", "Kp E+L"}, {"Motion.EL.pid_ki", "Ki E+L"}});
    }
  }
  if (!ModelIs(models::withLegacyWasher) || !tree.Group("Pressure roll", {{"Options.PressureRoll"}})) return;
  tree.Line("Pressure roll type", maker, {"Options.EnableMovingRoll"});
  // The type tells whether the pressure roll only goes up and down, or also moves on the media. Only a roll
  // that moves on the media has the parameters that follow.
  if (!Parm("Options.EnableMovingRoll").IsOn()) return;
  tree.Line("Heater", maker, {"Options.MovingRollHeater"});
  RollSpeeds(tree, "levels");
  tree.Line("Feeding speed multiplier", user, {"Motion.PressureRoll.Kspeed"});
  RollTravel(tree, "levels");
}

/// Declares the units and functions that have no place in the groups above, as far as this model can have
/// them. An option is a single line with a field, in which the maker's engineers say whether the machine has
/// the unit or the function.
void OtherUnits(ParameterTree& tree) {
  if (ModelIs(models::withFoldSensors) && tree.Group("Fold sensors")) {
    tree.Line("Resolution", user, {"Motion.Belt.FoldSensorRes"}, "ppm");
    // Each of the two parameters has the other one's name: the abort sensor's offset is called "Pause".
    tree.Line("Front sensor (Abort) offset", user, {"Motion.Belt.FoldSensorPauseOffset"}, "pulses");
    tree.Line("Rear sensor (Pause) offset", user, {"Motion.Belt.FoldSensorAbortOffset"}, "pulses");
  }
  if (ModelIs(models::withWasher)) {
    if (tree.Group("Electrostatic bars", {{"Options.EnableStaticBars"}})) {
      tree.Line("Discharge bar", maker, {"Options.StaticDischargeBar"});
    }
    tree.Option("Widener", "Options.EnableWidener");
  }
  if (ModelIs(models::legacyFamily)) tree.Option("External unit", "Options.ExternalUnitCheck");
  if (ModelIs(models::vxkFamily)) {
    tree.Option("External unwinder", "Options.ExternalUnwinderType");
    tree.Option("External winder", "Options.ExternalWinderType");
  }
  if (ModelIs(models::vxkFamily | ModelSet{VX4})) tree.Option("Ink dust exauster", "Options.InkDustExauster");
  if (ModelIs(models::vx4Family)) tree.Option("Alt Restore Keys", "Options.EnableTUVAltRestore");
}
// clang-format on

}  // namespace

void DeclareMechanicalGroups(PageBuilder& page, std::optional<int> openGroup) {
  ParameterTree tree(page, openGroup);
  Carriage(tree);
  CarriageHeight(tree);
  Feeding(tree);
  BeltUnits(tree);
  Cleaning(tree);
  if (ModelIs(models::vx4Family)) tree.Option("IR Lamps", "Options.EnableIRlamps");
  Rolls(tree, page);
  PressureRoll(tree);
  OtherUnits(tree);
}
