#include "simulation/devices/drive.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/clock.h"

namespace {

constexpr std::uint16_t fault = 0x08, target_reached = 0x400, bit_12 = 0x1000, error = 0x2000,
                        referenced = 0x8000;

/// A drive on the test's clock and the little of a master that it needs: 2000 units are a revolution.
struct DriveTest : testing::Test, sim::NodeListener {
  DriveTest() {
    drive.set(0x3006, 7, std::int32_t{2000});
    drive.run(*this);
    drive.command(sim::NodeCommand::start);
  }

  void on_boot_up() override {}
  void on_process_data(int number, const sim::ProcessData&) override {
    ++messages.at(static_cast<size_t>(number));
  }
  void on_emergency(const sim::Emergency& emergency) override { emergencies.push_back(emergency.code); }

  template <class T>
  void write(std::uint16_t index, std::uint8_t sub_index, T value) {
    EXPECT_EQ(drive.write(index, sub_index, sim::to_bytes(value)), sim::Abort::none) << std::hex << index;
  }
  void control(std::uint16_t word) { write(0x6040, 0, word); }
  std::uint16_t status() { return drive.get<std::uint16_t>(0x6041); }
  std::int32_t position() { return drive.get<std::int32_t>(0x6064); }
  std::int32_t speed() { return drive.get<std::int32_t>(0x606c); }

  void pass(int ms) {
    for (; ms > 0; --ms) {
      clock.advance_ms(1);
      drive.run(*this);
    }
  }
  /// Milliseconds until the status has all these bits.
  int wait_for(std::uint16_t bits) {
    int ms = 0;
    for (; (status() & bits) != bits && ms < 60'000; ++ms) pass(1);
    return ms;
  }
  void enable(std::uint8_t mode) {
    write(0x6060, 0, mode);
    control(0x000f);
    EXPECT_EQ(status() & 0x6f, 0x27);
    EXPECT_EQ(drive.get<std::uint8_t>(0x6061), mode);
  }

  plat::TestClock clock;
  sim::Drive drive{11};
  std::vector<int> messages = std::vector<int>(9);
  std::vector<int> emergencies;
};

}  // namespace

TEST_F(DriveTest, MovesToItsTargetAlongTheRamps) {
  enable(1);
  const std::int32_t from = position();
  write(0x607a, 0, from + 20'000);
  write(0x6081, 0, std::uint32_t{600});
  write(0x6083, 0, std::uint32_t{1200});
  write(0x6084, 0, std::uint32_t{600});
  control(0x003f);
  EXPECT_EQ(status() & (bit_12 | target_reached), bit_12);
  control(0x002f);
  EXPECT_EQ(status() & bit_12, 0);

  pass(250);
  EXPECT_NEAR(speed(), 300, 2);
  // 0.5 s up, 1 s down, and in between what is left of ten revolutions: 10 = 0.25 * 10 + 0.25 * 20 + rest.
  EXPECT_NEAR(wait_for(target_reached) + 250, 500 + 1000 + 250, 60);
  EXPECT_EQ(position(), from + 20'000);

  write(0x607a, 0, std::int32_t{-3000});
  control(0x007f);
  control(0x002f);
  wait_for(target_reached);
  EXPECT_EQ(position(), from + 17'000);
}

TEST_F(DriveTest, HaltStopsAMoveAndQuickStopKeepsTheDriveOn) {
  enable(1);
  write(0x607a, 0, position() + 200'000);
  write(0x6081, 0, std::uint32_t{600});
  control(0x003f);
  pass(500);
  control(0x013f);
  EXPECT_NE(status() & 0x100, 0);
  wait_for(0x4000);
  EXPECT_EQ(speed(), 0);
  EXPECT_EQ(status() & target_reached, 0);

  control(0x002b);
  EXPECT_EQ(status() & 0x27, 0x07);
  control(0x002f);
  EXPECT_EQ(status() & 0x27, 0x27);
}

TEST_F(DriveTest, TurnsAtTheSpeedThatItIsGivenUntilALimitSwitch) {
  enable(3);
  drive.set_way({.from = -5, .to = 20, .home = 0});
  write(0x60ff, 0, std::int32_t{-300});
  pass(1);
  EXPECT_NEAR(wait_for(target_reached), 500, 2);
  EXPECT_EQ(speed(), -300);

  wait_for(fault);
  EXPECT_EQ(drive.get<std::uint16_t>(0x603f), 0xa303);
  EXPECT_EQ(drive.get<std::uint16_t>(0x3008, 15) & 1, 1);
  EXPECT_NEAR(drive.revolutions(), -5, 0.01);
  pass(1);
  control(0x0080);
  EXPECT_EQ(status() & 0x4f, 0x40);
  pass(1);
  EXPECT_EQ(emergencies, (std::vector<int>{0xa303, 0}));
}

TEST_F(DriveTest, FindsTheSameReferenceFromEverywhere) {
  drive.set_way({.from = -5, .to = 20, .home = 2});
  write(0x6099, 1, std::uint32_t{300});
  write(0x6099, 2, std::uint32_t{60});
  for (const int method : {1, 2, 23, 27}) {
    for (const double start : {-4.0, 1.9, 15.0}) {
      SCOPED_TRACE(testing::Message() << "method " << method << " from " << start);
      drive.put_at(start);
      write(0x6098, 0, static_cast<std::int8_t>(method));
      enable(6);
      EXPECT_EQ(status() & bit_12, 0);
      control(0x001f);
      EXPECT_EQ(status() & (target_reached | referenced), 0);
      EXPECT_GT(wait_for(target_reached), 1);
      EXPECT_EQ(status() & (bit_12 | error | referenced), bit_12 | referenced);
      EXPECT_NEAR(drive.revolutions(), method == 1 ? -5 : method == 2 ? 20 : 2, 0.01);
      EXPECT_EQ(position(), 0);
      control(0);
    }
  }
  // Where it stands, with a position to have there.
  write(0x3028, 11, std::int32_t{5000});
  write(0x6098, 0, std::int8_t{35});
  enable(6);
  control(0x001f);
  EXPECT_EQ(status() & (bit_12 | target_reached), bit_12 | target_reached);
  EXPECT_EQ(position(), 5000);
}

TEST_F(DriveTest, StopsWhenItsMasterGoesOrTheMotorJams) {
  enable(3);
  write(0x60ff, 0, std::int32_t{300});
  pass(1000);
  // The position alone is worth the third message, not the first.
  EXPECT_LT(messages[1], 10);
  EXPECT_GT(messages[3], 900);

  drive.jam(true);
  pass(10);
  EXPECT_EQ(speed(), 0);
  EXPECT_EQ(status() & target_reached, 0);
  drive.jam(false);
  pass(10);
  EXPECT_GT(speed(), 0);

  drive.command(sim::NodeCommand::enter_pre_operational);
  pass(1);
  EXPECT_EQ(speed(), 0);
  EXPECT_EQ(status() & 0x4f, 0x40);
}
