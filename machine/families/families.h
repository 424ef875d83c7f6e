#pragma once

#include "frameworklib/core/errors.h"

class PLOTTER;

// Functions that each serve only one family of machines, and that are no members of PLOTTER.

/// Makes the drivers and tasks of a legacy machine, in which two PLC units do the work of drives and boards.
void LEGACY_ConfigureMachine(PLOTTER& plotter);

/// Decides what becomes of an error that a driver, bus or task has raised on a machine of the VXK family.
/// Resets a drive that the safety controller has halted. May give the error another text, and returns false
/// when the error is to be dropped. Any thread may call.
bool VXK_OnError(PLOTTER& plotter, TWFerrorEvent& event);
