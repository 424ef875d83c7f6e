/*
 * Runs machine control in the test's process against the simulated plant, while the test's thread
 * lets the time pass. The constructor sets up the application with its parameters and prepares the
 * start; Start carries it out, and Home comes after it. Errors go through App::SetError to machine
 * control and into `untaken`, from which AwaitError and TakeErrors remove them; what is left there
 * at the end fails the test. Startup, stop and shutdown calls that hold the test's thread go
 * through WhileTimeRuns.
 */
#include "support/test_machine.h"

#include <algorithm>
#include <optional>

#include "frameworklib/core/upward.h"
#include "heads/heads.h"
#include "machine/commands/modes.h"
#include "machine/commands/startup.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "support/test_app.h"

namespace {

constexpr std::int64_t longestStart = 600'000, longestHoming = 300'000;
/// The tasks begin after 20 cycles, and keys count only when the first inputs must have arrived.
constexpr std::int64_t warmUp = 800;

}  // namespace

class TestMachine::App final : public TestApp {
 public:
  // The base class has prepared the start files by now, so the load at the end can read them.
  // Switches and model are set before the parameters.
  App(const sim::Build& build, std::string_view switches) {
    commandLine.line = switches;
    noAutomation = commandLine.Contains("-no_auto");
    debugAutomation = commandLine.Contains("-debug_auto");
    ReadMachineSwitches(commandLine);
    ModelIndex = static_cast<MachineModel>(build.model);
    RegisterFrameworkErrors();
    TWFauto_RegisterDriverErrors();

    InitParameters();
    JoinBootThread();
    TWFparm::Load();
  }
  ~App() override { TWFparm::SaveAll(false); }  // or the saver would write into another folder

  void CreateParameters() override { catalogue_.emplace(); }

  // The error goes into `untaken` and not into the list of TestApp, so events() and errors() stay
  // empty here.
  bool SetError(const TWFerrorEvent& event) override {
    ErrorBoxOpen = true;
    CTRL_HandleError(&event);
    untaken.with([&](auto& errors) { errors.push_back(event); });
    return false;
  }

  plat::Guarded<std::vector<TWFerrorEvent>> untaken;

 private:
  std::optional<ParameterCatalogue> catalogue_;
};

TestMachine::TestMachine(const sim::Build& build, std::string_view switches)
    : TestPlant(build, stepper_),
      app_(std::make_unique<App>(build, Switches(build, switches))),
      stepper_(clock, plant, Cycles()) {
  // Not sooner: `time` refers to stepper_, which is the last member to be made.
  time.step_on_wait();
  CTRL_Startup(startupPrepare);
}

TestMachine::~TestMachine() {
  // Copied before the machine is stopped, so errors raised by the stop do not count.
  const std::vector<TWFerrorEvent> errors = app_->untaken.get();
  EXPECT_TRUE(Check(errors.empty(), "errors that the test did not expect"));
  ExpectNoDamage();
  TheBus.stopRequest.set();
  Stop();
  WhileTimeRuns([] { return HEAD_Shutdown(), true; });  // a restart starts the heads' thread
}

testing::AssertionResult TestMachine::Start() {
  const bool started = WhileTimeRuns([] { return CTRL_Startup(startupStart); });
  RunFor(warmUp);
  return Check(started, "the machine did not start");
}

testing::AssertionResult TestMachine::Home() {
  static_cast<void>(RunUntil(CTRL_MayHome));
  SetMachineState(MachineStateCode::initializing);
  CTRL_StartHomingThread();
  // The end of the motion alone does not prove success, hence the look at the state as well. Time
  // passes without RunUntil here, so a function given to Watch is not called.
  const bool ended = time.pass_until([&] { return !plotter.MotionBusy; }, longestHoming);
  return Check(ended && MachineState == MachineStateCode::ready, "the machine was not homed");
}

testing::AssertionResult TestMachine::StartAndHome() {
  const testing::AssertionResult started = Start();
  return started ? Home() : started;
}

testing::AssertionResult TestMachine::Restart() {
  CTRL_Startup(startupRestart);
  const bool ended = time.pass_until([] { return !CTRL_IsRestarting(); }, longestStart);
  RunFor(warmUp);
  return Check(ended && plotter.MotionStarted, "the machine did not start again");
}

void TestMachine::Stop() {
  WhileTimeRuns([] { return CTRL_Startup(startupStop); });
  RunFor(sim::Stepper::step_ms);  // the plant takes over what its devices were told last
}

bool TestMachine::WhileTimeRuns(const std::function<bool()>& work) {
  time.start();
  const bool result = work();
  time.stop();
  return result;
}

testing::AssertionResult TestMachine::AwaitError(int code, int sub1, std::int64_t limit) {
  const auto isAwaited = [&](const TWFerrorEvent& error) {
    return error.code == code && (sub1 == any || error.sub1 == sub1);
  };
  // All that match go in one look, and errors raised before the call count too. With (5,1), (5,2)
  // and (7,1) in the list, code 5 with `any` leaves (7,1); code 5 with sub1 2 leaves the first and
  // the last.
  return RunUntil(
      [&] { return app_->untaken.with([&](auto& errors) { return std::erase_if(errors, isAwaited) > 0; }); },
      limit);
}

std::vector<TWFerrorEvent> TestMachine::TakeErrors() {
  // Read and emptied under one lock, so no error raised in between is lost.
  return app_->untaken.with([](auto& errors) { return std::exchange(errors, {}); });
}

void TestMachine::CloseErrorBox() {
  CTRL_ResetErrorEvent();
  ErrorBoxOpen = false;
}

std::vector<int> TestMachine::TakePanelCommands() {
  std::vector<int> commands;
  while (const std::optional<TWFpanelPost> post = TWFpanelPosts::Take()) {
    // Other kinds of post, and updates below 0, are taken off the queue as well but not returned.
    if (post->kind == TWFpanelPost::Kind::update && post->wParam >= 0) commands.push_back(post->wParam);
  }
  return commands;
}

std::string TestMachine::Circumstances() {
  std::string list = "errors:";
  for (const TWFerrorEvent& error : app_->untaken.get()) list += "\n  " + error.idText + " " + error.text;
  return list;
}
