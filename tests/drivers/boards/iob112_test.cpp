/*
 * Checks the driver of a modular I/O board against a simulated board at the same bus address. A
 * text lists the modules by place, signals are bound by module and channel, and values then travel
 * both ways while the rig runs its cycles. Bindings and settings without a matching place are
 * logged and skipped. The last test covers the time the driver grants the modules at the start.
 */
#include "drivers/boards/iob112.h"

#include <gmock/gmock.h>

#include "drivers/objects.h"
#include "simulation/devices/boards/io_board.h"
#include "support/rig.h"

using testing::ElementsAre;

namespace {

using enum sim::IoBoard::Module;

struct Iob112 : testing::Test, Rig {
  std::shared_ptr<IOB112> AddDriver(std::string_view modules) {
    return Add(IOB112::Create("IO Module", 1, address, modules));
  }

  static constexpr const char* address = "ixxat_can:1";
  // Places count from 1: digital inputs at 1, analog at 2, the mixed module at 5 and digital
  // outputs at 8.
  std::shared_ptr<sim::IoBoard> board = Attach(
      address, std::make_shared<sim::IoBoard>(
                   1, std::vector{digital_inputs, analog, none, none, mixed, none, none, digital_outputs}));
};

}  // namespace

TEST_F(Iob112, ReadsItsListOfModules) {
  // Each row gives the list, the code expected at each of the eight places and the number of
  // groups shown. 106 becomes 1, 105 becomes 2, 107 becomes 3 and 131 becomes 4. The unknown 999
  // and the places 0 and 9 are passed over, and so is an entry with a blank before it.
  const struct {
    const char* list;
    std::array<std::uint8_t, 8> codes;
    int titles;
  } cases[] = {
      {"1:106,2:131,3:105", {1, 4, 2}, 3},
      {"8:107;2:999;9:105;0:105;1:131", {4, 0, 0, 0, 0, 0, 0, 3}, 2},
      {"1:106, 2:131", {1}, 1},
      {"", {}, 0},
  };
  for (const auto& row : cases) {
    const auto driver = AddDriver(row.list);
    EXPECT_EQ(driver->device->boardCode, row.codes) << row.list;
    EXPECT_EQ(driver->GetIoList().groups, row.titles) << row.list;
  }
  EXPECT_EQ(AddDriver("4:131")->GetIoList().rows[0].name, "Analog in/out IOB131:4");
}

TEST_F(Iob112, BindsByModuleAndChannel) {
  const auto driver = AddDriver("1:106,2:131,5:107,8:105");
  TWFflag key, mixedIn, on = 1;
  plat::Shared<std::int16_t> dancer, mixedLevel, power = -5;
  driver->BindDigitalInNamed(1, 16, key, "Key");
  driver->BindDigitalIn(5, 2, mixedIn);
  driver->BindDigitalOut(8, 9, on);
  driver->BindDigitalOut(5, 1, on);
  driver->BindAnalogIn(2, 4, dancer);
  driver->BindAnalogIn(5, 1, mixedLevel);
  driver->BindAnalogOut(2, 3, power);
  driver->BindAnalogOut(5, 2, power);
  // All bindings so far fit. The next four do not: a digital input on the analog module, channel
  // 17 of 16, place 9 of 8, and a third input on the mixed module.
  EXPECT_THAT(app.logged("no place"), ElementsAre());
  driver->BindDigitalIn(2, 1, key);
  driver->BindDigitalIn(1, 17, key);
  driver->BindDigitalOut(9, 1, on);
  driver->BindAnalogIn(5, 3, dancer);
  EXPECT_EQ(app.logged("no place").size(), 4u);

  board->set_input(1, 16, true);
  board->set_input(5, 2, true);
  board->set_analog_input(2, 4, 900);
  board->set_analog_input(5, 1, 800);
  ASSERT_TRUE(Start());
  // A few cycles let the inputs reach the bound variables and the outputs reach the board.
  Step(3);
  EXPECT_TRUE(key && mixedIn && board->output(8, 9) && board->output(5, 1));
  EXPECT_THAT(
      (std::array{dancer.load(), mixedLevel.load(), board->analog_output(2, 3), board->analog_output(5, 2)}),
      ElementsAre(900, 800, -5, -5));
  // A signal bound without a name is found by its kind, module and channel.
  EXPECT_EQ(IoValue(*driver, "Key") + IoValue(*driver, "D.OUT:8:9"), 2);
  EXPECT_EQ(IoValue(*driver, "A.IN:2:4"), 900);
}

TEST_F(Iob112, WritesTheSettingsOfTheModulesThatTheBoardHas) {
  // The list leaves out places 5 and 8 and names another module at 2, yet the settings follow what
  // the board itself has.
  const auto driver = AddDriver("1:106,2:105");
  driver->SetConfig("AI Threshold", {0, 2, 300});
  driver->SetConfig("AI Inhibit Time", {2, 1});
  driver->SetConfig("D Refresh", {8, 20});
  driver->SetConfig("DO Keep Last On Error", {8, 1});
  // Channel 16 is bit 15, so 32768 is written below. The line before it clears bit 0 for channel
  // 1, which leaves 65534 of the 16 bits.
  driver->SetConfig("DO Set Value On Error", {8, 16, 1});
  // This channel and the place in the next line do not exist, which accounts for the two log
  // entries.
  driver->SetConfig("AI Threshold", {2, 5, 1});
  driver->SetConfig("AI Filter", {9, 1});
  ASSERT_TRUE(Start());
  EXPECT_EQ(Written(*board),
            "2021:3/1=10 2021:4/1=5 "
            "2042:9/1=10 2042:10/1=8 2042:12/1=1 2042:13/1=0 2042:14/1=44 2042:15/1=0 2042:16/1=0 "
            "2015:15/1=0 2015:16/2=0 2015:17/2=300 2038:3/1=20 2038:4/2=65534 2038:5/2=32768");
  EXPECT_EQ(app.logged("no place").size(), 2u);
}

TEST_F(Iob112, WaitsTenSecondsInAllForItsModules) {
  std::int64_t readyAt = 0;
  // Until readyAt the board answers this object with FE. The variable is read anew on each
  // request, so the assignments further down move the moment.
  board->on_read(0x2000, 1, [&](sim::Bytes code) { return Now() < readyAt ? sim::Bytes{0xFE} : code; });
  readyAt = 6000;
  AddDriver("1:106");
  EXPECT_TRUE(Start());
  Stop();

  RunFor(3000);
  const std::int64_t begin = Now();
  readyAt = begin + 6000;
  // The first wait takes 6 s of the 10, and this module never gets ready. The start has to give up
  // after 10 s in all, not 10 s after the first wait.
  board->set_ready(2, false);
  AddDriver("1:106");
  EXPECT_FALSE(Start());
  EXPECT_NEAR(Now() - begin, 10'000, 300);
  EXPECT_THAT(Errors(), ElementsAre("428"));
}
