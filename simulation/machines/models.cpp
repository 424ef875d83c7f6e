#include "simulation/machines/models.h"

#include <stdexcept>
#include <string>

namespace sim {

namespace {

/// Returns true when this equipment exists for machines of this family.
[[nodiscard]] bool fits(Variant variant, Family family) {
  switch (variant) {
    case Variant::big_roll:
    case Variant::dual_unwinder:
    case Variant::front_winder:
    case Variant::usb2can:
      return family == Family::vx4;
    case Variant::external_rolls:
    case Variant::roll_links:
      return family == Family::vxk;
    default:  // `none` and `uv_heaters`
      return true;
  }
}

}  // namespace

Build::Build(int model_index, Variant fitted) : model(model_index), variant(fitted) {
  if (model < 0 || model >= std::ssize(models)) {
    throw std::invalid_argument("There is no model " + std::to_string(model));
  }
  if (!fits(variant, family())) throw std::invalid_argument(std::string(name()) + " has no such variant");
}

}  // namespace sim
