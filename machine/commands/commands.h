#pragma once

#include <array>
#include <type_traits>

#include "frameworklib/automation/control/flag.h"
#include "model/codes/commands.h"
#include "platform/threads/shared.h"

// Pages, jobs, browsers and the machine's own threads move the machine by these functions. A command runs on
// the thread that gives it. Any thread may give commands, but the automation cycle only those that wait for
// nothing.

/// The arguments of a command, in the order that `MachineCommand` tells. Those that the caller leaves out are
/// 0.
using CommandArguments = std::array<int, 6>;

/// Carries a command out. `command` is a MachineCommand, with `commandWait` added when the caller waits for
/// the command's end. Returns true when the command was waited for and has succeeded. So without a wait the
/// result is false, even when the command has begun. When the control is only simulated (ControlSimulation),
/// every command succeeds at once.
///
/// A command is rejected while another one of the same lane is under way. But the end of a jog is carried out
/// all the same, unless the jog is a step of another thread's command. And a command that ends the rolls'
/// automatic mode, given with `commandWait`, first waits for the command that is under way in its lane.
bool CTRL_Execute(int command, const CommandArguments& arguments);
/// True for the types of whole numbers, and for words that hold a whole number.
template <class T>
inline constexpr bool isWhole = std::is_integral_v<T> || std::is_enum_v<T>;
template <class T>
inline constexpr bool isWhole<plat::Shared<T>> = isWhole<T>;
/// The type of a command's argument: a whole number, or a word that holds one. A real number does not
/// compile, so its caller has to decide how to round it.
template <class T>
concept CommandArgument = isWhole<T>;
/// Carries a command out. The caller lists the arguments one by one, as in this move of the heads:
/// `CTRL_Execute(CMD_Z_POSITION | commandWait, height)`.
template <CommandArgument... Numbers>
bool CTRL_Execute(int command, const Numbers&... arguments) {
  return CTRL_Execute(command, CommandArguments{static_cast<int>(arguments)...});
}

/// Opens or closes the capping, and waits until that is done. Returns true when it has succeeded.
inline bool CTRL_SetCapping(CappingTarget target) {
  return CTRL_Execute(CMD_SET_CAPPING | commandWait, target);
}

/// Carries a command out and waits for its end, with a time-out of `seconds` in place of the command's usual
/// one. Returns true when the command has succeeded.
[[nodiscard]] bool CTRL_ExecuteWithin(int seconds, MachineCommand code, const CommandArguments& arguments);

/// Waits for the end of a command that the caller has given. Returns false when the command has failed, an
/// error is pending or the time is over. The time-out begins anew for as long as the carriage or the belt
/// moves on; 0 seconds or less mean no time-out.
///
/// A wait that fails before the command has ended also stops the command's axis. Only heads that are being
/// lifted out of danger go on after an error.
bool CTRL_WaitPending(int code, int seconds);
/// Waits for the end of a command that somebody else has given, for `seconds` at most. Returns true when the
/// command has succeeded. When the time is over, the command goes on. But an error ends the command, as it
/// does in CTRL_WaitPending.
bool CTRL_WaitForOthers(int code, int seconds);
/// Lets the machine settle after a wait for the command `code`. Only the two functions above call this
/// function, once the command has ended.
void CTRL_AfterWait(int code);
/// Waits for the given time, in whole steps of 100 ms and at least for one step. On the GUI thread the
/// windows go on repainting meanwhile.
void CTRL_Delay(int milliseconds);

/// Prepares what a feed needs before the belt may move: washer, pressure roll, vacuum and the lamp that tells
/// of moving media. `direction` is a FeedDirection. Returns false when the washer or the roll has failed, or
/// when the caller may no longer begin a motion.
[[nodiscard]] bool CTRL_PrepareFeed(int direction);

/// Switches the rolls' automatic mode on or off for a button of the service page. Switching off takes back
/// only what this button has asked for, so rolls that a feed or a job needs stay automatic. Does not wait
/// until the rolls have changed their mode.
void CTRL_SetTestModeOfRolls(bool on);

/// Returns true while the media is being fed, and no command that starts or stops a feed is under way.
[[nodiscard]] bool CTRL_IsFeeding();

/// Set while it is unknown where the wiper of a legacy machine is. A homing finds the wiper again.
extern TWFflag WiperLost;
/// Returns true when the wiper is lost and the heads may therefore go only to height 0. Always false on the
/// oldest machines, which do not lower the heads onto the wiper.
[[nodiscard]] bool CTRL_HasLostWiper();

// These two functions belong to the start of the machine.
/// Lets the command layer accept commands. Those that were under way when the machine was last stopped count
/// as failed. To be called once the machine has its drivers, because commands wait for the events of the
/// drivers.
void CTRL_FillCommandEvents();
/// Ends a capping command of the oldest machines as failed, if the machine's sensors have not confirmed it
/// yet.
void CTRL_ClearPendingCapping();
