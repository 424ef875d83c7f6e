#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>

#include "platform/threads/shared.h"

/// The models of the machine. Settings and peer programs know each model by its number.
enum class MachineModel : std::int8_t {
  VXK = 0,
  ZO6 = 1,
  VXK2 = 2,
  VXKevo = 3,
  VX5evo = 4,
  ZO6evo = 5,
  ZE7 = 6,
  VX4 = 7,
  VX3 = 8,
  VX4x = 9,
  VX4_16 = 10,
  VX4evo_17 = 11,
  Corvina = 12,
  VXK_20 = 13,
  VX3evo = 14,
};

/// This machine's model. The application chooses it before the machine and the panel start. A real machine's
/// model stands in the command line, and that of a simulated machine in the parameter
/// "Settings.Simulator.Model". Any thread may read it.
extern plat::Shared<MachineModel> ModelIndex;

struct ModelRow {
  const char* option;  ///< chooses the model when it stands in the command line
  const char* name;
  MachineModel model;
  /// The names of two pictures, with "+" between them: the start-up page's background, and the machine on it.
  const char* startPicture;
  const char* code;  ///< the model's code, which the program itself does not use
};

/// The models with their options. When several options fit the command line, the last row counts: "-vx4x"
/// also contains the "-vx4" of an earlier row.
inline constexpr ModelRow modelRows[] = {
    {"-vx3", "VX3", MachineModel::VX3, "RaraVodere+RaraVodere-VX3", "VX3--1"},
    {"-vx4", "VX4", MachineModel::VX4, "RaraVodere+RaraVodere-VX4", "VX4--1"},
    {"-vx4x", "VX4x", MachineModel::VX4x, "RaraVodere+RaraVodere-VX4x", "VX4--2"},
    {"-vx4'16", "VX4'16", MachineModel::VX4_16, "RaraVodere+RaraVodere-VX4'16", "VX4--3"},
    {"-vx4e'17", "VX4evo'17", MachineModel::VX4evo_17, "RaraVodere+RaraVodere-VX4e'17", "VX4--4"},
    {"-vx5e", "VX5evo", MachineModel::VX5evo, "RaraVodere+RaraVodere-VX5e", "VX5--1"},
    {"-zo6", "ZO6", MachineModel::ZO6, "RaraVodere+RaraVodere-ZO6", "ZO6--1"},
    {"-zo6e", "ZO6evo", MachineModel::ZO6evo, "RaraVodere+RaraVodere-ZO6e", "ZO6--4"},
    {"-ze7", "ZE7", MachineModel::ZE7, "RaraVodere+RaraVodere-ZE7", "ZE7--4"},
    {"-vxk", "VXK", MachineModel::VXK, "RaraVodere+RaraVodere-VXK", "VXK--1"},
    {"-vxk2", "VXK2", MachineModel::VXK2, "RaraVodere+RaraVodere-VXK", "VXK--2"},
    {"-vxk3", "VXKevo", MachineModel::VXKevo, "RaraVodere+RaraVodere-VXK3", "VXK--3"},
    {"-vxkR8", "Corvina", MachineModel::Corvina, "RaraVodere+RaraVodere-VXKCV", "CVN--5"},
    {"-vxk4", "VXK'20", MachineModel::VXK_20, "RaraVodere+RaraVodere-VXK4", "VXK--5"},
    {"-vx3evo", "VX3evo", MachineModel::VX3evo, "RaraVodere+RaraVodere-VX3e", "VX3--2"},
};

/// A set of models, such as all that have a washer.
class ModelSet {
 public:
  constexpr ModelSet(std::initializer_list<MachineModel> models) {
    for (const MachineModel model : models) bits_ |= Bit(model);
  }

  [[nodiscard]] constexpr bool Contains(MachineModel model) const { return (bits_ & Bit(model)) != 0; }

  friend constexpr ModelSet operator|(ModelSet a, ModelSet b) {
    a.bits_ |= b.bits_;
    return a;
  }
  friend constexpr ModelSet operator-(ModelSet a, ModelSet b) {
    a.bits_ &= ~b.bits_;
    return a;
  }

 private:
  static constexpr unsigned Bit(MachineModel model) { return 1U << static_cast<int>(model); }

  unsigned bits_ = 0;
};

/// Returns true when this machine's model is in the set, as in `ModelIs(models::withWasher)` or
/// `ModelIs({VXK, VX3})`.
[[nodiscard]] inline bool ModelIs(ModelSet set) {
  return set.Contains(ModelIndex);
}

/// The sets of models that have something in common. The comment of each set begins with the numbers of its
/// models.
namespace models {

using enum MachineModel;

// The families. Each family has a configuration of its own, and each model belongs to one family.
/// Models 0 to 7 and 9. Two PLC units do here what drives and boards do in the other families.
inline constexpr ModelSet legacyFamily = {VXK, ZO6, VXK2, VXKevo, VX5evo, ZO6evo, ZE7, VX4, VX4x};
inline constexpr ModelSet vx3Family = {VX3};                        ///< model 8
inline constexpr ModelSet vx4Family = {VX4_16, VX4evo_17, VX3evo};  ///< models 10, 11 and 14
inline constexpr ModelSet vxkFamily = {Corvina, VXK_20};            ///< models 12 and 13

// What carries the media, and what stands beside it.
/// Models 0 to 6. The legacy motion unit runs the washer, which cleans the belt.
inline constexpr ModelSet withLegacyWasher = {VXK, ZO6, VXK2, VXKevo, VX5evo, ZO6evo, ZE7};
/// Models 0 to 6, 12 and 13.
inline constexpr ModelSet withWasher = withLegacyWasher | vxkFamily;
/// Models 0 to 2 and 4 to 6. Their belt can be coated with glue.
inline constexpr ModelSet withGlueApplication = withLegacyWasher - ModelSet{VXKevo};
/// Models 7 to 11 and 14. A plate holds the media by vacuum.
inline constexpr ModelSet withVacuumPlate = {VX4, VX3, VX4x, VX4_16, VX4evo_17, VX3evo};
/// Models 8, 10, 11 and 14. The program runs their unwinder and winder by the dancers.
inline constexpr ModelSet withRollControl = vx3Family | vx4Family;
/// Models 3 to 6, 12 and 13.
inline constexpr ModelSet withFoldSensors = ModelSet{VXKevo, VX5evo, ZO6evo, ZE7} | vxkFamily;
/// Models 7 to 9. The panel has no button that feeds their media in reverse. Only the arrow up moves it back.
inline constexpr ModelSet withoutReverseFeed = {VX4, VX3, VX4x};
/// Models 3, 5 and 6. Their legacy motion unit is of the kind "Motion3". This unit tells when the wiper is at
/// its end. It also runs a moving roll that has modes: the roll swings to and fro, or follows the belt.
inline constexpr ModelSet withMotion3Unit = {VXKevo, ZO6evo, ZE7};
/// Models 0 to 2 and 4. Their moving roll has no modes: it is only on or off.
inline constexpr ModelSet withPlainMovingRoll = withLegacyWasher - withMotion3Unit;

// Carriage, capping and wiper.
/// Models 0 to 2. Their capping rises to the heads. On all other models the heads are lowered onto the
/// capping.
inline constexpr ModelSet withLegacyCapping = {VXK, ZO6, VXK2};
/// Models 3 to 7 and 9. Their legacy motion unit tells when the wiper is at its start.
inline constexpr ModelSet withLegacyWiper = legacyFamily - withLegacyCapping;
/// Models 4, 7 and 9. Their wiper knows only two positions: the start and the end of the stroke that wipes.
/// At the end it is also down, out of the carriage's way.
inline constexpr ModelSet withTwoPositionWiper = withLegacyWiper - withMotion3Unit;
/// Models 10 to 14. Their wiper has a board and so a driver of its own.
inline constexpr ModelSet withWiperDriver = vx4Family | vxkFamily;
/// Models 0 to 3, 5 and 6. Switches tell when the heads are at their highest or lowest position.
inline constexpr ModelSet withZLimitSwitches = withLegacyCapping | withMotion3Unit;

// Ink and heads.
/// Models 8 and 10 to 14. The program itself controls the ink's pressure, through the pressure unit (PMU).
inline constexpr ModelSet withPmu = vx3Family | vx4Family | vxkFamily;
/// Models 4, 7, 10 and 14.
inline constexpr ModelSet withTwoColoursPerHead = {VX5evo, VX4, VX4_16, VX3evo};
/// Models 4, 7, 8, 10 and 14. Two colours share a head, on the VX3 even four. Such heads have no trims, which
/// are voltages inside a head that can be set one by one.
inline constexpr ModelSet withSharedHeads = withTwoColoursPerHead | vx3Family;

/// Returns true when the model belongs to exactly one family, and has a vacuum plate or a washer. The buttons
/// of these two stand in the panel's strip of units, which must not be empty.
constexpr bool IsComplete(const ModelRow& row) {
  const auto isIn = [&](ModelSet set) { return set.Contains(row.model); };
  const ModelSet families[] = {legacyFamily, vx3Family, vx4Family, vxkFamily};
  return std::ranges::count_if(families, isIn) == 1 && isIn(withVacuumPlate | withWasher);
}
static_assert(std::ranges::all_of(modelRows, IsComplete));

}  // namespace models
