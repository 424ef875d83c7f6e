/*
 * Runs the IOB184 driver against a simulated pressure board and checks what passes between them.
 * Settings and wires meant for the start are handed over before Start(); afterwards the tests look
 * at the board, the log and the driver's answers. Written(*board) gives the writes since its last
 * call as index:subindex/size=value, with the index in hex, so a call whose result is dropped
 * clears the earlier ones.
 */
#include "drivers/boards/iob184.h"

#include <gmock/gmock.h>

#include "drivers/objects.h"
#include "simulation/devices/boards/pressure_board.h"
#include "support/rig.h"

using testing::ElementsAre;

namespace {

struct Iob184 : testing::Test, Rig {
  std::vector<std::int64_t> Ask(std::string_view name, TWFvalues arguments = {}) {
    TWFanswer answer;
    driver->GetInfo(name, arguments, answer);
    std::vector<std::int64_t> numbers;
    for (std::size_t i = 0; i < answer.size(); ++i) numbers.push_back(answer.Integer(i).value());
    return numbers;
  }

  static constexpr const char* address = "ixxat_can:9";
  // The Rig base exists before these members, so Attach and Add can be used here. The board is
  // declared ahead of the driver and so joins the bus first.
  std::shared_ptr<sim::PressureBoard> board = Attach(address, std::make_shared<sim::PressureBoard>(9));
  std::shared_ptr<IOB184> driver = Add(IOB184::Create("PMU+ISS", 9, address));
};

}  // namespace

TEST_F(Iob184, WritesTheThresholdsThatWereGiven) {
  // Inputs 1 and 5 have a place: 10 * 1 + 1 = 11 goes to subindex 16 and 51 to subindex 35. Inputs
  // 0 and 6 have none and leave one "no place" line each.
  for (const int input : {0, 1, 5, 6}) driver->SetConfig("AI Threshold", {input, 10 * input + 1});
  driver->SetConfig("PWM Timeout", {25});
  ASSERT_TRUE(Start());
  EXPECT_THAT(Written(*board), testing::EndsWith("1802:2/1=255 1802:3/2=500 1802:5/2=0 "
                                                 "2011:36/1=10 2011:37/1=25 2011:16/2=11 2011:35/2=51"));
  EXPECT_EQ(app.logged("no place").size(), 2u);
  EXPECT_THAT(Ask("HighPrecisionSensor"), ElementsAre(1));
}

TEST_F(Iob184, FollowsItsWires) {
  TWFflag trap, airPump = 1;
  std::array<plat::Shared<std::uint16_t>, 7> inputs;
  plat::Shared<std::uint16_t> setPoint = 3000, pump = 0x1FE;
  driver->BindDigitalIn(19, trap);
  driver->BindDigitalOut(7, airPump);
  driver->BindDigitalOut(9, airPump);
  driver->BindAnalogInRange(1, 1, inputs);
  driver->BindAnalogOut(1, setPoint);
  driver->BindAnalogOut(9, pump);
  driver->BindAnalogOut(10, pump);
  EXPECT_EQ(app.logged("no place").size(), 3u);
  board->set_input(19, true);
  for (int channel = 1; channel <= 6; ++channel) board->set_analog_input(channel, 100 * channel);
  ASSERT_TRUE(Start());
  RunFor(100);
  EXPECT_TRUE(trap && board->output(7));
  for (int i = 0; i < 6; ++i) EXPECT_EQ(inputs[i], 100 * (i + 1));
  EXPECT_EQ(board->set_point(), 3000);
  // The variable holds 0x1FE, and its low byte alone reaches the PWM output.
  EXPECT_EQ(board->pwm(8), 0xFE);
  EXPECT_EQ(IoValue(*driver, "Degasser Trap") + IoValue(*driver, "Air Pump"), 2);
  EXPECT_EQ(IoValue(*driver, "Neg.Tank"), 500);
}

TEST_F(Iob184, KeepsACalibrationInItsEeprom) {
  ASSERT_TRUE(Start());
  EXPECT_THAT(Ask("CalibrationData"), ElementsAre(0)) << "erased";
  EXPECT_TRUE(driver->SetConfig("CalibrationData", {1400, -20}));
  // Slot 2 holds the complement of the first value, by which a half-written record can be told
  // from a whole one.
  EXPECT_EQ(board->eeprom(0, 2), ~1400u);
  EXPECT_THAT(Ask("CalibrationData"), ElementsAre(1, 1400, -20));

  board->refuse(0x2075, 2);
  Written(*board);
  EXPECT_FALSE(driver->SetConfig("CalibrationData", {5, 6}));
  // 4294967290 is ~5 in 32 bits, the check on the first value, not the 6. The refusal ends the
  // sequence there, so the new 5 stands beside the old check and the record counts as damaged
  // until ForceReadEPROM brings back the stored one.
  EXPECT_EQ(Written(*board), "2075:1/4=5 2075:2/4=4294967290");
  EXPECT_THAT(app.logged("par error"), ElementsAre("IOB184 sendSDO par error. bank:1,slot:2"));
  board->refuse(0x2075, 2, false);
  EXPECT_THAT(Ask("CalibrationData"), ElementsAre(0)) << "damaged";
  EXPECT_TRUE(driver->SetConfig("ForceReadEPROM", {0}));
  EXPECT_THAT(Ask("CalibrationData"), ElementsAre(1, 1400, -20));
}

TEST_F(Iob184, ReadsAndWritesSlots) {
  board->set_eeprom_status(3);
  ASSERT_TRUE(Start());
  // The 77 given under 5 turns up in bank 1, but the EEPROM has it only after WriteEPROM {1}.
  EXPECT_TRUE(driver->SetConfig("WriteData", {5, 10, 77}));
  EXPECT_FALSE(driver->SetConfig("WriteData", {1, 11, 2})) << "that is the bank's command";
  EXPECT_NE(board->eeprom(1, 10), 77u);
  EXPECT_TRUE(driver->SetConfig("WriteEPROM", {1}));
  EXPECT_EQ(board->eeprom(1, 10), 77u);
  EXPECT_THAT(Ask("ReadData", {1, 10}), ElementsAre(77));
  EXPECT_THAT(Ask("ReadFStatus"), ElementsAre(3));

  board->refuse(0x2076, 10);
  board->refuse(0x207F, 0);
  EXPECT_THAT(Ask("ReadData", {1, 10}), ElementsAre(-1));
  EXPECT_THAT(Ask("ReadFStatus"), ElementsAre(-1));
}

TEST_F(Iob184, AnOldBoardIsNotAskedForItsEeprom) {
  board->set_version("0106");
  board->set_hardware("01");
  ASSERT_TRUE(Start());
  EXPECT_EQ(driver->version.get(), "IOB184-01 V0106");
  EXPECT_THAT(Ask("HighPrecisionSensor"), ElementsAre(0));
  EXPECT_THAT(Ask("ReadData", {0, 1}), ElementsAre(-1));
  EXPECT_THAT(Ask("ReadFStatus"), ElementsAre(-1));
  EXPECT_THAT(Ask("CalibrationData"), ElementsAre(0));
  EXPECT_FALSE(driver->SetConfig("CalibrationData", {1, 2}));
  // What an old board lacks is answered with 0 or -1 and must not be raised as an error in a later
  // cycle either.
  Step();
  EXPECT_THAT(Errors(), ElementsAre());
}
