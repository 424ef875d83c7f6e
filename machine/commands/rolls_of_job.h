#pragma once

#include <optional>

#include "machine/commands/automatic_rolls.h"

/// Keeps the rolls in automatic mode for a job, for as long as the object lives. The shared variable
/// "PrintingON" meanwhile tells other programs that the machine prints. The constructor waits until the rolls
/// are ready, and the destructor until they are given back. Used by job control's thread.
class RollsOfJob {
 public:
  RollsOfJob();
  ~RollsOfJob();
  RollsOfJob(const RollsOfJob&) = delete;
  RollsOfJob& operator=(const RollsOfJob&) = delete;

  /// Does the same as AutomaticRolls::Follow.
  [[nodiscard]] bool Follow() const { return rolls_->Follow(); }

 private:
  std::optional<AutomaticRolls> rolls_;  ///< made only after "PrintingON" is set
};
