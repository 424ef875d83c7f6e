#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"

class Scaler;
class TWFdrv;

// What the families' configurations do alike with their drives and boards.

/// Encoder counts of the belt's and the rolls' drives in one revolution of the motor.
inline constexpr std::int32_t countsPerMotorRevolution = 32768;

/// Binds position, power, halt and home switch.
void SetUpCarriageDrive(TWFdrv& drive);
/// Does what SetUpCarriageDrive does, for the Lexium 32 M of the VX4 and VXK families. Also binds its limit
/// switches, and sets its scaling and all ramps but those of a move.
void SetUpLxm32mCarriageDrive(TWFdrv& drive);
/// Binds position, power and halt. The belt has no reference; it jogs at up to `maxJogPercent` of its range.
void SetUpBeltDrive(TWFdrv& drive, TWFflag& halt, int maxJogPercent);
/// `board`: a carriage board, or two that act as one.
void BindCarriageValvesAndClimate(TWFdrv& board);
/// `distance`: mm between the sensor and the roll's bare core.
void CalibrateDiameterSensor(Scaler& diameter, int distance);
/// mm between the sensor and the roll as it is now.
[[nodiscard]] int DiameterSensorDistance(const Scaler& diameter);
