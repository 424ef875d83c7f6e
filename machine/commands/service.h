#pragma once

#include <cstdint>
#include <string_view>

#include "machine/driver_slot.h"

// These functions move the machine, or set it up, without the interlocks of the commands. So a service
// engineer can still help the machine when the beam slants or the heads are down. Like commands the functions
// need their caller's mandate to begin a motion, and reset the drive before it moves. Where the machine has
// no such drive they do nothing. Any thread but the automation cycle.

/// Raises or lowers the belt's washer as the parameter "Status.Washer" says. The washer rises only during a
/// job or a feed forward, but may always go down.
void CTRL_FollowWasherSwitch();
/// Starts the cleaning of the washer's blade, on machines of the VXK family with a blade that moves. Does not
/// wait for the end, so a job goes on meanwhile.
void CTRL_CleanWasherBlade();

/// Moves the wiper by `steps`, and waits for the end of the move. `WiperWords::positionUnit` tells how many
/// encoder counts a step has. Positive steps go in the direction in which the wiper wipes. `speed` is in the
/// unit of the wiper's drive, and without it the wiper keeps its speed. Does nothing when the machine has to
/// be homed after an emergency. While the heads come down onto the wiper's way, only waits until they stand,
/// and leaves the step out.
void CTRL_StepWiper(int steps, std::int32_t speed = keepValue);
/// Moves the moving roll to a position in the units of its drive, and waits for the end of the move.
void CTRL_MoveMovingRoll(std::int32_t position);
/// Homes the moving roll, and waits until that is done.
void CTRL_HomeMovingRoll();

// The next two functions do nothing while the rolls are in automatic mode, as in a feed. The rolls would no
// longer follow the media otherwise.

/// Gives a roll's drive its power, so that the roll is held where it is, or takes the power away.
void CTRL_HoldRoll(const DriverSlot& roll, bool on);
/// Jogs the feeder, a roller between the belt and the winder, or ends its jog when `on` is false. With
/// `isHeld` the drive gets its power back after the jog, and holds the feeder where it is.
void CTRL_JogFeeder(bool on, int direction, bool isHeld);

/// Jogs one of the two motors that move the beam of the model Corvina up and down, or ends its jog when `on`
/// is false. `motor` is DualZaxis::motor1 or motor2, and `direction` is directionForward for the way up. A
/// jog down first waits until carriage and wiper stand (see RightOfWay). No jog begins when the machine has
/// to be homed after an emergency.
void CTRL_JogHeightMotor(int motor, bool on, int direction);
/// Makes the driver of the carriage's height carry out the technician's command `key` (see DualZaxis).
/// `moves` tells that this command turns `motor`. Such a command waits until carriage and wiper stand, and is
/// refused when the machine has to be homed after an emergency.
void CTRL_SetUpHeight(std::string_view key, int motor, bool moves);

// These two functions do what their namesakes in drive_reset.h do, for the drive in a slot.
/// Makes the drive forget its error, so that it can move again.
void CTRL_ResetDrive(const DriverSlot& slot);
/// Resets the drive and waits until its fault is gone. Returns false and raises an error when the fault
/// stays.
[[nodiscard]] bool CTRL_WakeDrive(const DriverSlot& slot);

// Settings that begin no motion

/// Makes the belt faster (`step` is 1) or slower (-1) during a feed. To be called with 0 when the button is
/// released, because some drives repeat the step until then.
void CTRL_AdjustFeedSpeed(int step);
/// Tells the moving roll the mean speed of the media in a job, in m/s. The roll, which swings to and fro,
/// works out from this how fast it goes back.
void CTRL_SetMediaSpeed(double metresPerSecond);
/// Makes the safety controller learn which units belong to the machine: those that it finds on its bus now.
void CTRL_TeachSafetyBus();
/// Stores a calibration of the meniscus sensor in the ink-supply board: `raw` is what the sensor reads at
/// `mbar`. Returns false when the board has not stored it, for example because it has no memory for that.
[[nodiscard]] bool CTRL_StoreMeniscusReference(int raw, int mbar);
