#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"

class Scaler;
class TWFdrv;

// What the configurations of several families do alike when they set up drives and boards.

/// Encoder counts of the belt's and the rolls' drives in one revolution of the motor.
inline constexpr std::int32_t countsPerMotorRevolution = 32768;

/// Binds the carriage drive's position, power, halt and home switch to the machine's words.
void SetUpCarriageDrive(TWFdrv& drive);
/// Sets up the Lexium 32 M that moves the carriage in the VX4 and VXK families. Does what SetUpCarriageDrive
/// does, binds the drive's limit switches too, and sets its scaling, its homing and its jogs. The ramps of a
/// move are left to the caller, because they differ between the families.
void SetUpLxm32mCarriageDrive(TWFdrv& drive);
/// Binds the belt drive's position and power to the machine's words, and its command Halt to `halt`. The belt
/// has no reference, so its drive is allowed to make absolute moves without a homing. It jogs at
/// `maxJogPercent` of its speed range at most.
void SetUpBeltDrive(TWFdrv& drive, TWFflag& halt, int maxJogPercent);
/// Binds the print carriage's ink valves and its sensors of temperature and humidity. `board` is one carriage
/// board, or the driver that makes two boards act as one.
void BindCarriageValvesAndClimate(TWFdrv& board);
/// Calibrates the sensor that measures a roll's diameter by its distance to the roll's surface. `distance`:
/// mm between the sensor and the surface of a bare core.
void CalibrateDiameterSensor(Scaler& diameter, int distance);
/// Returns the distance that the sensor measures now, in mm, between itself and the surface of the roll.
[[nodiscard]] int DiameterSensorDistance(const Scaler& diameter);
