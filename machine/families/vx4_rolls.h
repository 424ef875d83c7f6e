#pragma once

class PLOTTER;

/// Gives a machine of the VX4 family its unwinder, winders and feeder, and the task that runs them.
/// `beltGearRatio`: revolutions of the belt's motor for one of its roller.
void VX4_AddRolls(PLOTTER& plotter, double beltGearRatio);
