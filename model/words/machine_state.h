#pragma once

#include <cstdint>

#include "platform/threads/shared.h"

struct TWFCommandLineInfo;

// What the machine as a whole is doing, and how the program was started. Any thread.

/// The numbers are those that logs and browsers show.
enum class MachineStateCode : std::int32_t {
  booting = 0,
  initializationRequired = 1,  ///< started, and not homed
  initializing = 2,
  ready = 3,
  emergency = 4,
  maintenance = 5,
  firstSetup = 6,
  error = 7,
  halt = 10,  ///< by the halt key, until the restore key
};
extern plat::Shared<MachineStateCode> MachineState;

/// The panel sees the change at its next refresh.
inline void SetMachineState(MachineStateCode state) {
  MachineState = state;
}

/// Remote mode: somebody wants print jobs to move the machine. Else it is in local mode: the operator owns
/// it, and a job waits. Whether one holds the machine tells CurrentJob.isAtWork.
extern plat::Shared<bool> RemoteMode;
/// The panel shows the box of an error.
extern plat::Shared<bool> ErrorBoxOpen;
/// A fold in the media stopped the machine; holds until remote mode is entered or a job starts.
extern plat::Shared<bool> FoldDetectedLatch;
/// When the pause began that the event log measures, s since 1970.
extern plat::Shared<std::int64_t> PauseStartTime;
/// When remote mode was entered without a job, s since 1970; 0 in local mode.
extern plat::Shared<std::int64_t> RemoteIdleStartTime;
/// No job runs, as the local-mode page last saw it.
extern plat::Shared<std::uint8_t> PowerOffAllowed;
/// Bound to the output "Power off".
extern plat::Shared<std::uint8_t> PowerOffRequest;

// The switches of the command line. The application sets them before the machine and the panel start.
extern plat::Shared<bool> SimulatorMode;      ///< "-simulator": simulated heads, a panel in a window
extern plat::Shared<bool> ControlSimulation;  ///< "-no_ctrl": every command succeeds at once
extern plat::Shared<bool> MotionOff;          ///< "-no_motion"
extern plat::Shared<bool> HeadSimulation;     ///< "-no_heads"
extern plat::Shared<bool> UvMachine;          ///< "-uv": ink heaters and UV lamps on the carriage
extern plat::Shared<bool> PmuTestMode;        ///< "-test_pmu"
void ReadMachineSwitches(const TWFCommandLineInfo& commandLine);

/// The kinds of dryer that need more than an on/off output.
enum DryerKind : int {
  dryerNone = 0,
  dryerTemperatureControlled = 2,
  dryerProgram = 6,  ///< run by a program of its own, which has its own web server
  dryerLinkPlc = 7,
};
/// The kind of this machine's dryer, by its only option that has kinds: "Options.EnableDryer".
[[nodiscard]] int MODEL_GetOption();
