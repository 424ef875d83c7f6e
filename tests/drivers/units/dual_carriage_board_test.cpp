/*
 * Checks how two carriage boards appear as one device, with the second board mounted as a mirror
 * image of the first. Inputs are set on the simulated boards and read from bound variables, and
 * outputs go the other way, each after the rig has run long enough to carry them over. Variables
 * are bound before the start.
 */
#include <gtest/gtest.h>

#include "drivers/units/unit_devices.h"

namespace {

// Rig has to precede CarriageDevices among the bases, because the latter is constructed with a
// reference to it.
struct DualCarriage : testing::Test, Rig, CarriageDevices {
  DualCarriage() : CarriageDevices(static_cast<Rig&>(*this)) {}
};

constexpr int channels = 16, settleMs = 10;

}  // namespace

TEST_F(DualCarriage, MirrorsTheLevelsOfTheSecondCarriage) {
  std::array<std::array<TWFflag, channels>, 2> levels;
  for (int i = 0; i < 2; ++i) carriages->BindModuleInRange(i + 1, 1, 1, levels[i]);
  ASSERT_TRUE(Start());
  for (int bit = 0; bit < channels; ++bit) {
    for (const auto& board : boards) board->set_input(bit + 1, true);
    RunFor(settleMs);
    // Pairs are reversed while the place within a pair stays: bit 0 goes to 14, and bit 5 to 2 *
    // (7 - 2) + 1 = 11.
    const int mirrored = 2 * (7 - bit / 2) + bit % 2;  // the other ink, the same sensor
    for (int other = 0; other < channels; ++other) {
      EXPECT_EQ(levels[0][other] != 0, other == bit);
      EXPECT_EQ(levels[1][other] != 0, other == mirrored) << bit;
    }
    // Cleared again so that just one input is on in each round.
    for (const auto& board : boards) board->set_input(bit + 1, false);
  }
}

TEST_F(DualCarriage, MirrorsTheValvesOfTheSecondCarriage) {
  std::array<TWFflag, channels> valves{};
  carriages->BindDigitalOutRange(1, 1, valves);
  ASSERT_TRUE(Start());
  // The word asked for and the one the second board gets. Valves are mirrored differently from
  // levels: bit 0 goes to 11 and bit 4 to 15.
  constexpr std::array<int, 2> words[] = {
      {0x0001, 0x0800}, {0x0010, 0x8000}, {0x00FF, 0xFF00}, {0x0F0F, 0x0F0F}, {0x2400, 0x0042}};
  for (const auto& word : words) {
    for (int bit = 0; bit < channels; ++bit) valves[bit] = word[0] >> bit & 1;
    RunFor(settleMs);
    for (int i = 0; i < 2; ++i) {
      int sent = 0;
      for (int bit = 0; bit < channels; ++bit) sent |= boards[i]->output(bit + 1) << bit;
      EXPECT_EQ(sent, word[i]);
    }
  }
}

TEST_F(DualCarriage, AveragesTheClimateAndBindsEachCarriagesTraps) {
  plat::Shared<std::uint16_t> temperature, humidity, beyond = 7;
  carriages->BindAnalogIn(1, temperature);
  carriages->BindAnalogIn(2, humidity);
  carriages->BindAnalogIn(3, beyond);
  boards[0]->set_environment(30, 40);
  boards[1]->set_environment(33, 60);
  boards[0]->set_input(17, true);
  boards[1]->set_input(19, true);
  ASSERT_TRUE(Start());
  RunFor(2000);
  // The mean of 30 and 33 is 31.5, and the fraction is dropped.
  EXPECT_EQ(temperature, 31);
  EXPECT_EQ(humidity, 50);
  // The third channel is left alone, so the variable keeps its first value.
  EXPECT_EQ(beyond, 7);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Plotter.carriage.vacuumTrap[i] != 0, i == 0);
    EXPECT_EQ(Plotter.carriage.degasserTrap[i] != 0, i == 1);
  }
}
