#pragma once

#include "model/codes/dryer_controls.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "pages/kit/control_id.h"

// The controls of the operator's pages, in the order of their ids. All pages share one set of ids, which are
// the numbers from 1 to 2047. An id has three meanings: the place of the control's widget in the panel, the
// command that the control gives, and the parameter that the control shows. Other programs and layout files
// know the controls by these ids and names, so neither may change. A field that only shows a parameter needs
// no line in this file, because its id is ParmId("NAME").
//
// A new control takes the id `firstFreeControl`. Whoever adds the control then raises this number to the next
// free id. The build fails when the control has the id of another control, of a parameter or of a machine's
// key (control_ids.cpp). A touch of the control would otherwise also do what the other one does. If a control
// is meant to have such an id, its line names the other one: ID_…, ParmId("…") or key…. The ids dryer… belong
// to controls that also exist in the dryer's own program.
inline constexpr int firstFreeControl = 1780;

/// What a line of this file defines. The checks in control_ids.cpp look at that.
struct ControlLine {
  ControlRange ids = 0;
  std::string_view source{};  ///< the text of the id, such as "ID_TEXT1[1]"
};
/// What the line with the number `line` of this file defines. Empty for a line that defines no control.
template <int line>
inline constexpr ControlLine controlLine;

/// Defines a control, whose name in layout files is `name` too.
#define CONTROL(name, id)                        \
  inline constexpr ControlId name = {id, #name}; \
  template <>                                    \
  inline constexpr ControlLine controlLine<__LINE__> = {name, #id}
/// Defines a run of `count` controls, such as ID_INK1. In layout files ID_INK1[0], ID_INK1[1] and so on all
/// have the name "ID_INK1+i", which ends in `suffix`. This suffix is only a text, and is never calculated.
/// The id behind the name tells the controls apart.
#define CONTROL_RUN(name, id, count, suffix)                             \
  inline constexpr ControlRun name = {{id, #name}, count, #name suffix}; \
  template <>                                                            \
  inline constexpr ControlLine controlLine<__LINE__> = {name, #id}

// The controls of the start-up page and of the operating pages. ID_LOCAL is the button "pause", and ID_REMOTE
// the button "play". ID_TEST_LOCAL and ID_TEST_REMOTE are the same two buttons on the page of a test print.
CONTROL(ID_INITIALIZE, dryerInitialize);
CONTROL(ID_ENTER_MAINTENANCE, 2);
CONTROL(ID_EMERGENCY, 3);
CONTROL(ID_FLEXILINE_TEACH, 4);
CONTROL(ID_INIT_STATUS, 5);
CONTROL(ID_MODEL, ParmId("Settings.Simulator.Model"));
CONTROL(ID_EXIT_MAINTENANCE, 7);
CONTROL(ID_KEYPAD_MOVING_ROLL_JOG_FWD, keyMovingRollForward);
CONTROL(ID_KEYPAD_MOVING_ROLL_JOG_REV, keyMovingRollReverse);
CONTROL(ID_LOCAL, 18);
CONTROL(ID_TEST_LOCAL, 19);
CONTROL(ID_REMOTE, 20);
CONTROL(ID_TEST_REMOTE, 21);
CONTROL(ID_ABORTPRINT, 22);
CONTROL(ID_STANDBY, 23);
CONTROL(ID_POWEROFF, 24);
CONTROL(ID_TESTDRAW, 25);
CONTROL(ID_HOME, 26);
CONTROL(ID_CAPPING, 28);
CONTROL(ID_BELT_MOVE_BACK, 29);
CONTROL(ID_CLOSE_REMOTE_PANEL, dryerHidePanel);
CONTROL(ID_PAUSE_AND_PARK, keyPauseAndPark);
CONTROL(ID_PRINTSTART, ParmId("Status.PrintStart"));
CONTROL(ID_PRINTWIDTH, ParmId("Status.PrintWidth"));

// The controls of the units beside the belt, which the operator switches on the operating pages.
CONTROL(ID_STATIC_BARS, ParmId("Status.ElectrostaticBars.Enable"));
CONTROL(ID_STATIC_BARS_POWER_BUTTON, 44);
CONTROL(ID_STATIC_BARS_DISCHARGE, ParmId("Status.ElectrostaticBars.Discharge"));
CONTROL(ID_WIDENER, ParmId("Status.Widener"));
CONTROL(ID_STATIC_BAR_WIDENER_GRIP, 47);
CONTROL(ID_STATIC_BAR_EL_SELVEDGES, ParmId("Status.WidenerELCentering"));
CONTROL(ID_PRESSURE_ROLL, ParmId("PressureRoll"));
CONTROL(ID_PRESSURE_ROLL_MODE, 51);
CONTROL(ID_PRESSURE_ROLL_HEATER, 52);
CONTROL(ID_EXTRACTION, ParmId("Status.Extraction"));
CONTROL(ID_EXTRACTION_COMPENSATION_BUTTON, 57);
CONTROL(ID_DRYER, ParmId("Status.Dryer"));
CONTROL(ID_DRYER_POWER_BUTTON, 60);
CONTROL(ID_DRYER_TEMPERATURE_BUTTON, 62);
CONTROL(ID_BELT_HEATER, ParmId("Status.BeltHeater"));
CONTROL(ID_BELT_HEATER_POWER_BUTTON, 65);
CONTROL(ID_WASHER, ParmId("Status.Washer"));
CONTROL(ID_WASHER_OPTIONS, 67);
CONTROL(ID_ANTIFOAM, 68);
CONTROL(ID_WASHER_WATER_FLOW_LIST, ParmId("WaterFlowChoice"));
CONTROL(ID_WASHER_WATER_FLOW_BUTTON, 71);
CONTROL(ID_WASHER_BRUSH_SPEED_LIST, ParmId("BrushSpeedChoice"));
CONTROL(ID_WASHER_BLADE_CLEANING_LIST, ParmId("BladeCleaningChoice"));
CONTROL(ID_WASHER_BLADE_CLEAN_NOW, 77);
CONTROL(ID_BELT_AIR_BLADE, ParmId("Status.BeltAirBlade"));
CONTROL(ID_EXTERNAL_FEEDER, ParmId("Status.FeederVacuum"));
CONTROL(ID_VACUUM, ParmId("Status.Vacuum"));
CONTROL(ID_VACUUM_PLATE_POWER_BUTTON, 84);
CONTROL(ID_IR_MODULE, ParmId("Status.IR"));
CONTROL(ID_IR_POWER_BUTTON, 87);

// The texts and pictures of the operating pages, and the buttons that feed the media. ID_ENV_… show the
// temperature (T) and humidity (H) of the room. ID_INK1 are pictures of drops, one for each ink, on the
// operating pages. ID_COLOR1 are such drops on the ink pages.
CONTROL(ID_STATUS, 88);
CONTROL(ID_JOBNAME, 89);
CONTROL(ID_PRINTMODE, 90);
CONTROL(ID_METERS, 91);
CONTROL(ID_SPEED, 92);
CONTROL(ID_MEDIA_COUNTER, 93);
CONTROL(ID_MEDIAINFO, 95);
CONTROL(ID_FABRIC_END, 96);
CONTROL(ID_FABRIC_DROP, 97);
CONTROL(ID_SPEED_LIMIT_MSG, 98);
CONTROL(ID_ENV_T_ICON, 99);
CONTROL(ID_ENV_T_TEXT, 100);
CONTROL(ID_ENV_H_ICON, 101);
CONTROL(ID_ENV_H_TEXT, 102);
CONTROL(ID_MEDIA_FEED_FWD, keyMediaForward);
CONTROL(ID_MEDIA_FEED_REV, keyMediaReverse);
CONTROL(ID_MEDIA_FEED_SPEED_MORE, 106);
CONTROL(ID_MEDIA_FEED_SPEED_LESS, 107);
CONTROL(ID_MEDIA_COMP_MORE, 108);
CONTROL(ID_MEDIA_COMP_LESS, 109);
CONTROL(ID_LOCALMODEPAGE, 110);
CONTROL_RUN(ID_INK1, 111, 8, "+i");
CONTROL_RUN(ID_COLOR1, 119, 8, "+c");

// The controls for the cleaning of the heads.
CONTROL(ID_CLEANING, 127);
CONTROL(ID_HEAD_STRONG_PURGE, 128);
CONTROL(ID_HEAD_CLEANING, 129);
CONTROL(ID_HEAD_CLEANING_SOFT, 130);
CONTROL(ID_HEAD_CLEANING_SOFT_2, 131);
CONTROL_RUN(ID_CLEANCOLOR1, ParmId("Color%dManualCleaning"), 8, "+i");
CONTROL(ID_AUTOCLEANTYPE, ParmId("AutoCleaning"));
CONTROL(ID_AUTOCLEANFREQUENCY, ParmId("AutoCleaningInterval"));
CONTROL_RUN(ID_AUTOCLEANCOLOR1, ParmId("Color%dAutoCleaning"), 8, "+i");
CONTROL(ID_CARRIAGE_MAINTENANCE, 150);
CONTROL(ID_CAPPING_PUMPS, ParmId("CappingPumps"));
CONTROL(ID_BACK_FROM_CLEANING, 152);

// The controls of the information pages.
CONTROL(ID_INFO, 154);
CONTROL(ID_ENVHISTORY, 155);
CONTROL(ID_PRINTEDJOBS, 156);
CONTROL(ID_SCROLL, 157);
CONTROL(ID_FIRMWARE, 158);
CONTROL(ID_SOFTWAREUPDATE, 159);
CONTROL(ID_PARAMETERS_BACKUP, 160);
CONTROL(ID_PARAMETERS_RESTORE, 161);
CONTROL(ID_INSTALL_WAVEFORM, 162);
CONTROL(ID_SERIAL_NUMBER, 163);
CONTROL(ID_INST_DATE, 164);
CONTROL(ID_ORDER_NUMBER, 165);
CONTROL(ID_POWER_CYCLES, 166);
CONTROL(ID_POWERON_TIME, 167);
CONTROL(ID_CAPPING_MOTION, 168);
CONTROL(ID_CARRIAGE_SCANS, 169);
CONTROL(ID_PRINTED_METERS, 170);
CONTROL(ID_INSTALLED_HEADS, 171);

// The controls for the media, and for how the machine prints on them.
CONTROL(ID_ENTER_MENU_MEDIA, 172);
CONTROL(ID_MEDIANAME, ParmId("Status.CurrentMediaName"));
CONTROL(ID_MEDIACODE, ParmId("Status.CurrentMediaCode"));
CONTROL(ID_ADDMEDIA, 175);
CONTROL(ID_DELMEDIA, 176);
CONTROL(ID_MEDIA_WIDTH, ParmId("MediaWidth"));
CONTROL(ID_MEDIA_TENSION, ParmId("MediaTension"));
CONTROL(ID_UV_LAMPS_POWER, ParmId("UvLampPower"));
CONTROL(ID_UV_BOTH_LAMPS, ParmId("UvLamps"));
CONTROL(ID_HEAD_HEIGHT, ParmId("HeadGap"));
CONTROL(ID_HEADS_UP, 184);
CONTROL(ID_HEADS_DOWN, 185);
CONTROL(ID_HEADS_UP_01, 186);
CONTROL(ID_HEADS_DOWN_01, 187);
CONTROL_RUN(ID_BIDIR1, ParmId("Speed%dBidirectionalAlignment"), 4, "+i");
CONTROL(ID_BIDIR3, ID_BIDIR1[2]);
CONTROL(ID_FEEDING_COMP, ParmId("FeedingCompensation"));
CONTROL(ID_FEEDING_COMP_TEXT, 197);
CONTROL(ID_FEEDING_COMP_TEST, 198);
CONTROL(ID_ANTIFOAM_TEXT1, 201);
CONTROL(ID_ANTIFOAM_TEXT2, 202);
CONTROL(ID_ANTIFOAM_TEXT3, 203);
CONTROL(ID_ANTIFOAM_FREQUENCY, ParmId("AntiFoamFrequency"));
CONTROL(ID_ANTIFOAM_DURATION, ParmId("AntiFoamDuration"));
CONTROL(ID_SAVEMEDIA, 206);
CONTROL(ID_HEAD_HEIGHT_CHECK, 207);
CONTROL(ID_FEEDING_SHEET_FWD, 208);
CONTROL(ID_FEEDING_SHEET_BCK, 209);

// The controls for the settings.
CONTROL(ID_SETUP, 210);
CONTROL(ID_SETTINGS, 211);
CONTROL(ID_ACTIVEHEADSROWS, ParmId("Settings.ActiveHeadsRows"));
CONTROL(ID_SPEED_LIMIT, ParmId("Settings.Carriage.SpeedLimit"));
CONTROL(ID_HEADS_HEATER_TIMEOUT, ParmId("Settings.HeadsHeaterTimeout"));
CONTROL(ID_STATIC_BARS_TIMEOUT, ParmId("Settings.Belt.StaticBarsTimeout"));
CONTROL(ID_GLUE_APPLICATION_MODE, ParmId("GlueApplicationMode"));
CONTROL(ID_INK_COMPUTATION, ParmId("InkComputation"));
CONTROL(ID_LEFT_INFO_PANE, ParmId("Settings.LeftInfoPane"));
CONTROL(ID_RIGHT_INFO_PANE, ParmId("Settings.ShowMediaCounter"));
CONTROL(ID_NEAR_END_DIAMETER, ParmId("Settings.Unwinder.NearEndDiameter"));
CONTROL(ID_UNWINDER_TORQUE, ParmId("Settings.Unwinder.TargetTorque"));
CONTROL(ID_AUTOMATIC_LOGOUT, ParmId("Options.AutomaticLogout"));
CONTROL(ID_AUTOMATIC_LOGOUT_TIMEOUT, ParmId("Options.AutomaticLogoutTimeout"));
CONTROL(ID_SYSTEM_SETTINGS, 231);
CONTROL(ID_LANGUAGE, ParmId("Settings.LanguageString"));
CONTROL(ID_PRINTERNAME, ParmId("Settings.PrinterName"));
CONTROL(ID_IPADDRESS, ParmId("Settings.Network.Address"));
CONTROL(ID_NETMASK, ParmId("Settings.Network.SubNetMask"));
CONTROL(ID_GATEWAY, ParmId("Settings.Network.Gateway"));
CONTROL(ID_DATE, ParmId("ClockDate"));
CONTROL(ID_TIME, ParmId("ClockTime"));
CONTROL(ID_SKIN, ParmId("Settings.Skin"));
CONTROL(ID_CALORX_SHOW_PANEL, dryerShowPanel);
CONTROL(ID_CALORX_EXIT, dryerExit);
CONTROL(ID_INKSET, 243);
CONTROL_RUN(ID_INKWAVEFORM1, ParmId("InkSet.Color%d.InkWaveform"), 8, "+c");
CONTROL_RUN(ID_INKCOLOR1, ParmId("InkSet.Color%d.ColorIndex"), 8, "+c");
CONTROL_RUN(ID_DISABLE_INK1, ParmId("Color%dDisabled"), 8, "+c");
CONTROL(ID_ENABLE_DUAL_CMYK_MODE, ParmId("InkSet.EnableDualCMYKmode"));
CONTROL(ID_PASSWORDS, 277);

// The controls for the operators' accounts.
CONTROL(ID_ADDUSER, 285);
CONTROL(ID_ADDPOWERUSER, 286);
CONTROL(ID_ADDADMIN, 287);
CONTROL(ID_ADDTWADMIN, 288);
CONTROL(ID_LOGOUT, 289);
CONTROL(ID_LOGIN, 290);
CONTROL(ID_CHANGEPASSWORD, 291);
CONTROL(ID_USER, 292);
CONTROL(ID_UPDATEPASSWORDS, 293);
CONTROL(ID_LOGIN_REQUIRED_TO_PRINT, ParmId("Options.LoginRequiredToPrint"));
CONTROL(ID_DISABLE_HTTP_AUTHENTICATION, 295);

// The controls for the layout, the alignment and the voltages of the heads. In the names of the runs C1 is
// the first colour, and H1 the first row of heads. ID_FIRE6_… are the settings that the panel calls "Nozzle
// activation".
CONTROL(ID_PARAMETERS, 297);
CONTROL(ID_HEADS_LAYOUT, 298);
CONTROL(ID_NUMBER_OF_COLORS, ParmId("HeadsLayout.NumberOfColors"));
CONTROL(ID_HEADS_PER_COLOR, ParmId("HeadsLayout.HeadsPerColor"));
CONTROL(ID_NUMBER_OF_HEADS, ParmId("HeadsLayout.NumberOfHeads"));
CONTROL(ID_RESET_PORTS, 303);
CONTROL(ID_SET_DEFAULT_PORTS, 304);
CONTROL(ID_SET_DEFAULT_XOFFSETS, 305);
CONTROL(ID_FIRE6_INTERVAL, ParmId("HeadsLayout.Fire6Interval"));
CONTROL(ID_FIRE6_DURATION, ParmId("HeadsLayout.Fire6Duration"));
CONTROL(ID_FIRE6_DENSITY, ParmId("HeadsLayout.Fire6Density"));
CONTROL(ID_FIRE6_PULSES, ParmId("HeadsLayout.Fire6Pulses"));
CONTROL_RUN(ID_HEADPORT_C1_H1, ParmId("HeadsLayout.Color%dRow%d.Port"), 64, "+n*8+c");
CONTROL_RUN(ID_HEADOFFSET_C1_H1, ParmId("HeadsLayout.Color%dRow%d.Offset"), 64, "+n*8+c");
CONTROL(ID_HEADS_ALIGNMENT_PAGE, 440);
CONTROL(ID_STEP_BACK_BEFORE_TEST, ParmId("TestStepBack"));
CONTROL(ID_HEAD_PARMS_TEST_A, 443);
CONTROL(ID_HEAD_PARMS_TEST_B, 444);
CONTROL(ID_X_ALIGNMENT, 445);
CONTROL(ID_X_ALIGNMENT_CHECK, 446);
CONTROL(ID_X_ALIGNMENT_TEST_FINE, 447);
CONTROL(ID_X_ALIGNMENT_TEST_FINE_REV, 448);
CONTROL(ID_X_SW_ENC_CHECK, 449);
CONTROL(ID_X_DUAL_ENC_CHECK, 450);
CONTROL(ID_SLANT_REL_BLACK, 453);
CONTROL(ID_CHECK_PATTERN, 454);
CONTROL(ID_STACK_ADJUST_TEST, 455);
CONTROL(ID_HEAD_SLANT_STACK, 456);
CONTROL(ID_CARRIAGE_SLANTTEST, 457);
CONTROL(ID_STACK_FINE_TEST, 458);
CONTROL(ID_Y_ALIGNMENT_TEST, 459);
CONTROL(ID_X_ALIGN_DIRECTION, ParmId("ShownAlignment"));
CONTROL(ID_ENABLE_REVERSE_ALIGNMENT, ParmId("HeadsAlignment.EnableReverseAlignment"));
CONTROL(ID_COPY_REVERSE_ALIGNMENTS, 462);
CONTROL(ID_TEST_WF_SPEED, 463);
CONTROL(ID_TEST_GRID, 464);
CONTROL_RUN(ID_HEADALIGN_FWD_C1_H1, ParmId("HeadsAlignment.Color%dRow%d.ForwardAlignment"), 64, "+c+n*8");
CONTROL_RUN(ID_HEADALIGN_REV_C1_H1, ParmId("HeadsAlignment.Color%dRow%d.ReverseAlignment"), 64, "+c+n*8");
CONTROL(ID_HEAD_SLANT, 593);
CONTROL(ID_HEADS_VOLTAGES, 594);
CONTROL(ID_TEST_VADJUST_30KHZ, 595);
CONTROL(ID_TEST_VADJUST_20KHZ, 596);
CONTROL(ID_VADJUST_COLOR, ParmId("VoltageTestColor"));
CONTROL_RUN(ID_HEADVOFFSET_C1_H1, ParmId("Color%dRow%dVoltageOffset"), 64, "+n*8+c");
CONTROL_RUN(ID_HEAD_SUBVOFFSET_C1_H1_1, ParmId("Color%dRow%dTrim%d"), 256,
            "+(n+HeadsVoltages_Scroll_Pos)*8*4+c*4+s");

// The controls for the mechanical parameters, and for some settings of carriage and belt. An X in their names
// stands for the carriage.
CONTROL(ID_MECHPARMS, 918);
CONTROL(ID_INK_DUST_EXHAUSTER, ParmId("Settings.Enable.InkDustExauster"));
CONTROL(ID_HEADS_ZERO_MOVETO, 928);
CONTROL(ID_HEADS_CAPPING_MOVETO, 929);
CONTROL(ID_HEADS_WIPING_MOVETO, 930);
CONTROL(ID_CARRIAGE_SPEED_CALIBRATION, 953);
CONTROL(ID_CARRIAGE_SPEED_CALIBRATION_DONE, 954);
CONTROL(ID_X_OVERRUN_START, ParmId("Settings.Carriage.XOverRunMMstart"));
CONTROL(ID_X_OVERRUN_END, ParmId("Settings.Carriage.XOverRunMMend"));
CONTROL(ID_SMARTBIDI_OFFSET, ParmId("Settings.Belt.SmartBidiOffset"));
CONTROL(ID_SHADED_LINES, ParmId("Settings.Belt.ShadedPassSize"));
CONTROL(ID_HEATERS_TIMEOUT, ParmId("Settings.Belt.HeatersTimeout"));
CONTROL(ID_WASHER_TIMEOUT, ParmId("Settings.Belt.WasherTimeout"));
CONTROL(ID_PRESSURE_ROLL_TIMEOUT, ParmId("Settings.Belt.PressureRollTimeout"));
CONTROL(ID_END_OF_PRINT_FEEDING, ParmId("Settings.EndOfPrintFeeding"));
CONTROL(ID_WIPER_STEP_FWD, 1037);
CONTROL(ID_WIPER_STEP_REV, 1038);
CONTROL(ID_WIPER_JOG, 1039);
CONTROL(ID_WIPER_FIND_DOWN, 1040);
CONTROL(ID_WINDER_SENSOR_SET, 1059);
CONTROL(ID_UNWINDER_SENSOR_SET, 1076);
CONTROL(ID_UNWINDER1000_SENSOR_SET, 1079);
CONTROL(ID_UNWINDER500_SENSOR_SET, 1080);

// The controls for the ink supply. L2MAX and L2MIN are the lamps for a carriage tank that is full or low.
// L2MAX2 and L2MIN2 belong to the second tank of each ink, which only the model Corvina has.
CONTROL(ID_INKSUPPLYPARMS, 1101);
CONTROL(ID_VACUUM_TYPE, ParmId("InkSupply.VacuumType"));
CONTROL(ID_NUMBER_OF_TANKS, ParmId("InkSupply.NumberOftanks"));
CONTROL_RUN(ID_INK1_DISABLE_LOADING, ParmId("InkSupply.Color%d.DisableInkLoading"), 8, "+c");
CONTROL_RUN(ID_INK1_FILL_UP, 1116, 8, "+c");
CONTROL_RUN(ID_INK1_INTERC_VALVE, 1124, 8, "+c");
CONTROL_RUN(ID_INK1_RECYCLE_VALVE, 1132, 8, "+c");
CONTROL_RUN(ID_INK1_HIPRESS_VALVE, 1140, 8, "+c");
CONTROL_RUN(ID_INK1_NEGPRESS_VALVE, 1148, 8, "+c");
CONTROL_RUN(ID_INK1_AIR_VALVE, 1156, 8, "+c");
CONTROL_RUN(ID_INK1_CAPPING_PUMP, 1164, 8, "+c");
CONTROL_RUN(ID_TARGET_MENISCUS1, ParmId("InkSupply.Color%d.TargetMeniscus"), 8, "+c");
CONTROL_RUN(ID_TARGET_TEMP1, ParmId("InkSupply.Color%d.TargetTemperature"), 8, "+c");
CONTROL_RUN(ID_MENISCUS1, 1196, 8, "+c");
CONTROL_RUN(ID_INK1_L2MAX, 1204, 8, "+c");
CONTROL_RUN(ID_INK1_L2MIN, 1212, 8, "+c");
CONTROL_RUN(ID_INK1_L2MAX2, 1220, 8, "+c");
CONTROL_RUN(ID_INK1_L2MIN2, 1228, 8, "+c");
CONTROL_RUN(ID_INK1_LOW_LEVEL, 1236, 8, "+c");
CONTROL_RUN(ID_INK1_TEMPERATURE, 1244, 8, "+c");
CONTROL(ID_INKSUPPLY_DEGASSER_TRAP, 1252);
CONTROL(ID_INKSUPPLY_DEGASSER_TRAP2, 1253);
CONTROL(ID_INKSUPPLY_AIR_TRAP, 1254);
CONTROL(ID_INKSUPPLY_AIR_TRAP2, 1255);
CONTROL(ID_DEBUG_DEGASSER_POWER, 1256);

// The controls for the pressure unit (PMU), the recirculation of the inks, and the spitting, in which the
// heads fire ink to keep their nozzles wet. NEG and POS stand for the unit's vacuum tank and pressure tank.
// CKD is the sensor for the pressure of the ink, and SMC the sensor in the unit's pressure regulator. ID_T_…
// are the titles of the rows.
CONTROL(ID_PMU_NEG_PRESS_MIN, ParmId("InkSupply.PMU.NegativePressureMin"));
CONTROL(ID_PMU_NEG_PRESS_CURRENT, 1258);
CONTROL(ID_PMU_NEG_PRESS_MAX, ParmId("InkSupply.PMU.NegativePressureMax"));
CONTROL(ID_PMU_POS_PRESS_MIN, ParmId("InkSupply.PMU.PositivePressureMin"));
CONTROL(ID_PMU_POS_PRESS_CURRENT, 1261);
CONTROL(ID_PMU_POS_PRESS_MAX, ParmId("InkSupply.PMU.PositivePressureMax"));
CONTROL(ID_PMU_PUMP_NEG_CYCLE, 1263);
CONTROL(ID_PMU_PUMP_POS_CYCLE, 1264);
CONTROL(ID_PMU_PUMP_RUNNING_TIME, 1265);
CONTROL(ID_PMU_NEG_VALVE_SWITCH, 1266);
CONTROL(ID_PMU_POS_VALVE_SWITCH, 1267);
CONTROL(ID_PMU_PUMP_SWITCH, 1268);
CONTROL(ID_PMU_CKD_FB, 1269);
CONTROL(ID_PMU_SMC_FB, 1270);
CONTROL(ID_PMU_CKD_A, 1271);
CONTROL(ID_PMU_SMC_A, 1272);
CONTROL(ID_PMU_PID_ENABLED, 1276);
CONTROL(ID_PMU_RESET_FAULT, 1277);
CONTROL(ID_PMU_STATUS, 1278);
CONTROL(ID_PMU_CALIBRATION, 1279);
CONTROL(ID_PMU_DEGASSER_TRAP, 1280);
CONTROL(ID_PMU_PWM_FACTOR, ParmId("InkSupply.PMU.pwm_factor"));
CONTROL(ID_T_VTK, 1282);
CONTROL(ID_T_PTK, 1283);
CONTROL(ID_T_PCY, 1284);
CONTROL(ID_T_CTK, 1285);
CONTROL(ID_T_STS, 1286);
CONTROL(ID_PMU_TAB, 1287);
CONTROL(ID_SPITTING_TAB, 1288);
CONTROL(ID_RECIRCULATION_TAB, 1289);
CONTROL(ID_SPIT_ONIDLE_ENABLE, ParmId("InkSupply.Spitting.OnIdleEnable"));
CONTROL(ID_SPIT_ONIDLE_FREQ, ParmId("InkSupply.Spitting.OnIdleFreq"));
CONTROL(ID_SPIT_ONIDLE_COUNT, ParmId("InkSupply.Spitting.OnIdleCount"));
CONTROL(ID_SPIT_ONIDLE_DOT, ParmId("InkSupply.Spitting.OnIdleDot"));
CONTROL(ID_SPIT_ONPRINT_ENABLE, ParmId("InkSupply.Spitting.OnPrintEnable"));
CONTROL(ID_SPIT_ONPRINT_SPACE, ParmId("InkSupply.Spitting.OnPrintSpace"));
CONTROL(ID_SPIT_ONPRINT_COUNT, ParmId("InkSupply.Spitting.OnPrintCount"));
CONTROL(ID_SPIT_ONPRINT_DOT, ParmId("InkSupply.Spitting.OnPrintDot"));
CONTROL(ID_SPIT_ONPRINT_POWERCOUNT, ParmId("InkSupply.Spitting.OnPrintPowerCount"));
CONTROL(ID_ONIDLE_CLEAN_ENABLE, ParmId("InkSupply.OnIdleCleaning.Enable"));
CONTROL(ID_ONIDLE_CLEAN_FREQ, ParmId("InkSupply.OnIdleCleaning.Freq"));
CONTROL(ID_RECIRC_ENABLE, ParmId("InkSupply.Recirculation.Enable"));
CONTROL(ID_RECIRC_ONIDLE_FREQ, ParmId("InkSupply.Recirculation.OnIdleFreq"));
CONTROL(ID_RECIRC_ONIDLE_DURATION, ParmId("InkSupply.Recirculation.OnIdleDuration"));

// The controls for test prints.
CONTROL(ID_ADVANCEDTEST, 1309);
CONTROL_RUN(ID_TESTCOLOR1, ParmId("Color%dTestPrint"), 8, "+c");
CONTROL(ID_TESTDOTSIZE, ParmId("TestDotSize"));
CONTROL(ID_TESTDRAW_ALL_LEVELS, 1328);
CONTROL(ID_LONGBIDIRTEST, 1329);
CONTROL(ID_PLANAR_TEST, 1330);
CONTROL(ID_ADVANCE_BIDIR_TEST, 1331);
CONTROL(ID_FULLDENSITY, 1332);
CONTROL(ID_VERTICAL_LINES, 1333);
CONTROL(ID_FULLDENSITY_PRINTMODE, ParmId("TestPrintMode"));
CONTROL(ID_FULLDENSITY_PRINTDIR, ParmId("TestDirection"));
CONTROL(ID_TESTWIDTH, ParmId("TestWidth"));
CONTROL(ID_TESTLENGTH, ParmId("TestLength"));
CONTROL(ID_TESTDISABLEMEDIAFEEDING, ParmId("TestWithoutFeeding"));
CONTROL(ID_BIDIR_ALIGNMENT_TEST, 1339);
CONTROL(ID_BIDIR_ALIGNMENT_VERIFICATION, 1340);
CONTROL(ID_FEEDING_STEP_TEST, 1342);
CONTROL(ID_FEEDING_STEP_ADVANCE, ParmId("Status.Test.FeedStepMM"));
CONTROL(ID_TEST_BITMAP, 1345);

// The controls for diagnosing the heads and the axes. In their names X stands for the carriage, Y for the
// belt, Z for the height of the heads, and S for the moving roll.
CONTROL(ID_HEADS_DIAGNOSTICS, 1347);
CONTROL(ID_BOARDSPOWER, ParmId("Status.BoardsPower"));
CONTROL(ID_HEADS_REINIT, 1349);
CONTROL(ID_HEADS_SPEED_TEST, 1350);
CONTROL(ID_HEADSPOWER, ParmId("Status.HeadsPower"));
CONTROL(ID_DEBUG, 1352);
CONTROL(ID_DEBUG_X_ENCODER, ParmId("XPosition"));
CONTROL(ID_LED_X_HOME, 1355);
CONTROL(ID_LED_X_MAX_LIMIT, 1356);
CONTROL(ID_LED_X_MIN_LIMIT, 1357);
CONTROL(ID_DEBUG_X_DRIVE_RESET, 1358);
CONTROL(ID_DEBUG_X_ENABLE, 1359);
CONTROL(ID_DEBUG_X_HOME, 1360);
CONTROL(ID_DEBUG_X_MOVETO, ParmId("XTarget"));
CONTROL(ID_DEBUG_Z_ENCODER, ParmId("ZPosition"));
CONTROL(ID_LED_Z_HOME, 1363);
CONTROL(ID_LED_Z_MAX_LIMIT, 1364);
CONTROL(ID_LED_Z_MIN_LIMIT, 1365);
CONTROL(ID_DEBUG_Z_DRIVE_RESET, 1366);
CONTROL(ID_DEBUG_Z_ENABLE, 1367);
CONTROL(ID_DEBUG_Z_HOME, 1368);
CONTROL(ID_DEBUG_Z_UNLOCK, 1369);
CONTROL(ID_DEBUG_Z_DURABILITY, 1370);
CONTROL(ID_DEBUG_Z_ENCODER2, 1372);
CONTROL(ID_DEBUG_Z_ENCODER3, 1373);
CONTROL(ID_DEBUG_Z_ENCODER4, 1374);
CONTROL(ID_DEBUG_Z_ADV_DIAG, 1375);
CONTROL(ID_DEBUG_Y_ENCODER, ParmId("YPosition"));
CONTROL(ID_DEBUG_Y_DRIVE_RESET, 1378);
CONTROL(ID_DEBUG_Y_ENABLE, 1379);
CONTROL(ID_DEBUG_VACUUM_PLATE, 1380);
CONTROL(ID_DEBUG_WINDER_DRIVE_RESET, 1382);
CONTROL(ID_DEBUG_WINDER_ENABLE, ParmId("WinderOn"));
CONTROL(ID_DEBUG_WINDER_JOG_FWD, 1384);
CONTROL(ID_DEBUG_WINDER_JOG_REV, 1385);
CONTROL(ID_DEBUG_UNWINDER_DRIVE_RESET, 1387);
CONTROL(ID_DEBUG_UNWINDER_ENABLE, ParmId("UnwinderOn"));
CONTROL(ID_DEBUG_UNWINDER_JOG_FWD, 1389);
CONTROL(ID_DEBUG_UNWINDER_JOG_REV, 1390);
CONTROL(ID_DEBUG_FEEDER_DRIVE_RESET, 1392);
CONTROL(ID_DEBUG_FEEDER_ENABLE, ParmId("FeederOn"));
CONTROL(ID_DEBUG_FEEDER_JOG_FWD, 1394);
CONTROL(ID_DEBUG_FEEDER_JOG_REV, 1395);
CONTROL(ID_DEBUG_FRONTWINDER_DRIVE_RESET, 1397);
CONTROL(ID_DEBUG_FRONTWINDER_ENABLE, ParmId("FrontWinderOn"));
CONTROL(ID_DEBUG_FRONTWINDER_JOG_FWD, 1399);
CONTROL(ID_DEBUG_FRONTWINDER_JOG_REV, 1400);
CONTROL(ID_DEBUG_S_ENCODER, ParmId("PressureRollPosition"));
CONTROL(ID_LED_S_HOME, 1402);
CONTROL(ID_DEBUG_S_HOME, 1403);
CONTROL(ID_DEBUG_RESET_MOVING_PRESSURE_ROLL, 1404);
CONTROL(ID_LED_PRESSURE_ROLL_UP, 1405);
CONTROL(ID_LED_PRESSURE_ROLL_DOWN, 1406);
CONTROL(ID_DEBUG_CAPPING_LOCK, 1407);
CONTROL(ID_DEBUG_CAPPING_UP, 1408);
CONTROL(ID_DEBUG_CAPPING_DOWN, 1409);
CONTROL(ID_KEEPCAPPINGOPEN, ParmId("KeepCappingOpen"));
CONTROL(ID_DEBUG_CAPPING_WATER, ParmId("CappingWater"));
CONTROL(ID_LED_CAPPING_UP, 1412);
CONTROL(ID_LED_CAPPING_DOWN, 1413);

// The controls for diagnosing the wiper, the washer, the beeper and the beacons.
CONTROL(ID_DEBUG_WIPER_ENCODER, 1414);
CONTROL(ID_LED_WIPER_START, 1416);
CONTROL(ID_LED_WIPER_END, 1417);
CONTROL(ID_LED_WIPER_DOWN, 1418);
CONTROL(ID_LED_WIPER_UP, 1419);
CONTROL(ID_LED_WATER_TANK_LOW, 1420);
CONTROL(ID_LED_WASTE_TANK_FULL, 1421);
CONTROL(ID_DEBUG_WIPER_HOME, 1422);
CONTROL(ID_DEBUG_WIPER_MOVETO, ParmId("WiperTarget"));
CONTROL(ID_DEBUG_WIPER_DOWN, 1424);
CONTROL(ID_DEBUG_WIPER_JOG, 1425);
CONTROL(ID_DEBUG_WIPING, 1426);
CONTROL(ID_DEBUG_CHECK_WIPER_SPEED, 1427);
CONTROL(ID_DEBUG_WASHER_WATER1, ParmId("WasherWater1"));
CONTROL(ID_DEBUG_WASHER_WATER2, ParmId("WasherWater2"));
CONTROL(ID_DEBUG_WASHER_DRIVE_RESET, 1431);
CONTROL(ID_DEBUG_WASHER_BRUSHES, ParmId("WasherBrushes"));
CONTROL(ID_DEBUG_WASHER_TOGGLE, 1434);
CONTROL(ID_DEBUG_WASHER_BLADE_RAISE, 1435);
CONTROL(ID_DEBUG_WASHER_BLADE_ROTATE, 1436);
CONTROL(ID_DEBUG_WASHER_BLADE_UP, 1437);
CONTROL(ID_DEBUG_WASHER_BLADE_ROT_UP, 1438);
CONTROL(ID_DEBUG_WASHER_BLADE_ROT_DOWN, 1439);
CONTROL(ID_WASHER_DEBUG_ANTIFOAM, ParmId("AntiFoamPump"));
CONTROL(ID_DEBUG_WASHER_IN, 1441);
CONTROL(ID_DEBUG_WASHER_UP, 1442);
CONTROL(ID_BEEP, 1443);
CONTROL(ID_REDFLAG, ParmId("RedBeacon"));
CONTROL(ID_YELLOWFLAG, ParmId("YellowBeacon"));

// The buttons of the page that shows the logs, the button that ends the program, and the switches of the
// field devices. The buttons ID_CTRL… ask the heads' controllers for their state, which the program then
// logs. ID_NAVIGO is the choice between a direct network connection and one by the Navigo unit, a device
// through which print data can come. The switches ID_DEV_… tell whether the program uses a device. A changed
// switch takes effect at the next start of machine control, and the button ID_DEV_RECONNECT restarts machine
// control at once.
CONTROL(ID_BACKUP_LOGS, 1448);
CONTROL(ID_DEBUG_VIEWLOG_FROM_PARMS, 1450);
CONTROL(ID_CTRL1_LOG, 1451);
CONTROL(ID_CTRL2_LOG, 1452);
CONTROL(ID_CTRL3_LOG, 1453);
CONTROL(ID_CTRL4_LOG, 1454);
CONTROL(ID_CTRL_LOG, 1455);
CONTROL(ID_EXIT_TO_SHELL, 1457);
CONTROL(ID_DEV_RECONNECT, 1460);
CONTROL(ID_NAVIGO, ParmId("Devices.Enable.Navigo"));
CONTROL(ID_DEV_IOB183, ParmId("Devices.Enable.Carriage_IOB183"));
CONTROL(ID_DEV_IOB184, ParmId("Devices.Enable.PMU_ISS_IOB184"));
CONTROL(ID_DEV_IOB196, ParmId("Devices.Enable.Wiper"));
CONTROL(ID_DEV_IOB112, ParmId("Devices.Enable.IOmodule"));
CONTROL(ID_DEV_XAXIS, ParmId("Devices.Enable.Xaxis"));
CONTROL(ID_DEV_YAXIS, ParmId("Devices.Enable.Yaxis"));
CONTROL(ID_DEV_ZAXIS, ParmId("Devices.Enable.Zaxis"));
CONTROL(ID_DEV_UNWINDER, ParmId("Devices.Enable.Unwinder"));
CONTROL(ID_DEV_WINDER, ParmId("Devices.Enable.Winder"));
CONTROL(ID_DEV_MEDIA_FEEDER, ParmId("Devices.Enable.Feeder"));
CONTROL(ID_DEV_FRONT_WINDER, ParmId("Devices.Enable.FrontWinder"));
CONTROL(ID_DEV_WASHER, ParmId("Devices.Enable.Washer"));
CONTROL(ID_DEV_MOVING_ROLL, ParmId("Devices.Enable.MovingRoll"));
CONTROL(ID_DEV_KEYPAD, ParmId("Devices.Enable.Keypad"));
CONTROL(ID_DEV_CARRIAGE_TANK1234_HEATER, ParmId("Devices.Enable.CarriageTankHeater1"));
CONTROL(ID_DEV_CARRIAGE_TANK5678_HEATER, ParmId("Devices.Enable.CarriageTankHeater2"));
CONTROL(ID_DEV_FOLD_SENSORS, ParmId("Devices.Enable.FoldSensors"));
CONTROL(ID_DEV_SAFETY_PLC, ParmId("Devices.Enable.SafetyPLC"));

// The buttons that lead back to another page, the arrows that jog the machine, and the keypads for positions.
// The arrows whose names end in HG stand on the keypad for the head gap. Those whose names end in MP stand on
// the keypad for positions of the carriage.
CONTROL(ID_SAVEPARMS, 1482);
CONTROL(ID_BACK, 1483);
CONTROL(ID_UP, 1484);
CONTROL(ID_DOWN, 1485);
CONTROL(ID_LEFT, 1486);
CONTROL(ID_RIGHT, 1487);
CONTROL(ID_LEFT_HG, 1488);
CONTROL(ID_RIGHT_HG, 1489);
CONTROL(ID_LEFT_MP, 1490);
CONTROL(ID_RIGHT_MP, 1491);
CONTROL(ID_CURRENT_VALUE, 1492);

// These controls have no meaning of their own. Any page may use them for its lamps, lines, texts and buttons.
CONTROL(ID_LED0, 1493);
CONTROL_RUN(ID_LED1, 1494, 32, "+l");
CONTROL_RUN(ID_TREE1, 1527, 32, "+t_count-1");
CONTROL_RUN(ID_TITLE1, 1560, 32, "+t_count-1");
CONTROL(ID_LIST0, 1592);
CONTROL_RUN(ID_LIST1, 1593, 40, "+i");
CONTROL_RUN(ID_TEXT1, 1633, 32, "+i");
CONTROL(ID_TEXT2, ID_TEXT1[1]);
CONTROL(ID_TEXT3, ID_TEXT1[2]);
CONTROL(ID_TEXT4, ID_TEXT1[3]);
CONTROL(ID_TEXT5, ID_TEXT1[4]);
CONTROL(ID_TEXT6, ID_TEXT1[5]);
CONTROL(ID_TEXT10, ID_TEXT1[9]);
CONTROL_RUN(ID_TEXT11, ID_TEXT1[10], 6, "+i");
CONTROL(ID_TEXT30, ID_TEXT1[29]);
CONTROL(ID_TEXT31, ID_TEXT1[30]);
CONTROL_RUN(ID_UNIT1, 1665, 32, "+(l_count-l_start)");
CONTROL(ID_XXX1, 1697);
CONTROL(ID_XXX4, 1700);

// The controls of the dryer that has a program of its own.
CONTROL(ID_DRYER_POWER_CONTROL, dryerPowerToggle);
CONTROL(ID_DRYER_TEMPERATURE_1, 1722);
CONTROL(ID_DRYER_TEMPERATURE_2, 1723);
CONTROL(ID_DRYER_TEMPERATURE_3, 1724);
CONTROL(ID_DRYER_TEMPERATURE_4, 1725);

// The page for the two motors that raise the heads of the model Corvina. It has a row for both motors
// together, and one for each motor and each encoder. Each of these five rows has ten ids: the first for the
// position, the others for the buttons.
CONTROL_RUN(ID_ZM_ENCODER, 1730, 50, "+i*N_IDS");
CONTROL(ID_M1_UP, ID_ZM_ENCODER[14]);
CONTROL(ID_M1_DOWN, ID_ZM_ENCODER[15]);
CONTROL(ID_M2_UP, ID_ZM_ENCODER[34]);
CONTROL(ID_M2_DOWN, ID_ZM_ENCODER[35]);

// ID_LEAVE_MEDIA_PAGE is no control, but a command that the media page gives to the main panel. The page for
// Corvina's two motors shows its first position under the same id. So that page must not pass the id on to
// the main panel, which would then show another page.
CONTROL(ID_LEAVE_MEDIA_PAGE, ID_ZM_ENCODER);

#undef CONTROL
#undef CONTROL_RUN

/// The number of this line. control_ids.cpp checks all lines before it.
inline constexpr int controlLineCount = __LINE__;
