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
/// Sets up the Lexium 32 M that moves the carriage in the VX4 and VXK families. Binds the drive's position,
/// commands and switches to the machine's words, and sets its scaling, its homing and its jogs. The caller
/// sets the ramps of a move, because they differ between the families.
void SetUpLxm32mCarriageDrive(TWFdrv& drive);
/// Binds the belt drive's position and power to the machine's words. While the word `halt` is set, the drive
/// keeps the belt still. The belt has no home position, so the drive is allowed to make absolute moves
/// without a homing. `maxJogPercent` is the highest speed of a jog, in % of the belt's speed range.
void SetUpBeltDrive(TWFdrv& drive, TWFflag& halt, int maxJogPercent);
/// Binds the print carriage's ink valves and its sensors of temperature and humidity. `board` is one carriage
/// board, or the driver that makes two boards act as one.
void BindCarriageValvesAndClimate(TWFdrv& board);
/// Calibrates the sensor that finds a roll's diameter by measuring how far the roll's surface is away.
/// `distance` is the distance in mm between the sensor and the surface of a bare core.
void CalibrateDiameterSensor(Scaler& diameter, int distance);
/// Returns the distance that the sensor measures now, in mm, between itself and the surface of the roll.
[[nodiscard]] int DiameterSensorDistance(const Scaler& diameter);
