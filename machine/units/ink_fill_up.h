#pragma once

#include "machine/unit_task.h"

/// Loads the inks that are asked for into their carriage tanks, and purges the air out.
class INK_FillUpTask final : public UnitTask {
 public:
  void Run() override;
};
