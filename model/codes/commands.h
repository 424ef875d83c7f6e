#pragma once

/// The commands through which everybody moves the machine, with their arguments. Positions are encoder
/// counts; X is the carriage, Y the belt, Z the carriage's height.
enum MachineCommand : int {
  CMD_ERROR = 0,       ///< does nothing; its event is the one that a pending error sets
  CMD_MEDIA_FEED = 1,  ///< FeedDirection
  CMD_X_HOME = 2,
  CMD_X_JOG = 3,         ///< on, direction (0 right, 1 left)
  CMD_X_POSITION = 4,    ///< position, mode, speed, acceleration, deceleration, extra
  CMD_Y_HOME = 5,        ///< does nothing
  CMD_Y_POSITION = 6,    ///< position, mode, speed, extra
  CMD_Z_HOME = 7,        ///< force
  CMD_Z_JOG = 8,         ///< on, direction (1 down)
  CMD_Z_POSITION = 9,    ///< height, mode, without interlocks
  CMD_SET_CAPPING = 10,  ///< CappingTarget
  CMD_WASHER = 11,       ///< 1 up against the belt, 0 down
  CMD_WIPING = 12,
  CMD_WIPER_HOME = 13,
  CMD_WIPER_JOG = 14,     ///< on
  CMD_WIPER_MOVETO = 15,  ///< WiperTarget
  CMD_U_JOG = 16,         ///< this and the next three are always rejected
  CMD_U_MOVE = 17,
  CMD_W_JOG = 18,
  CMD_W_MOVE = 19,
  CMD_UW_SETOPMODE = 20,  ///< RollMode of the unwinder and the winder
  CMD_UW_FIND_DIAMETERS = 21,
};
inline constexpr int commandCount = 22;

// A command word: the code, and whether the caller waits for the command's end.
inline constexpr int commandCodeMask = 0x0FFF;
inline constexpr int commandWait = 0x4000;

/// "CMD_X_HOME", for the log; "?" for a number that is no command.
[[nodiscard]] const char* CommandName(int code);

enum CappingTarget : int {
  cappingOpen = 0,
  cappingClose = 1,
  cappingCloseUnchecked = 2,  ///< wherever the carriage stands
};
enum WiperTarget : int { wiperDown = 0, wiperStart = 1, wiperEnd = 2, wiperTwiceDown = 3 };
enum RollMode : int { rollsManual = 0, rollsAutomatic = 1, rollsRequestAutomatic = 2 };

/// What CTRL_Startup is asked for. The stops have the numbers of the results that end the panel.
enum StartupKind : unsigned {
  startupStop = 0,  ///< 4 and 7 do the same
  startupStart = 1,
  startupRestart = 2,
  startupStopAsItStands = 3,  ///< no output is switched off first
  startupStopWithHeadsOff = 5,
  startupPrepare = 6,  ///< once, before the first start
};
