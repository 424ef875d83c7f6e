#pragma once

#include <cstdint>

#include "platform/threads/shared.h"

struct TWFCommandLineInfo;

// What the machine as a whole is doing, and how the program was started. Any thread.

/// The state of the machine. Logs and browsers show these numbers.
enum class MachineStateCode : std::int32_t {
  booting = 0,
  initializationRequired = 1,  ///< the machine has to be homed, after its start or an emergency
  initializing = 2,            ///< the homing is under way
  ready = 3,
  emergency = 4,
  maintenance = 5,
  /// Despite its name this state means that the program has crashed. No job can move the machine until the
  /// next start.
  firstSetup = 6,
  error = 7,  ///< the start of machine control has failed, or a bus has; only a new start helps
  halt = 10,  ///< the halt key was pressed, and the restore key has not been pressed yet
};
extern plat::Shared<MachineStateCode> MachineState;

/// Changes the machine's state. The panel notices the change at its next refresh.
inline void SetMachineState(MachineStateCode state) {
  MachineState = state;
}

/// True in remote mode, in which somebody wants print jobs to move the machine. False in local mode, in which
/// the operator moves the machine and a job waits. This word does not tell whether a job holds the machine:
/// CurrentJob.isAtWork does.
extern plat::Shared<bool> RemoteMode;
/// True while the panel shows the box of an error.
extern plat::Shared<bool> ErrorBoxOpen;
/// True when a fold in the media has paused a job. Stays true until remote mode is entered or a job starts.
extern plat::Shared<bool> FoldDetectedLatch;
/// When the present pause began, in s since 1970. From this time the panel works out how long the pause was,
/// and enters that into the event log. When "Settings.EventLog.RequestPowerOffReason" is on, a homing sets
/// this word to the time when the machine was last switched off, so that the pause includes that standstill.
extern plat::Shared<std::int64_t> PauseStartTime;
/// When the machine began to wait for a job in remote mode, in ms of plat::ticks_ms(), because a clock that
/// somebody sets must not end the wait. The settings can limit this wait, which then ends in local mode.
/// While a job runs, this time moves along with the present, so that the next wait begins at the end of the
/// job. 0 in local mode. Also 0 when remote mode was entered during a job. The wait after that job then has
/// no limit.
extern plat::Shared<std::int64_t> RemoteIdleStartTime;
/// 1 while a browser may switch the machine off. The page that the panel shows sets this word. The pages of
/// local and remote mode set it to 1 only while no job runs.
extern plat::Shared<std::uint8_t> PowerOffAllowed;
/// Set to 1 by whoever wants to switch the machine off. Where a machine can switch its own power off, an
/// output follows this word.
extern plat::Shared<std::uint8_t> PowerOffRequest;

// The switches of the command line. The application sets them before the machine and the panel start.
extern plat::Shared<bool> SimulatorMode;      ///< "-simulator": simulated heads, a panel in a window
extern plat::Shared<bool> ControlSimulation;  ///< "-no_ctrl": every command succeeds at once
extern plat::Shared<bool> MotionOff;          ///< "-no_motion": the axes do not move
extern plat::Shared<bool> HeadSimulation;     ///< "-no_heads": jobs run without heads
extern plat::Shared<bool> UvMachine;          ///< "-uv": ink heaters and UV lamps on the carriage
extern plat::Shared<bool> PmuTestMode;  ///< "-test_pmu": the ink's pressure unit is tested without heads
/// Sets the word of each switch to true when the command line has the switch, else to false.
void ReadMachineSwitches(const TWFCommandLineInfo& commandLine);

/// The kinds of dryer that need more than an output to switch them on and off.
enum DryerKind : int {
  dryerNone = 0,
  dryerTemperatureControlled = 2,
  dryerProgram = 6,  ///< run by a program of its own, which has its own web server
  dryerLinkPlc = 7,  ///< has a PLC of its own, which gets the belt's speed
};
/// Returns the kind of this machine's dryer, which is the value of "Options.EnableDryer". Can also be a kind
/// that DryerKind does not name.
[[nodiscard]] int MODEL_GetOption();
