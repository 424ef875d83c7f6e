/*
 * Runs the machine's whole cycle against simulated buses: start, the steps of a round, tasks,
 * errors and stop. A Board records what the cycle calls on it, and the tests watch these records
 * from their own thread, waiting with Eventually because the cycle runs beside them. Stop and a
 * failed Start both drop the registered drivers, so a test that starts again first adds a new
 * board. Time comes from a test clock, which lets a task make one cycle appear a minute long.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/automation/allocations.h"
#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/automation/machine.h"
#include "frameworklib/core/upward.h"
#include "platform/clock.h"
#include "simulation/bus/gateway.h"
#include "simulation/devices/boards/io_board.h"
#include "support/machine_network.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

/// A board whose first input and output byte are bound to variables.
struct Board : TWFdrv {
  Board(std::string_view name, std::string_view bus, int node) : TWFdrv(name, node) {
    UseAxis(0);
    // The bus prefix and the node make up the address, for example "virtual_can:can0:8" or
    // "tarn_iob:1->can0:10".
    device = TheBus.CreateDevice(name, std::string(bus) + "can0:" + std::to_string(node), *this);
    device->AddRxPDO(&input, 0, ACC_RXPDO::latestValue);
    device->AddTxPDO(&output);
    AddInputBit(in, input, 0);
    AddOutputBit(output, 0, out);
  }
  int InitDevice() override {
    ++inits;
    // With restarts at 2, the first two calls ask for a bus restart and the third returns
    // initResult.
    return restarts-- > 0 ? initRestartBus : initResult;
  }
  void ReadProcessData() override { steps = steps * 10 + 1; }
  void Process() override {
    steps = steps * 10 + 2;
    cycles.fetch_add(1);
    pid.ComputeSimple(cycles);
    states.Select(cycles % 3);
    if (const auto request = NextRequest(0)) Finish(0, request->ticket);
  }
  void WriteProcessData() override {
    // A full cycle leaves 1234: 1 for reading, 2 for processing, 3 added by the task of a test, 4
    // for writing. The number is published complete, before the reset, so a test does not see a
    // half-built one.
    lastSteps = steps * 10 + 4;
    steps = 0;
  }
  void Unload() override { unloads.fetch_add(1); }

  ACC_IMAGE input, output;
  plat::Shared<std::uint8_t> in, out;
  TWFpid pid;
  TWFstateList states;
  int initResult = initReady;
  int restarts = 0, inits = 0;
  int steps = 0;  ///< a digit for each step of the cycle
  // Read by the test thread while the cycle writes them, unlike steps, which stays within the
  // cycle.
  plat::Shared<int> lastSteps, cycles, unloads;
};

struct Automation : TWFauto {
  // Returning false drops the event, so code 411 does not reach the reported errors.
  bool OnError(TWFerrorEvent& event) override { return event.code != droppedCode; }
  static constexpr int droppedCode = 411;
};

class Cycle : public testing::Test {
 protected:
  Cycle() { board = AddBoard(); }

  std::shared_ptr<Board> AddBoard(std::string_view name = "Board",
                                  std::string_view bus = "virtual_can:", int node = 8) {
    auto added = std::make_shared<Board>(name, bus, node);
    automation.AddDriver(added);
    return added;
  }
  [[nodiscard]] bool RunsOn() const {
    // Counts from the present, so that it proves progress after whatever the test has just done:
    // at 7 cycles it waits for 10.
    const int now = board->cycles;
    return Eventually([&] { return board->cycles > now + 2; });
  }
  [[nodiscard]] bool Ends() {
    return Eventually([&] { return automation.StoppedEvent().is_set(); });
  }

  // Members are destroyed from the last to the first, so the automation goes before the app, the
  // clock and the folder it runs with.
  TemporaryFolder folder;
  plat::TestClock clock{{1'700'000'000, 0}, 20};
  TestApp app;
  Automation automation;
  std::shared_ptr<Board> board;
};

}  // namespace

TEST_F(Cycle, TakesInputsToTheTasksAndTheirOutputsBack) {
  struct Task {
    static void Run(void* argument) {
      auto& self = *static_cast<Task*>(argument);
      // Process has already counted this cycle, so the 21 expected below means that 20 cycles ran
      // before the first task.
      if (self.runs == 0) self.firstCycle = self.board->cycles.load();
      self.runs = self.runs + 1;
      self.board->steps = self.board->steps * 10 + 3;
      self.board->out = self.board->in.load();
    }
    std::shared_ptr<Board> board;
    plat::Shared<int> runs, firstCycle;
  } task{board, {}, {}};
  automation.AddTask(Task::Run, &task);
  // The same function with the same argument is taken once; running it twice would leave 12334 in
  // lastSteps.
  automation.AddTask(Task::Run, &task);
  EXPECT_FALSE(automation.IsRunning());
  ASSERT_TRUE(automation.Start());
  EXPECT_TRUE(automation.IsRunning());
  EXPECT_FALSE(automation.StoppedEvent().is_set());

  // Sets bit 0 of the input, which travels through in, the task and out to bit 0 of the sent
  // output.
  board->device->rxPdos[0].latest = 1;
  EXPECT_TRUE(Eventually([&] { return (board->device->txPdos[0].lastSent & 1) != 0; }));
  EXPECT_EQ(task.firstCycle, 21);
  EXPECT_EQ(board->lastSteps, 1234);

  automation.Stop();
  EXPECT_FALSE(automation.IsRunning());
  EXPECT_TRUE(automation.StoppedEvent().is_set());
  EXPECT_EQ(board->unloads, 1);
  EXPECT_THAT(automation.Drivers(), IsEmpty());
}

TEST_F(Cycle, AllocatesNothing) {
  app.commandLine.Parse({"-no_heartbeat"});  // a computer that is too busy for them would end the cycle
  const MachineNetwork network;
  sim::Gateway gateway(1);
  for (int node = 10; node < 50; ++node) {
    using Module = sim::IoBoard::Module;
    gateway.attach(0, std::make_shared<sim::IoBoard>(node, std::vector{Module::mixed}));
    AddBoard("Board" + std::to_string(node), "tarn_iob:1->", node);
  }
  ASSERT_TRUE(gateway.power_on());
  struct Counter {
    static void Run(void* argument) {
      auto& self = *static_cast<Counter*>(argument);
      for (const TWFdrvPtr& driver : self.boards) static_cast<Board&>(*driver).out = self.runs % 2;
      const TWFdrvPtr& first = self.boards.front();
      // Texts beyond 15 characters do not fit inside a std::string in the common libraries, so a
      // fresh copy would show up as an allocation.
      first->SetConfig("A key of more than 15 letters",
                       {self.runs, 2.5, "and a text of more than 15 letters"});
      TWFauto_StartMove(first, moveAbsolute, self.runs, 1, 1, 1, 0);
      TWFauto_WaitAllAxes(noWait, {first, self.boards.back()});
      // Taken after the calls of the first run, which may still allocate; the difference covers
      // the next 1000 runs.
      if (self.runs == 0) self.before = Allocations();
      if (self.runs == 1000) self.taken = Allocations() - self.before;
      self.runs = self.runs + 1;
    }
    // The 40 boards on the gateway and the fixture's own, copied before the start.
    std::vector<TWFdrvPtr> boards;
    plat::Shared<int> runs;
    long before = 0;
    // -1 means not measured yet, which keeps it apart from a result of 0.
    plat::Shared<long> taken = -1;
  } counter{automation.Drivers(), {}, 0, {-1}};
  automation.AddTask(Counter::Run, &counter);
  // Process selects cycles % 3, so the state keeps changing, and logging the changes is part of
  // what must not allocate.
  board->states.SetStates("Board", {"A_STATE_OF_MORE_THAN_15_LETTERS"});
  board->states.log = true;
  for (const TWFdrvPtr& driver : counter.boards) static_cast<Board&>(*driver).pid.historyInterval = 10;
  ASSERT_TRUE(automation.Start());
  EXPECT_TRUE(Eventually([&] { return counter.taken >= 0; })) << testing::PrintToString(app.errors());
  EXPECT_EQ(counter.taken, 0);
  // Shows that outputs really went out; an idle bus would prove little about allocations.
  EXPECT_GT(TheBus.counters.txMessages, 1000u);
  automation.Stop();
}

TEST_F(Cycle, ReportsABusErrorOnceAndGoesOn) {
  ASSERT_TRUE(automation.Start());
  TheBus.SetError(ACC_BUS::kindGateway, 413, 0, 8);
  EXPECT_TRUE(Eventually([&] { return !app.errors().empty(); }));
  TheBus.SetError(ACC_BUS::kindGateway, Automation::droppedCode);
  // The code returns to 0 once the cycle has taken up the dropped error. Only then does its
  // absence from the list below mean something.
  EXPECT_TRUE(Eventually([] { return TheBus.PendingError().code == 0; }));
  EXPECT_TRUE(RunsOn());
  EXPECT_THAT(app.errors(), ElementsAre("413,0,8,<FieldBus>|<SDO read failure>"));
  automation.Stop();
}

TEST_F(Cycle, EndsWithAnErrorThatItCannotSurvive) {
  const struct {
    ACC_BUS::Kind kind;
    int code;
  } errors[] = {{ACC_BUS::kindGateway, 419}, {ACC_BUS::kindGateway, 427}, {ACC_BUS::kindCanopen, 424}};
  for (const auto& error : errors) {
    ASSERT_TRUE(automation.Start());
    ASSERT_TRUE(RunsOn());
    // The app collects errors over all passes, so a pass is judged by what it adds: exactly one.
    const std::size_t reported = app.errors().size();
    TheBus.SetError(error.kind, error.code);
    EXPECT_TRUE(Ends()) << error.code;
    automation.Stop();
    ASSERT_EQ(app.errors().size(), reported + 1);
    EXPECT_THAT(app.errors().back(), StartsWith(std::to_string(error.code)));
    EXPECT_EQ(board->unloads, 1);
    board = AddBoard();
  }
}

TEST_F(Cycle, ADriverThatCannotInitialiseItsDeviceEndsTheStart) {
  const auto start = [&](int result) {
    board->device->busType = busSoftPlc;
    board->initResult = result;
    return automation.Start();
  };
  EXPECT_FALSE(start(initDeviceMismatch));
  EXPECT_FALSE(automation.IsRunning());
  // Unloaded by the failed start itself, without a Stop.
  EXPECT_EQ(board->unloads, 1);
  EXPECT_THAT(app.errors(), ElementsAre("435,0,0,<Board unit>|<Device mismatch>"));

  board = AddBoard();
  // This result does not fail the start: the request goes to the panel as a post, and the cycle
  // runs on.
  EXPECT_TRUE(start(initRestartProgram));
  const auto post = TWFpanelPosts::Take();
  ASSERT_TRUE(post);
  EXPECT_EQ(post->kind, TWFpanelPost::Kind::update);
  EXPECT_EQ(post->wParam, -2);
  EXPECT_TRUE(RunsOn());
  automation.Stop();
}

TEST_F(Cycle, ARefusedAddressEndsTheStart) {
  // One unreachable device fails the start for both boards. The later start succeeds because Lost
  // is no longer registered.
  const auto lost = AddBoard("Lost", "tarn_iob:33->");
  EXPECT_FALSE(automation.Start());
  EXPECT_FALSE(lost->device->connected);
  EXPECT_THAT(app.errors(), ElementsAre("407,0,0,<FieldBus>|<Node not found> (Lost)"));
  board = AddBoard();
  EXPECT_TRUE(automation.Start());
  automation.Stop();
}

TEST_F(Cycle, LogsWhatTookTooLongUnlessItWasTheObjects) {
  struct Task {
    static void Run(void* argument) {
      auto& self = *static_cast<Task*>(argument);
      self.runs = self.runs + 1;
      if (self.runs != 10 && self.runs != 20) return;
      self.clock.advance_ms(60'000);
      // Books the minute of run 10 as time spent reading objects. Both runs count as overruns, but
      // just run 20, whose minute has no such explanation, is logged.
      if (self.runs == 10) TheBus.counters.sdoReadTime.fetch_add(60 * plat::ticks_per_second);
    }
    plat::TestClock& clock;
    plat::Shared<int> runs;
  } task{clock, {}};
  automation.AddTask(Task::Run, &task);
  automation.overrunThreshold = 30'000;
  ASSERT_TRUE(automation.Start());
  // Run 21 shows that the cycle with the second jump has ended and been counted.
  EXPECT_TRUE(Eventually([&] { return task.runs > 20; }));
  automation.Stop();

  EXPECT_EQ(automation.statistics.overruns, 2u);
  EXPECT_EQ(automation.statistics.sleepOverruns, 0u);
  EXPECT_GE(automation.statistics.maxCycle, 60 * plat::ticks_per_second);
  EXPECT_EQ(app.logged("Cycle Abs:").size(), 1u);
}

TEST_F(Cycle, KeepsDebugLevelsInTheirFile) {
  ASSERT_TRUE(automation.Start());
  EXPECT_EQ(board->debugLevel, 2);
  EXPECT_FALSE(board->device->logTx);
  board->debugLevel = 5;
  board->device->logRx = true;
  automation.SaveDebugFlags();
  automation.Stop();
  const std::string saved = folder.read("debug.dat");
  ASSERT_EQ(saved.size(), 384u);
  // The low digit is level 5, and 0x20 comes with logRx. The next byte still holds the default
  // level 2.
  EXPECT_EQ(saved[8], 0x25);
  EXPECT_EQ(saved[9], 0x02);

  // A new board begins with its defaults, so what it shows after the start comes from the file.
  board = AddBoard();
  ASSERT_TRUE(automation.Start());
  EXPECT_EQ(board->debugLevel, 5);
  EXPECT_TRUE(board->device->logRx);
  automation.Stop();
}

TEST_F(Cycle, WithoutAutomationNothingRuns) {
  app.noAutomation = true;
  board->version.set("IOB224 V0107");
  ASSERT_TRUE(automation.Start());
  EXPECT_FALSE(automation.IsRunning());
  EXPECT_THAT(app.Versions(), testing::Contains("Board: IOB224 V0107"));
  board->Home(0, 1, 2);
  EXPECT_FALSE(board->IsBusy()) << "nobody would ever end it";
  automation.Stop();
  EXPECT_EQ(automation.GetDriver(0), nullptr);
  EXPECT_THAT(TheBus.Devices(), IsEmpty());
}

TEST_F(Cycle, ConnectsAgainAsLongAsADeviceAsksForIt) {
  const MachineNetwork network;
  sim::Gateway gateway(1);
  gateway.attach(0, std::make_shared<sim::IoBoard>(8, std::vector{sim::IoBoard::Module::mixed}));
  ASSERT_TRUE(gateway.power_on());
  board = AddBoard("Board", "tarn_iob:1->");
  board->restarts = 2;
  ASSERT_TRUE(automation.Start());
  EXPECT_EQ(board->inits, 3);
  EXPECT_TRUE(board->device->connected);
  EXPECT_TRUE(RunsOn());
  automation.Stop();
  EXPECT_FALSE(board->device->connected);

  board = AddBoard("Board", "tarn_iob:1->");
  board->initResult = initFirmwareInvalid;
  EXPECT_FALSE(automation.Start());
  EXPECT_EQ(board->unloads, 1);
  EXPECT_THAT(app.errors(), ElementsAre("429,0,0,<Board unit>|<Invalid firmware>"));
}

TEST_F(Cycle, StartsAndStopsAHundredTimes) {
  const MachineNetwork network;
  sim::Gateway gateway(1);
  const auto node = std::make_shared<sim::IoBoard>(8, std::vector{sim::IoBoard::Module::mixed});
  gateway.attach(0, node);
  ASSERT_TRUE(gateway.power_on());
  for (int i = 0; i < 100; ++i) {
    board = AddBoard("Board", "tarn_iob:1->");
    ASSERT_TRUE(automation.Start());
    // Alternates, so that a level left on the node by the pass before would not match.
    const bool on = i % 2 == 0;
    board->out = on;
    ASSERT_TRUE(Eventually([&] { return node->output(1, 1) == on; }));
    automation.Stop();
    clock.advance_ms(3000);  // or the next start waits for it
  }
}

TEST_F(Cycle, ADriverOutlivesTheRestart) {
  // A second owner: without it, the assignment to board below would destroy the old driver.
  TWFdrvPtr held = board;
  const auto variable = std::make_unique<plat::Shared<std::int32_t>>();
  ASSERT_TRUE(automation.Start());
  automation.Stop();
  board = AddBoard("Next");
  ASSERT_TRUE(automation.Start());

  EXPECT_EQ(TWFdrv::GetStatusText(held.get(), 0).text, "Offline");
  EXPECT_EQ(held->Name(), "Board");
  // Has to return although it may wait forever, since no cycle serves this driver any more.
  EXPECT_EQ(TWFauto_Move(plat::forever, held, 0, 0, 100, 1, 1, 1, 0), axisFailed);
  EXPECT_EQ(TWFauto_Jog(plat::forever, held, 0, false, 0, 0, 0, 0), axisFailed);
  EXPECT_FALSE(TWFauto_WaitDone(held));
  EXPECT_FALSE(held->device->connected);
  EXPECT_EQ(held->device->name, "Board");
  EXPECT_THAT(held->GetIoList().rows, IsEmpty());
  // Has no expectation of its own; an error raised by it would show in the check of app.errors().
  held->DumpDictionaries();

  EXPECT_TRUE(RunsOn());
  EXPECT_THAT(app.errors(), IsEmpty()) << "questions to the old driver are no fault of the new machine";
  automation.Stop();
}
