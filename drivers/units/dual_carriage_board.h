#pragma once

#include <array>

#include "drivers/units/composite_driver.h"

class IOB183;

/// Presents the boards of two print carriages as one device. The second carriage is mounted mirrored, so this
/// driver puts its inks into the order of the first carriage. The driver copies the values of the channels
/// below once in each cycle. So a value needs one cycle more on its way between the machine and a board than
/// it would without this driver.
///
/// - Digital inputs 1 to 16 of module 1 are the level sensors of the first carriage, those of module 2 the
/// level sensors of the second.
/// - Digital outputs 1 to 16 are the valves. Each output switches the same valve of both carriages.
/// - Analog inputs 1 and 2 are the mean temperature and the mean humidity of the two carriages.
///
/// The driver binds the machine's words for the vacuum traps and the degasser traps of both carriages by
/// itself. These words are 1 while a trap is dry, and 0 when ink has got into it. The driver has no axis.
class DualCarriageBoard : public CompositeDriver {
 public:
  DualCarriageBoard(std::string_view name, int id);

  bool SetConfig(std::string_view name, TWFvalues values) override { return IgnoreKey(name, values); }
  void Process() override;

 private:
  std::array<std::shared_ptr<IOB183>, 2> boards_;
  // What the channels of this driver show and set.
  ACC_IMAGE levels_;       ///< has one word for each carriage
  ACC_IMAGE valves_;       ///< has the valves in the order of the first carriage
  ACC_IMAGE environment_;  ///< has the mean temperature and humidity
};
