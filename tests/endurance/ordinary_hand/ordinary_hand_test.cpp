// An ordinary operator's touches at a sound machine. In the suite they are few; scripts/ordinary-hand makes
// long runs through the environment:
//   ELKFW_MODEL, ELKFW_VARIANT, ELKFW_SEED, ELKFW_TOUCHES
#include "endurance/ordinary_hand/ordinary_hand.h"

#include <QString>
#include <iostream>
#include <map>

namespace {

int NumberFromEnvironment(const char* name, int otherwise) {
  return qEnvironmentVariableIsSet(name) ? qEnvironmentVariableIntValue(name) : otherwise;
}

sim::Variant VariantFromEnvironment() {
  using enum sim::Variant;
  const std::map<std::string, sim::Variant> variants = {
      {"", none},
      {"big_roll", big_roll},
      {"dual_unwinder", dual_unwinder},
      {"front_winder", front_winder},
      {"usb2can", usb2can},
      {"external_rolls", external_rolls},
      {"roll_links", roll_links},
      {"uv_heaters", uv_heaters},
  };
  return variants.at(qEnvironmentVariable("ELKFW_VARIANT").toStdString());
}

TEST(Ordinary, HandFindsNoBoxWithoutACause) {
  const sim::Build build(NumberFromEnvironment("ELKFW_MODEL", 11), VariantFromEnvironment());
  const int seed = NumberFromEnvironment("ELKFW_SEED", 1);
  const int touches = NumberFromEnvironment("ELKFW_TOUCHES", 30);
  const plat::SettingOverride listen{"listen", "127.0.0.1"};
  TestProgram program(build);
  ASSERT_TRUE(program.StartAndHome());

  OrdinaryHand hand(program, build, seed, std::cout);
  hand.Work(touches);
  hand.Leave();
  std::cout << hand.Touches() << " touches" << std::endl;
}

}  // namespace
