#pragma once

/// Registers the texts of the errors in model/codes/machine_errors.h. A few errors get their texts elsewhere,
/// or have none.
void ERR_RegisterMachineErrors();
