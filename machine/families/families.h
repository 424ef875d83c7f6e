#pragma once

#include "frameworklib/core/errors.h"

class PLOTTER;

// What the families have beside their configurations in PLOTTER.

/// Builds a machine whose two PLC units do the work of drives and boards.
void LEGACY_ConfigureMachine(PLOTTER& plotter);

/// Resets a drive that the safety controller has halted, and may reword its error. False drops it. Any
/// thread.
bool VXK_OnError(PLOTTER& plotter, TWFerrorEvent& event);
