/*
 * Tests the connection to a soft PLC through shared memory, with a simulated PLC in the test's own
 * process. The fixture hooks into the clock: each wait of the test's thread moves simulated time
 * on by a period and lets the PLC scan, unless it is told to hang. Some tests start the whole rig
 * and read its errors, others connect only the bus and read the pending error. Covered are the
 * module layout, the cyclic data, failed connections, the watchdog and the PLC's log.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "frameworklib/automation/allocations.h"
#include "frameworklib/automation/softplc/plc_bus.h"
#include "frameworklib/automation/softplc/plc_device.h"
#include "platform/files/files.h"
#include "platform/processes/program.h"
#include "platform/text.h"
#include "simulation/devices/controllers/soft_plc.h"
#include "support/eventually.h"
#include "support/host/own_areas.h"
#include "support/rig.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using Module = sim::SoftPlc::Module;

namespace {

constexpr const char* serviceSetting = "service.CODESYS Control RTE V3";

// Registers as many images as asked for; the arrays hold three each way, so neither count may be
// higher.
struct Drive : TWFdrv {
  Drive(std::string_view address, int inputCount, int outputCount) : TWFdrv("Drive", 3) {
    device = TheBus.CreateDevice(Name(), address, *this);
    for (int i = 0; i < inputCount; ++i) device->AddRxPDO(&inputs[i], 0, ACC_RXPDO::latestValue);
    for (int i = 0; i < outputCount; ++i) device->AddTxPDO(&outputs[i]);
  }
  int OnShmLayout() override { return ++layouts; }
  // The cast holds only where the address gave a PLC device. The tests call it just for the two
  // drives of the fixture.
  [[nodiscard]] ACC_DEV_PLC& Device() { return static_cast<ACC_DEV_PLC&>(*device); }

  std::array<ACC_IMAGE, 3> inputs, outputs;
  int layouts = 0;
};

/// Two drives on board 2. The test's own process stands for the PLC's service.
struct SoftPlc : testing::Test {
  SoftPlc() {
    rig.periodMs = 20;
    // The PLC scans whenever the test's thread waits.
    rig.clock.on_wait([this] {
      // Time goes on even while the PLC hangs, or no timeout could run out.
      rig.clock.advance_ms(rig.periodMs);
      if (isScanning) plc.scan();
    });
  }
  // Stops the rig while all members still exist; they are destroyed in reverse order, the drives'
  // pointers first.
  ~SoftPlc() override { rig.Stop(); }

  /// Lets time pass, slowly enough for the watchdog's thread.
  [[nodiscard]] bool RunUntil(const std::function<bool()>& done) {
    // The sleep triggers the clock's hook, and with it a scan, before the automation takes its
    // step.
    return Eventually([&] {
      plat::sleep_ms(rig.periodMs);
      rig.automation.Step();
      return done();
    });
  }
  [[nodiscard]] bool RunFor(std::int64_t ms) {
    return RunUntil([this, end = rig.Now() + ms] { return rig.Now() >= end; });
  }
  // Connects the bus alone, without the rig's start, so that the tests can look at its pending
  // error.
  [[nodiscard]] bool Reconnect() {
    TheBus.Disconnect();
    return TheBus.Connect({});
  }

  // Comes before the PLC and the rig, so it is in place when they are constructed and outlives
  // them.
  OwnAreas areas;
  plat::SettingOverride service{serviceSetting,
                                "process:" + std::filesystem::path(plat::program_path()).filename().string()};
  sim::SoftPlc plc;
  bool isScanning = true;
  Rig rig;
  std::shared_ptr<Drive> first = rig.Add(std::make_shared<Drive>("shm:2->7", 3, 1));
  std::shared_ptr<Drive> second = rig.Add(std::make_shared<Drive>("shm:2->12", 1, 2));
};

TEST_F(SoftPlc, TellsItsModulesAndExchangesTheirData) {
  rig.app.commandLine.line = "-ibrida";
  rig.app.plcSimulation = true;
  rig.app.vaveMode = 2;
  plc.version = {3, 14, 1};
  first->Device().SetConfig({1, 2, 3});
  second->Device().SetConfig({4, 5});
  ASSERT_TRUE(rig.Start());
  // The second drive follows the first: one output of 8 bytes, three inputs of 8 bytes (24) and
  // three configuration values.
  EXPECT_THAT(plc.modules(), ElementsAre(Module{7, 0, 0, 0}, Module{12, 8, 24, 3}));
  EXPECT_THAT((std::array<int, 3>{plc.variant(), plc.is_simulation(), plc.vave_mode()}),
              ElementsAre(17, 1, 2));
  EXPECT_THAT(rig.app.Versions(), testing::Contains("PLC SW: 3.14.1"));
  EXPECT_EQ(second->layouts, 1);
  EXPECT_EQ(TheBus.Find<PLC_BUS>()->Device(2, 12), second->device.get());

  // The layout was made for three values, so the 9 is dropped. Written on, it would overwrite the
  // 4 of the second drive, which is why five values are read back.
  first->Device().SetConfig({6, 7, 8, 9});
  first->device->CommitOutputs();
  EXPECT_THAT(plc.config(7, 5), ElementsAre(6, 7, 8, 4, 5));

  // The PLC counts from 1, the images from 0: its input 3 is inputs[2]. The values are there for
  // the bus only after a scan.
  plc.set_input(7, 3, 0x1122'3344'5566'7788);
  plc.set_input(12, 1, 5);
  plc.scan();
  second->outputs[1].Store(0xFF00'0000'0000'00FF);
  // Clears the lowest bit on the way out, so 0xFF at the end arrives as 0xFE.
  second->device->txPdos[1].mask = ~std::uint64_t{1};
  // The cyclic exchange must not allocate memory.
  const long before = Allocations();
  EXPECT_TRUE(TheBus.ReceivePDOs() && TheBus.TransmitPDOs() && TheBus.ReceivePDOs());
  EXPECT_EQ(Allocations(), before);
  EXPECT_EQ(first->inputs[2].Load(), 0x1122'3344'5566'7788);
  EXPECT_EQ(second->inputs[0].Load(), 5);
  EXPECT_EQ(TheBus.counters.plcInputs, 2);
  EXPECT_EQ(plc.output(12, 2), 0xFF00'0000'0000'00FE);

  rig.Stop();
  plc.scan();
  EXPECT_THAT(plc.modules(), IsEmpty());
  EXPECT_THAT(rig.Errors(), IsEmpty());
  first->device->CommitOutputs();
}

TEST_F(SoftPlc, HasItsModulesAndOutputsAgainAfterEachOfAHundredConnects) {
  // Counts this process's mappings of shared memory. A maps file that cannot be read gives 0,
  // which the check for more than 0 below catches.
  const auto mappings = [] {
    const std::string maps = plat::read_file("/proc/self/maps").value_or("");
    return std::ranges::count_if(plat::text_lines(maps), [](const std::string& line) {
      return line.find("/dev/shm/") != std::string::npos;
    });
  };
  rig.periodMs = 100;
  // Stored once, before the first connect. Each later connect has to bring the 9 to the PLC again.
  first->outputs[0].Store(9);
  ASSERT_TRUE(Reconnect());
  // Taken with one connection open, so any mapping left behind by a disconnect shows as a higher
  // count at the end.
  const auto before = mappings();
  for (int i = 0; i < 100; ++i) {
    ASSERT_TRUE(Reconnect());
    TheBus.TransmitPDOs();
    ASSERT_THAT(plc.modules(), SizeIs(2));
    ASSERT_EQ(plc.output(7, 1), 9);
  }
  EXPECT_GT(before, 0);
  EXPECT_EQ(mappings(), before);
}

TEST_F(SoftPlc, TriesElevenTimesToFindItsService) {
  const plat::SettingOverride stopped(serviceSetting, "process:no-such-runtime");
  EXPECT_FALSE(rig.Start());
  EXPECT_THAT(rig.app.errors(), ElementsAre("470,2,6,<PLC connection failed>|PLC service not in run"));
  EXPECT_EQ(rig.Now(), 11 * 2000);
}

TEST_F(SoftPlc, DoesNotTakeWhatAHangingPlcLeftForAnAnswer) {
  // One scan leaves an answer in the shared memory before the PLC stops. The start must wait for a
  // new one and fail, after 8200 ms.
  plc.scan();
  isScanning = false;
  TheBus.gatewayAttempts = 1;
  EXPECT_FALSE(rig.Start());
  EXPECT_THAT(rig.app.errors(), ElementsAre("470,2,7,<PLC connection failed>|Connect error code=7"));
  EXPECT_EQ(rig.Now(), 2 * 4100);
}

TEST_F(SoftPlc, SaysWhyItsFieldBusDoesNotRun) {
  rig.periodMs = 100;
  // Connecting and having an error are separate results: the second case connects and still leaves
  // 483 pending.
  const struct {
    std::uint16_t status, recordsVersion;
    bool connects;
    std::string pending;
  } cases[] = {
      {4, 7, true, "0/0/0"},
      {5, 6, true, "483/2/0"},
      {3, 6, false, "400/0/2"},
      {6, 7, false, "475/2/6"},
  };
  for (const auto& [status, recordsVersion, connects, pending] : cases) {
    SCOPED_TRACE(status);
    plc.forced_status = status;
    plc.records_version = recordsVersion;
    EXPECT_EQ(Reconnect(), connects);
    const ACC_ERROR error = TheBus.PendingError();
    EXPECT_EQ(fmt::format("{}/{}/{}", error.code, error.sub1, error.sub2), pending);
  }

  // Whoever ends the program does not sit out the two minutes of a PLC that never gets ready.
  plc.forced_status = 0;
  TheBus.Disconnect();
  // With the stop requested beforehand, Connect gives up without a single wait and without an
  // error.
  TheBus.stopRequest.set();
  const std::int64_t begin = rig.Now();
  EXPECT_FALSE(TheBus.Connect({}));
  EXPECT_EQ(TheBus.PendingError().code, 0);
  EXPECT_EQ(rig.Now(), begin);

  // Otherwise the start below would give up at once as well, and not reach its 60 rounds of
  // waiting.
  TheBus.stopRequest.reset();
  EXPECT_FALSE(rig.Start());
  EXPECT_THAT(rig.app.errors(), ElementsAre("428,0,0,<softplc unit>|<Initialization failed>"));
  EXPECT_THAT(rig.app.logged("stShmInfoVxRead.MachieStatus > 0.  MachieStatus=0"), SizeIs(60));
  EXPECT_THAT(rig.app.logged("Waiting Ethercat fieldbus initilizing. MachieStatus=0"), SizeIs(60));
}

TEST_F(SoftPlc, RefusesAreasThatAreTooSmallOrOpenToAll) {
  // Created first and held open with 16 bytes, so the bus meets an area that is too small.
  plat::SharedMemory area;
  ASSERT_EQ(area.open_or_create("_CODESYS_SM_Cmd", 16), 0);
  EXPECT_FALSE(Reconnect());
  EXPECT_EQ(TheBus.PendingError().code, 474);
  EXPECT_EQ(TheBus.PendingError().sub1, 2);
  EXPECT_THAT(rig.app.logged("plc_boards[0] CreateSM( _CODESYS_SM_Cmd ) returns 0x7A (122)"), SizeIs(1));

  std::filesystem::permissions(areas.path("_CODESYS_SM_InfoVxRead"), std::filesystem::perms::all);
  EXPECT_FALSE(rig.Start());
  EXPECT_THAT(rig.Errors(), ElementsAre("470/2/7/5"));
}

TEST_F(SoftPlc, TakesThirtyDevicesOnEachOfFourBoards) {
  std::vector<std::shared_ptr<Drive>> drives;
  // With the two drives of the fixture this makes thirty on board 2.
  for (int i = 0; i < 28; ++i)
    drives.push_back(std::make_shared<Drive>(fmt::format("shm:2->{}", 20 + i), 0, 0));
  const Drive onBoard0("shm:0->1", 1, 1);
  ASSERT_TRUE(Reconnect());
  EXPECT_THAT(plc.modules(), SizeIs(30));
  EXPECT_FALSE(onBoard0.device->connected);

  // Board 2 is full by now and board 4 is one too many, as they count from 0. The others lack a
  // usable device number: none, 256 and a letter.
  for (const char* address : {"shm:2->99", "shm:4->1", "shm:1->", "shm:1->256", "shm:1->x"}) {
    EXPECT_EQ(Drive(address, 0, 0).device->busType, busNone) << address;
  }
}

TEST_F(SoftPlc, ExchangesSignsOfLifeAndIsLostOnceWhileThePlcHangs) {
  ASSERT_TRUE(rig.Start());
  // The second round shows that a PLC that scans again is taken back, and that its next loss is
  // reported anew.
  for (const std::size_t losses : {1, 2}) {
    isScanning = true;
    const int signs = plc.signs_of_life();
    ASSERT_TRUE(RunUntil([&] { return plc.signs_of_life() > signs + 12; }));
    EXPECT_THAT(rig.Errors(), SizeIs(losses - 1));

    isScanning = false;
    const std::int64_t begin = rig.Now();
    ASSERT_TRUE(RunUntil([&] { return rig.Errors().size() == losses; }));
    EXPECT_GE(rig.Now() - begin, 2900);
    // Long enough for a repeated report to show, if there were one.
    ASSERT_TRUE(RunFor(4000));
    EXPECT_EQ(rig.Errors(), std::vector<std::string>(losses, "471/2/1"));
  }
}

TEST_F(SoftPlc, TwoBoardsLoseTheirOnePlcOnce) {
  rig.Add(std::make_shared<Drive>("shm:3->1", 1, 1));
  ASSERT_TRUE(rig.Start());
  EXPECT_THAT(TheBus.Find<PLC_BUS>()->Boards(), SizeIs(2));
  isScanning = false;
  ASSERT_TRUE(RunUntil([&] { return !rig.Errors().empty(); }) && RunFor(4000));
  // Either board may notice first, but only one of them reports.
  EXPECT_THAT(rig.Errors(), ElementsAre(testing::AnyOf("471/2/1", "471/3/1")));
}

TEST_F(SoftPlc, CopiesThePlcsLogInTheOrderOfItsRing) {
  ASSERT_TRUE(rig.Start());
  std::vector<std::string> texts;
  // The second batch is written only when all 98 texts of the first are copied, so the reader has
  // to go on from where it stopped.
  for (const int count : {98, 3}) {
    for (int i = 0; i < count; ++i) {
      // The %s must come through as it is; a text from the PLC is no format string.
      texts.push_back(fmt::format("said %s {}", texts.size()));
      ASSERT_TRUE(plc.log(texts.back()));
    }
    ASSERT_TRUE(RunUntil([&] { return rig.app.logged("said").size() == texts.size(); }));
  }
  EXPECT_THAT(rig.app.logged("said"),
              testing::Pointwise(testing::Truly([](const auto& pair) {
                                   return std::get<0>(pair).starts_with(std::get<1>(pair));
                                 }),
                                 texts));

  // 0xF9 is ù in Latin-1 and has to arrive as UTF-8. Of the overlong text only the beginning is
  // checked.
  ASSERT_TRUE(plc.log("pi\xF9" + std::string(300, 'x')));
  EXPECT_TRUE(RunUntil([&] { return !rig.app.logged("piùxxx").empty(); }));
}

}  // namespace
