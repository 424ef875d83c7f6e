#pragma once

#include <array>
#include <type_traits>

#include "frameworklib/automation/control/flag.h"
#include "model/codes/commands.h"
#include "platform/threads/shared.h"

// The one door through which pages, jobs, browsers and the machine's own threads move the machine. A command
// runs on its caller's thread, which may be any; the cycle only gives those that wait for nothing.

/// Arguments that a command is not given are 0.
using CommandArguments = std::array<int, 6>;

/// `command`: a MachineCommand, with `commandWait` to wait for its end. True when it was waited for and has
/// succeeded. Rejected while another command of its lane is under way.
bool CTRL_Execute(int command, const CommandArguments& arguments);
template <class T>
inline constexpr bool isWhole = std::is_integral_v<T> || std::is_enum_v<T>;
template <class T>
inline constexpr bool isWhole<plat::Shared<T>> = isWhole<T>;
/// A whole number, or a word that holds one. A real number does not compile: its caller rounds it as it is
/// meant.
template <class T>
concept CommandArgument = isWhole<T>;
/// `CTRL_Execute(CMD_Z_POSITION | commandWait, height)`
template <CommandArgument... Numbers>
bool CTRL_Execute(int command, const Numbers&... arguments) {
  return CTRL_Execute(command, CommandArguments{static_cast<int>(arguments)...});
}

/// Opens or closes the capping, and waits for that.
inline bool CTRL_SetCapping(CappingTarget target) {
  return CTRL_Execute(CMD_SET_CAPPING | commandWait, target);
}

/// Always waits, and that long in place of the command's usual time.
[[nodiscard]] bool CTRL_ExecuteWithin(int seconds, MachineCommand code, const CommandArguments& arguments);

/// Waits for a command that the caller has given. False when it failed, an error is pending or the time is
/// over; a wait that is broken off stops the command's axis. The time begins anew for as long as a carriage
/// or belt gets on. 0 seconds or less: no limit.
bool CTRL_WaitPending(int code, int seconds);
/// Waits for a command that somebody else has given. When the time is over, the command goes on.
bool CTRL_WaitForOthers(int code, int seconds);
/// Lets the machine settle after a wait for that command.
void CTRL_AfterWait(int code);
/// In whole steps of 100 ms, at least one. The panel stays alive meanwhile.
void CTRL_Delay(int milliseconds);

/// What a feed in that FeedDirection needs before the belt moves: washer, pressure roll, vacuum and lamp.
/// False when the washer or the roll has failed.
[[nodiscard]] bool CTRL_PrepareFeed(int direction);

/// The service page's button for the rolls' automatic mode. Off ends only what it has asked for itself, never
/// that of a feed or a job. Waits for nothing.
void CTRL_TryAutomaticRolls(bool on);

/// The media is fed, and nobody is about to start or stop that.
[[nodiscard]] bool CTRL_IsFeeding();

/// Nobody knows where a legacy machine's wiper is, until homing has found it.
extern TWFflag WiperLost;
/// True while a lost wiper lets the heads go nowhere but to 0. Never on the oldest machines, which do not
/// lower the heads onto the wiper.
[[nodiscard]] bool CTRL_HasLostWiper();

// For the start of the machine.
/// From now on commands are accepted, with the events of the drivers that the machine has.
void CTRL_FillCommandEvents();
/// Fails a legacy machine's capping command that is not confirmed yet.
void CTRL_ClearPendingCapping();
