// The PLC behind a real socket, with the cycle on its own thread.

#include "drivers/controllers/schneider_plc.h"

#include <gmock/gmock.h>

#include "drivers/objects.h"
#include "frameworklib/automation/automation.h"
#include "platform/clock.h"
#include "simulation/devices/controllers/plc.h"
#include "support/eventually.h"
#include "support/host/temporary_folder.h"
#include "support/machine_network.h"
#include "support/peers/libmodbus_server.h"
#include "support/test_app.h"

using testing::Contains;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

/// A busy computer must not pass for a lost PLC: the period of an unused object counts for the time-out.
struct PatientPlc : SchneiderPLC {
  using SchneiderPLC::SchneiderPLC;
  // The period is written first, so it is already in place when the base class sets up the device.
  int InitDevice() override {
    device->WriteSdoValue(0x1807, 5, 4, 60'000);
    return SchneiderPLC::InitDevice();
  }
};

struct Schneider : testing::Test {
  Schneider() { machine.AddDriver(driver); }

  [[nodiscard]] std::string Alarms() const {
    TWFanswer answer;
    // "none" stands for an answer without a text, which differs from the empty text that an
    // incomplete diagnosis gives.
    EXPECT_TRUE(driver->GetInfo("io_alarms", {}, answer));
    return std::string(answer.Text(0).value_or("none"));
  }

  TemporaryFolder folder;
  plat::TestClock clock{{}, 10};
  MachineNetwork network;
  plat::Guarded<sim::Bytes> firstRequest;
  // The same 52 and 3 appear in the driver's address and in the libmodbus server; a change to one
  // has to be made in all three.
  sim::Plc plc{52, 3};
  TWFflag plainIn, moduleIn, on = 1, off;
  plat::Shared<std::int16_t> plainWord, moduleWord, setPoint = -2;
  TestApp app;
  TWFauto machine;
  TWFdrvPtr driver = std::make_shared<PatientPlc>("Dryer", "modbus:52", "NetAddress:3");
};

}  // namespace

TEST_F(Schneider, ReadsTheDiagnosticsAndFollowsTheWiresOfEachModule) {
  driver->BindDigitalIn(0, 9, plainIn);
  driver->BindDigitalInNamed(1, 16, moduleIn, "Door");
  driver->BindAnalogIn(0, 2, plainWord);
  driver->BindAnalogIn(4, 4, moduleWord);
  driver->BindDigitalOut(0, 8, off);
  driver->BindDigitalOut(2, 16, on);
  // Module 3 has no place for this output. That is logged but is no error, and the start goes on.
  driver->BindDigitalOut(3, 1, on);
  for (const int module : {0, 5, 6}) driver->BindAnalogOut(module, 2, setPoint);
  plc.set_input(0, 9, true);
  plc.set_input(1, 16, true);
  plc.set_analog_input(0, 2, 0x1234);
  plc.set_analog_input(4, 4, -5);
  // The low byte of this register is the leading 02 of the alarms; its high byte 01 does not show
  // in them.
  plc.set_register(13, 0x0102);
  plc.on_request([&](const sim::Bytes& request, sim::Bytes&) {
    // Only the first request is kept, because the cycle soon sends others.
    if (firstRequest.get().empty()) firstRequest.set(request);
  });
  ASSERT_TRUE(plc.power_on());
  ASSERT_TRUE(machine.Start()) << testing::PrintToString(app.errors());

  // A Modbus TCP frame: transaction D0D0, protocol 0, six bytes to follow, unit FF, function 3,
  // then 18 registers from register 12. Register 13, set above, is thus among them.
  EXPECT_EQ(firstRequest.get(), (sim::Bytes{0xD0, 0xD0, 0, 0, 0, 6, 0xFF, 3, 0, 12, 0, 18}));
  EXPECT_EQ(Alarms(), "020000000000000000");
  EXPECT_TRUE(Eventually([&] { return plainIn && moduleIn && plainWord == 0x1234 && moduleWord == -5; }));
  EXPECT_TRUE(IoValue(*driver, "Door"));
  for (const int module : {0, 5, 6})
    EXPECT_TRUE(Eventually([&] { return plc.analog_output(module, 2) == -2; }));
  EXPECT_TRUE(plc.output(2, 16));
  EXPECT_TRUE(plc.output(0, 8)) << "it tells that the program lives, whatever is bound to it";
  EXPECT_THAT(app.logged("no place to bind D.OUT:3:1"), testing::SizeIs(1));
  EXPECT_THAT(app.errors(), IsEmpty());

  plc.power_off();
  ASSERT_TRUE(Eventually([&] { return !app.errors().empty(); }));
  EXPECT_THAT(app.errors().front(), testing::MatchesRegex("46[034],52,.*"))
      << "whichever thread misses it first";
}

TEST_F(Schneider, IsUnderstoodByLibmodbus) {
  LibmodbusServer server(52, 3);
  // Input 9 is bit 8 of the first word, since inputs count from 1.
  server.Set(0, 1 << 8);
  server.Set(13, 0x0102);
  driver->BindDigitalIn(0, 9, plainIn);
  driver->BindDigitalOut(0, 2, on);
  EXPECT_TRUE(machine.Start()) << testing::PrintToString(app.errors());

  EXPECT_EQ(Alarms(), "020000000000000000");
  // The bound output 2 gives 0x02, and output 8, which tells that the program lives, adds 0x80.
  EXPECT_TRUE(Eventually([&] { return plainIn && server.Get(100) == 0x82; })) << server.Get(100);
  EXPECT_THAT(app.errors(), IsEmpty());
  // The server is a local and goes before the fixture does, so the machine must have stopped by
  // then or it would miss its PLC.
  machine.Stop();
}

TEST_F(Schneider, HasNoDiagnosticsFromAnAnswerWithoutThem) {
  plc.on_request([](const sim::Bytes& request, sim::Bytes& answer) {
    // A well-formed answer with one register instead of 18. The transaction number D0 picks out
    // the request for the diagnostics; other answers stay as they are.
    if (request[0] == 0xD0) answer = {0xD0, 0xD0, 0, 0, 0, 5, 0xFF, 3, 2, 0, 1};
  });
  ASSERT_TRUE(plc.power_on());
  ASSERT_TRUE(machine.Start()) << testing::PrintToString(app.errors());
  EXPECT_EQ(Alarms(), "");
}

// The PLC exists but is never powered on, so the connection fails at the start.
TEST_F(Schneider, APlcThatIsOffEndsTheStart) {
  EXPECT_FALSE(machine.Start());
  EXPECT_THAT(app.errors(), Contains(StartsWith("461,52,")));
}
