#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>

#include "platform/shared.h"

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

[[nodiscard]] inline bool ModelIs(std::initializer_list<MachineModel> models) {
  return std::ranges::find(models, ModelIndex.load()) != models.end();
}

/// The program runs without a machine ("-simulator"). Set by the application, before the panel starts.
extern plat::Shared<bool> SimulatorMode;
