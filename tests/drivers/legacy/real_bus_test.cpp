// Both units on the real CAN bus, with the cycle on its own thread.

#include <gmock/gmock.h>

#include <cstdlib>
#include <functional>

#include "frameworklib/automation/canopen/libraries.h"
#include "platform/can/bus.h"
#include "simulation/bus/boot_loader.h"
#include "support/eventually.h"
#include "support/peers/s_records.h"
#include "units.h"

using testing::Contains;
using testing::IsEmpty;

namespace {

/// Notes what the start-up page would show.
struct Machine : TWFauto {
  // The text is noted before the hook runs, and the hook runs inside this call, so the caller goes
  // on only after the hook has returned.
  void SetProgressText(std::string_view text) override {
    progress.emplace_back(text);
    if (text == "Update done: reconnecting..." && onReconnect) onReconnect();
  }
  std::vector<std::string> progress;
  std::function<void()> onReconnect;
};

/// Other processes can join the bus.
struct Units {
  // The order of the members matters: the channel's path lies in the folder, the loaders and nodes
  // take the units, and the drivers are added to a machine that must already exist. Destruction
  // runs the other way round, so the folder goes last.
  TemporaryFolder folder;
  plat::SettingOverride channel{"can", "unix:" + (folder.path() / "can").string()};
  std::shared_ptr<sim::MotionUnit> motionUnit = std::make_shared<sim::MotionUnit>(103);
  std::shared_ptr<sim::InkUnit> inkUnit = std::make_shared<sim::InkUnit>(104);
  sim::BootLoader motionLoader{motionUnit, sim::BootLoader::Protocol::blocks};
  sim::BootLoader inkLoader{inkUnit, sim::BootLoader::Protocol::blocks};
  sim::CanNodes nodes{{motionUnit, inkUnit}};
  CopLibraries libraries;
  TestApp app;
  FreshWords words;
  Machine machine;
  TWFdrvPtr motion = AddMotion(machine), ink = AddInk(machine);
};

struct LegacyUnitsOnTheBus : testing::Test, Units {};

// A base of its own, named before Units, so that the test clock is in place before any unit, node
// or driver is constructed.
struct FastClock {
  plat::TestClock clock{{}, 50};
};
/// Sits out the pauses around an update.
struct LegacyUnitsInFastTime : testing::Test, FastClock, Units {};

}  // namespace

TEST_F(LegacyUnitsOnTheBus, Work) {
  const TWFmandate::Scope scope{TWFmandate()};
  motionUnit->put_at(sim::MotionUnit::Axis::x, 100);
  ASSERT_TRUE(machine.Start()) << testing::PrintToString(app.errors());

  EXPECT_EQ(TWFauto_Home(plat::forever, motion, 0, keepValue, keepValue), axisDone);
  EXPECT_EQ(TWFauto_Move(plat::forever, motion, 0, moveAbsolute, 700, 20, 1000, 1000, 0), axisDone);
  // The cycle runs on another thread, so the position arrives some time after the move is done;
  // the condition is asked again until it holds.
  EXPECT_TRUE(Eventually([&] { return motion->WriteCommands() && Plotter.XEncoderPosition == 700; }));
  EXPECT_TRUE(Eventually([&] { return motion->ReadStatus(); }));
  EXPECT_GT(Plotter.motionUnit.measuredXSpeed, 0);

  // The words count from 0 and the simulated unit from 1: index 2 here is number 3 there.
  Plotter.inkUnit.meniscusSetPoint[2] = 35;
  EXPECT_TRUE(Eventually([&] { return ink->UpdateOutputs(); }));
  EXPECT_EQ(inkUnit->meniscus_set_point(3), 35);
  Plotter.inkSupply.valveA[2] = 1;
  inkUnit->set_carriage_tank(3, true, false);
  EXPECT_TRUE(Eventually([&] {
    return inkUnit->output(sim::InkUnit::InkOutput::valve_a, 3) && Plotter.inkSupply.levelLow[2] != 0;
  }));

  inkUnit->fail(72);
  EXPECT_TRUE(Eventually([&] { return !app.events().empty(); }));
  // No event was raised by the steps before, or the first one would carry another text.
  EXPECT_EQ(app.events().at(0).text, "UV Lamps|Left lamp failure");
}

TEST_F(LegacyUnitsInFastTime, AreUpdatedOnceByTheFlashTool) {
  // Names the same channel as the test's own setting. The file and the variable must be there
  // before the start, which is when the update runs.
  folder.write("host.conf", "can = " + plat::can_channel());
  setenv("ELKFW_HOST_CONF", (folder.path() / "host.conf").c_str(), 1);
  const std::string package = SRecords(folder, FirmwareImage(3000), 3);
  // The motion unit goes back to an older version; the ink unit keeps reporting its old one.
  folder.write("Updates/Motion1step2-105.mhx", package);
  // Both units get the same package, which lets the images that the two loaders received be
  // compared with each other below.
  folder.write("Updates/InkSupply-120.mhx", package);
  motionLoader.on_firmware([&](const auto&) {
    motionUnit->set_version(105);
    return true;
  });
  // The pause that gives them time to boot is short in the test's time.
  machine.onReconnect = [&] {
    // Object 0x1000 is the device type, which CANopen requires of every node. A read without an
    // abort shows that the unit answers again after its update.
    EXPECT_TRUE(Eventually([&] {
      return motionUnit->read(0x1000, 0).abort == sim::Abort::none &&
             inkUnit->read(0x1000, 0).abort == sim::Abort::none;
    }));
  };
  ASSERT_TRUE(machine.Start()) << testing::PrintToString(app.errors());

  EXPECT_EQ(motion->version.get(), "IOB801 V1.05");
  EXPECT_EQ(ink->version.get(), "IOB801 V1.10");
  EXPECT_THAT(motionLoader.firmware(), testing::Not(IsEmpty()));
  EXPECT_EQ(inkLoader.firmware(), motionLoader.firmware());
  // The ink unit still reports V1.10 after its update to 120. A second attempt because of that
  // difference would repeat these texts, so each may occur just once.
  for (const char* text : {"Updating motion unit... 1%", "Updating inksupply unit... 99%"}) {
    EXPECT_THAT(machine.progress, Contains(text).Times(1));
  }
  // Once for each of the two units, so the hook above has run twice as well.
  EXPECT_THAT(machine.progress, Contains("Update done: reconnecting...").Times(2));
}
