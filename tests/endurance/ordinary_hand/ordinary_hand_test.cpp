// An ordinary operator at a sound machine. In the suite there are few touches; scripts/ordinary-hand makes
// long runs through the environment:
//   ELKFW_MODEL, ELKFW_VARIANT, ELKFW_SEED, ELKFW_TOUCHES
#include "endurance/ordinary_hand/ordinary_hand.h"

#include <QString>
#include <iostream>
#include <map>

namespace {

// Runs one operator through one program. ASSERT_TRUE leaves only this function, so no touch is
// made unless the program has started and homed. The hand keeps a reference to the program and is
// declared after it, so it is destroyed first.
void Work(const sim::Build& build, int seed, int touches) {
  const plat::SettingOverride listen{"listen", "127.0.0.1"};
  TestProgram program(build);
  ASSERT_TRUE(program.StartAndHome());
  OrdinaryHand hand(program, build, seed, std::cout);
  hand.Work(touches);
  hand.Leave();
  std::cout << hand.Touches() << " touches" << std::endl;
}

class OrdinaryHands : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Ordinary, OrdinaryHands, testing::Values(3, 8, 11, 12));

TEST_P(OrdinaryHands, MeetNoBoxWithoutACause) {
  Work(GetParam(), 1, 25);
}

sim::Variant VariantOf(const std::string& name) {
  using enum sim::Variant;
  static const std::map<std::string, sim::Variant> variants = {
      {"", none},
      {"big_roll", big_roll},
      {"dual_unwinder", dual_unwinder},
      {"front_winder", front_winder},
      {"usb2can", usb2can},
      {"external_rolls", external_rolls},
      {"roll_links", roll_links},
      {"uv_heaters", uv_heaters},
  };
  // An unset variable reads as an empty name and gives none. An unknown name makes at() throw, so
  // a misspelt variant fails the test instead of running as another machine.
  return variants.at(name);
}

// The DISABLED_ prefix keeps this out of a normal run. A number that is unset or unreadable counts
// as 0.
TEST(OrdinaryHand, DISABLED_InFull) {
  const sim::Variant variant = VariantOf(qEnvironmentVariable("ELKFW_VARIANT").toStdString());
  Work({qEnvironmentVariableIntValue("ELKFW_MODEL"), variant}, qEnvironmentVariableIntValue("ELKFW_SEED"),
       qEnvironmentVariableIntValue("ELKFW_TOUCHES"));
}

}  // namespace
