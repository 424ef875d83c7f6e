#pragma once

class PLOTTER;

/// Adds the rolls of a VX4 family's machine, which are its unwinder, its winders and its feeder, and the task
/// that runs them. `beltGearRatio`: revolutions of the belt's motor for one of the belt's roller.
void VX4_AddRolls(PLOTTER& plotter, double beltGearRatio);
