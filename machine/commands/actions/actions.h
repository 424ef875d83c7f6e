#pragma once

#include <cstdint>
#include <optional>

#include "machine/commands/commands.h"
#include "machine/inside/machine_axis.h"
#include "model/codes/machine_errors.h"

/// What the commands do. CTRL_Execute accepts a command, and then calls its action. An action runs on the
/// thread that gives the command, which meanwhile holds the command's lane. Only an action that ends a jog
/// may run without the lane.
namespace actions {

/// How an action has ended.
enum class Result : std::uint8_t {
  done,
  failed,
  underWay,  ///< the motion goes on, and the command's event will tell its end
};
[[nodiscard]] constexpr Result DoneIf(bool hasSucceeded) {
  return hasSucceeded ? Result::done : Result::failed;
}

/// The seconds after which most waits give up: those for the end of a command, and those for what a command
/// needs before it can begin.
inline constexpr int usualSeconds = 30;

// The actions. `model/codes/commands.h` tells for each command what it is for, and what its arguments are. An
// action with the argument `on` is a jog. The jog lasts until the action is called again with `on` false.
Result HomeX(const CommandArguments&);
Result JogX(bool on, int direction);
Result MoveX(const CommandArguments& arguments);
Result MoveY(const CommandArguments& arguments);
Result HomeZ(const CommandArguments& arguments);
Result JogZ(bool on, int goesDown);  // up when `goesDown` is 0, otherwise down
Result MoveZ(const CommandArguments& arguments);

Result SetCapping(const CommandArguments& arguments);

Result Wipe(const CommandArguments&);
Result HomeWiper(const CommandArguments&);
Result JogWiper(bool on, int direction);
Result MoveWiper(const CommandArguments& arguments);

Result FeedMedia(const CommandArguments& arguments);
Result MoveWasher(const CommandArguments& arguments);

Result SetRollMode(const CommandArguments& arguments);
Result FindRollDiameters(const CommandArguments&);

// The functions from here on are shared by the actions and the rest of machine control.

/// Begins a command like CTRL_Execute, but never waits for the event that tells the command's end. Returns
/// false when the command was rejected or refused, or has failed already.
[[nodiscard]] bool Begin(MachineCommand code, const CommandArguments& arguments);
/// Sets the result of a command that is under way. To be called before the command's event is set, because
/// whoever waits for the event then reads the result.
void SetResult(MachineCommand code, Result result);
/// Returns true while any thread holds the lane of this command.
[[nodiscard]] bool IsClaimed(MachineCommand code);
/// Returns true when the calling thread holds the lane of this command, because it is carrying out a command
/// of that lane.
[[nodiscard]] bool IsClaimedByThisThread(MachineCommand code);

/// Raises the error that names what is in the command's way. Always returns `failed`.
[[nodiscard]] Result Refuse(MachineError error);

// These three functions make a request to an axis, and don't wait for its end. They return `failed` when the
// axis is missing, or when no cycle runs its driver. Before a request that begins a motion they wake the
// drive, and return `failed` when the drive's fault stays. Values that are left out stay as the axis has
// them.
[[nodiscard]] Result StartHoming(const MachineAxis& axis);
/// Requests a move. `mode` is a TWFmoveMode. The meaning of `extra` stands at TWFaxis::moveExtra.
[[nodiscard]] Result StartMove(const MachineAxis& axis, int mode, std::int32_t target,
                               std::int32_t speed = keepValue, std::int32_t acc = keepValue,
                               std::int32_t dec = keepValue, std::int32_t extra = keepValue);
/// Begins a jog, or ends it when `on` is false. `direction` is a TWFdirection.
[[nodiscard]] Result SetJog(const MachineAxis& axis, bool on, int direction = keepValue,
                            std::int32_t speed = keepValue);
/// Returns `done` when the last request to the axis has succeeded, else `failed`. To be called when the axis
/// is done with the request.
[[nodiscard]] Result ResultOf(const MachineAxis& axis);
/// Returns the ticket of the newest request that the axis has not ended yet, or 0 when there is none. Any
/// thread.
[[nodiscard]] TWFticket NewestRequest(const MachineAxis& axis);
/// Waits until the axis is done with a request, and returns true when the request has succeeded. `started` is
/// what one of the functions above has returned for the request. The wait fails at an error, at the end of
/// the cycle, or when the caller's mandate is withdrawn. The axis then gives the request up, and stops.
[[nodiscard]] bool Await(const MachineAxis& axis, Result started);
/// Waits like Await, but an error does not end this wait, and the axis never gives the request up. This is
/// for a washer on its way down, and for a belt that comes to rest.
[[nodiscard]] bool AwaitInAnyCase(const MachineAxis& axis, Result started);

/// Returns the height of the heads, in encoder counts. On a Corvina the heads hang on a beam with a motor at
/// each end, and the lower end counts.
[[nodiscard]] std::int32_t HeightOfHeads();
/// Returns true when a move to `height`, in encoder counts, lifts the heads. On a Corvina it has to lift both
/// ends of the beam.
[[nodiscard]] bool IsLiftTo(std::int32_t height);
/// Returns the error that names what the heads would hit if the carriage moved while they are at the height
/// `heads`, in encoder counts. Also returns an error when the machine has no drive for that height. Returns
/// nothing when the carriage may move.
[[nodiscard]] std::optional<MachineError> ObstacleOfCarriage(std::int32_t heads);
/// Returns true when the drive of the heads' height is ready. Resets a drive that is not, and raises an error
/// when that does not help.
[[nodiscard]] bool RequireReadyZ();
/// Returns false, and raises an error, when nobody knows where the wiper is and the heads are not at height
/// 0, where they clear the wiper. Heads that are higher are refused too. On the oldest machines always
/// returns true.
[[nodiscard]] bool RequireKnownWiper();
/// Lifts the heads to their travel height, because they have met a fold. Higher heads stay where they are.
/// The fold's error ends a command that was moving the heads, but not this lift. Heads that are just being
/// homed stop instead. While the machine needs a homing after an emergency, this function does nothing,
/// except during that homing. Any thread.
void LiftHeadsFromFold();
/// Returns true when the heads are lower than `height`, a Z position in encoder counts.
[[nodiscard]] bool IsBelow(std::int32_t height);
/// Returns how far the carriage is from its capping position, in encoder counts. The result is never
/// negative.
[[nodiscard]] std::int64_t DistanceFromCapping();
/// How far the carriage may be from its capping position, in mm, when the heads are lowered onto the capping.
inline constexpr double cappingTolerance = 1.2;
/// Returns true while a jog of the wiper is requested or runs.
[[nodiscard]] bool WiperJogs();
/// Returns true while a jog of the axis is requested or runs.
[[nodiscard]] bool Jogs(const MachineAxis& axis);
/// Lowers the washer, and waits until it is down, because the belt is about to run back and must not do so
/// against the washer. Returns false when that has failed. Does nothing, and returns true, on a machine
/// without a washer.
[[nodiscard]] bool LowerWasher();
/// Lets the washer's brushes turn again if they were stopped, and gives them half a second to start.
void ResumeBrushes();
/// Returns true while the belt is moved to measure the rolls (see FindRollDiameters).
[[nodiscard]] bool IsSearchingDiameters();
/// Asks for the rolls' automatic mode as soon as nobody else changes their mode. Returns false when the
/// request was refused. Otherwise the caller has to wait until the rolls are in this mode, and to give them
/// back in any case.
[[nodiscard]] bool AskForAutomaticRolls();
/// Puts all rolls into manual mode, and forgets who has asked for automatic mode. To be called while no cycle
/// runs.
void ForgetRollMode();
/// Returns true when this program drives an external unwinder or winder.
[[nodiscard]] bool HasDrivenExternalRoll();

/// Returns the event that is reset while the capping station of the oldest machines moves for a command. Only
/// these machines have a capping that rises to the heads.
[[nodiscard]] plat::Event& CappingEvent();
/// Sends the capping station down again if it is still rising, and ends its command as failed. Called after a
/// stop, because a lowered station is in nobody's way.
void TurnBackRisingCapping();
/// Ends the capping command of the oldest machines. The command succeeds when a sensor shows that the capping
/// station has arrived, and fails when none does within 7.5 seconds. Used by the thread "pending".
class CappingWatch {
 public:
  static constexpr int periodMs = 250;  ///< the time from one call of Poll to the next
  /// Looks at the station's sensors once, and ends the capping command when the station has arrived or its
  /// time is over. Does nothing while no capping command is under way. To be called once in each `periodMs`.
  void Poll();

 private:
  int polls_ = 0;  ///< how often the sensors have been looked at in vain for the present command
};

/// Stops the media feed when its belt was halted, or when an error is pending. Such an error may be that of a
/// roll that no longer turns with the belt. Does nothing while no media is fed.
void EndFailedFeed();

}  // namespace actions
