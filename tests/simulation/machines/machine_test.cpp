// The machine as a whole: its models, typed lines, buses and time.

#include <gmock/gmock.h>

#include <filesystem>

#include "machine_bench.h"
#include "model/machine_model.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "simulation/bus/connection.h"
#include "support/eventually.h"
#include "support/machine_network.h"
#include "support/rig_machine.h"

namespace {

using sim::Variant;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::UnorderedElementsAreArray;

std::vector<std::string> places_of(const sim::Machine& machine) {
  std::vector<std::string> places;
  for (const sim::Station& station : machine.stations()) places.push_back(station.place());
  return places;
}

// Goes through every row of modelRows, so a row added there is compared with "103 104" until
// wanted knows it. The order of the places does not matter.
TEST(Machine, EachModelHasItsDevicesAndRestsCapped) {
  const auto wanted = [](int model) {
    const std::string vxk = "0:11 0:12 1:14 1:12 1:16 0:1 0:10 0:8 1:9 0:6 0:16 1:2 0:4 0:7 1:7 0:15 1:13";
    if (model == 8) return std::string("9 10 11 12 14 15");
    if (model == 10 || model == 11 || model == 14) return std::string("0:1 0:8 0:9 0:10 0:11 0:12 0:14 0:15");
    if (model == 12) return vxk + " 1:1 1:10 1:8 0:5 1:5";
    return model == 13 ? vxk : "103 104";
  };
  constexpr int model_count = std::size(modelRows);
  for (int model = 0; model < model_count; ++model) {
    SCOPED_TRACE(model);
    MachineBench bench(model);
    bench.time.pass(1000);
    EXPECT_THAT(places_of(bench.machine), UnorderedElementsAreArray(plat::split_command_line(wanted(model))));
    EXPECT_TRUE(bench.machine.is_on("capped"));
    EXPECT_TRUE(bench.machine.is_on("wiper.down"));
    EXPECT_THAT(bench.machine.damage(), IsEmpty());
  }
  EXPECT_THAT(places_of(sim::Machine({11, Variant::usb2can})), testing::Each(Not(HasSubstr(":"))));
  // model_count is the first number past the table.
  EXPECT_THROW(sim::Build{model_count}, std::invalid_argument);
  EXPECT_THROW(sim::Build(8, Variant::big_roll), std::invalid_argument);
}

TEST(Machine, RefusesLinesThatMakeNoSense) {
  MachineBench bench(11);
  const std::string before = bench.machine.command("show").text;
  // Each line goes with a piece of the complaint it must get. How an error code is written depends
  // on the device: 0:11 takes hexadecimal, and 1A320 has one digit more than the A320 it accepts
  // elsewhere, while 0:10 takes decimal, where A is no digit.
  const std::pair<const char*, const char*> cases[] = {
      {"", "unplug PLACE"},
      {"help", "unplug PLACE"},
      {"set emergency", "unplug PLACE"},
      {"set emergency 2", "0 or 1"},
      {"set emergency on", "0 or 1"},
      {"set tank.1 nan", "0 to 100 %"},
      {"set tank.1 101", "0 to 100 %"},
      {"set x 5", "follows"},
      {"set fold 1", "no value"},
      {"show nothing", "no value"},
      {"fail 1:11 A320", "no device"},
      {"fail 0:11 1A320", "hexadecimal"},
      {"fail 0:10 A", "decimal"},
      {"jam 0:9", "no motor"},
      {"jam 0:11 x", "several motors"},
      {"unplug gateway4", "no device"},
  };
  for (const auto& [line, complaint] : cases) {
    const sim::Machine::Reply reply = bench.machine.command(line);
    EXPECT_FALSE(reply.done) << line;
    EXPECT_THAT(reply.text, HasSubstr(complaint)) << line;
  }
  // A refused line must leave no trace in the values shown.
  EXPECT_EQ(bench.machine.command("show").text, before);
  EXPECT_THROW(static_cast<void>(bench["fold"]), std::out_of_range);
}

TEST(Machine, LinesFailJamAndUnplugDevices) {
  {
    MachineBench bench(3);
    bench.type("fail 103 44");
    EXPECT_EQ(bench.heard<std::uint16_t>("103", 4), 44);
    bench.type("jam 103 s");
    // This order stays in force while the roll is jammed, so after "unjam" the 50 ms that type
    // passes are enough to move it beyond 50.
    bench.send("103", 1, bits({16, 43, 54}));
    bench.time.pass(500);
    EXPECT_EQ(bench["moving_roll"], 50);
    bench.type("unjam 103");
    EXPECT_GT(bench["moving_roll"], 50);
  }
  MachineBench bench(13);
  // Devices show their errors in different places: in object 0x603f, in bits 16 to 23 of process
  // data 1, in process data 3, or just as the generic bit of the error register 0x1001.
  bench.type("fail 0:11 A320");
  EXPECT_EQ(bench.read("0:11", 0x603f), 0xa320);
  bench.type("fail 0:8 22");
  EXPECT_EQ(bench.heard<std::uint8_t>("0:8", 1, 16), 22);
  bench.type("fail 0:15 0x40");
  EXPECT_EQ(bench.heard<std::uint16_t>("0:15", 3), 0x40);
  bench.type("fail 0:7 2320");
  EXPECT_EQ(bench.read("0:7", 0x1001), 1);

  bench.spin("0:12", 100);
  // spin passes no time, and the jam is in place before type lets any pass, so the belt must still
  // be at exactly 0.
  bench.type("jam 0:12");
  EXPECT_EQ(bench["belt"], 0);
  bench.type("unjam 0:12");
  EXPECT_GT(bench["belt.speed"], 0);
  // The drive keeps turning through the 50 ms of type and has to stop by itself within the 3000 ms
  // that follow.
  bench.type("unplug 0:12");
  EXPECT_GT(bench["belt.speed"], 0) << "before its master can know of it";
  bench.time.pass(3000);
  EXPECT_EQ(bench["belt.speed"], 0);
  EXPECT_THAT(bench.machine.command("show").text, HasSubstr("belt, unplugged"));
  bench.type("plug 0:12");
  EXPECT_EQ(bench.machine.device("0:12").read(0x6041, 0).abort, sim::Abort::none);
}

TEST(Machine, AnswersOnTheCanBusInEachTurn) {
  plat::TestClock clock;
  sim::Machine machine(0);
  std::string error;
  const auto port = plat::CanPort::open(error);
  ASSERT_TRUE(port && port->start()) << error;
  ASSERT_EQ(machine.power_on(), "");
  machine.turn();

  // Id 0 with {1, 0} starts all CANopen nodes; 0x200 + 103 is the first process data for node 103.
  // The order matters, since a node takes process data only once it is started.
  ASSERT_EQ(port->write({.id = 0, .size = 2, .data = {1, 0}}), plat::CanResult::done);
  ASSERT_EQ(port->write({.id = 0x200 + 103, .size = 8, .data = {0x30}}), plat::CanResult::done);
  sim::Stepper(clock, machine).pass(1010);
  EXPECT_FALSE(machine.is_on("capped"));
}

TEST(Machine, ItsPlcsAreToldOfTheBeltOverModbus) {
  const MachineNetwork network;
  sim::Machine machine({12, Variant::roll_links});
  ASSERT_EQ(machine.power_on(), "");
  // The function of the answer to "forward, 500 mm/s"; 0 without one.
  const auto tell = [&](const std::string& node) {
    // Modbus TCP: 11 bytes follow the length, for function 16 on two registers from 100. The
    // second register holds 0x0258, or 600, which has to arrive as the speed of 500 checked below.
    const sim::Bytes request{0xf1, 0, 0, 0, 0, 11, 255, 16, 0, 100, 0, 2, 4, 0, 0x81, 0x02, 0x58};
    // An exception answer has 9 bytes and a good one 12, so reading 9 suits both without waiting
    // for bytes that never come. The function is in answer[7].
    sim::Bytes answer(9);
    plat::TcpSocket socket;
    const bool answered =
        socket.connect(*plat::Endpoint::parse("127.1.1." + node, plat::host_port(502)), 10'000) == 0 &&
        sim::send_all(socket, request) && sim::receive_all(socket, answer);
    return answered ? answer[7] : 0;
  };
  for (const auto& [node, name] :
       {std::pair{"52", "dryer_link"}, {"54", "unwinder_link"}, {"55", "winder_link"}}) {
    EXPECT_FALSE(machine.is_on(name + std::string(".forward")));
    EXPECT_EQ(tell(node), 16);
    // The link answers while this thread waits in tell; the machine gets a turn before its values
    // are looked at.
    machine.turn();
    EXPECT_TRUE(machine.is_on(name + std::string(".forward")));
    EXPECT_DOUBLE_EQ(machine.value(name + std::string(".speed")), 500);
  }
  // An exception sets the top bit of the function: 16 | 0x80 is 0x90. The lines build on each
  // other: code 0 ends the failure, and "plug" undoes "unplug".
  for (const auto& [line, function] :
       {std::pair{"fail 52 4", 0x90}, {"fail 52 0", 16}, {"unplug 52", 0}, {"plug 52", 16}}) {
    EXPECT_TRUE(machine.command(line).done);
    EXPECT_EQ(tell("52"), function) << line;
  }
}

/// The least that turns the belt of a VX4.
struct BeltDriver : TWFdrv {
  BeltDriver() : TWFdrv("Belt", 12) {
    device = TheBus.CreateDevice("Belt", "tarn_iob:1->can0:12", *this);
    device->AddRxPDO(&status);
    for (ACC_IMAGE& output : outputs) device->AddTxPDO(&output);
    // Stored once for both 32-bit halves; Process leaves this output alone, so the values hold for
    // the whole run.
    outputs[2].Store(60'000 | std::uint64_t{60'000} << 32);
  }
  // One byte with the value 3 selects the velocity mode, in which the drive follows the speed that
  // Process sends.
  int InitDevice() override { return WriteSdo(0x6060, 0, 1, 3) ? initReady : initConfigurationDataInvalid; }
  void Process() override {
    // The control word 0x0f is in the low half and the speed in the high half, so both change in a
    // single store.
    outputs[3].Store(0x0f | std::uint64_t{rpm} << 32);
    const std::int64_t now = plat::ticks_ms();
    // The first cycle has no earlier one to measure from, which a last_ms of 0 marks.
    if (last_ms != 0) longest_gap_ms = std::max<std::int64_t>(longest_gap_ms, now - last_ms);
    last_ms = now;
  }

  // The test sets rpm and reads longest_gap_ms while the automation is cycling, hence Shared;
  // last_ms is used by Process alone.
  plat::Shared<std::uint32_t> rpm = 0;
  plat::Shared<std::int64_t> longest_gap_ms = 0;
  std::int64_t last_ms = 0;
  ACC_IMAGE status{}, outputs[4]{};
};

TEST(Machine, RunsInStepWithTheProgramsCycleUntilItsGatewayIsUnplugged) {
  const TemporaryFolder folder;
  const MachineNetwork network;
  plat::TestClock clock;
  sim::Machine machine(11);
  ASSERT_EQ(machine.power_on(), "");
  TestApp app;
  TWFauto automation;
  const auto belt = std::make_shared<BeltDriver>();
  automation.AddDriver(belt);
  // Gives the stepper the count of cycles, so that simulated time can keep step with the program.
  // While the automation is not running there is no count to go by.
  sim::Stepper time(clock, machine, [&]() -> std::optional<std::uint32_t> {
    if (!automation.IsRunning()) return std::nullopt;
    return automation.statistics.cycles.load();
  });
  // Start holds this thread while the devices have to answer it, so time runs on its own until
  // stop. After that, pass and pass_until move it from here.
  time.start();
  ASSERT_TRUE(automation.Start());
  time.stop();

  belt->rpm = 600;
  ASSERT_TRUE(time.pass_until([&] { return machine.value("belt.speed") > 34; }));
  // Keeps the gaps of the start-up out of the measurement.
  belt->longest_gap_ms = 0;
  const double before = machine.value("belt");
  time.pass(2000);
  // At 600 rpm the belt makes about 34.15 a second, so 68.3 in 2000 ms.
  EXPECT_NEAR(machine.value("belt") - before, 68.3, 0.1);
  EXPECT_LT(belt->longest_gap_ms, 250);
  EXPECT_THAT(app.errors(), IsEmpty());

  // Time runs on its own again, because Stop and Start below hold this thread too.
  time.start();
  ASSERT_TRUE(machine.command("unplug gateway1").done);
  EXPECT_TRUE(time.pass_until([&] { return machine.value("belt.speed") == 0 && !app.errors().empty(); }));
  automation.Stop();
  ASSERT_TRUE(machine.command("plug gateway1").done);
  // This driver keeps its rpm of 0; what counts is that the automation starts again with the
  // gateway back.
  automation.AddDriver(std::make_shared<BeltDriver>());
  EXPECT_TRUE(automation.Start());
  automation.Stop();
}

TEST(Machine, RunsInARig) {
  Rig rig;
  RigMachine machine(rig, 11);
  // Add hands back the driver, so its speed is set before the first cycle.
  rig.Add(std::make_shared<BeltDriver>())->rpm = 600;
  ASSERT_TRUE(rig.Start());
  rig.RunFor(1000);
  // In one second the belt takes about 34.1 and the dancer gives way by half of that: 240 - 17.05
  // = 222.95.
  EXPECT_NEAR(machine.value("unwinder.dancer"), 240 - 34.1 / 2, 0.5);
}

TEST(FieldSimulator, PreparesAFolderAndObeysTypedLines) {
  const TemporaryFolder folder;
  const std::string program = std::filesystem::path(plat::program_path()).parent_path() / "field-simulator";
  EXPECT_EQ(plat::run({program, "15"}).exit_code, 2);
  ASSERT_TRUE(plat::run({program, "prepare", "8"}).succeeded());
  EXPECT_THAT(folder.read("Settings.par"), HasSubstr("Model=8"));

  std::string output;
  plat::RunResult::Outcome why{};
  const auto child = plat::Child::start(
      {program, "8"},
      {.folder = "", .input = "what\nset tank.2 95\nshow tank.2\n", .output = [&](char c) { output += c; }},
      why);
  ASSERT_TRUE(child);
  EXPECT_TRUE(Eventually([&] {
    // Waiting also ends if the simulator exits early; the expectations after kill then show which
    // text is missing.
    return child->wait(1) ||
           (output.find("95.00 %") != output.npos && output.find("ran full") != output.npos);
  }));
  child->kill();
  EXPECT_THAT(output, HasSubstr("unplug PLACE"));
  EXPECT_THAT(output, HasSubstr("damage: tank.2 ran full"));
}

}  // namespace
