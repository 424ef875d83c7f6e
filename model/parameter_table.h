#pragma once

#include <cstdint>
#include <string>

#include "frameworklib/core/parameters/parm.h"
#include "model/media_profile.h"
#include "model/words/ink_channels.h"
#include "model/words/plotter_words.h"

/// The catalogue of the machine's parameters: all its settings, and the values that pages edit. The code
/// reaches a parameter through model/parameters.h.
///
/// Files, browsers and peers know a parameter by its name "Group.Key". Only the code knows a parameter whose
/// name has no point, and such a parameter is not stored. A name with "%d" belongs to a run of equal
/// parameters. Each "%d" stands for a number: that of a colour or speed, or those of a head's column, row and
/// trim. In files these numbers count from 1.
namespace catalogue {

/// The id of a parameter, or the first and the last id of a run of equal parameters. The control that shows a
/// parameter has the same id. The id 0 stands for a parameter that no control shows.
struct Ids {
  constexpr Ids(int id) : first(id), last(id) {}
  constexpr Ids(int first, int last) : first(first), last(last) {}
  int first, last;
};

// The types of numbers. A row names one of them when its parameter is bound to no word of the machine.
inline constexpr TWFbound i8 = TWFunbound<std::int8_t>;
inline constexpr TWFbound u8 = TWFunbound<std::uint8_t>;
inline constexpr TWFbound i16 = TWFunbound<std::int16_t>;
inline constexpr TWFbound i32 = TWFunbound<std::int32_t>;
inline constexpr TWFbound f32 = TWFunbound<float>;
inline constexpr TWFbound f64 = TWFunbound<double>;

/// Where a number comes from. This decides which values the parameter takes from its file.
enum Origin {
  typed,    ///< by the operator, so only a value within the limits or the default is taken
  measured  ///< by the program itself, so any value is taken, and the limits bind only the operator
};

struct NumberRow {
  Ids ids;
  const char* name;
  /// The word through which the machine's code reads the value, or only the number's type. A run names the
  /// first word of an array.
  TWFbound word;
  double min, defaultValue, max;
  const char* format = "";  ///< how the value is shown, see TWFparmFormat
  Origin origin = typed;
};

/// A parameter that offers a list of texts. Its value is the index of the chosen text.
struct ChoiceRow {
  Ids ids;
  const char* name;
  int defaultChoice;
  const char* choices;  ///< the texts, with a '|' between two of them
  TWFbound word = u8;
};

struct TextRow {
  Ids ids;
  const char* name;
  const char* defaultText;
  const char* format = "%s";  ///< "%N" is a network address, "%T" a time of day, "%D" a date
  const char* excluded = "";  ///< the characters that can't be typed
  const char* choices = "";   ///< the texts to choose from, with a '|' between two of them
  plat::Guarded<std::string>* word = nullptr;
};

// The numbers of a row are the lowest value, the default and the highest value. The defaults are for a
// machine that nobody has set up yet: it moves slowly and pulls gently, and all positions of its axes are 0.
// Most of its options are off. The boards that every machine has are on, so that the program tells when one
// of them is missing.
//
// The comment behind a row gives the unit. "Pulses" are counts of the axis's encoder, or raw counts of a fold
// sensor. "Levels" are the legacy motion unit's own measure of speeds and torques.
inline constexpr NumberRow numberRows[] = {
    // Settings of the program and of print jobs
    // This setting tells which rows of heads print. Its value is an index into a list of the possible rows,
    // which PRINT_InitPrintModes makes after the parameters are loaded.
    {212, "Settings.ActiveHeadsRows", u8, 0, 0, 100},
    {213, "Settings.Carriage.SpeedLimit", u8, 10, 100, 100},  // %
    {214, "Settings.HeadsHeaterTimeout", i32, 0, 5, 1440},    // min
    {216, "GlueApplicationMode", &GlueApplicationMode, 0, 0, 1},
    {228, "Options.AutomaticLogout", u8, 0, 0, 1},
    {229, "Options.AutomaticLogoutTimeout", u8, 1, 10, 120},  // min
    {230, "Settings.test_level", u8, 0, 0, 1},  // 1 = the media page has its layout for service engineers
    {294, "Options.LoginRequiredToPrint", u8, 0, 0, 1},
    // The panel shows the next two settings, but the program uses neither.
    {964, "Settings.Belt.SmartBidiOffset", i32, 0, 101, 650},  // scan lines
    {965, "Settings.Belt.ShadedPassSize", i32, 0, 0, 801},     // scan lines
    {981, "Settings.Belt.WasherOverrun", i32, 0, 0, 1000},     // mm
    {983, "Settings.EndOfPrintFeeding", i32, 0, 0, 30000},     // mm
    {0, "Settings.DisablePrintjobList", u8, 0, 0, 1},
    {0, "Settings.EventLog.CreateIdlePrintJob", u8, 0, 0, 1},
    {0, "Settings.EventLog.EnableAdvancedMaintenanceLog", u8, 0, 0, 1},
    {0, "Settings.EventLog.EnableLog", u8, 0, 0, 1},
    {0, "Settings.EventLog.MinimumPauseTime", i32, 0, 20, 30000},  // s
    {0, "Settings.EventLog.RemoteModeTimeout", i32, 0, 0, 99},     // min
    {0, "Settings.EventLog.RequestPowerOffReason", u8, 0, 0, 1},
    {0, "Status.StartupRetryCount", i32, 0, 0, 1000},  // the program only sets it to 0

    // Units beside the print area
    {40, "Status.PrintStart", i32, 0, 0, 3250},      // mm
    {41, "Status.PrintWidth", i32, 10, 1800, 3250},  // mm
    {42, "Status.ElectrostaticBars.Enable", &Plotter.electrostaticBars.enable, 0, 0, 1},
    {43, "Status.ElectrostaticBars.Power", &Plotter.electrostaticBars.power, 0, 50, 100},  // %
    {45, "Status.ElectrostaticBars.Discharge", &Plotter.electrostaticBars.discharge, 0, 0, 1},
    {46, "Status.Widener", u8, 0, 0, 1},
    {48, "Status.WidenerELCentering", u8, 0, 0, 1},
    {49, "Status.WidenerSelvedgesPresent", u8, 0, 0, 1},
    {50, "PressureRoll", &Plotter.introduction.pressureRoll, 0, 0, 1},  // 1 = lowered
    {54, "Status.Extraction", u8, 0, 0, 2},                             // 0 = off
    {56, "Settings.Belt.ExtractionCompensation", i8, -100, 0, 100},     // %
    {58, "Status.Dryer", u8, 0, 0, 1},
    {59, "Settings.Belt.DryerPower", u8, 0, 50, 100},       // %
    {61, "Settings.Belt.DryerTemperature", u8, 0, 30, 50},  // °C
    {63, "Status.BeltHeater", u8, 0, 0, 1},
    {64, "Settings.Belt.HeaterPower", u8, 0, 100, 100},      // °C where the heater has a set point, else %
    {66, "Status.Washer", &Plotter.washer.status, 0, 0, 2},  // 0 = off
    {69, "Settings.Washer.WaterFlow", &Plotter.washer.waterFlow, 10, 50, 100},                          // %
    {72, "Settings.Washer.BrushSpeed", &Plotter.washer.brushSpeed, 10, 50, 100},                        // %
    {75, "Settings.Washer.BladeCleaningFrequency", &Plotter.washer.bladeCleaningFrequency, 0, 0, 300},  // m
    {79, "Status.BeltAirBlade", &Plotter.belt.airBlade, 0, 0, 1},
    {81, "Status.FeederVacuum", u8, 0, 0, 1},
    {82, "Status.Vacuum", u8, 0, 0, 1},
    {83, "Settings.VacuumPlate.Power", &Plotter.vacuum.level, 0, 0, 4},  // 0 = the lowest level of the vacuum
    {85, "Status.IR", u8, 0, 0, 1},
    {86, "Settings.Belt.IRpower", u8, 0, 30, 100},                                             // %
    {215, "Settings.Belt.StaticBarsTimeout", &Plotter.electrostaticBars.timeout, 1, 20, 255},  // s
    {979, "Settings.Belt.HeatersTimeout", i32, 0, 60, 3600},                                   // s
    {980, "Settings.Belt.WasherTimeout", &Plotter.washer.timeout, 0, 60, 3600},                // s
    {982, "Settings.Belt.PressureRollTimeout", i32, 0, 60, 3600},                              // s
    {0, "Status.PressureRollTemperatureSetpoint", u8, 0, 0, 60},                               // °C

    // The current media profile. Its values are stored in the profile's own file, not with the parameters.
    {177, "MediaWidth", &CurrentMedia.width, 0, 0, 5000},  // mm
    {178, "MediaSecondSize", &CurrentMedia.secondSize, 0, 0, 5000},
    {179, "MediaTension", &CurrentMedia.tension, 10, 50, 100, "%.0f %%"},
    {180, "UvLampPower", &CurrentMedia.uvLampPower, 0, 0, 100, "%.0f %%"},
    {182, "HeadGap", &CurrentMedia.headGap, 0, 10, 50},  // mm
    {{188, 191}, "Speed%dBidirectionalAlignment", CurrentMedia.bidirectionalAlignment, -1000, 0, 1000},
    {196, "FeedingCompensation", &CurrentMedia.feedingCompensation, -5, 0, 5},  // mm for each 300 mm
    // Each time AntiFoamFrequency metres of media are printed, the anti-foam pump runs for AntiFoamDuration
    // seconds. With 0 in one of the two it does not run.
    {204, "AntiFoamFrequency", &CurrentMedia.antiFoamFrequency, 0, 50, 200},  // m
    {205, "AntiFoamDuration", &CurrentMedia.antiFoamDuration, 0, 0, 15},      // s

    // The carriage, which is the X axis. When MinPulsesLimit and MaxPulsesLimit are equal, it has no limits.
    // "Approach" and "MinimumThreshold" are settings of the legacy motion unit, which the program only hands
    // on. No motion uses the parameter "Anticipation". Only legacy machines use the parameters for the ramps
    // of carriage and belt. A higher value stands for a gentler ramp.
    {924, "Motion.Carriage.EncoderResolution", f64, 254, 3600, 127000000},  // counts/inch
    {925, "Motion.Carriage.MaxSpeedRange", i32, 100, 511, 6000},  // rpm; levels with the legacy motion unit
    {931, "Motion.Carriage.JogSpeed", u8, 1, 20, 100},            // %
    {932, "Motion.Carriage.ReturnSpeed", u8, 1, 20, 100},         // %
    {934, "Motion.Carriage.ForwardResetSpeed", i32, 1, 50, 511},  // levels
    {935, "Motion.Carriage.ReverseResetSpeed", i32, 1, 50, 511},  // levels
    {936, "Motion.Carriage.AccelerationRamp", i32, 1, 60, 10000},
    {937, "Motion.Carriage.DecelerationRamp", i32, 1, 60, 10000},
    {938, "Motion.Carriage.Anticipation", i32, 0, 0, 1000},                                // mm
    {941, "Motion.Carriage.Approach", i32, 0, 20, 511},                                    // levels
    {942, "Motion.Carriage.MinimumThreshold", u8, 0, 10, 255},                             // levels
    {943, "Motion.Carriage.PrintingPosition", i32, -500000, 0, 1000000, "", measured},     // pulses
    {944, "Motion.Carriage.PrintingWidth", i32, 100, 1800, 3250},                          // mm
    {946, "Motion.Carriage.WipingPosition", i32, -500000, 0, 1000000, "", measured},       // pulses
    {948, "Motion.Carriage.CappingPosition", i32, -500000, 0, 1000000, "", measured},      // pulses
    {950, "Motion.Carriage.MaintenancePosition", i32, -500000, 0, 1000000, "", measured},  // pulses
    {951, "Motion.Carriage.MinPulsesLimit", i32, -500000, 0, 1000000, "", measured},       // pulses
    {952, "Motion.Carriage.MaxPulsesLimit", i32, -500000, 0, 1000000, "", measured},       // pulses
    {957, "Settings.Carriage.XOverRunMMstart", i32, 0, 0, 500},                            // mm
    {958, "Settings.Carriage.XOverRunMMend", i32, 0, 0, 500},                              // mm
    // The levels at which the carriage has its three printing speeds. CTRL_CalibrateCarriageSpeed finds them.
    {0, "Motion.Carriage.CalibratedSpeed1Forward", i32, 0, 0, 511},  // levels
    {0, "Motion.Carriage.CalibratedSpeed1Reverse", i32, 0, 0, 511},  // levels
    {0, "Motion.Carriage.CalibratedSpeed2Forward", i32, 0, 0, 511},  // levels
    {0, "Motion.Carriage.CalibratedSpeed2Reverse", i32, 0, 0, 511},  // levels
    {0, "Motion.Carriage.CalibratedSpeed3Forward", i32, 0, 0, 511},  // levels
    {0, "Motion.Carriage.CalibratedSpeed3Reverse", i32, 0, 0, 511},  // levels

    // The height of the heads, which is the Z axis. Its encoder's count grows as the heads rise. When
    // MinPulsesLimit and MaxPulsesLimit are equal, the heads have no limits. At the position "Offset" the
    // heads are 0 mm above the belt. The operator sees and types the head gap with "OffsetMM" added.
    {183, "Motion.CarriageHeight.OffsetMM", f64, 0, 0, 5},                                   // mm
    {926, "Motion.CarriageHeight.EncoderResolution", f64, 254, 1310000, 127000000},          // counts/inch
    {927, "Motion.CarriageHeight.Offset", i32, -4000000, 0, 4000000, "", measured},          // pulses
    {947, "Motion.Carriage.WipingPositionZ", i32, -4000000, 0, 4000000, "", measured},       // pulses
    {949, "Motion.Carriage.CappingPositionZ", i32, -4000000, 0, 4000000, "", measured},      // pulses
    {959, "Motion.CarriageHeight.MinPulsesLimit", i32, -4000000, 0, 4000000, "", measured},  // pulses
    {960, "Motion.CarriageHeight.MaxPulsesLimit", i32, -4000000, 0, 4000000, "", measured},  // pulses
    // The Corvina's carriage runs on a beam with a motor and a position sensor at each end. While both motors
    // run together, they stop when the sensors differ by more than MaxEncodersDelta counts.
    {0, "Motion.CarriageHeight.MaxEncodersDelta", i32, 20, 80, 300},

    // The belt, which is the Y axis. "Approach" and "MinimumThreshold" are settings of the legacy motion
    // unit, which the program only hands on. No motion uses the parameters "Anticipation" and
    // "AccelerationLimiter". "KExtraction" is a factor for the legacy extraction roll.
    {962, "Motion.Belt.EncoderResolution", f64, 254, 32570, 127000000},  // counts/inch
    {963, "Motion.Belt.MaxSpeedRange", i32, 100, 511, 6000},   // rpm; levels with the legacy motion unit
    {966, "Motion.Belt.JogSpeed", u8, 0, 10, 100},             // %
    {967, "Motion.Belt.MaxSpeed", u8, 1, 20, 100},             // %
    {968, "Motion.Belt.SlowSpeed", u8, 1, 5, 100},             // %
    {969, "Motion.Belt.AccelerationLimiter", u8, 1, 50, 100},  // %
    {970, "Motion.Belt.AccelerationRamp", i32, 1, 60, 10000},
    {971, "Motion.Belt.DecelerationRamp", i32, 1, 60, 10000},
    {972, "Motion.Belt.Anticipation", i32, 0, 0, 1000},          // mm
    {973, "Motion.Belt.MoveBackButtonOffset", i32, 0, 0, 3000},  // mm
    {974, "Motion.Belt.Approach", i32, 0, 20, 511},              // levels
    {975, "Motion.Belt.MinimumThreshold", u8, 0, 10, 255},       // levels
    {976, "Motion.Belt.SlowTorque", i32, 0, 0, 511},             // levels
    {977, "Motion.Belt.FastTorque", i32, 0, 0, 511},             // levels
    {978, "Motion.Belt.KExtraction", f32, 0, 1, 100, "%.3lf"},
    {998, "Motion.Belt.FoldSensorRes", i32, 0, 1, 65535},  // pulses/mm
    // The names of the next two parameters are swapped, and stay so because machines have stored them. The
    // "PauseOffset" belongs to the sensor that aborts a job, and the "AbortOffset" to the one that pauses it.
    {999, "Motion.Belt.FoldSensorPauseOffset", i32, 0, 0, 65535, "", measured},   // pulses
    {1000, "Motion.Belt.FoldSensorAbortOffset", i32, 0, 0, 65535, "", measured},  // pulses
    {1005, "Motion.Belt.VX3MotorLocation", u8, 0, 0, 1},                          // 0 = on the left
    {0, "Motion.Belt.FoldSensorSensibility", u8, 0, 1, 255},
    {0, "Motion.Belt.MaxJogSpeedPercent", u8, 1, 50, 100},  // %

    // The pressure roll and the widener, which is called "EL" here. On the VXK family "Kspeed" turns the
    // speed of the belt's motor into that of the roll's motor, and "AccDecReduction" corrects it. The roll's
    // range has a margin at each end. There the roll turns round, or gets another return speed.
    {1012, "Motion.PressureRoll.MaxRange", i32, -1000000, 0, 1000000, "", measured},  // pulses
    {1013, "Motion.PressureRoll.MinRange", i32, -1000000, 0, 1000000, "", measured},  // pulses
    {1014, "Motion.PressureRoll.StartMargin", i32, 1, 1000, 1000000, "", measured},   // pulses
    {1015, "Motion.PressureRoll.StopMargin", i32, 1, 1000, 1000000, "", measured},    // pulses
    {1016, "Motion.PressureRoll.Kspeed", f64, 0, 1, 100, "%.4lf"},
    {1017, "Motion.PressureRoll.ReturnSpeed", i32, 0, 100, 3000},   // rpm; levels with the legacy motion unit
    {1018, "Motion.PressureRoll.SlowSpeed", i32, 0, 50, 3000},      // rpm; levels with the legacy motion unit
    {1019, "Motion.PressureRoll.ReturnSpeedInc", i32, 1, 10, 500},  // rpm
    {1020, "Motion.PressureRoll.ReturnSpeedDec", i32, 1, 10, 500},  // rpm
    {1021, "Motion.PressureRoll.AccDecReduction", f64, 0, 1, 100, "%.4lf"},
    {1023, "Motion.EL.TensionSetpoint", f32, 0, 0, 100, "%.0lf"},  // %
    {1024, "Motion.EL.pid_kp", f32, 0, 0, 100, "%.4lf"},
    {1025, "Motion.EL.pid_ki", f32, 0, 0, 100, "%.4lf"},
    {1026, "Motion.EL.WithGrip", u8, 0, 0, 1},
    {0, "Motion.PressureRoll.PendulumSpeed", u8, 0, 10, 100},  // %

    // Unwinder, winder and feeder. The "Type" of a standard roll is 0, and that of a wide one 1. "Kp3", "Ki3"
    // and "Kff3" are the gains of a standard unwinder. With "Standstill" the drive holds a roll that stands.
    // "Unwinder1000" and "Unwinder500" are the two of a dual unwinder, named after their sizes in mm.
    {223, "Settings.Unwinder.NearEndDiameter", &Plotter.unwinder.nearEndDiameter, 0, 88, 150},  // mm
    {224, "Settings.Unwinder.TargetTorque", &Plotter.unwinder.targetTorque, 0, 20, 100, "%.0f %%"},
    {987, "Motion.Belt.WinderSpeed", &Plotter.winder.speed, 0, 20, 100},      // %
    {988, "Motion.Belt.UnwinderSpeed", &Plotter.unwinder.speed, 0, 20, 100},  // %
    {1046, "Motion.Winder.Type", u8, 0, 255, 255},                            // 255 = not chosen yet
    {1047, "Motion.Winder.Kp", f64, 0, 0.2, 100, "%.4lf"},
    {1048, "Motion.Winder.Ki", f64, 0, 0.001, 100, "%.4lf"},
    {1049, "Motion.Winder.Kff", f64, -100, -1, 100, "%.4lf"},
    {1050, "Motion.Winder.RangeMin", i32, 0, 50, 500},   // mm
    {1051, "Motion.Winder.RangeMax", i32, 0, 450, 500},  // mm
    {1052, "Motion.WinderWide.Kp", f64, 0, 0.2, 100, "%.4lf"},
    {1053, "Motion.WinderWide.Ki", f64, 0, 0.001, 100, "%.4lf"},
    {1054, "Motion.WinderWide.Kff", f64, -100, -1, 100, "%.4lf"},
    {1055, "Motion.WinderBigRoll.Kp", f64, 0, 0.2, 100, "%.4lf"},
    {1056, "Motion.WinderBigRoll.Ki", f64, 0, 0.001, 100, "%.4lf"},
    {1058, "Motion.WinderBigRoll.DiamSensDistance", i32, 1, 512, 650, "", measured},  // mm
    {1061, "Motion.Winder.Standstill", u8, 0, 0, 1},
    {1062, "Motion.Unwinder.Standstill", u8, 0, 0, 1},
    {1063, "Motion.Unwinder.Type", u8, 0, 0, 1},
    {1064, "Motion.Unwinder.Kp3", f64, 0, 0.2, 100, "%.4lf"},
    {1065, "Motion.Unwinder.Ki3", f64, 0, 0.005, 100, "%.4lf"},
    {1066, "Motion.Unwinder.Kff3", f64, 0, 1, 100, "%.4lf"},
    {1067, "Motion.Unwinder.RangeMin", i32, 0, 50, 500},   // mm
    {1068, "Motion.Unwinder.RangeMax", i32, 0, 450, 500},  // mm
    {1069, "Motion.UnwinderWide.Kp", f64, 0, 0.2, 100, "%.4lf"},
    {1070, "Motion.UnwinderWide.Ki", f64, 0, 0.005, 100, "%.4lf"},
    {1071, "Motion.UnwinderWide.Kff", f64, 0, 1, 100, "%.4lf"},
    {1072, "Motion.UnwinderBigRoll.Kp", f64, 0, 0.2, 100, "%.4lf"},
    {1073, "Motion.UnwinderBigRoll.Ki", f64, 0, 0.005, 100, "%.4lf"},
    {1074, "Motion.UnwinderBigRoll.Kff", f64, 0, 1, 100, "%.4lf"},
    {1075, "Motion.UnwinderBigRoll.DiamSensDistance", i32, 1, 512, 650, "", measured},  // mm
    {1077, "Motion.Unwinder1000.DiamSensDistance", i32, 1, 512, 650, "", measured},     // mm
    {1078, "Motion.Unwinder500.DiamSensDistance", i32, 1, 512, 650, "", measured},      // mm
    {1083, "Motion.Feeder.Kp", f64, 0, 0.2, 100, "%.4lf"},
    {1084, "Motion.Feeder.Ki", f64, 0, 0.001, 100, "%.4lf"},
    {0, "Motion.ExtUnwinder.TorqueTimeout", i32, 0, 5000, 600000},  // ms
    {0, "Motion.ExtUnwinder.pid_kff", f64, -100, 1, 100, "%.4lf"},
    {0, "Motion.ExtUnwinder.pid_ki", f64, -100, 0, 100, "%.4lf"},
    {0, "Motion.ExtUnwinder.pid_kp", f64, -100, -1.35, 100, "%.4lf"},
    {0, "Motion.ExtWinder.TorqueTimeout", i32, 0, 5000, 600000},  // ms
    {0, "Motion.ExtWinder.pid_kff", f64, -100, -1, 100, "%.4lf"},
    {0, "Motion.ExtWinder.pid_ki", f64, -100, 0, 100, "%.4lf"},
    {0, "Motion.ExtWinder.pid_kp", f64, -100, -1, 100, "%.4lf"},
    {0, "Motion.Winder.MaxAllowedDiameter", i32, 70, 500, 1100},  // mm
    {0, "Motion.WinderBigRoll.Kff", f64, 0, 1, 100, "%.4lf"},
    {0, "NVram.ExtUnwinderRollDirection", &Plotter.extUnwinder.rollDirection, -1, 0, 1},  // 0 = not learned
    {0, "NVram.ExtWinderRollDirection", &Plotter.extWinder.rollDirection, -1, 0, 1},      // 0 = not learned
    {0, "NVram.UnwinderRollDirection", &Plotter.unwinder.rollDirection, -1, 0, 1},        // 0 = not learned
    {0, "NVram.WinderRollDirection", &Plotter.winder.rollDirection, -1, 0, 1},            // 0 = not learned
    {0, "NVram.WinderSelector", &Plotter.winder.selector, 1, 1, 2},  // 1 = winder, 2 = front winder
    {0, "Settings.Unwinder.MaxTargetTorque", &Plotter.unwinder.maxTargetTorque, 0, 16, 100, "%.0lf"},  // %

    // The wiper. Its speeds are in the measure of the wiper's board.
    {1034, "Motion.Wiper.StartPos", &Plotter.wiper.startPos, -100000, 0, 100000, "", measured},  // pulses
    {1035, "Motion.Wiper.EndPos", &Plotter.wiper.endPos, -100000, 0, 100000, "", measured},      // pulses
    {1036, "Motion.Wiper.DownPos", &Plotter.wiper.downPos, -100000, 0, 100000, "", measured},    // pulses
    {0, "Motion.Wiper.ToDownSpeed", &Plotter.wiper.toDownSpeed, 1, 1300, 6000},
    {0, "Motion.Wiper.ToEndSpeed", &Plotter.wiper.toEndSpeed, 1, 1300, 6000},
    {0, "Motion.Wiper.ToStartSpeed", &Plotter.wiper.toStartSpeed, 1, 1300, 6000},

    // Cleaning of the heads
    {{132, 139}, "Color%dManualCleaning", u8, 0, 0, 1},  // 1 = selected for the next cleaning
    {141, "AutoCleaningInterval", i16, 1, 5, 5000},      // m of media between automatic cleanings
    {{142, 149}, "Color%dAutoCleaning", u8, 0, 0, 1},    // 1 = automatic cleanings clean the colour
    {151, "CappingPumps", u8, 0, 0, 1},
    {1086, "InkSupply.Cleaning.PreOpDelay", u8, 0, 1, 30},            // s
    {1087, "InkSupply.Cleaning.CleaningTime", u8, 0, 3, 30},          // s
    {1088, "InkSupply.Cleaning.StrongPurgeTime1", u8, 0, 3, 30},      // s
    {1089, "InkSupply.Cleaning.StrongPurgeTime2", u8, 0, 2, 30},      // s
    {1090, "InkSupply.Cleaning.SoftCleaningTime", u8, 3, 6, 30},      // s
    {1091, "InkSupply.Cleaning.CappingPumpsTimer", u8, 0, 0, 255},    // s
    {1092, "InkSupply.Cleaning.WipingDelay3", u8, 0, 3, 255},         // s
    {1093, "InkSupply.Cleaning.SoftCleanInkUsage", f32, 0, 1, 30},    // ml
    {1094, "InkSupply.Cleaning.CleanigInkUsage", f32, 0, 3, 30},      // ml
    {1095, "InkSupply.Cleaning.StrongPurgeInkUsage", f32, 0, 5, 30},  // ml
    {1097, "InkSupply.Cleaning.CarriageShake", u8, 0, 0, 1},
    {1098, "InkSupply.Cleaning.Load2TankDuringPurge", u8, 0, 0, 1},
    {1099, "InkSupply.Cleaning.RestoreNegPresBeforeWiping", u8, 0, 0, 1},
    {1100, "InkSupply.Cleaning.OpenAllVIAfterWiping", u8, 0, 0, 1},  // VI = the valves at the heads' inlets
    {0, "HeadsLayout.ForceMirroredWiping", u8, 0, 0, 1},
    {0, "Settings.Carriage.CleaningHeight", i32, 0, 0, 50},  // mm

    // Ink supply
    {{260, 267}, "Color%dDisabled", u8, 0, 0, 1},
    {268, "InkSet.EnableDualCMYKmode", u8, 0, 2, 2},  // the panel shows this setting, but nothing uses it
    {1102, "Motion.Carriage.InkTanksHeight", u8, 0, 0, 255, "%.0f cm"},
    {1103, "EnteredPressure", i32, -150, 0, 150},  // mbar; typed to calibrate the pressure sensor
    {{1108, 1115}, "InkSupply.Color%d.DisableInkLoading", u8, 0, 1, 1},
    {{1172, 1179}, "InkSupply.Color%d.TargetMeniscus", i16, 0, 0, 25000},                        // mbar
    {{1180, 1187}, "InkSupply.Color%d.NegPressFeedbackOffset", i8, -120, 0, 120, "", measured},  // mbar
    {{1188, 1195}, "InkSupply.Color%d.TargetTemperature", f32, 0, 32, 55},                       // °C
    {1257, "InkSupply.PMU.NegativePressureMin", i16, 500, 780, 800, "-%.0lf"},                   // mbar
    {1259, "InkSupply.PMU.NegativePressureMax", i16, 600, 850, 920, "-%.0lf"},                   // mbar
    {1260, "InkSupply.PMU.PositivePressureMin", i16, 5000, 5400, 5600},                          // mbar
    {1262, "InkSupply.PMU.PositivePressureMax", i16, 5000, 5800, 5800},                          // mbar
    {1281, "InkSupply.PMU.pwm_factor", &Plotter.inkSupply.pwmFactor, 0, 16, 255},
    {1290, "InkSupply.Spitting.globalEnabled", u8, 0, 1, 1},
    {1291, "InkSupply.Spitting.OnIdleEnable", u8, 0, 1, 1},
    {1292, "InkSupply.Spitting.OnIdleFreq", i32, 30, 60, 3600},  // s
    {1293, "InkSupply.Spitting.OnIdleCount", i32, 10, 20, 65535},
    {1294, "InkSupply.Spitting.OnIdleDot", i32, 1, 2, 4},
    {1296, "InkSupply.Spitting.OnPrintEnable", u8, 0, 1, 1},
    {1297, "InkSupply.Spitting.OnPrintSpace", f32, 0.1, 5, 500},  // m
    {1298, "InkSupply.Spitting.OnPrintCount", i32, 10, 20, 65535},
    {1299, "InkSupply.Spitting.OnPrintDot", i32, 1, 2, 4},
    {1300, "InkSupply.Spitting.OnPrintPowerCount", i32, 0, 0, 65535},  // passed on to the head controllers
    {1301, "InkSupply.OnIdleCleaning.Enable", u8, 0, 0, 1},
    {1302, "InkSupply.OnIdleCleaning.Freq", i32, 5, 30, 1440},  // min
    {1303, "InkSupply.Recirculation.Enable", &Plotter.inkSupply.recirculationOnIdle, 0, 0, 1},
    {1304, "InkSupply.Recirculation.OnIdleFreq", i32, 1, 60, 600},         // min
    {1305, "InkSupply.Recirculation.OnIdleDuration", i32, 30, 300, 3000},  // s
    {1308, "InkSupply.Recirculation.Installed", u8, 0, 0, 1},
    {0, "InkSupply.MaxTempWarning", u8, 0, 50, 100},                          // °C
    {0, "InkSupply.PMU.Calib_InputMbarValue", i32, 0, 0, 100, "", measured},  // mbar
    {0, "InkSupply.PMU.Calib_ReadRawValue", i32, 0, 0, 10000, "", measured},
    {0, "InkSupply.Recirculation.OnIdleDurationOFF", i32, 0, 3, 600},  // s
    {0, "InkSupply.Recirculation.OnIdleDurationON", i32, 1, 2, 600},   // s
    {0, "InkSupply.TempSensorRangeMax", u8, 1, 100, 255},              // °C

    // Heads
    {299, "HeadsLayout.NumberOfColors", &InkChannelCount, 1, 8, 8},
    {300, "HeadsLayout.HeadsPerColor", &HeadRowCount, 1, 1, 8},  // rows of heads
    {301, "MaxHeadRows", i32, 1, 1, 8},                          // rows that the model has room for
    {302, "HeadsLayout.NumberOfHeads", u8, 1, 1, 2},             // sets of heads; each set prints all colours
    // The panel shows these two settings under "Nozzle activation", beside the choices "Fire6Density" and
    // "Fire6Pulses". Only "Fire6Pulses" goes to the heads, and nothing uses the other three.
    {307, "HeadsLayout.Fire6Interval", i32, 0, 256, 65000},
    {308, "HeadsLayout.Fire6Duration", i32, 1, 1, 1000},
    {{312, 375}, "HeadsLayout.Color%dRow%d.Port", u8, 0, 0, 100},      // 10 * controller + port, 0 = no head
    {{376, 439}, "HeadsLayout.Color%dRow%d.Offset", i16, 0, 0, 1000},  // mm
    {441, "TestStepBack", i32, 0, 0, 8},  // how many advances the media goes back before a test print
    {461, "HeadsAlignment.EnableReverseAlignment", u8, 0, 0, 1},
    // The next two are in the head controllers' own unit.
    {{465, 528}, "HeadsAlignment.Color%dRow%d.ForwardAlignment", i16, -500, 0, 500},
    {{529, 592}, "HeadsAlignment.Color%dRow%d.ReverseAlignment", i16, -500, 0, 500},
    {{598, 661}, "Color%dRow%dVoltageOffset", f32, -10, 0, 10},  // V, added to the voltage of the head
    {{662, 917}, "Color%dRow%dTrim%d", f32, 20, 0, 24},          // V, four for each head; 0 = not set yet
    {1348, "Status.BoardsPower", u8, 0, 1, 1},
    {1351, "Status.HeadsPower", i8, -1, -1, 1},  // -1 = not set yet

    // Test prints. The values of TestDotSize, TestPrintMode and TestDirection are indexes into lists of
    // texts, which PRINT_InitPrintModes makes after the parameters are loaded.
    {{1310, 1317}, "Color%dTestPrint", u8, 0, 0, 1},  // 1 = test prints use the colour
    {1327, "TestDotSize", u8, 0, 0, 16},
    {1334, "TestPrintMode", u8, 0, 0, 100},
    {1335, "TestDirection", u8, 0, 1, 3},
    {1336, "TestWidth", i32, 50, 1500, 3200},            // mm
    {1337, "TestLength", i32, 50, 1000000, 1000000000},  // mm
    {1338, "TestWithoutFeeding", u8, 0, 0, 1},
    {1343, "Status.Test.FeedStepMM", f32, 0, 50, 870},  // mm

    // Fields and switches of the diagnostics pages
    {1354, "XPosition", i32, -400000, 0, 4000000},         // pulses
    {1362, "ZPosition", i32, -2000000, 0, 1500000},        // pulses
    {1377, "YPosition", i32, -2000000000, 0, 2000000000},  // pulses
    {1383, "WinderOn", u8, 0, 0, 1},
    {1388, "UnwinderOn", u8, 0, 0, 1},
    {1393, "FeederOn", u8, 0, 0, 1},
    {1398, "FrontWinderOn", u8, 0, 0, 1},
    {1401, "PressureRollPosition", i32, -2000000000, 0, 2000000000},  // pulses
    {1410, "KeepCappingOpen", u8, 0, 0, 1},
    {1411, "CappingWater", u8, 0, 0, 1},
    {1429, "WasherWater1", &Plotter.washer.water1, 0, 0, 1},
    {1430, "WasherWater2", &Plotter.washer.water2, 0, 0, 1},
    {1433, "WasherBrushes", &Plotter.washer.brushes, 0, 0, 1},
    {1440, "AntiFoamPump", &Plotter.washer.antiFoamPump, 0, 0, 1},
    {1444, "RedBeacon", u8, 0, 0, 1},
    {1445, "YellowBeacon", u8, 0, 0, 1},
    {1459, "SpareSwitch", u8, 0, 0, 1},

    // What this machine is fitted with
    {74, "Options.WasherMovingBlade", u8, 0, 0, 1},
    {78, "Options.BeltAirBlade", u8, 0, 0, 1},
    {80, "Options.SafetyPLCvers", u8, 0, 1, 7},  // the safety controller's version; 0 = no cover is watched
    {919, "Options.InkDustExauster", u8, 0, 0, 1},
    {989, "Options.ExternalUnitCheck", u8, 0, 0, 1},
    {990, "Options.EnableMovingRoll", u8, 0, 0, 1},
    {991, "Options.PressureRoll", u8, 0, 0, 1},
    {992, "Options.EnableWidener", u8, 0, 0, 2},  // 2 = with grip
    {993, "Options.EnableDryer", u8, 0, 0, 7},    // the kind of dryer, 0 = none
    {994, "Options.EnableExtraction", u8, 0, 0, 1},
    {995, "Options.EnableBeltHeater", u8, 0, 0, 1},
    {996, "Options.EnableStaticBars", u8, 0, 0, 1},
    {997, "Options.EnableIRlamps", u8, 0, 0, 1},
    {1003, "Options.StaticDischargeBar", u8, 0, 0, 1},
    {1004, "Options.ExtractionTimeout", i32, 0, 0, 3600},  // s
    {1007, "Options.EnableTUVAltRestore", u8, 0, 0, 1},    // 1 = with a halt key and a restore key
    // The unwinder and the winder that can stand beside the machine: 0 = none, 1 = runs by itself, 2 = the
    // program runs its drive, 3 = runs by itself, and the program tells it how the media moves.
    {1008, "Options.ExternalUnwinderType", u8, 0, 0, 3},
    {1009, "Options.ExternalWinderType", u8, 0, 0, 3},
    {1011, "Options.MovingRollHeater", u8, 0, 0, 1},
    {1060, "Options.ExternalFeeder", u8, 0, 0, 1},
    {0, "Options.AllowDisableWasherWhilePrinting", u8, 0, 0, 1},
    {0, "Options.EnableExternalDryer", u8, 0, 0, 1},

    // Field devices that the machine connects to
    {1462, "Devices.Enable.Carriage_IOB183", u8, 0, 1, 1},
    {1463, "Devices.Enable.PMU_ISS_IOB184", u8, 0, 1, 1},
    {1464, "Devices.Enable.Wiper", u8, 0, 1, 1},
    {1465, "Devices.Enable.IOmodule", u8, 0, 1, 1},
    {1466, "Devices.Enable.Xaxis", u8, 0, 1, 1},
    {1467, "Devices.Enable.Yaxis", u8, 0, 1, 1},
    {1468, "Devices.Enable.Zaxis", u8, 0, 1, 1},
    {1469, "Devices.Enable.Unwinder", u8, 0, 1, 1},
    {1470, "Devices.Enable.Winder", u8, 0, 1, 1},
    {1471, "Devices.Enable.Feeder", u8, 0, 0, 1},
    {1472, "Devices.Enable.FrontWinder", u8, 0, 0, 1},
    {1473, "Devices.Enable.Washer", u8, 0, 1, 1},
    {1474, "Devices.Enable.MovingRoll", u8, 0, 1, 1},
    {1475, "Devices.Enable.Keypad", u8, 0, 1, 1},
    {1478, "Devices.Enable.CarriageTankHeater1", u8, 0, 1, 1},
    {1479, "Devices.Enable.CarriageTankHeater2", u8, 0, 1, 1},
    {1480, "Devices.Enable.FoldSensors", u8, 0, 1, 1},
    {1481, "Devices.Enable.SafetyPLC", u8, 0, 1, 1},
    {0, "Devices.Debug.IgnoreWarnings", u8, 0, 0, 1},
    {0, "Devices.Enable.PowerControl", u8, 0, 0, 1},
};

// The texts that some of the parameters below offer. A choice is stored by its place in the list, so
// `modelNames` has the order of MachineModel, and `inkColours` that of inkColourTable.
inline constexpr const char* modelNames =
    "VXK|ZO6|VXK2|VXKevo|VX5evo|ZO6evo|ZE7|VX4|VX3|VX4x|VX4'16|VX4evo'17|Corvina|VXK'20|VX3evo";
inline constexpr const char* tenths = "10 %|20 %|30 %|40 %|50 %|60 %|70 %|80 %|90 %|100 %";
inline constexpr const char* bladeCleanings =
    "<Never>|<Every 50 meters>|<Every 100 meters>|<Every 150 meters>|<Every 200 meters>|<Every 250 meters>|"
    "<Every 300 meters>";
inline constexpr const char* automaticCleanings =
    "<Automatic cleaning disabled>|<Enable soft cleaning>|<Enable cleaning>|<Enable ink recirculation>";
inline constexpr const char* infoPanes = "<None>|<Date/Time>|<Environment>|<Receiving buffer>";
inline constexpr const char* inkColours =
    "<Unused>|<Black>|<Grey>|<Red>|<Orange>|<Golden Yellow>|<Yellow>|<Green>|<Cyan>|<Blue>|<Violet>|"
    "<Magenta>|<White>|<Transparent>|<Light Grey>|<Light Red>|<Light Orange>|<Light Yellow>|<Light Green>|"
    "<Light Cyan>|<Light Blue>|<Light Violet>|<Light Magenta>|<Rhodamine>|<Flavine>";
inline constexpr const char* testColours = "Color 1|Color 2|Color 3|Color 4|Color 5|Color 6|Color 7|Color 8";
inline constexpr const char* carriageTargets =
    "Maintenance|Start|Capping|Wiper 1|Wiper 2|Wiper 3|Wiper 4|Wiper 5|Wiper 6|Wiper 7|Wiper 8";

inline constexpr ChoiceRow choiceRows[] = {
    {6, "Settings.Simulator.Model", 0, modelNames},
    // The next three are lists on the panel. A choice there sets the washer's "Settings.Washer.WaterFlow",
    // "BrushSpeed" or "BladeCleaningFrequency".
    {70, "WaterFlowChoice", 4, tenths},
    {73, "BrushSpeedChoice", 4, tenths},
    {76, "BladeCleaningChoice", 0, bladeCleanings},
    {140, "AutoCleaning", 0, automaticCleanings},
    {181, "UvLamps", 0, "<Single>|<Double>", &CurrentMedia.uvLamps},
    {217, "InkComputation", 1, "<Disabled>|<Enabled>"},  // 1 = the ink that each job uses is counted
    {218, "Settings.LeftInfoPane", 2, infoPanes},
    // Of the next setting's choices only "<Date/Time>" has an effect: it shows the media counter.
    {219, "Settings.ShowMediaCounter", 0, infoPanes},
    {{252, 259}, "InkSet.Color%d.ColorIndex", 0, inkColours, InkChannelColour},
    {309, "HeadsLayout.Fire6Density", 0, "100%|75%|50%|25%|0%"},
    {310, "HeadsLayout.Fire6Pulses", 0, "Default|1|2|3|4"},
    // Chooses whether the page "Heads alignment" shows the alignment for passes forward or in reverse.
    {460, "ShownAlignment", 0, "Forward|Reverse"},
    {597, "VoltageTestColor", 0, testColours},
    {920, "Settings.Enable.InkDustExauster", 0, "<Disabled>|<Enabled>"},
    {1045, "Options.BuiltinWinderUnwinder", 0, "Standard|Big roll|Dual Unwinder"},
    {1096, "InkSupply.Cleaning.CappingType", 0, "Revision 1.0|Revision 1.5|Revision 2.0"},
    {1106, "InkSupply.VacuumType", 0, "Venturi|Pump"},
    {1107, "InkSupply.NumberOftanks", 0, "8 tanks|4 tanks", &Plotter.inkSupply.numberOfTanks},
    {1361, "XTarget", 0, carriageTargets},
    {1423, "WiperTarget", 0, "Down|Start|End"},
    {1461, "Devices.Enable.Navigo", 0, "Direct|Navigo"},
};

inline constexpr TextRow textRows[] = {
    {173, "Status.CurrentMediaName", "Default"},
    {174, "Status.CurrentMediaCode", ""},
    {232, "Settings.LanguageString", "<English>"},
    {233, "Settings.PrinterName", "", "%s", R"(|\"!£$%&/?^'*§:,;<>)"},
    {234, "Settings.Network.Address", "192.168.4.101", "%N"},
    {235, "Settings.Network.SubNetMask", "255.255.255.0", "%N"},
    {236, "Settings.Network.Gateway", "", "%N"},
    {237, "ClockDate", "", "%D"},  // the operator types a date here to set the clock
    {238, "ClockTime", "", "%T"},  // the operator types a time here to set the clock
    {239, "Settings.Skin", "Default", "%s", "", "Default|Modern"},
    {{244, 251}, "InkSet.Color%d.InkWaveform", "", "%s", "", "", InkChannelWaveform},
    {{269, 276}, "InkSet.Color%d.InkPartNumber", "", "%s", "", "", InkChannelPartNumber},
};

}  // namespace catalogue
