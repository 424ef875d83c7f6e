#pragma once

#include <gtest/gtest.h>

#include "model/machine_model.h"

/// A fixture's first base: the model comes before the parameters are made, whose defaults and limits depend
/// on it.
struct ChosenModel : testing::WithParamInterface<int> {
  ChosenModel() { ModelIndex = static_cast<MachineModel>(GetParam()); }
  ~ChosenModel() override { ModelIndex = {}; }
};
