#pragma once

/// The commands that move the machine, for CTRL_Execute. The comment beside a command lists its arguments, in
/// their order. X is the carriage, Y the belt and Z the height of the heads. Positions and heights are in
/// encoder counts, speeds and accelerations in the units of the axis's drive. `mode` is a TWFmoveMode, and
/// `extra` is explained at TWFaxis::moveExtra.
enum MachineCommand : int {
  /// Does nothing, and the program never gives this command. Most other commands have an event that tells
  /// their end. The event of CMD_ERROR is set while an error is pending.
  CMD_ERROR = 0,
  CMD_MEDIA_FEED = 1,  ///< a FeedDirection
  CMD_X_HOME = 2,
  CMD_X_JOG = 3,       ///< on, direction (0 right, 1 left)
  CMD_X_POSITION = 4,  ///< position, mode, speed, acceleration, deceleration, extra
  CMD_Y_HOME = 5,      ///< does nothing, because the belt has no home position
  CMD_Y_POSITION = 6,  ///< position, mode, speed, extra
  CMD_Z_HOME = 7,      ///< force (1 = also home heads that have their reference)
  CMD_Z_JOG = 8,       ///< on, direction (0 up, 1 down)
  /// The arguments are height, mode and force. With force 1 the heads move even when the wiper or the belt is
  /// in their way.
  CMD_Z_POSITION = 9,
  CMD_SET_CAPPING = 10,  ///< a CappingTarget
  CMD_WASHER = 11,       ///< 1 = up against the belt, 0 = down
  CMD_WIPING = 12,       ///< wipes the heads; no arguments
  CMD_WIPER_HOME = 13,
  CMD_WIPER_JOG = 14,     ///< on
  CMD_WIPER_MOVETO = 15,  ///< a WiperTarget
  // The next four commands are always rejected. They only stand here so that each command keeps its number.
  CMD_U_JOG = 16,
  CMD_U_MOVE = 17,
  CMD_W_JOG = 18,
  CMD_W_MOVE = 19,
  CMD_UW_SETOPMODE = 20,  ///< a RollMode, for the unwinder and the winder
  CMD_UW_FIND_DIAMETERS = 21,
};
inline constexpr int commandCount = 22;

// The parts of the number that CTRL_Execute takes: the command's code, and a bit that is set when the caller
// waits for the command's end.
inline constexpr int commandCodeMask = 0x0FFF;
inline constexpr int commandWait = 0x4000;

/// Returns the command's name for the log, such as "CMD_X_HOME". Returns "?" for a number that is no command.
[[nodiscard]] const char* CommandName(int code);

enum CappingTarget : int {
  cappingOpen = 0,
  cappingClose = 1,
  cappingCloseUnchecked = 2,  ///< closes without a check that the carriage stands still at the capping
};
/// Where the wiper is sent. On most machines the heads are wiped on its way from the start to the end. When
/// the wiper is down, it is out of the carriage's way.
enum WiperTarget : int {
  wiperDown = 0,
  wiperStart = 1,
  wiperEnd = 2,
  wiperTwiceDown = 3,  ///< down, after one more turn, as at the end of a cleaning on the VX4 family
};
enum RollMode : int {
  rollsManual = 0,
  rollsAutomatic = 1,         ///< the rolls follow their dancers
  rollsRequestAutomatic = 2,  ///< the same, after a new search for the dancers' set points
};

/// What CTRL_Startup is asked for. Each kind of stop has the number of the panel's result after which the
/// machine is stopped in this way (TWFpanelApi::RunResult). CTRL_Startup also takes the numbers of `closed`
/// (4) and `dataRestored` (7), and then does the same as for `startupStop`.
enum StartupKind : unsigned {
  startupStop = 0,
  startupStart = 1,
  startupRestart = 2,
  /// Stops the machine without switching its outputs off first. This is the stop after an error whose button
  /// restarts the program.
  startupStopAsItStands = 3,
  startupStopWithHeadsOff = 5,  ///< stops the machine and also switches the heads' power off
  startupPrepare = 6,           ///< registers the errors' texts; once, before the first start
};
