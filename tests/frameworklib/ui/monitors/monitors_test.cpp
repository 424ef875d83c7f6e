// The monitors of the automation against simulated devices.
#include "frameworklib/ui/monitors/monitors.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QLineEdit>
#include <future>
#include <list>

#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/ui/monitors/graph.h"
#include "frameworklib/ui/monitors/hud_touch.h"
#include "frameworklib/ui/offscreen_application.h"
#include "platform/clock.h"
#include "support/eventually.h"
#include "support/host/temporary_folder.h"
#include "support/test_app.h"
#include "support/watched_machine.h"

namespace {

using testing::ElementsAre;
using testing::Field;
using testing::SizeIs;
using Pace = TWFauto::Pace;

// A cell of the driver's monitor. Column 0 holds the inputs and column 1 the outputs, and the same
// numbers index the result of UI_ReadIo.
struct Place {
  int column, row;
};
constexpr Place door{0, 2}, lid{0, 3}, pressure{0, 5}, level{0, 6};
constexpr Place whole{1, 2}, speed{1, 4}, gain{1, 5}, pump{1, 7};

// Of the automation's monitor.
constexpr int firstPidLine = 8, firstDriverLine = 14, blockLine = 21;

class Monitors : public testing::Test {
 protected:
  // Runs one cycle of the automation before each look at the condition. A machine started with
  // Pace::stepped relies on these calls to move on.
  [[nodiscard]] bool RunUntil(const std::function<bool()>& done) {
    return Eventually([&] {
      machine.automation.Step();
      return done();
    });
  }
  [[nodiscard]] WatchedMachine::Driver& Driver() { return *machine.drivers.front(); }

  const TemporaryFolder folder;
  plat::TestClock clock{{1'700'000'000, 0}, 200};
  const OffscreenApplication application;
  TestApp app;
  // The order of the members matters: board refers into machine, so it has to follow it, and the
  // monitors, declared last, are gone before the machine they watch.
  WatchedMachine machine;
  sim::IoBoard& board = *machine.boards.front();
  TWFmonitors monitors;
};

class DriverMonitor : public Monitors {
 protected:
  void SetUp() override {
    ASSERT_TRUE(machine.Start(Pace::stepped));
    monitor.Open(0, 0, machine.drivers.front());
  }

  [[nodiscard]] TWFioCell Cell(Place place) { return UI_ReadIo(Driver())[place.column][place.row]; }
  void Click(Place place, Qt::KeyboardModifiers keys = {}) {
    // Columns are 160 pixels wide, so a click lands at 60 in column 0 and at 220 in column 1.
    ClickRow(monitor, place.row, 160 * place.column + 60, keys);
  }
  void ToggleForce(Place place) { Click(place, Qt::ControlModifier); }
  /// False when the field asks for no number.
  bool Type(Place place, const QString& text) {
    // The click opens a line edit in the cell and gives it the focus. An earlier edit may keep the
    // focus while hidden, so a hidden one counts as none.
    Click(place);
    auto* const box = qobject_cast<QLineEdit*>(monitor.Window()->focusWidget());
    if (box == nullptr || box->isHidden()) return false;
    for (const QChar key : text) SendKey(*box, key.unicode(), key);
    SendKey(*box, Qt::Key_Return, "\r");
    return true;
  }
  [[nodiscard]] bool IsLampLit(Place place) {
    // The lamp sits 104 pixels into its column, at the middle of the row.
    return Picture(monitor).pixelColor(160 * place.column + 104, HUDwnd::RowTop(place.row) + 7) == Qt::white;
  }

  TWFdrvMonitor monitor;
};

TEST_F(DriverMonitor, ShowsWhatTheDeviceSends) {
  // Two columns of 160 pixels, and eight rows of 14 under a title of 25.
  EXPECT_EQ(monitor.Window()->size(), QSize(320, 8 * 14 + 25));
  EXPECT_FALSE(IsLampLit(lid));
  board.set_input(machine.digitalIn, 4, true);
  // The same 16 bits are sent for both inputs: the signed pressure reads -1 and the unsigned level
  // 65535. Together they fill the lower half of the raw RX2 line with F.
  board.set_analog_input(machine.analog, 1, -1);
  board.set_analog_input(machine.analog, 2, -1);
  ASSERT_TRUE(RunUntil([&] { return IsLampLit(lid) && Cell(level).text == "65535"; }));
  EXPECT_FALSE(IsLampLit(door));
  EXPECT_EQ(Cell(pressure).text, "-1");
  EXPECT_EQ(Cell({0, 4}).text, "RX2: 0x00000000FFFFFFFF");

  const QImage fresh = Picture(monitor);
  // A changed value is highlighted and fades a little with each repaint. After 60 of them the
  // picture has settled, so one more changes nothing.
  for (int i = 0; i < 60; ++i) monitor.Repaint();
  const QImage faded = Picture(monitor);
  EXPECT_NE(fresh, faded);
  EXPECT_EQ(faded, Picture(monitor));
}

TEST_F(DriverMonitor, ForcedInputsReachTheirVariablesUntilTheyAreReleased) {
  board.set_analog_input(machine.analog, 1, 700);
  ASSERT_TRUE(RunUntil([&] { return Driver().pressure == 700; }));
  // Without a force, a click leaves an input alone and no field opens for a number.
  Click(door);
  EXPECT_FALSE(Type(pressure, "5"));
  ToggleForce(door);
  ToggleForce(pressure);
  board.set_analog_input(machine.analog, 1, 800);
  board.set_analog_input(machine.analog, 2, 9);
  // Level is not forced and arrives from the same module, so its 9 shows that new data has come
  // in. Just then the unchanged 700 proves that the force holds against the 800 sent by the
  // device.
  ASSERT_TRUE(RunUntil([&] { return Cell(level).value == 9; }));
  EXPECT_EQ(Driver().pressure, 700);
  EXPECT_EQ(Driver().door, 0);

  // The force outlives the window: after reopening, the door can be switched and the pressure
  // typed without forcing them again. The field drops the x, so "-1x2" becomes -12.
  monitor.Close();
  monitor.Open(0, 0, machine.drivers.front());
  Click(door);
  EXPECT_TRUE(Type(pressure, "-1x2"));
  EXPECT_TRUE(RunUntil([&] { return Driver().pressure == -12 && Driver().door == 1; }));

  // A second toggle releases the input, and the value that the device still sends comes through,
  // 800 instead of -12.
  ToggleForce(door);
  ToggleForce(pressure);
  EXPECT_TRUE(RunUntil([&] { return Driver().pressure == 800 && Driver().door == 0; }));
}

TEST_F(DriverMonitor, ForcedOutputsReachTheDeviceUntilTheyAreReleased) {
  // Steps the machine until the board shows the digital output and both analog ones as expected.
  const auto boardHas = [&](bool on, int first, int second) {
    return RunUntil([&] {
      return board.output(machine.digitalOut, 1) == on && board.analog_output(machine.analog, 1) == first &&
             board.analog_output(machine.analog, 2) == second;
    });
  };
  Driver().speed = 40;
  ASSERT_TRUE(boardHas(false, 40, 0));
  // A force freezes the value of that moment, so the board keeps the speed of 40 although the
  // program then sets 50.
  for (const Place place : {whole, speed, gain, pump}) ToggleForce(place);
  Driver().speed = 50;
  Click(pump);
  EXPECT_TRUE(Type(gain, "300"));
  EXPECT_TRUE(Type(whole, "18446744073709551614"));
  // Gain holds one byte, so 300 arrives as 300 - 256 = 44. The 64 bits typed into whole are 2 to
  // the power of 64 minus 2, which reads as -2 when signed.
  EXPECT_TRUE(boardHas(true, 40, 44));
  EXPECT_EQ(Cell(whole).text, "-2");

  // Released, the outputs follow the program again: speed is the 50 set meanwhile, the others
  // return to zero.
  for (const Place place : {whole, speed, gain, pump}) ToggleForce(place);
  EXPECT_TRUE(boardHas(false, 50, 0));
  EXPECT_EQ(Cell(whole).text, "0");
}

// In debug mode no device overwrites the inputs, so pressure takes a number without being forced.
// An output like speed still refuses one.
TEST_F(DriverMonitor, WithoutBusesEveryInputCanBeSet) {
  machine.Stop();
  app.debugAutomation = true;
  ASSERT_TRUE(machine.Start(Pace::stepped));
  monitor.Repaint();
  ToggleForce(door);
  Click(door);
  EXPECT_TRUE(Type(pressure, "33"));
  EXPECT_FALSE(Type(speed, "33"));
  EXPECT_TRUE(RunUntil([&] { return Driver().pressure == 33 && Driver().door == 1; }));
}

TEST_F(DriverMonitor, ItsButtonsSetTheLoggingForTheNextStartAndDumpTheDictionary) {
  for (const int button : {4, 7, 8}) ClickButton(monitor, button);
  EXPECT_THAT(folder.read("Board 1.ccr"), testing::HasSubstr("Module 1"));
  EXPECT_EQ(
      std::tuple(Driver().debugLevel.load(), Driver().device->logTx.load(), Driver().device->logRx.load()),
      std::tuple(4, false, true));
  EXPECT_THAT(folder.read("debug.dat"), SizeIs(384));
}

TEST_F(Monitors, TheAutomationsLinesResetMaximaAndOpenWindows) {
  TWFautoMonitor& monitor = monitors.automation;
  ASSERT_TRUE(machine.Start(Pace::stepped));
  // Before the first cycle the labels are there, but each value is empty.
  EXPECT_THAT(monitor.Lines(), testing::Each(Field(&TWFautoMonitor::Line::value, "")));
  machine.automation.Step();
  auto& statistics = machine.automation.statistics;
  statistics.maxAveragePeriod = 2.5f;
  // The cycle time counts units of 100 ns, so 123'400 is shown as 12.34 ms. The average is kept in
  // milliseconds already.
  statistics.maxCycle = 123'400;
  // Index 1 is the second driver, hence the line after the first driver's.
  statistics.driverTxPdo[1] = 7;
  statistics.driverRxPdo[1] = 8;
  const auto text = [&](int line) { return monitor.Lines()[line].label + ' ' + monitor.Lines()[line].value; };
  EXPECT_EQ(text(4), "Max Average Cycle Time: 2.50 ms");
  EXPECT_EQ(text(5), "Max Absolute Cycle Time: 12.34 ms");
  EXPECT_THAT(text(firstPidLine), testing::StartsWith("Board 1 PID: "));
  EXPECT_EQ(text(firstDriverLine + 1), "Board 2: 7 / 8");
  EXPECT_EQ(text(blockLine), "Tension: ");
  EXPECT_THAT(text(blockLine + 2), testing::HasSubstr("- IOB204[3] ("));

  monitor.Open();
  EXPECT_EQ(monitor.Window()->size(), QSize(250, 27 * 14 + 25));
  // A click on a maximum clears that one alone: row 4 leaves the absolute time at 123'400 until
  // row 5 is clicked.
  ClickRow(monitor, 4);
  EXPECT_EQ(std::pair(statistics.maxAveragePeriod.load(), statistics.maxCycle.load()),
            std::pair(0.f, 123'400L));
  ClickRow(monitor, 5);
  EXPECT_EQ(statistics.maxCycle, 0);
  // Each of these lines toggles a window that opens at its own place. After the second click the
  // automation's monitor is the one window left.
  for (const auto& [line, at] : {std::pair(firstPidLine, 60), {firstDriverLine, 100}, {blockLine, 320}}) {
    ClickRow(monitor, line);
    EXPECT_THAT(HudWindows(), testing::Contains(testing::Property(&QWidget::pos, QPoint(at, at)))) << line;
    ClickRow(monitor, line);
    EXPECT_THAT(HudWindows(), SizeIs(1));
  }
}

TEST_F(Monitors, AControllerIsRecordedWhileItsMonitorRuns) {
  enum Button { run = 1, every10ms = 6 };
  ASSERT_TRUE(machine.Start(Pace::stepped));
  TWFpidMonitor monitor;
  monitor.Open(0, 0, 1);
  TWFpid& pid = machine.drivers[1]->pid;
  // The open monitor sets how often the controller records: every 100 ms at first, 10 after the
  // button, and 0 once run is switched off, which ends the recording.
  EXPECT_EQ(pid.historyInterval, 100);
  ClickButton(monitor, every10ms);
  EXPECT_EQ(pid.historyInterval, 10);

  // An error of 20 % times a gain of 0.25 gives the 5 % in the list.
  pid.kp = 0.25;
  ASSERT_TRUE(RunUntil([&] { return pid.historyCount > 20; }));
  EXPECT_THAT(TWFpidMonitor::Values(*TWFpid::CopyAt(1)),
              ElementsAre("20.000 %", "0.000 %", "0.000 %", "20.000 %", "5.000 %", "5.000 %", "0.000 %",
                          "0.000 %", "0.000 %", "0.25000", "0.00000", "0.00000", "0.00000"));
  // An error of 20 % at a zoom of 4.
  const auto showsError = [&] { return IsRedAt(monitor, 500, 20 + 91 - 72); };
  // At a zoom of 4 the 20 % become 80 %, drawn 72 pixels above the zero line at 20 + 91.
  EXPECT_TRUE(showsError());
  // A click at the left end of a row switches its curve off.
  ClickRow(monitor, 3, 10);
  EXPECT_FALSE(showsError());
  ClickButton(monitor, run);
  EXPECT_EQ(pid.historyInterval, 0);
}

TEST_F(Monitors, PhasesFillColumnsAndSwitchTheirLogs) {
  TWFphaseMonitor& monitor = monitors.phases;
  // A std::list leaves its elements where they are as it grows, so lists that the monitor already
  // shows keep their addresses.
  std::list<TWFstateList> lists;
  lists.emplace_back("First", TWFstateList::Names{"A", "B"});
  monitor.Open();
  // One row of 14 under the title of 25 gives 39. A second column later adds 250 to the width.
  EXPECT_EQ(monitor.Window()->size(), QSize(260, 39));
  const QImage before = Picture(monitor);
  lists.front().Select(1);
  EXPECT_NE(Picture(monitor), before);

  while (lists.size() < 90) lists.emplace_back(std::to_string(lists.size()), TWFstateList::Names{"A"});
  ASSERT_EQ(Picture(monitor).size(), QSize(510, 46 * 14 + 25));
  // The first column holds 46 lists, so row 43 of the second is index 46 + 43 = 89, the last of
  // 90. Row 44 below it is empty and must switch nothing.
  for (const int row : {43, 44}) ClickRow(monitor, row, 300);
  // This lies below the last row of the first column and must not count as the first list of the
  // second one.
  Click(*monitor.Window(), 100, HUDwnd::RowTop(46) + 2);
  EXPECT_TRUE(lists.back().log);
  EXPECT_EQ(std::ranges::count_if(lists, [](const TWFstateList& list) { return list.log.load(); }), 1);
}

TEST_F(Monitors, AClickResetsTheGatewayOfItsColumn) {
  machine.Build();
  for (const auto& gateway : TheBus.Gateways()) {
    // Each value starts at 9, so a zero shows exactly which one a click has reset.
    for (auto& value : gateway->statistics) value = 9;
  }
  monitors.gateways.Open();
  EXPECT_EQ(monitors.gateways.Window()->size(), QSize(400, 263));
  for (const int row : {3, 5, 7}) ClickRow(monitors.gateways, row, 300);
  ClickRow(monitors.gateways, 6, 100);
  const auto statisticsOf = [](int gateway) {
    const auto& all = TheBus.Gateway(gateway)->statistics;
    return std::vector<int>(all.begin(), all.end());
  };
  // In each of these two gateways one value is cleared, at index 4 and at index 3. Its neighbours
  // keep their 9.
  EXPECT_THAT(statisticsOf(1), ElementsAre(9, 9, 9, 9, 0, 9, 9, 9, 9, 9, 9, 9, 9));
  EXPECT_THAT(statisticsOf(3), ElementsAre(9, 9, 9, 0, 9, 9, 9, 9, 9, 9, 9, 9, 9));
}

TEST_F(Monitors, ABlockIsReportedWhileItsMonitorIsOpenAlsoAfterARestart) {
  TWFfbMonitor monitor;
  // The monitor opens in the first round and stays open through the stop and the second start. The
  // new value of 30 shows that it then follows the rebuilt block.
  for (const std::int16_t value : {-70, 30}) {
    ASSERT_TRUE(machine.Start(Pace::stepped));
    if (!monitor.IsOpen()) monitor.Open(0, 0, machine.block);
    monitor.Repaint();
    board.set_analog_input(machine.analog, 1, value);
    EXPECT_TRUE(
        RunUntil([&] { return TWFfbMonitor::Rows(*machine.block)[6].value == std::to_string(value); }));
    EXPECT_EQ(monitor.Window()->size(), QSize(180, (9 + 1 + 11) * 14 + 25));
    machine.Stop();
  }
  const auto rows = TWFfbMonitor::Rows(IOB_FB_PID());
  EXPECT_EQ(rows[4].label + rows[4].value + rows[15].label + rows[16].label, "kp:0.0000result scaled");
  EXPECT_EQ(rows[21].label + ' ' + rows[21].value, "min_i -100.0000");
}

TEST_F(Monitors, AllStayOpenWhileTheMachineIsBuiltAHundredTimes) {
  TWFgraph graph;
  ASSERT_TRUE(machine.Start(Pace::ownThread));
  for (const auto kind :
       {TWFmonitors::Kind::automation, TWFmonitors::Kind::phases, TWFmonitors::Kind::gateways}) {
    TWFmonitors::Toggle(kind);
  }
  for (const int line : {firstPidLine, firstDriverLine, blockLine}) ClickRow(monitors.automation, line);
  graph.Open(0, 0);
  ClickButton(graph, 1);

  // The restarts run on another thread while this one serves the windows, so drawing and
  // rebuilding overlap. The loop returns how many restarts succeeded, which makes a failure show
  // its round.
  auto restarts = std::async(std::launch::async, [&] {
    for (int done = 0; done < 100; ++done) {
      // The trace points into a driver's axis, and a restart may replace the driver. It is
      // therefore removed before Stop and added again with the address valid after Start.
      graph.RemoveTraces();
      machine.Stop();
      if (!machine.Start(Pace::ownThread)) return done;
      graph.AddTrace("Position", &Driver().axes[0].position, 0, 100);
    }
    return 100;
  });
  while (restarts.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
    QCoreApplication::processEvents();
  }
  ASSERT_EQ(restarts.get(), 100) << testing::PrintToString(app.errors());

  // Three monitors, the three windows opened by their lines, and the graph.
  EXPECT_THAT(HudWindows(), SizeIs(7));
  board.set_analog_input(machine.analog, 1, 12);
  EXPECT_TRUE(Eventually([&] {
    QCoreApplication::processEvents();
    // The windows must still work after the last restart: the controller is being recorded at 100
    // ms again, and the block has calculated the new input.
    return Driver().pid.historyInterval == 100 && *machine.block->Find("result") == 12;
  }));
}

}  // namespace
