#pragma once

#include <memory>
#include <string>

#include "simulation/machines/stepper.h"
#include "support/rig.h"

/// A whole simulated machine in a Rig, which runs its devices and its plant. For drivers and unit tasks that
/// need no gateway; it is neither powered on nor turned.
///
///     Rig rig;
///     RigMachine machine(rig, 11);
class RigMachine : public sim::Machine {
 public:
  RigMachine(Rig& rig, const sim::Build& build) : Machine(build), rig_(rig) {
    for (const auto& [line, node, role] : stations()) {
      const std::string bus =
          line.gateway == sim::can_bus.gateway
              ? "ixxat_can:"
              : "tarn_iob:" + std::to_string(line.gateway) + "->can" + std::to_string(line.number) + ":";
      rig.Attach(bus + std::to_string(node->id()), node);
    }
    RunPlant();
  }

 private:
  void RunPlant() {
    run_plant();
    rig_.After(sim::Stepper::step_ms, [this, alive = std::weak_ptr(alive_)] {
      if (!alive.expired()) RunPlant();
    });
  }

  Rig& rig_;
  const std::shared_ptr<bool> alive_ = std::make_shared<bool>();  ///< the rig may go on without it
};
