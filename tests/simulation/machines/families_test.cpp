// The plant of each family, seen and worked through its devices.

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "machine_bench.h"

namespace {

using sim::Variant;
using std::numbers::pi;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr int vx3 = 8, vx4 = 11, corvina = 12, vxk_20 = 13;

// The command bits of a motor board.
constexpr int to_position = 1, to_home = 4;

TEST(MachineAxes, EachMotorMovesWhatTheStartFilesSay) {
  struct Case {
    int model;
    const char* x;
    std::int32_t x_turns, x_units;
    const char* belt;
    std::int32_t belt_counts_per_inch;
  };
  for (const Case& c : {Case{vx3, "11", 1000, 8'078'740, "12", 32'570},
                        Case{vx4, "0:11", 10'000, 56'692'913, "0:12", 243'737},
                        Case{corvina, "0:11", 10'000, 56'692'913, "0:12", 42'470},
                        Case{vxk_20, "0:11", 10'000, 56'692'913, "0:12", 80'221}}) {
    SCOPED_TRACE(c.model);
    MachineBench bench(c.model);
    // The scales make 3600 units an inch of x. On the vx3 a motor turn is 8'078.74 units, or 57
    // mm; on the others it is 5'669.29 units, or 40 mm.
    bench.scale(c.x, c.x_turns, c.x_units);
    bench.home(c.x, 800, 20);
    EXPECT_NEAR(bench["x"], 0, 0.1);
    EXPECT_FALSE(bench.machine.is_on("capped"));
    bench.move(c.x, 7000, 400);
    EXPECT_TRUE(bench.machine.is_on("capped"));
    bench.move(c.x, 420'000, 2000);
    EXPECT_NEAR(bench["x"], 420'000 * 25.4 / 3600, 0.1);

    // One turn is now 32'768 counts, the resolution that the counts per inch refer to. Two inches
    // must then come out as 50.8 mm, whatever the gear of the model.
    bench.scale(c.belt, 1, 32'768);
    bench.move(c.belt, 2 * c.belt_counts_per_inch, 2000);
    EXPECT_NEAR(bench["belt"], 50.8, 0.02);
    // The heads were never lifted, so the very first travel counts as damage. It is listed once,
    // however often x moves after it.
    EXPECT_THAT(bench.machine.damage(), ElementsAre("x moved with the heads lowered"));
  }
}

TEST(MachineAxes, LiftedHeadsTravelFreelyAsFarAsTheLimitSwitch) {
  MachineBench bench(vx4);
  bench.write("0:10", 0x2071, 12, std::uint16_t{1000});
  const std::int64_t begin = plat::ticks_ms();
  bench.order("0:10", to_home);
  // The order passes the simulated time until the motor is done, so the difference is the duration
  // of the homing.
  EXPECT_NEAR(plat::ticks_ms() - begin, 3000, 50);
  // A hundred counts are a millimetre, and negative is up. This lift is what lets x travel below
  // without damage.
  bench.order("0:10", to_position, 2500, -500);
  EXPECT_EQ(bench["z"], -5);
  bench.home("0:11", 800, 100);
  EXPECT_THAT(bench.machine.damage(), IsEmpty());

  // 3000 rpm are 50 turns a second, and at 40 mm a turn x would cover some 4 m in two seconds,
  // more than it has. The drive stops by itself with the error of its limit switch.
  bench.spin("0:11", 3000);
  bench.time.pass(2000);
  EXPECT_EQ(bench.read("0:11", 0x603f), 0xa302);
  EXPECT_THAT(bench.machine.damage(), ElementsAre("x ran onto a limit switch"));
}

TEST(MachineAxes, CorvinaLiftsBothEndsOfItsBeamAndMeasuresEach) {
  MachineBench bench(corvina);
  for (const char* motor : {"0:1", "1:1"}) bench.write(motor, 0x6092, 1, 125);
  EXPECT_EQ(bench.heard<std::int32_t>("1:5", 1), -1200);
  bench.move("0:1", 100, 625);
  EXPECT_EQ(bench.heard<std::int32_t>("0:5", 1), 100);
  // The other end of the beam has its own motor and its own encoder, which must not follow.
  EXPECT_EQ(bench.heard<std::int32_t>("1:5", 1), -1200);
  // One end is up by a millimetre and the other still down, which counts as lowered heads.
  bench.spin("0:11", 100);
  bench.time.pass(50);
  EXPECT_THAT(bench.machine.damage(), ElementsAre("x moved with the heads lowered"));
  bench.move("1:1", 100, 625);
  EXPECT_NEAR(bench["z2"], 1, 0.001);

  bench.scale("1:12", 1, 2000);
  bench.home("1:12", 300, 60);
  bench.move("1:12", 60'000, 3000);
  EXPECT_NEAR(bench["moving_roll"], 412.4, 0.2);
}

TEST(MachineAxes, TheWiperIsDownAfterEachTurn) {
  {
    MachineBench bench(vx4);
    const auto is_home = [&] { return (bench.heard("0:8", 2) & bits({17})) != 0; };
    bench.order("0:8", to_home);
    // The wiper goes round: near the start it is down, at -12'000 it is up, and at -40'000 it is
    // down again. The home input has to agree with the machine at each place.
    for (const auto& [place, down] : {std::pair{-2000, true}, {-12'000, false}, {-40'000, true}}) {
      bench.order("0:8", to_position, 6000, place);
      EXPECT_EQ(is_home(), down);
      EXPECT_EQ(bench.machine.is_on("wiper.down"), down);
    }
  }
  MachineBench bench(vx3);
  const auto is_down = [&] { return (bench.read("15", 0x2016, 0x29) & bits({3})) != 0; };
  bench.write("15", 0x2016, 0x29, std::uint16_t{0x100});
  // It leaves its place within 400 ms. The next wait is meant to run out, as the wiper must not be
  // back for 2500 ms, and it has to arrive in the 200 ms after that.
  EXPECT_TRUE(bench.time.pass_until([&] { return !is_down(); }, 400));
  EXPECT_FALSE(bench.time.pass_until(is_down, 2500));
  EXPECT_TRUE(bench.time.pass_until(is_down, 200));
}

// What the inputs show.

TEST(MachineInputs, RestAndChangeAsEachFamilyIsWired) {
  struct Case {
    int model;
    const char* place;
    int number;
    std::uint64_t at_rest;
    const char* line;
    std::uint64_t changes;
  };
  const std::uint64_t vx4_inputs = bits({7, 14, 15});
  // Temperature and humidity are the fifth and sixth byte of the message, 23 °C and 55 %.
  const std::uint64_t climate = std::uint64_t{23 | 55 << 8} << 32;
  const std::uint64_t carriage = bits({17, 21}) | climate;  // home, ready
  // One less than bit 27 sets the 27 bits below it. These circuits are closed at rest, so an
  // opened cover or an emergency clears its bit.
  const std::uint64_t guards = (bits({27}) - 1) | bits({35});
  // 25: no parameters yet, 41: Z home, 48 and 49: the limit switches of X are closed.
  const std::uint64_t motion = bits({5, 10, 25, 41, 48, 49, 59});
  // The changes are the bits that flip, in either direction. A 0 is an expectation too: the place
  // must not show that event. For the legacy unit the emergency flips two bits, its input and 30,
  // which is the error flag.
  const Case cases[] = {
      {vx3, "10", 2, carriage, "set emergency 1", bits({21})},
      {vx3, "10", 2, carriage, "set cover 1", bits({21})},
      {vx3, "9", 1, 0, "set main_tank.3 0", bits({2})},
      {vx4, "0:1", 1, vx4_inputs, "set emergency 1", bits({13})},
      {vx4, "0:1", 1, vx4_inputs, "set cover 1", 0},
      {vx4, "0:1", 1, vx4_inputs, "set key.pause 1", bits({1})},
      {vx4, "0:1", 1, vx4_inputs, "set key.halt 1", bits({7})},
      {vx4, "0:10", 2, carriage, "set emergency 1", bits({21})},
      {vx4, "0:10", 2, carriage, "set tank.2 39", bits({2})},
      {vx4, "0:8", 2, bits({17, 21}), "set waste_full 1", bits({1})},
      {vxk_20, "0:16", 1, guards, "set emergency 1", bits({0})},
      {vxk_20, "0:16", 1, guards, "set cover 1", bits({9})},
      {vxk_20, "0:16", 1, guards, "set rear_cover 1", bits({24})},
      {vxk_20, "0:16", 2, bits({56, 63}), "set emergency 1", bits({48})},
      {vxk_20, "0:16", 4, 0x0201'0101'0101'0101, "set emergency 1", 0},
      {vxk_20, "0:10", 2, bits({16, 18, 21}) | climate, "set emergency 1", 0},
      {vxk_20, "1:2", 1, bits({7, 22}), "set key.pause 1", bits({8})},
      {vxk_20, "0:4", 1, bits({2}), "set media 0", bits({2})},
      {vxk_20, "0:4", 1, bits({2}), "set fold 1", bits({24, 25})},
      {vxk_20, "0:4", 2, 2000 | 2000 << 16, "set media 0", 0},
      {vxk_20, "0:7", 1, bits({1, 7}), "set washer.drawer_in 0", bits({7})},
      {vxk_20, "1:7", 1, bits({0, 2, 3, 4, 5}), "set emergency 1", 0},
      {vxk_20, "0:15", 1, bits({1, 2, 3}), "set emergency 1", 0},
      {vxk_20, "1:13", 1, bits({0}), "set emergency 1", 0},
      {0, "103", 1, motion | bits({22, 39}), "set cover 1", bits({10})},
      {3, "103", 1, motion | bits({21}), "set rear_cover 1", bits({7})},
      {7, "103", 1, motion | bits({21}), "set media 0", bits({5})},
      {7, "103", 1, motion | bits({21}), "set emergency 1", bits({13, 30})},
      {7, "104", 1, std::uint64_t{0xff} << 17, "set main_tank.1 0", bits({24})},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.model << ' ' << c.place << ' ' << c.line);
    // A new machine for every row, so that no row inherits a pressed key or an open cover.
    MachineBench bench(c.model);
    EXPECT_EQ(bench.heard(c.place, c.number), c.at_rest);
    bench.type(c.line);
    EXPECT_EQ(bench.heard(c.place, c.number), c.at_rest ^ c.changes);
  }
}

TEST(MachineInputs, TheSafetyRelayTakesTheTorqueLateOrAtOnce) {
  const struct {
    const char *relay, *cause;
    // How long the belt must still run after the cause. 100 ms later the torque has to be gone, so
    // the late relay acts between 900 and 1000 ms.
    int before_ms;
  } cases[] = {
      {"set quick_relay 0", "set emergency", 900},
      {"set quick_relay 1", "set emergency", 0},
      {"set quick_relay 1", "set cover", 0},
  };
  for (const auto& [model, belt, x] :
       {std::tuple{vx3, "12", "11"}, {vx4, "0:12", "0:11"}, {corvina, "0:12", "0:11"}}) {
    MachineBench bench(model);
    const auto reset = [&] {
      // The reset is an edge, so the bit is taken back for the next call. What is read afterwards
      // is the error that is left.
      bench.write(belt, 0x6040, 0, std::uint16_t{0x80});
      bench.write(belt, 0x6040, 0, std::uint16_t{0});
      return bench.read(belt, 0x603f);
    };
    for (const auto& [relay, cause, before_ms] : cases) {
      SCOPED_TRACE(testing::Message() << model << ", " << relay << ", " << cause);
      bench.type(relay);
      bench.spin(belt, 100);
      bench.time.pass(100);
      bench.type(cause + std::string(" 1"));
      bench.time.pass(before_ms);
      EXPECT_GT(bench["belt.speed"], 0);
      bench.time.pass(100);
      EXPECT_EQ(bench.read(belt, 0x603f), 0x1300);
      // X was not enabled, and losing the torque is an error only for a drive that has its power
      // on.
      EXPECT_EQ(bench.read(x, 0x603f), 0);
      bench.time.pass(200);
      EXPECT_EQ(bench["belt.speed"], 0) << "it has run out";
      // While the cause lasts the reset achieves nothing; once it is lifted, the same reset clears
      // the error.
      EXPECT_EQ(reset(), 0x1300);

      bench.type(cause + std::string(" 0"));
      EXPECT_EQ(reset(), 0);
    }
    // With the late relay an open cover leaves the belt running, well past the second in which an
    // emergency would have stopped it.
    bench.type("set quick_relay 0");
    bench.type("set cover 1");
    bench.spin(belt, 100);
    bench.time.pass(1500);
    EXPECT_GT(bench["belt.speed"], 0);
  }
}

// The web.

TEST(MachineWeb, DancersMoveByHalfTheSlackAndRollsChangeTheirSize) {
  MachineBench bench(vx4);
  const auto dancer = [&](int channel) {
    // Each channel takes 16 bits, and 65'535 stands for 500 mm, so 131.07 counts are a millimetre.
    return bench.heard<std::uint16_t>("0:1", 2, 16 * (channel - 1)) / 131.07;
  };
  bench.scale("0:12", 1, 1000);
  bench.move("0:12", 115'000, 3000);  // one turn of the roller
  // One turn of the 125 mm roller moves 125 pi mm of web. A dancer hangs in a loop and so moves by
  // half of that: about 196 mm up at the unwinder and as much down at the winder.
  EXPECT_NEAR(dancer(1), 240 - 125 * pi / 2, 0.1);
  EXPECT_NEAR(dancer(2), 240 + 125 * pi / 2, 0.1);

  for (const char* roll : {"0:14", "0:15"}) bench.scale(roll, 1, 1000);
  // 20 motor turns are half a turn of the unwinder. Its diameter falls from 300 to 299.8 mm, 299.9
  // on average, so it gives 149.95 pi mm. 30 turns are a whole turn of the winder, which grows
  // from 120 to 120.4 and takes up 120.2 pi mm.
  bench.move("0:14", 20'000, 2000);
  bench.move("0:15", -30'000, 2000);
  EXPECT_NEAR(dancer(1), 240 + (149.95 - 125) * pi / 2, 0.1);
  EXPECT_NEAR(dancer(2), 240 + (125 - 120.2) * pi / 2, 0.1);
  EXPECT_NEAR(bench["unwinder.diameter"], 299.8, 0.001);
  EXPECT_NEAR(bench["winder.diameter"], 120.4, 0.001);

  bench.type("set media 0");
  EXPECT_NEAR(dancer(1), 500, 0.01);
  bench.type("set media 1");
  EXPECT_NEAR(dancer(1), 240, 0.01);
  EXPECT_THAT(bench.machine.damage(), IsEmpty());
  // Another 155 motor turns pull about 529 mm of web. The dancer would have to rise by 265 mm but
  // has only 240, so the web tears.
  bench.move("0:12", 270'000, 3000);
  EXPECT_THAT(bench.machine.damage(), ElementsAre("the web tore at the unwinder"));
}

TEST(MachineWeb, TheInvertersOfTheVx3FollowTheirDancerSwitches) {
  MachineBench bench(vx3);
  EXPECT_EQ(bench.read("14", 0x2016, 0x29), 0b0001);
  EXPECT_EQ(bench.read("15", 0x2016, 0x29), 0b1000);
  for (const auto& [inverter, speed] : {std::pair{"14", 2000}, {"15", -2000}}) {
    bench.write(inverter, 0x6042, 0, static_cast<std::int16_t>(speed));
    bench.write(inverter, 0x6040, 0, std::uint16_t{0x800});
  }
  bench.spin("12", 400);
  // Ends at the first of two events, the belt's 1500 mm or a dancer more than 60 mm off its
  // middle. The expectation after it tells which one it was.
  EXPECT_TRUE(bench.time.pass_until([&] {
    return bench["belt"] > 1500 || std::abs(bench["unwinder.dancer"] - 250) > 60 ||
           std::abs(bench["winder.dancer"] - 250) > 60;
  }));
  EXPECT_GT(bench["belt"], 1500);
}

TEST(MachineWeb, TheUnwinderOfTheVxkFeedsItsLoopOrIsPulled) {
  MachineBench bench(corvina);
  const auto is_low = [&] { return bench.read("1:14", 0x3008, 15) != 0; };
  EXPECT_EQ(bench.read("1:14", 0x3007, 1), 1) << "the sensor is no limit switch";
  bench.spin("1:14", 50);
  EXPECT_TRUE(bench.time.pass_until(is_low, 3000));
  // The sensor switches at 255 on the way down and at 245 on the way back, so 10 mm of hysteresis
  // keep it from chattering.
  EXPECT_NEAR(bench["unwinder.dancer"], 255, 1);
  bench.spin("1:14", -50);
  EXPECT_TRUE(bench.time.pass_until([&] { return !is_low(); }, 3000));
  EXPECT_NEAR(bench["unwinder.dancer"], 245, 1);

  bench.spin("1:14", 0);
  bench.time.pass(200);
  // In torque mode the motor only holds against the web, and it is the belt that pulls the roll
  // round.
  bench.enable("1:14", 4);
  bench.write("1:14", 0x6071, 0, std::int16_t{32});
  bench.spin("0:12", 2000);
  bench.time.pass(5000);
  // 2000 / 63 are the turns per minute of the belt's roller, 393 mm across. Divided by the roll's
  // diameter that gives the turns of the roll, and its motor makes ten for each of them.
  EXPECT_NEAR(bench.read("1:14", 0x606c), 2000.0 / 63 * 393 / bench["unwinder.diameter"] * 10, 1);
  EXPECT_NEAR(bench["unwinder.dancer"], 245, 5);
  bench.spin("0:12", 0);
  bench.time.pass(500);
  EXPECT_EQ(bench.read("1:14", 0x606c), 0);
  bench.type("set media 0");
  // With no web to hold it back, the same torque sets the roll turning.
  EXPECT_GT(bench.read("1:14", 0x606c), 0);

  bench.type("set media 1");
  bench.write("1:14", 0x6040, 0, std::uint16_t{0});
  bench.spin("0:12", 2000);
  bench.time.pass(500);
  // The motor has no power now, so the roll cannot move until the belt has used up the slack and
  // pulls at it.
  EXPECT_EQ(bench.read("1:14", 0x606c), 0) << "the web still hangs loosely";
  bench.time.pass(5000);
  EXPECT_GT(bench.read("1:14", 0x606c), 0) << "without power";
  EXPECT_THAT(bench.machine.damage(), IsEmpty());
}

TEST(MachineWeb, VariantsMeasureTheirDancersAndRolls) {
  struct Case {
    int model;
    Variant variant;
    const char* drive;
    double gear;
    const char* roll;
    const char* loop;
    double raw_when_tight;
  };
  for (const Case& c : {
           Case{vx4, Variant::big_roll, "1:14", 45, "unwinder", "unwinder", 9500},
           Case{vx4, Variant::big_roll, "1:15", 45, "winder", "winder", 9200},
           Case{vx4, Variant::dual_unwinder, "1:14", 45, "unwinder", "unwinder", 9500},
           Case{vxk_20, Variant::external_rolls, "4:0:1", 28, "external_unwinder", "external_unwinder", 9800},
           Case{vxk_20, Variant::external_rolls, "5:0:1", 28, "external_winder", "external_winder", 9800},
       }) {
    SCOPED_TRACE(c.drive);
    MachineBench bench(c.model, c.variant);
    const double diameter = bench[std::string(c.roll) + ".diameter"];
    // The diameter sensor looks at the roll from a distance: the larger the roll, the smaller the
    // reading. 7876 counts are 1024 mm, and a roll of no size would be 1098 mm away.
    EXPECT_NEAR(1098 - bench.read(c.drive, 0x304f, 5) * 1024.0 / 7876, diameter, 0.2);
    bench.scale(c.drive, 1, 1000);
    // At 1000 counts a motor turn, 100 times the gear is a tenth of a turn of the roll. That frees
    // pi / 10 of its diameter in web, and the dancer moves by half of it, pi / 20.
    bench.move(c.drive, static_cast<std::int32_t>(100 * c.gear), 1000);
    EXPECT_NEAR(500 - 500 * bench.read(c.drive, 0x304f, 1) / c.raw_when_tight, 240 + diameter * pi / 20, 0.1);
  }
}

TEST(MachineWeb, OnlyTheThreadedRollMovesTheWebAndTheFeederHandsItOn) {
  const auto tenth_of_a_turn = [](MachineBench& bench, const char* drive, int gear) {
    bench.scale(drive, 1, 1000);
    // Moves are absolute, so the present position is read first and the tenth of a turn is taken
    // from there.
    bench.move(drive, bench.read(drive, 0x6064) - 100 * gear, 1000);
  };
  {
    MachineBench bench(vx4, Variant::big_roll);
    tenth_of_a_turn(bench, "1:16", 30);
    // What the 125 mm feeder draws from the loop before it appears in the loop behind it, so one
    // dancer rises as far as the other sinks.
    EXPECT_NEAR(bench["feeder.dancer"], 240 - 125 * pi / 20, 0.1);
    EXPECT_NEAR(bench["winder.dancer"], 240 + 125 * pi / 20, 0.1);
  }
  {
    MachineBench bench(vx4, Variant::front_winder);
    // Two motors turn, but the dancer shows the tenth of a turn of a single 120 mm roll: the roll
    // without the web adds nothing.
    tenth_of_a_turn(bench, "0:15", 30);
    tenth_of_a_turn(bench, "1:16", 30);
    EXPECT_NEAR(bench["winder.dancer"], 240 - 120 * pi / 20, 0.1);
  }
  MachineBench bench(vx4, Variant::dual_unwinder);
  // The input reads 1 while the first unwinder is chosen and 0 for the second. Until the key is
  // turned, the second roll may turn without moving the dancer.
  EXPECT_EQ(bench.read("1:14", 0x304f, 53), 1);
  tenth_of_a_turn(bench, "1:15", 45);
  EXPECT_EQ(bench["unwinder.dancer"], 240);
  bench.type("set key.second_unwinder 1");
  EXPECT_EQ(bench.read("1:14", 0x304f, 53), 0);
  tenth_of_a_turn(bench, "1:15", 45);
  EXPECT_NEAR(bench["unwinder.dancer"], 240 - 300 * pi / 20, 0.1);
}

// Air and ink.

// The outputs of the pressure board, and its set point for 35 mbar.
constexpr int purge = 25, vent = 26, suck = 27, pressure_tank = 28, vacuum_tank = 29, air_pump = 30;
constexpr std::uint64_t target = 1101;

TEST(MachineInk, ThePumpFillsTheTanksFromWhichTheMeniscusIsMade) {
  MachineBench bench(vx3);
  const auto sensor = [&](int channel) { return bench.heard<std::uint16_t>("9", 3, 16 * (channel - 3)); };
  const auto outputs = [&](std::uint64_t word, int ms) {
    // The set point shares the word with the outputs, so it goes out with every command and cannot
    // be lost by switching a valve.
    bench.send("9", 1, word | target);
    bench.time.pass(ms);
  };
  outputs(bits({suck}), 1000);
  // 8272 is the reading at ambient pressure. The valve is open, but with an empty vacuum tank it
  // has no effect.
  EXPECT_EQ(sensor(6), 8272) << "without a vacuum";
  outputs(bits({air_pump, vacuum_tank}), 6960);
  EXPECT_NEAR(sensor(5), 598, 1);
  outputs(bits({air_pump, pressure_tank}), 7845);
  EXPECT_NEAR(sensor(4), 3170, 3);
  // The pump serves one tank at a time. In the 7.8 s that it spent on the pressure, the vacuum
  // leaked by about 1 a second.
  EXPECT_NEAR(bench["vacuum"], 689 - 7.8, 0.5);

  outputs(bits({suck}), 500);
  // After 500 ms the meniscus is at 1 - 1/e of its final value, so 500 ms is the time constant.
  // That final value, 34.3, is 98 % of the 35 mbar asked for, and the sensor below uses the same
  // 0.98.
  EXPECT_NEAR(bench["meniscus.8"], 34.3 * (1 - std::exp(-1)), 0.3);
  outputs(bits({suck}), 4500);
  EXPECT_NEAR(sensor(6), 8272 - 0.98 * (8272 - 6007), 2);
  outputs(bits({purge}), 5000);
  EXPECT_NEAR(sensor(6), 14745, 1);
  outputs(bits({vent}), 5000);
  EXPECT_NEAR(sensor(6), 8272, 1);

  bench.type("set air 0");
  const double before = bench["vacuum"];
  outputs(bits({air_pump, vacuum_tank}), 1000);
  EXPECT_LT(bench["vacuum"], before);
}

TEST(MachineInk, CorvinaHasTheWorksAirAndASecondCarriageThatIsMirrored) {
  MachineBench bench(corvina);
  const auto levels = [&](const char* carriage) { return bench.heard<std::uint16_t>(carriage, 2); };
  EXPECT_EQ(bench["pressure"], 6000);
  // Valve A of ink 1 on both carriages.
  bench.send("0:10", 2, 0x0001);
  bench.send("1:10", 2, 0x0800);
  bench.send("1:9", 1, bits({purge}));
  // The purge empties both tanks alike, and the low level must appear between 3900 and 4100 ms.
  bench.time.pass(3900);
  EXPECT_EQ(levels("0:10"), 0);
  bench.time.pass(200);
  EXPECT_EQ(levels("0:10"), 0x0001);
  // Every tank has two bits, low and then full. Ink 1 has the lowest pair on the first carriage
  // and the highest on the second, so low is 0x0001 here and 0x4000 there.
  EXPECT_EQ(levels("1:10"), 0x4000);

  bench.send("1:9", 1, 0);
  // Refills the second carriage alone. Its tank goes from low to neither bit within 10 s and to
  // full, 0x8000, soon after, and the damage appears with it. The first carriage stays low
  // throughout.
  bench.send("1:8", 2, 16);
  bench.time.pass(10'000);
  EXPECT_EQ(levels("1:10"), 0);
  EXPECT_THAT(bench.machine.damage(), IsEmpty());
  bench.time.pass(300);
  EXPECT_EQ(levels("0:10"), 0x0001);
  EXPECT_EQ(levels("1:10"), 0x8000);
  EXPECT_THAT(bench.machine.damage(), ElementsAre("tank.9 ran full"));

  bench.type("set main_tank.1 0");
  bench.send("1:9", 2, 16);
  bench.time.pass(1000);
  // The pump runs, but the main tank is empty, so the low level does not go away.
  EXPECT_EQ(levels("0:10"), 0x0001);
  bench.type("set air 0");
  EXPECT_EQ(bench.heard<std::uint16_t>("1:9", 3, 16), 185);
}

TEST(MachineInk, DripsWithoutVacuumAndMustNotFlowInAnEmergency) {
  constexpr std::uint64_t inletOfInk1 = 1;
  MachineBench bench(corvina);
  bench.send("0:10", 2, inletOfInk1);
  // Ink may flow in without a vacuum for 15 s and nothing happens; 21 s at a stretch are too long
  // and the heads drip.
  bench.time.pass(15'000);
  bench.send("0:10", 2, 0);
  bench.time.pass(10'000);
  EXPECT_THAT(bench.machine.damage(), IsEmpty()) << "a cleaning ends so too";
  bench.send("0:10", 2, inletOfInk1);
  bench.time.pass(21'000);
  EXPECT_THAT(bench.machine.damage(), ElementsAre("tank.1 dripped from the heads"));

  bench.send("1:9", 1, bits({purge}));
  bench.time.pass(500);
  bench.type("set emergency 1");
  bench.time.pass(500);
  // Half a second after the emergency the flow is still forgiven, and the only damage is the
  // dripping from before. At 1100 ms it is not, so a controller has to close its valves between
  // the two.
  EXPECT_THAT(bench.machine.damage(), SizeIs(1));
  bench.time.pass(600);
  EXPECT_THAT(bench.machine.damage(), Contains("tank.1 was emptied in an emergency"));
}

// Cylinders and heat.

TEST(MachineUnits, SensorsFollowTheirCylindersAndContactors) {
  struct Case {
    int model;
    const char* place;
    std::uint64_t outputs, changes;
    int ms;
  };
  for (const Case& c : {
           Case{corvina, "0:7", bits({0}), bits({4}), 1000},
           Case{corvina, "0:7", bits({1, 4}), bits({0, 1, 5}), 300},
           Case{corvina, "1:7", bits({0}), bits({0, 1}), 1000},
           Case{corvina, "0:16", bits({1, 2, 3, 5}), bits({32, 33, 34, 37}), 5},
           Case{0, "103", bits({4, 5}), bits({21, 22, 39}), 1000},
           Case{0, "103", bits({5}), 0, 2000},
           Case{3, "103", bits({13}), bits({12}), 1000},
       }) {
    SCOPED_TRACE(testing::Message() << c.place << ' ' << c.outputs);
    MachineBench bench(c.model);
    const std::uint64_t before = bench.heard(c.place, 1);
    bench.send(c.place, 1, c.outputs);
    // Nothing may change up to 10 ms before the given time, and everything must have changed 30 ms
    // after it. The row that changes nothing shows that output 5 without 4 moves no cylinder.
    bench.time.pass(c.ms - 10);
    EXPECT_EQ(bench.heard(c.place, 1), before);
    bench.time.pass(40);
    EXPECT_EQ(bench.heard(c.place, 1), before ^ c.changes);
  }
}

TEST(MachineUnits, ABeltMustNotRunBackAgainstTheRaisedWasher) {
  constexpr const char *washer = "0:7", *belt = "0:12";
  constexpr int mm = 3158;  // counts of the belt's encoder
  MachineBench bench(vxk_20);
  bench.scale(belt, 1, 32'768);
  // Goes back first, while the washer is still down, to have room for the way forward. Raising it
  // takes about a second.
  bench.move(belt, -50 * mm, 2000);
  bench.send(washer, 1, bits({0}));
  bench.time.pass(1050);
  bench.move(belt, 0, 2000);
  // The way back counts from the furthest place that the belt has reached, here 0, and not from
  // -50 mm, where the washer was raised. 4 mm are borne and 6 mm are not.
  bench.move(belt, -4 * mm, 2000);
  EXPECT_THAT(bench.machine.damage(), IsEmpty()) << "the brushes bend as far as that";
  bench.move(belt, -6 * mm, 2000);
  EXPECT_THAT(bench.machine.damage(), ElementsAre("the belt ran back against the washer"));
}

TEST(MachineUnits, HeatersApproachTheirSetPoints) {
  // A time constant of 20 s, so after 5 s about 22 % of the way is done.
  const double share = 1 - std::exp(-0.25);  // after 5 s
  {
    MachineBench bench(vx3, Variant::uv_heaters);
    EXPECT_EQ(bench.read("14", 0x2016, 0x2b), 2300);
    bench.write("14", 0x2016, 0x3e, std::int16_t{10'000});
    bench.send("84", 2, 430);
    bench.time.pass(5000);
    // Hundredths of a degree: full power leads from 23 towards 80 °C, and after 5 s the heater is
    // at about 35.6. The ink heaters count in tenths, so 430 is 43 °C.
    EXPECT_NEAR(bench.read("14", 0x2016, 0x2b), 2300 + 5700 * share, 2);
    EXPECT_NEAR(bench.heard<std::uint16_t>("84", 2), 230 + 200 * share, 1);
    EXPECT_EQ(bench["ink_heater.5"], 23);
  }
  MachineBench bench(vxk_20);
  // Bit 32 switches the heater on. The other unit gets the same set point without that bit and
  // stays at 23 °C.
  bench.send("0:15", 2, 630 | bits({32}));
  bench.send("1:7", 2, 630);
  bench.time.pass(5000);
  EXPECT_NEAR(bench.heard<std::int16_t>("0:15", 2), 230 + 400 * share, 1);
  EXPECT_EQ(bench.heard("0:15", 3), bits({32}));
  EXPECT_EQ(bench.heard<std::int16_t>("1:7", 2), 230) << "it does not run";
}

// The legacy family.

struct LegacyBench : MachineBench {
  using MachineBench::MachineBench;

  /// Values of one byte, by their offsets.
  void give_parameters(const char* unit, std::initializer_list<std::pair<std::size_t, std::uint8_t>> values) {
    // Starts from zeros at each call, so parameters given earlier and not repeated are set back to
    // zero.
    sim::Bytes block(100);
    for (const auto& [offset, value] : values) block[offset] = value;
    EXPECT_EQ(machine.device(unit).write(0x2500, 0, block), sim::Abort::none);
  }
  void run(int command_bit, int status_bit) {
    send("103", 1, bits({command_bit}));
    // The unit has these 50 ms to show the motion, since the wait below only looks for the status
    // bit to be gone.
    time.pass(50);
    send("103", 1, 0);
    EXPECT_TRUE(time.pass_until([&] { return (heard("103", 1) & bits({status_bit})) == 0; }));
  }
};

TEST(LegacyMachine, HomesAndFeedsInTheCataloguesCounts) {
  LegacyBench bench(7);
  bench.give_parameters("103", {{49, 200}, {51, 100}, {65, 50}, {67, 50}});
  bench.run(0, 18);
  bench.run(29, 27);
  // 36'000 units of x at 3600 an inch are 10 inches, or 254 mm. The upper half is the belt's
  // target, 32'570 counts or one inch.
  bench.send("103", 2, 36'000 | std::uint64_t{32'570} << 32);
  bench.run(27, 29);
  bench.run(24, 28);
  EXPECT_EQ(bench["z"], 0);
  EXPECT_NEAR(bench["x"], 254, 0.001);
  EXPECT_NEAR(bench["belt"], 25.4, 0.001);
  EXPECT_THAT(bench.machine.damage(), IsEmpty());

  bench.type("set fold 1");
  bench.send("103", 2, 0);
  bench.run(27, 29);
  EXPECT_EQ(bench.heard<std::uint16_t>("103", 4), 38);
  // The fold stops x before it sets off, so it is still where the last move left it.
  EXPECT_NEAR(bench["x"], 254, 0.1);
}

TEST(LegacyMachine, ModelsDifferInWiperAndInkUnit) {
  for (const auto& [model, kind, wiper_bit] : {std::tuple{2, 10, 59}, {3, 0, 55}, {5, 0, 59}}) {
    LegacyBench bench(model);
    // Byte 23 is the low byte of the word at 22, which holds the kind of the ink unit.
    EXPECT_EQ(bench.machine.device("104").read(0x2510, 0).value.at(23), kind);
    bench.run(38, 27);
    // Exactly one of the three end positions may show. Model 3 has a wiper that does not end down,
    // which is bit 55 instead of 59.
    EXPECT_EQ(bench.heard("103", 1) & bits({55, 56, 59}), bits({wiper_bit}));
  }
}

TEST(LegacyMachine, ItsMovingRollStopsShortOfTheSwitches) {
  LegacyBench bench(3);
  // Move and swing together, held for 8 s. The roll has to turn round by itself beyond 400 and
  // below -20 without touching a limit switch, which would be listed as damage.
  bench.send("103", 1, bits({43, 54}));
  double highest = 0, lowest = 0;
  for (int i = 0; i < 80; ++i) {
    bench.time.pass(100);
    highest = std::max(highest, bench["moving_roll"]);
    lowest = std::min(lowest, bench["moving_roll"]);
  }
  EXPECT_GT(highest, 400);
  EXPECT_LT(lowest, -20);
  EXPECT_THAT(bench.machine.damage(), IsEmpty());
}

TEST(LegacyMachine, EachInkHasItsOwnAirAndIsPumpedByTheUnit) {
  LegacyBench bench(0);
  // Ink 1 is the top byte and ink 8 the lowest one.
  const auto pressure = [&](int ink) { return bench.heard<std::int8_t>("104", 2, 8 * (8 - ink)); };
  EXPECT_EQ(bench.heard<std::uint16_t>("104", 3), 53 | 128 << 8) << "23 °C, 55 %";
  bench.give_parameters("104", {{62, 35}});
  bench.send("104", 1, bits({47, /* ink 2 is purged */ 6, 54}));
  bench.time.pass(5000);
  EXPECT_EQ(pressure(1), 34);
  // A vacuum counts as positive here, so the pressure that purges ink 2 is negative. Ink 3 was
  // told nothing and stays at 0.
  EXPECT_EQ(pressure(2), -100);
  EXPECT_EQ(pressure(3), 0);
  EXPECT_EQ(bench.heard("104", 1) >> 48, bits({6}));

  bench.send("104", 1, 0);
  // The pump bits count down from 23 for ink 1, so 22 is ink 2.
  bench.send("104", 2, bits({22}));
  bench.time.pass(5000);
  EXPECT_NEAR(bench["tank.2"], 45, 0.2);
}

}  // namespace
