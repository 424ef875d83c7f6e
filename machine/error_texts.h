#pragma once

/// Those of the errors of model/codes/machine_errors.h that no family registers itself.
void ERR_RegisterMachineErrors();
