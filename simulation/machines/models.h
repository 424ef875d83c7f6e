#pragma once

#include <array>

namespace sim {

/// The families of models. Models of one family have the same kinds of devices. The models that are called
/// VXK and VX4 belong to the legacy family, and not to the family of their name.
enum class Family { legacy, vx3, vx4, vxk };

struct ModelRow {
  const char* name;
  Family family;
};
/// All models. A model's index is the number by which the program knows the model.
inline constexpr std::array<ModelRow, 15> models{{
    {"VXK", Family::legacy},
    {"ZO6", Family::legacy},
    {"VXK2", Family::legacy},
    {"VXKevo", Family::legacy},
    {"VX5evo", Family::legacy},
    {"ZO6evo", Family::legacy},
    {"ZE7", Family::legacy},
    {"VX4", Family::legacy},
    {"VX3", Family::vx3},
    {"VX4x", Family::legacy},
    {"VX4'16", Family::vx4},
    {"VX4evo'17", Family::vx4},
    {"Corvina", Family::vxk},
    {"VXK'20", Family::vxk},
    {"VX3evo", Family::vx4},
}};
inline constexpr int corvina = 12;  ///< index of the model Corvina

/// Special equipment of a machine, for tests. Each comment begins with the family that can have the
/// equipment. "1:14" is the place of a device (see Station::place), and "key.second_unwinder" is a value of
/// the plant, which the test can set. The start files set the parameters that tell the program of the
/// equipment. But the switches `-usb2can` and `-uv` belong on the program's command line, so the test has to
/// give them.
enum class Variant {
  none,
  big_roll,        ///< VX4: unwinder 1:14, winder 1:15 and feeder 1:16 in place of the usual rolls
  dual_unwinder,   ///< VX4: 1:14 and 1:15 in place of the usual unwinder; 1:15 has the media while
                   ///< "key.second_unwinder" is on, and otherwise 1:14
  front_winder,    ///< VX4: also a winder 1:16, which has the media while "front_winder.threaded" is on
  usb2can,         ///< VX4: all devices on the computer's CAN bus; the program needs -usb2can
  external_rolls,  ///< VXK: an unwinder behind gateway 4 and a winder behind gateway 5
  roll_links,      ///< VXK: external rolls that run by themselves, each with a PLC, at the places 54 and 55
  uv_heaters,      ///< any model: ink heaters (nodes 83, 84) on the computer's CAN bus; the program needs -uv
};

/// What a simulated machine is built from: a model and its special equipment.
struct Build {
  /// Throws std::invalid_argument when no model has this index, or when this equipment does not exist for the
  /// model's family.
  Build(int model_index, Variant fitted = Variant::none);

  [[nodiscard]] const char* name() const { return models[static_cast<std::size_t>(model)].name; }
  [[nodiscard]] Family family() const { return models[static_cast<std::size_t>(model)].family; }

  const int model;
  const Variant variant;
};

}  // namespace sim
