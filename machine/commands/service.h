#pragma once

#include <cstdint>
#include <string_view>

#include "machine/driver_slot.h"

// What pages and jobs move, or set, past the commands. For a service engineer these are the way out when the
// beam slants or the heads are down, so the commands' interlocks do not refuse them. They need their caller's
// mandate like all others, and the drive is reset before it moves. A drive that is missing does nothing. Any
// thread but the cycle.

/// As "Status.Washer" says. One that is switched on rises only against a belt that moves, or soon will.
void CTRL_FollowWasherSwitch();
/// Of the VXK family, where the washer has a moving one. It does so while a job goes on.
void CTRL_CleanWasherBlade();

/// Waits for its end. Steps forward go the way that it wipes. Not after an emergency.
void CTRL_StepWiper(int steps, std::int32_t speed = keepValue);
/// These wait too.
void CTRL_MoveMovingRoll(std::int32_t position);
void CTRL_HomeMovingRoll();

/// Gives a roll's drive its power and has it stand, or takes it away.
void CTRL_HoldRoll(const DriverSlot& roll, bool on);
/// No manager holds the feeder again after its jog, so `isHeld` tells whether it was held before.
void CTRL_JogFeeder(bool on, int direction, bool isHeld);

/// One motor of a beam that has two. Neither this nor the next begins a motion after an emergency.
void CTRL_JogHeightMotor(int motor, bool on, int direction);
/// A setting of the height's drive. `moves`: it turns that motor.
void CTRL_SetUpHeight(std::string_view key, int motor, bool moves);

void CTRL_ResetDrive(const DriverSlot& slot);
/// The same, and tells of a fault that stays. False then.
[[nodiscard]] bool CTRL_WakeDrive(const DriverSlot& slot);

// Settings that move nothing.

/// The belt gets faster (1) or slower (-1) until the step is 0.
void CTRL_AdjustFeedSpeed(int step);
/// Of the media in a job, m/s: the moving roll goes back accordingly.
void CTRL_SetMediaSpeed(double metresPerSecond);
/// The safety controller takes the units that it finds for those that belong to the machine.
void CTRL_TeachSafetyBus();
/// False when the board has no memory for it.
[[nodiscard]] bool CTRL_StoreMeniscusReference(int raw, int mbar);
