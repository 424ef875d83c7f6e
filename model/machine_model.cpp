/*
 * Defines the variable that ModelIs tests against model sets.
 */
#include "model/machine_model.h"

// Initialized before any dynamic initializer runs, in whichever file.
constinit plat::Shared<MachineModel> ModelIndex;
