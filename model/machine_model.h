#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>

#include "platform/threads/shared.h"

/// The machine's model, by the number that settings and peers know it by.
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

/// Chosen by the application from the command line, before the machine and the panel start. Any thread reads.
extern plat::Shared<MachineModel> ModelIndex;

struct ModelRow {
  const char* option;  ///< of the command line
  const char* name;
  MachineModel model;
  const char* skin;
  const char* code;
};

/// The last row whose option stands in the command line wins: "-vx4x" contains the earlier "-vx4" too.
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

/// The models that have something in common.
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

/// Whether this machine is one of them: `ModelIs(models::withWasher)`, `ModelIs({VXK, VX3})`.
[[nodiscard]] inline bool ModelIs(ModelSet set) {
  return set.Contains(ModelIndex);
}

/// Each comment begins with the models' numbers.
namespace models {

using enum MachineModel;

// The families, each with a configuration of its own.
/// 0 to 7, 9: two PLC units do what drives and boards do in the others.
inline constexpr ModelSet legacyFamily = {VXK, ZO6, VXK2, VXKevo, VX5evo, ZO6evo, ZE7, VX4, VX4x};
inline constexpr ModelSet vx3Family = {VX3};                        ///< 8
inline constexpr ModelSet vx4Family = {VX4_16, VX4evo_17, VX3evo};  ///< 10, 11, 14
inline constexpr ModelSet vxkFamily = {Corvina, VXK_20};            ///< 12, 13

// Media.
/// 0 to 6
inline constexpr ModelSet withLegacyWasher = {VXK, ZO6, VXK2, VXKevo, VX5evo, ZO6evo, ZE7};
/// 0 to 6, 12, 13
inline constexpr ModelSet withWasher = withLegacyWasher | vxkFamily;
/// 0 to 2, 4 to 6: the belt can be coated with glue.
inline constexpr ModelSet withGlueApplication = withLegacyWasher - ModelSet{VXKevo};
/// 7 to 11, 14
inline constexpr ModelSet withVacuumPlate = {VX4, VX3, VX4x, VX4_16, VX4evo_17, VX3evo};
/// 8, 10, 11, 14: the program runs the unwinder and the winder by their dancers.
inline constexpr ModelSet withRollControl = vx3Family | vx4Family;
/// 3 to 6, 12, 13
inline constexpr ModelSet withFoldSensors = ModelSet{VXKevo, VX5evo, ZO6evo, ZE7} | vxkFamily;
/// 7 to 9
inline constexpr ModelSet withoutReverseFeed = {VX4, VX3, VX4x};
/// 3, 5, 6: the motion unit of the kind "Motion3", with roll modes and a wiper that tells its end.
inline constexpr ModelSet withMotion3Unit = {VXKevo, ZO6evo, ZE7};
/// 0 to 2, 4: the moving roll has no modes, it is on or off.
inline constexpr ModelSet withPlainMovingRoll = withLegacyWasher - withMotion3Unit;

// Carriage, capping and wiper.
/// 0 to 2: the capping rises to the heads. On the others the carriage is lowered onto it.
inline constexpr ModelSet withLegacyCapping = {VXK, ZO6, VXK2};
/// 3 to 7, 9: the motion unit tells when the wiper is at its start.
inline constexpr ModelSet withLegacyWiper = legacyFamily - withLegacyCapping;
/// 4, 7, 9: the wiper has no end position of its own.
inline constexpr ModelSet withTwoPositionWiper = withLegacyWiper - withMotion3Unit;
/// 10 to 14
inline constexpr ModelSet withWiperDriver = vx4Family | vxkFamily;
/// 0 to 3, 5, 6
inline constexpr ModelSet withZLimitSwitches = withLegacyCapping | withMotion3Unit;

// Ink and heads.
/// 8, 10 to 14: the program itself controls the ink's pressure, through the pressure unit.
inline constexpr ModelSet withPmu = vx3Family | vx4Family | vxkFamily;
/// 4, 7, 10, 14
inline constexpr ModelSet withTwoColoursPerHead = {VX5evo, VX4, VX4_16, VX3evo};
/// 4, 7, 8, 10, 14: two colours share a head, on the VX3 four. Such heads have no voltage trims.
inline constexpr ModelSet withSharedHeads = withTwoColoursPerHead | vx3Family;

/// Each model has one configuration, and a plate or a washer, which the panel shows in any case.
constexpr bool IsComplete(const ModelRow& row) {
  const auto isIn = [&](ModelSet set) { return set.Contains(row.model); };
  const ModelSet families[] = {legacyFamily, vx3Family, vx4Family, vxkFamily};
  return std::ranges::count_if(families, isIn) == 1 && isIn(withVacuumPlate | withWasher);
}
static_assert(std::ranges::all_of(modelRows, IsComplete));

}  // namespace models
