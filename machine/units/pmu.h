#pragma once

#include "machine/unit_task.h"

/// Keeps the pressure unit's two tanks within their limits and the meniscus at its target.
class PMU_CycleTask final : public UnitTask {
 public:
  void Run() override;
};
