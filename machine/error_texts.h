#pragma once

/// Registers the texts of the errors in model/codes/machine_errors.h, but for those that a family registers.
void ERR_RegisterMachineErrors();
