#pragma once

#include "machine/unit_task.h"

/// Refills the carriage tanks from the main tanks.
class INK_PumpTask final : public UnitTask {
 public:
  void Run() override;
};
