/*
 * Defines the machine-wide state words, fills the start switches from the command line and looks
 * up the dryer's kind in the parameters.
 */
#include "model/words/machine_state.h"

#include "frameworklib/core/app.h"
#include "model/parameters.h"

// With `constinit` the build fails if a word needs code at start-up, so other static objects can
// use these words early.
constinit plat::Shared<MachineStateCode> MachineState;
constinit plat::Shared<bool> RemoteMode;
constinit plat::Shared<bool> ErrorBoxOpen;
constinit plat::Shared<bool> FoldDetectedLatch;
constinit plat::Shared<std::int64_t> PauseStartTime;
constinit plat::Shared<std::int64_t> RemoteIdleStartTime;
constinit plat::Shared<std::uint8_t> PowerOffAllowed;
constinit plat::Shared<std::uint8_t> PowerOffRequest;

constinit plat::Shared<bool> SimulatorMode;
constinit plat::Shared<bool> ControlSimulation;
constinit plat::Shared<bool> MotionOff;
constinit plat::Shared<bool> HeadSimulation;
constinit plat::Shared<bool> UvMachine;
constinit plat::Shared<bool> PmuTestMode;

// No switch implies another here: "-simulator" alone leaves HeadSimulation and MotionOff false.
void ReadMachineSwitches(const TWFCommandLineInfo& commandLine) {
  SimulatorMode = commandLine.Contains("-simulator");
  ControlSimulation = commandLine.Contains("-no_ctrl");
  MotionOff = commandLine.Contains("-no_motion");
  HeadSimulation = commandLine.Contains("-no_heads");
  UvMachine = commandLine.Contains("-uv");
  PmuTestMode = commandLine.Contains("-test_pmu");
}

// Asks for the parameter on each call and keeps no copy.
int MODEL_GetOption() {
  return Parm("Options.EnableDryer").GetInt();
}
