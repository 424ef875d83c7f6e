#include "simulation/machines/start_files.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <string_view>

#include "platform/files/files.h"

namespace sim {

namespace {

// The lines of the parameter files. They hold only parameters that differ from the program's defaults. A line
// with "{0}" stands for eight lines, in which the numbers 1 to 8 of the colours take the place of "{0}".

/// A set of models. The bit of a model is its index in models.h.
using Models = unsigned;

/// Returns the models of a family.
[[nodiscard]] constexpr Models of(Family family) {
  Models bits = 0;
  for (std::size_t i = 0; i < models.size(); ++i) bits |= Models{models[i].family == family} << i;
  return bits;
}
constexpr Models vx3 = of(Family::vx3);
constexpr Models vx4 = of(Family::vx4);
constexpr Models vxk = of(Family::vxk);
constexpr Models all = of(Family::legacy) | vx3 | vx4 | vxk;
constexpr Models only_corvina = 1u << corvina;
constexpr Models only_vxk_20 = vxk & ~only_corvina;

/// A parameter with its value, and the models that get it.
struct ModelLine {
  Models models;
  std::string_view text;
};
constexpr ModelLine model_lines[] = {
    // The heads' height is in hundredths of a mm, because the encoder has 2540 counts for an inch. At height
    // 0 the heads clear the wiper. They are wiped at -3 mm, still above the belt, which is at -5 mm (Offset).
    // The capping is beside the belt. Heads that are lowered onto the capping go down to -12 mm.
    // MinPulsesLimit and MaxPulsesLimit keep the heads and the carriage off the plant's limit switches.
    {all, "Motion.CarriageHeight.EncoderResolution=2540"},
    {all, "Motion.CarriageHeight.Offset=-500"},
    {all, "Motion.CarriageHeight.MinPulsesLimit=-1500"},
    {all, "Motion.CarriageHeight.MaxPulsesLimit=4600"},
    {all, "Motion.Carriage.WipingPositionZ=-300"},
    {all, "Motion.Carriage.CappingPositionZ=-1200"},
    // Places of the carriage are in encoder counts, of which 3600 are an inch.
    {all, "Motion.Carriage.CappingPosition=7000"},
    {all, "Motion.Carriage.WipingPosition=28000"},
    {all, "Motion.Carriage.PrintingPosition=100000"},
    {all, "Motion.Carriage.MaintenancePosition=400000"},
    {all, "Motion.Carriage.MinPulsesLimit=-1000"},
    {all, "Motion.Carriage.MaxPulsesLimit=420000"},
    {all, "Motion.Carriage.InkTanksHeight=30"},               // cm of ink above the heads
    {vx3 | vx4 | vxk, "Motion.Carriage.MaxSpeedRange=2000"},  // rpm of the motor at full speed

    // TargetMeniscus is the vacuum above the ink, in mbar: 30 carry the 30 cm of ink, and 5 hold its surface
    // in the nozzles.
    {all, "InkSupply.Color{0}.TargetMeniscus=35"},
    {all, "InkSupply.Color{0}.DisableInkLoading=0"},
    {all, "InkSupply.Spitting.OnIdleEnable=0"},  // idle heads fire no drops
    {all, "InkSet.Color{0}.ColorIndex={0}"},
    {all, "InkSet.Color{0}.InkWaveform=Simulated A.wf"},

    // A roll's direction tells which way round the roll was put in. It is 1 when the roll pays media out as
    // its motor turns forwards. Only for the winder of a VX3 it is 1 when the roll takes media up that way.
    // Without these parameters the program would first have to learn the directions.
    {vx3 | vx4, "NVram.UnwinderRollDirection=1"},
    {vx3, "NVram.WinderRollDirection=-1"},
    {vx3, "Options.EnableDryer=2"},  // a dryer that holds a temperature

    {vx4, "NVram.WinderRollDirection=1"},
    // The belt's EncoderResolution tells how many counts are an inch. That follows from the belt's gear and
    // roller, which stand in vx4.cpp and vxk.cpp.
    {vx4, "Motion.Belt.EncoderResolution=243737"},
    {vx4, "Motion.Belt.MaxSpeedRange=3000"},
    {vx4, "Motion.Winder.Type=0"},  // the standard type
    {vx4, "Motion.Winder.Kp=2"},    // with the default gain the dancers swing
    {vx4, "Motion.Unwinder.Kp3=2"},
    {vx4, "Options.EnableDryer=1"},
    {vx4, "Options.EnableIRlamps=1"},

    // The wiper turns backwards, and one turn has 40,000 counts. So after one whole turn it is down again.
    {vx4 | vxk, "Motion.Wiper.StartPos=-12000"},
    {vx4 | vxk, "Motion.Wiper.EndPos=-28000"},
    {vx4 | vxk, "Motion.Wiper.DownPos=-40000"},

    {only_corvina, "Motion.Belt.EncoderResolution=42470"},
    {only_corvina, "Motion.Belt.MaxSpeedRange=2250"},
    // The moving roll follows the belt: its motor makes Kspeed turns for one turn of the belt's motor.
    {only_corvina, "Motion.PressureRoll.Kspeed=1.426"},
    {only_vxk_20, "Motion.Belt.EncoderResolution=80221"},
    {only_vxk_20, "Motion.Belt.MaxSpeedRange=2400"},
    {only_vxk_20, "Motion.PressureRoll.Kspeed=0.755"},
    {vxk, "Motion.PressureRoll.MaxRange=60000"},  // the end of the moving roll's way: 30 turns of its motor
    {vxk, "Options.SafetyPLCvers=2"},             // the version that the simulated safety controller tells
    {vxk, "Options.EnableWidener=2"},  // a widener, which spreads the media and can hold its tension
    {vxk, "Options.EnableBeltHeater=1"},
    {vxk, "Options.WasherMovingBlade=1"},
    {vxk, "Options.EnableDryer=7"},  // a dryer that runs by itself, and has a PLC to link to
};

/// A parameter with its value, and the special equipment that needs it.
struct VariantLine {
  Variant variant;
  std::string_view text;
};
constexpr VariantLine variant_lines[] = {
    {Variant::big_roll, "Options.BuiltinWinderUnwinder=1"},  // big rolls
    {Variant::big_roll, "Devices.Enable.Feeder=1"},
    {Variant::big_roll, "Motion.UnwinderBigRoll.Kp=2"},
    {Variant::big_roll, "Motion.WinderBigRoll.Kp=2"},
    {Variant::big_roll, "Motion.Feeder.Kp=2"},
    {Variant::dual_unwinder, "Options.BuiltinWinderUnwinder=2"},  // a dual unwinder
    // Here both parameters are gains of the unwinders: the first with a full roll, the second with an empty
    // one.
    {Variant::dual_unwinder, "Motion.UnwinderBigRoll.Kp=2"},
    {Variant::dual_unwinder, "Motion.WinderBigRoll.Kp=2"},
    {Variant::front_winder, "Devices.Enable.FrontWinder=1"},
    {Variant::front_winder, "NVram.WinderSelector=2"},            // the front winder is chosen
    {Variant::external_rolls, "Options.ExternalUnwinderType=2"},  // the program drives the roll
    {Variant::external_rolls, "Options.ExternalWinderType=2"},
    {Variant::external_rolls, "NVram.ExtUnwinderRollDirection=1"},
    {Variant::external_rolls, "NVram.ExtWinderRollDirection=1"},
    {Variant::roll_links, "Options.ExternalUnwinderType=3"},  // the roll runs by itself, and has a PLC
    {Variant::roll_links, "Options.ExternalWinderType=3"},
};

// The lines of the dictionaries. A line has the index, the sub-index and the size of an object, and then the
// bytes of its value, the lowest first. The dictionaries of the carriage's drive (X) name the drive's motor,
// and tell which switches are connected to its inputs. Each other dictionary holds one object that changes
// nothing in the simulated device.

constexpr const char* x_drive =
    "0x3007,  1, 2,15,00\t// input 1: home switch\n"
    "0x3007,  2, 2,16,00\t// input 2: positive limit switch\n"
    "0x3007,  3, 2,17,00\t// input 3: negative limit switch\n";
constexpr const char* x_motor = "0x305B,  2, 4,01,00,00,00\t// type of the motor\n";
constexpr const char* lxm32 = "0x3012,  1, 2,64,00\t// gain of the speed controller\n";
constexpr const char* mkt = "0x3017,  0, 4,64,00,00,00\t// gain of the speed controller\n";
constexpr const char* atv312 = "0x203C,  2, 2,1E,00\t// acceleration ramp\n";
constexpr const char* m200 = "0x2002, 11, 2,32,00\t// acceleration ramp\n";
constexpr const char* wiper_board = "0x2071,  7, 2,D0,07\t// acceleration\n";
constexpr const char* heater_board = "0x2012, 19, 2,00,00\t// dead band of the valves\n";

/// The file of a dictionary. Files for similar devices have the same content.
struct Dictionary {
  const char* name;
  const char* content;
};
constexpr Dictionary dictionaries[] = {
    {"VX3-X-01.ccr", x_drive},    {"VX3-YL-01.ccr", lxm32},          {"VX3-YR-01.ccr", lxm32},
    {"VX3-U-02.ccr", atv312},     {"VX3-W+Wp-01.ccr", atv312},

    {"VX4'16-X-01.cfm", x_motor}, {"VX4'16-X-02.ccr", x_drive},      {"VX4'16-Y-02.ccr", lxm32},
    {"VX4'16-YW-03.ccr", lxm32},  {"VX4'16-U-01.ccr", lxm32},        {"VX4'16-UB-01.ccr", lxm32},
    {"VX4'16-UW-03.ccr", lxm32},  {"VX4'16-UW70-01.ccr", lxm32},     {"VX4'16-W-02.ccr", lxm32},
    {"VX4'16-W-03.ccr", lxm32},   {"VX4'16-W2-03.ccr", lxm32},       {"VX4'16-WB-01.ccr", lxm32},
    {"VX4'16-WW-02.ccr", lxm32},  {"VX4'16-WW-03.ccr", lxm32},       {"VX4'16-WW2-03.ccr", lxm32},
    {"VX4'16-FB-01.ccr", lxm32},

    {"VXKR8-X-03.cfm", x_motor},  {"VXKR8-X-04.ccr", x_drive},       {"VXKR8-Y-05.ccr", lxm32},
    {"VXKR8-YW-03.ccr", lxm32},   {"VXKR8-Z-02.ccr", mkt},           {"VXKR8-Wp-01.ccr", wiper_board},
    {"VXKR8-Ws-06.ccr", m200},    {"VXKR8-BH-01.ccr", heater_board}, {"VXKR8-SC-03.ccr", heater_board},
    {"VXKR8-SM-05.ccr", lxm32},   {"VXKR8-EL-01.ccr", lxm32},        {"VXKR8BI-UW01.ccr", lxm32},
    {"VXKV4-X-04.cfm", x_motor},  {"VXKV4-X-05.ccr", x_drive},       {"VXKV4-Y-02.ccr", lxm32},
    {"VXKV4-YW-01.ccr", lxm32},   {"VXKV4-Z-02.ccr", mkt},           {"VXKV4-Wp-01.ccr", wiper_board},
    {"Ext-UWN-01.ccr", lxm32},
};
constexpr std::string_view dictionary_folder = "DeviceConfigs/";

constexpr std::string_view ink_folder = "Inks/";

/// Returns the file of a waveform with this number of equal pulses. Each pulse is a trapezoid, whose top has
/// the value `height`. Values count in tenths, so the waveform editor shows 220 as 22.0.
[[nodiscard]] std::string waveform_file(int pulses, int height) {
  // The waveform has 224 values, and each pulse gets an equal part of them, its period. The values are 0 in
  // the first and the last sixth of the period. Between them the pulse needs `edge` values to rise, and as
  // many to fall.
  constexpr int length = 224, edge = 6;
  const int period = length / pulses, start = period / 6, end = period - start;
  std::string file;
  for (int i = 0; i < length; ++i) {
    // How far the pulse has risen at this value: from 0, where there is no pulse, to `edge` at its top.
    const int inside = std::clamp(std::min(i % period - start, end - i % period), 0, edge);
    const int scramble = 0x5A + 167 * i;  // the program descrambles its waveform files in this way
    file += static_cast<char>((height * inside / edge) ^ scramble);
  }
  return file;
}

/// Returns the contents of the parameter files by the files' names. A parameter's name begins with that of
/// its file: "Motion.Belt.Kp" stands in "Motion.par".
[[nodiscard]] std::map<std::string, std::string> parameter_files(const Build& build) {
  constexpr int colours = 8;
  std::map<std::string, std::string> files;
  const auto add = [&files](std::string_view line) {
    std::string& content = files[std::string(line.substr(0, line.find('.'))) + ".par"];
    // A line with "{0}" is written once for each colour, and any other line once.
    const int count = line.find('{') == line.npos ? 1 : colours;
    for (int colour = 1; colour <= count; ++colour)
      content += fmt::format(fmt::runtime(line), colour) + "\r\n";
  };
  // This parameter tells the program which model it runs.
  add(fmt::format("Settings.Simulator.Model={}", build.model));
  for (const ModelLine& line : model_lines) {
    const bool is_for_this_model = (line.models >> build.model & 1) != 0;
    if (is_for_this_model) add(line.text);
  }
  for (const VariantLine& line : variant_lines) {
    if (line.variant == build.variant) add(line.text);
  }
  return files;
}

}  // namespace

std::vector<StartFile> start_files(const Build& build) {
  std::vector<StartFile> files{{"host.conf", ""}};
  for (const auto& [name, value] : host_settings)
    files.back().content += fmt::format("{} = {}\n", name, value);
  for (const auto& [name, content] : parameter_files(build)) files.push_back({name, content});
  for (const auto& [name, content] : dictionaries)
    files.push_back({std::string(dictionary_folder) + name, content});
  // The parameters give waveform A to all inks. Waveform B is there so that another one can be chosen.
  files.push_back({std::string(ink_folder) + "Simulated A.wf", waveform_file(2, 220)});
  files.push_back({std::string(ink_folder) + "Simulated B.wf", waveform_file(4, 180)});
  return files;
}

bool prepare(const Build& build) {
  if (!plat::make_folder(dictionary_folder) || !plat::make_folder(ink_folder)) return false;
  for (const auto& [name, content] : start_files(build)) {
    if (!plat::file_status(name) && !plat::replace_file(name, content)) return false;
  }
  return true;
}

}  // namespace sim
