#pragma once

#include "frameworklib/core/errors.h"

class PLOTTER;

// The functions of single families that are no members of PLOTTER.

/// Makes the drivers and tasks of a legacy machine, in which two PLC units do the work of drives and boards.
void LEGACY_ConfigureMachine(PLOTTER& plotter);

/// Answers an error of a driver, bus or task on a machine of the VXK family. Resets a drive that the safety
/// controller has halted, and may reword the error. Returns false when the error is to be dropped. Any
/// thread.
bool VXK_OnError(PLOTTER& plotter, TWFerrorEvent& event);
