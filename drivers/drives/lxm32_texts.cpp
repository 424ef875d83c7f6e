// The faults, warnings and parameters of a Lexium 32. Only a few of its many codes and objects have a text of
// their own here. The others have the name of their group, and messages also show their number.

#include <algorithm>
#include <array>

#include "drivers/drives/lxm32_layout.h"

namespace lxm32 {
namespace {

/// Returns the total number of codes or sub-indexes in all `runs`. A run is a series without a gap, from
/// `first` to `last`.
constexpr std::size_t CountOf(const auto& runs) {
  std::size_t count = 0;
  for (const auto& run : runs) count += run.last - run.first + 1;
  return count;
}

// Faults

/// A series of fault codes without a gap, from `first` to `last`.
struct CodeRun {
  int first, last;
};
/// All fault codes that the drive reports.
constexpr CodeRun faultCodes[] = {
    {0x0002, 0x0002}, {0x1100, 0x1104}, {0x1106, 0x1106}, {0x110A, 0x110B}, {0x111E, 0x1125},
    {0x1300, 0x1302}, {0x1311, 0x1312}, {0x1501, 0x1503}, {0x1621, 0x1621}, {0x1A00, 0x1A01},
    {0x1A03, 0x1A03}, {0x1B00, 0x1B00}, {0x1B02, 0x1B02}, {0x1B04, 0x1B0E}, {0x2300, 0x2301},
    {0x3100, 0x3100}, {0x3200, 0x3202}, {0x3206, 0x3206}, {0x3300, 0x3300}, {0x4100, 0x4102},
    {0x4200, 0x4200}, {0x4300, 0x4304}, {0x4402, 0x4403}, {0x5102, 0x5102}, {0x5200, 0x5204},
    {0x5206, 0x5207}, {0x5302, 0x5302}, {0x5430, 0x5439}, {0x543B, 0x543B}, {0x543E, 0x543F},
    {0x5441, 0x544F}, {0x5451, 0x5457}, {0x5462, 0x5462}, {0x5500, 0x5506}, {0x5600, 0x5600},
    {0x5603, 0x5603}, {0x6102, 0x610A}, {0x610D, 0x610F}, {0x6111, 0x6115}, {0x7100, 0x7100},
    {0x7110, 0x7112}, {0x7114, 0x7114}, {0x7120, 0x7122}, {0x7124, 0x7125}, {0x7129, 0x7129},
    {0x712C, 0x712D}, {0x712F, 0x712F}, {0x7132, 0x713A}, {0x7200, 0x7200}, {0x7320, 0x7321},
    {0x7327, 0x7329}, {0x7330, 0x7331}, {0x7335, 0x7335}, {0x733F, 0x734D}, {0x7601, 0x760A},
    {0x760C, 0x7629}, {0x7701, 0x770A}, {0x7900, 0x7901}, {0x7903, 0x7906}, {0x7A05, 0x7A13},
    {0x8110, 0x8110}, {0x8120, 0x8120}, {0x8130, 0x8131}, {0x8140, 0x8142}, {0x8281, 0x8284},
    {0x8291, 0x8294}, {0x82A0, 0x82A1}, {0x82B1, 0x82B2}, {0xA060, 0xA061}, {0xA065, 0xA069},
    {0xA06B, 0xA06B}, {0xA300, 0xA309}, {0xA310, 0xA326}, {0xA329, 0xA330}, {0xA332, 0xA334},
    {0xA336, 0xA33A}, {0xA33C, 0xA344}, {0xA347, 0xA35B}, {0xB100, 0xB108}, {0xB120, 0xB124},
    {0xB400, 0xB407}, {0xB700, 0xB700}, {0xB702, 0xB702},
};

/// The faults that have a text of their own, and their flags. A fault without flags gets the usual flags from
/// ServoDrive::RegisterFaults. In the texts "$u" stands for the driver's name, and "|" begins a new line.
constexpr TWFerrorRow namedFaults[] = {
    {faultSafeTorqueOff, "$u|Safety function STO activated (STO_A, STO_B)"},
    {0x2300, "$u|Power stage overcurrent"},
    {0xA302, "$u|Positive limit switch reached", errorContinueButton},
    {0xA303, "$u|Negative limit switch reached", errorContinueButton},
    {0xA320, "$u|Following error"},
    {0xA324, "$u|Error during homing"},
    {0xB700, "$u|Drive Profile Lexium: no dmControl, refA or refB has been mapped."},
};

/// The texts of the faults that `namedFaults` lacks. A row is for its own code and for all higher codes below
/// that of the next row.
constexpr TWFerrorRow faultGroups[] = {
    {0x0000, "$u|General error"},
    {0x2000, "$u|Current error"},
    {0x3000, "$u|Voltage error"},
    {0x4000, "$u|Temperature error"},
    {0x5000, "$u|Hardware error"},
    {0x6000, "$u|Software error"},
    {0x7000, "$u|Motor, encoder or module error"},
    {0x8000, "$u|Fieldbus error"},
    {0xA000, "$u|Motion error"},
    {0xB000, "$u|Communication error"},
};

/// Returns the fault's own row, or a row with the text of its group.
constexpr TWFerrorRow FaultOf(int code) {
  const auto named = std::ranges::find(namedFaults, code, &TWFerrorRow::subCode);
  if (named != std::end(namedFaults)) return *named;
  return {code, std::prev(std::ranges::upper_bound(faultGroups, code, {}, &TWFerrorRow::subCode))->text};
}

/// The text and the flags of each of `faultCodes`.
constexpr auto faults = [] {
  std::array<TWFerrorRow, CountOf(faultCodes)> rows;
  auto row = rows.begin();
  for (const CodeRun& run : faultCodes) {
    for (int code = run.first; code <= run.last; ++code) *row++ = FaultOf(code);
  }
  return rows;
}();

// Warnings

/// The text for one bit of `object::warnings`, in which the drive shows its present warnings.
struct Warning {
  std::uint32_t mask;
  std::string_view text;
};
constexpr Warning warnings[] = {
    {0x4, "Out of range"},
    {0x10, "Active operating mode"},
    {0x100, "Following warning limit reached"},
    {0x400, "Inputs STO_A and/or STO_B"},
    {0x2000, "Low DC bus or phase missing"},
    {0x10000, "Integrated encoder failure"},
    {0x20000, "High motor temperature"},
    {0x40000, "High power stage temperature"},
    {0x200000, "Optional fieldbus module"},
    {0x400000, "Optional encoder module"},
    {0x800000, "Optional safety module"},
    {0x20000000, "Braking resistor overload"},
    {0x40000000, "Power stage overload"},
    {0x80000000, "Motor overload"},
};

// Parameters

/// The sub-indexes from `first` to `last` of one object.
struct ObjectRun {
  int index, first, last;
};
// The objects that a dictionary may hold. Every Lexium 32 has those of `driveRuns`, and only the Lexium 32 M
// has those of the other lists. IOM1 is its I/O module.
constexpr ObjectRun driveRuns[] = {
    {0x3005, 5, 11},  {0x3005, 15, 19}, {0x3005, 32, 35}, {0x3005, 52, 52}, {0x3006, 6, 8},
    {0x3006, 12, 16}, {0x3006, 18, 18}, {0x3006, 20, 30}, {0x3006, 33, 46}, {0x3006, 48, 49},
    {0x3006, 56, 60}, {0x3006, 62, 66}, {0x3006, 68, 68}, {0x3007, 1, 4},   {0x3007, 9, 10},
    {0x3008, 10, 10}, {0x3008, 17, 17}, {0x3008, 32, 35}, {0x300B, 6, 7},   {0x300B, 16, 17},
    {0x3011, 5, 6},   {0x3011, 8, 10},  {0x3011, 12, 16}, {0x3011, 20, 22}, {0x3011, 24, 29},
    {0x3011, 34, 37}, {0x3012, 1, 6},   {0x3012, 8, 16},  {0x3013, 1, 6},   {0x3013, 8, 16},
    {0x301B, 6, 7},   {0x301B, 12, 16}, {0x301B, 19, 19}, {0x301B, 22, 22}, {0x301B, 24, 24},
    {0x301B, 30, 31}, {0x301B, 33, 34}, {0x301B, 44, 45}, {0x301B, 53, 53}, {0x301E, 21, 21},
    {0x301E, 27, 27}, {0x3022, 4, 5},   {0x3023, 7, 7},   {0x3023, 9, 9},   {0x3028, 4, 7},
    {0x3028, 10, 11}, {0x3028, 13, 13}, {0x302E, 3, 3},   {0x302E, 10, 10}, {0x303B, 6, 9},
    {0x605D, 0, 0},   {0x6065, 0, 0},   {0x6067, 0, 0},   {0x6068, 0, 0},   {0x606D, 0, 0},
    {0x606E, 0, 0},   {0x6071, 0, 0},   {0x607A, 0, 0},   {0x607D, 1, 2},   {0x607F, 0, 0},
    {0x6081, 0, 0},   {0x6083, 0, 0},   {0x6084, 0, 0},   {0x6087, 0, 0},   {0x6098, 0, 0},
    {0x6099, 1, 2},
};
constexpr ObjectRun moduleIoRuns[] = {
    {0x3007, 5, 6},
    {0x3007, 11, 11},
    {0x3008, 36, 37},
};
constexpr ObjectRun secondEncoderRuns[] = {
    {0x3050, 1, 3}, {0x3050, 5, 8}, {0x3050, 14, 14}, {0x3005, 13, 13}, {0x3005, 37, 37},
};
constexpr ObjectRun moduleFunctionRuns[] = {
    {0x304F, 2, 2},   {0x304F, 9, 12},  {0x304F, 14, 24}, {0x304F, 31, 35},
    {0x304F, 43, 45}, {0x304F, 64, 67}, {0x304F, 80, 83}, {0x304F, 90, 91},
};
constexpr ObjectRun motorRuns[] = {
    {0x305B, 2, 2}, {0x305B, 23, 23}, {0x305C, 1, 3}, {0x305C, 6, 7}, {0x305C, 24, 25},
    {0x305D, 1, 8}, {0x305D, 14, 25}, {0x305E, 1, 1}, {0x305F, 1, 2}, {0x3060, 4, 4},
};

/// The objects that have a name of their own. All others get the name of their group, such as "Motor data".
constexpr TWFsdoName namedParameters[] = {
    {0x3006, 7, "ScalePOSdenom: position scaling denominator"},
    {0x3007, 1, "IOfunct_DI0"},
    {0x3007, 2, "IOfunct_DI1"},
    {0x3007, 3, "IOfunct_DI2"},
    {0x3007, 4, "IOfunct_DI3"},
    {0x3011, 12, "CTRL_I_max"},
    {0x605D, 0, "Halt option code"},
    {0x6065, 0, "Following error window"},
    {0x6067, 0, "Position window"},
    {0x6068, 0, "Position window time"},
    {0x606D, 0, "Velocity window"},
    {0x606E, 0, "Velocity window time"},
    {0x6071, 0, "Target torque"},
    {0x607A, 0, "Target position"},
    {0x607D, 1, "Min position limit"},
    {0x607D, 2, "Max position limit"},
    {0x607F, 0, "Max profile velocity"},
    {0x6081, 0, "Profile velocity"},
    {0x6083, 0, "Profile acceleration"},
    {0x6084, 0, "Profile deceleration"},
    {0x6087, 0, "Torque slope"},
    {0x6098, 0, "Homing method"},
    {0x6099, 1, "Speed during search for switch"},
    {0x6099, 2, "Speed during search for zero"},
};

/// Returns the name of each object in `runs`, for error messages and dumps. An object that `namedParameters`
/// lacks gets the name in `group`.
template <const auto& runs>
constexpr auto ParametersOf(const char* group) {
  std::array<TWFsdoName, CountOf(runs)> rows;
  auto row = rows.begin();
  for (const ObjectRun& run : runs) {
    for (int subIndex = run.first; subIndex <= run.last; ++subIndex) {
      const auto named = std::ranges::find_if(namedParameters, [&](const TWFsdoName& name) {
        return name.index == run.index && name.subIndex == subIndex;
      });
      *row++ = named != std::end(namedParameters) ? *named : TWFsdoName{run.index, subIndex, group};
    }
  }
  return rows;
}

constexpr auto drive = ParametersOf<driveRuns>("Drive parameter");
constexpr auto moduleIo = ParametersOf<moduleIoRuns>("IOM1 digital I/O");
constexpr auto secondEncoder = ParametersOf<secondEncoderRuns>("Second encoder");
constexpr auto moduleFunctions = ParametersOf<moduleFunctionRuns>("IOM1 function");
constexpr auto motor = ParametersOf<motorRuns>("Motor data");
constexpr std::span<const TWFsdoName> parameterTables[] = {drive, moduleIo, secondEncoder, moduleFunctions,
                                                           motor};

}  // namespace

std::span<const TWFerrorRow> Faults() {
  return faults;
}

std::string_view WarningText(std::uint32_t bits) {
  const auto row = std::ranges::find_if(warnings, [&](const Warning& row) { return (row.mask & bits) != 0; });
  return row != std::end(warnings) ? row->text : "";
}

std::span<const std::span<const TWFsdoName>> ParameterTables() {
  return parameterTables;
}

}  // namespace lxm32
