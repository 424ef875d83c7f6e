// An ordinary operator's touches at a sound machine. In the suite they are few; scripts/ordinary-hand makes
// long runs through the environment:
//   ELKFW_MODEL, ELKFW_VARIANT, ELKFW_SEED, ELKFW_TOUCHES
//   ELKFW_DIARY  a file; without it the diary goes to the output
#include "endurance/ordinary_hand/ordinary_hand.h"

#include <QString>
#include <fstream>
#include <iostream>

namespace {

int NumberFromEnvironment(const char* name, int otherwise) {
  return qEnvironmentVariableIsSet(name) ? qEnvironmentVariableIntValue(name) : otherwise;
}

TEST(Ordinary, HandFindsNoBoxWithoutACause) {
  const sim::Build build(NumberFromEnvironment("ELKFW_MODEL", 11),
                         static_cast<sim::Variant>(NumberFromEnvironment("ELKFW_VARIANT", 0)));
  const int seed = NumberFromEnvironment("ELKFW_SEED", 1);
  const int touches = NumberFromEnvironment("ELKFW_TOUCHES", 30);
  const plat::SettingOverride listen{"listen", "127.0.0.1"};
  TestProgram program(build);
  ASSERT_TRUE(program.StartAndHome());

  std::ofstream file(qEnvironmentVariable("ELKFW_DIARY").toStdString());
  std::ostream& diary = file.is_open() ? file : std::cout;
  diary << "model " << build.model << ", seed " << seed << std::endl;
  OrdinaryHand hand(program, seed, diary);
  hand.Work(touches);
  hand.Leave();
  std::cout << hand.Touches() << " touches" << std::endl;
}

}  // namespace
