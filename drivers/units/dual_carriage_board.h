#pragma once

#include <array>

#include "drivers/units/composite_driver.h"

class IOB183;

/// The boards of two print carriages as one. The second carriage is mounted mirrored, and this driver puts
/// its inks into the order of the first. Each value takes one more cycle on its way through.
///
/// - Digital inputs 1 to 16 of the modules 1 and 2: each carriage's level sensors.
/// - Digital outputs 1 to 16: the valves of both.
/// - Analog inputs 1 and 2: their mean temperature and humidity.
///
/// It binds the machine's ink traps itself, and has no axis.
class DualCarriageBoard : public CompositeDriver {
 public:
  DualCarriageBoard(std::string_view name, int id);

  bool SetConfig(std::string_view name, TWFvalues values) override { return IgnoreKey(name, values); }
  void Process() override;

 private:
  std::array<std::shared_ptr<IOB183>, 2> boards_;
  ACC_IMAGE levels_;  ///< a word for each carriage
  ACC_IMAGE valves_, environment_;
};
