#pragma once

#include <cstdint>
#include <string_view>

#include "machine/driver_slot.h"

// By these functions pages and jobs move the machine, or set it up, past the commands and their interlocks:
// they are a service engineer's way out when the beam slants or the heads are down. They need their caller's
// mandate as commands do, and reset the drive before it moves. A drive that is missing does nothing. Any
// thread but the cycle.

/// Moves the washer as "Status.Washer" says. It rises only against a belt that moves, or soon will.
void CTRL_FollowWasherSwitch();
/// Begins to clean the washer's blade, where the VXK family has one that moves. A job goes on meanwhile.
void CTRL_CleanWasherBlade();

/// Waits for the end of the move. Positive steps go the way that the wiper wipes. Not after an emergency.
void CTRL_StepWiper(int steps, std::int32_t speed = keepValue);
/// CTRL_MoveMovingRoll and CTRL_HomeMovingRoll wait for the end too.
void CTRL_MoveMovingRoll(std::int32_t position);
void CTRL_HomeMovingRoll();

/// Gives a roll's drive its power and has it stand, or takes the power away.
void CTRL_HoldRoll(const DriverSlot& roll, bool on);
/// Jogs the feeder, or ends its jog. With `isHeld` its drive then stands under power again, as no RollManager
/// sees to that.
void CTRL_JogFeeder(bool on, int direction, bool isHeld);

/// Jogs one motor of a beam that has two. After an emergency neither this nor CTRL_SetUpHeight moves one.
void CTRL_JogHeightMotor(int motor, bool on, int direction);
/// A setting of the height's drive. `moves`: it turns that motor.
void CTRL_SetUpHeight(std::string_view key, int motor, bool moves);

void CTRL_ResetDrive(const DriverSlot& slot);
/// Resets the drive, and raises an error for a fault that stays. False then.
[[nodiscard]] bool CTRL_WakeDrive(const DriverSlot& slot);

// Settings that move nothing.

/// The belt gets faster (1) or slower (-1) until the step is 0.
void CTRL_AdjustFeedSpeed(int step);
/// Tells the moving roll the media's speed in a job, in m/s: the roll goes back accordingly.
void CTRL_SetMediaSpeed(double metresPerSecond);
/// The safety controller takes the units that it finds for those that belong to the machine.
void CTRL_TeachSafetyBus();
/// False when the board has no memory for it.
[[nodiscard]] bool CTRL_StoreMeniscusReference(int raw, int mbar);
