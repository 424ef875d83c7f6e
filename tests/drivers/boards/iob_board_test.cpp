// The start that all IOB boards share.

#include <gmock/gmock.h>

#include "drivers/boards/iob112.h"
#include "drivers/boards/iob183.h"
#include "drivers/boards/iob184.h"
#include "drivers/boards/iob196.h"
#include "drivers/boards/iob224.h"
#include "drivers/boards/iob231.h"
#include "drivers/boards/iob238.h"
#include "drivers/objects.h"
#include "simulation/bus/gateway.h"
#include "simulation/devices/boards/io_board.h"
#include "simulation/devices/boards/motor_board.h"
#include "simulation/devices/boards/plain_tables.h"
#include "simulation/devices/boards/pressure_board.h"
#include "support/eventually.h"
#include "support/machine_network.h"
#include "support/rig.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The address below ends in this number: the simulated board answers under the one and the driver
// is created with the other, so both must change together.
constexpr int node = 8;
constexpr const char* address = "tarn_iob:1->can0:8";

/// A simulated board and its driver.
struct Pair {
  std::shared_ptr<sim::Board> board;
  TWFdrvPtr driver;
  std::function<void()> switchInputOn;
  std::function<bool()> isOutputOn;
};

template <class Driver, class Model>
Pair Make(const auto&... arguments) {
  // The arguments go to the model alone. The two lambdas copy the shared pointer, so the board
  // lives at least as long as the pair.
  const auto board = std::make_shared<Model>(node, arguments...);
  return {board, Driver::Create("Board", 1, address), [=] { board->set_input(1, true); },
          [=] { return board->output(1); }};
}

// Kept apart from Make because this driver takes a fourth argument and this model finds its inputs
// and outputs by module and channel.
Pair MakeModular() {
  const auto board = std::make_shared<sim::IoBoard>(node, std::vector{sim::IoBoard::Module::mixed});
  return {board, IOB112::Create("Board", 1, address, "1:107"), [=] { board->set_input(1, 1, true); },
          [=] { return board->output(1, 1); }};
}

// The rules differ from row to row: IOB196 takes package 0109 over its 0110, while IOB183 leaves
// it alone.
struct Kind {
  const char* name;
  // Not always the name: IOB184-02 takes packages named IOB184, and IOB238 is offered those of
  // IOB243.
  const char* letters;  ///< of its packages
  // A plain function pointer, so the lambdas in the table must not capture anything.
  Pair (*make)();
  /// Each is a board's version and that of a package.
  std::vector<std::string> updated, leftAlone;
};

using Motor = sim::MotorBoard;
using Plain = sim::PlainNode;

// clang-format off
const Kind kinds[] = {
    {"IOB183", "IOB183", [] { return Make<IOB183, Motor>(Motor::Kind::iob183); },
     {"0104>0105", "0999>1000"}, {"0110>0109", "0103>0111", "9999>10000"}},
    {"IOB184-02", "IOB184", [] { return Make<IOB184, sim::PressureBoard>(); }, {"0999>1000"}, {"0110>0109"}},
    {"IOB196", "IOB196", [] { return Make<IOB196, Motor>(Motor::Kind::iob196); },
     {"0110>0111", "0110>0109"}, {"0110>0110", "0999>0111"}},
    {"IOB224", "IOB224", [] { return Make<IOB224, Plain>(sim::iob224()); }, {"0110>0111"}, {"0110>0109", "0999>1000"}},
    {"IOB112", "IOB112", MakeModular, {"0999>1000"}, {"0110>0109"}},
    {"IOB231", "IOB231", [] { return Make<IOB231, Plain>(sim::iob231()); }, {"0110>0111"}, {"0110>0109", "0999>1000"}},
    {"IOB243", "IOB243", [] { return Make<IOB238, Plain>(sim::iob243()); }, {"0110>0111"}, {"0110>0109", "0999>1000"}},
    {"IOB238", "IOB243", [] { return Make<IOB238, Plain>(sim::iob238()); }, {}, {"0110>0111"}},
};
// clang-format on

void PrintTo(const Kind& kind, std::ostream* out) {
  *out << std::string(kind.name, 6);
}

struct IobStart : testing::TestWithParam<Kind> {
  // The content is the same for each version, so packages differ by their file name alone.
  static void Offer(const TemporaryFolder& folder, const std::string& version) {
    folder.write(fmt::format("Updates/{}-{}.mhx", kind().letters, version), "S30900001001\nS705000000FA\n");
  }
  static std::shared_ptr<sim::Board> AddTo(Rig& rig) {
    const Pair pair = kind().make();
    rig.Add(pair.driver);
    return rig.Attach(address, pair.board);
  }
  static const Kind& kind() { return GetParam(); }
};

}  // namespace

// The test names come from PrintTo, which cuts to six characters. IOB184-02 thus becomes IOB184,
// since gtest allows no dash in a name. A new row needs a name of at least six characters, and the
// first six must be unique.
INSTANTIATE_TEST_SUITE_P(Boards, IobStart, testing::ValuesIn(kinds), testing::PrintToStringParamName());

TEST_P(IobStart, ChecksTheFirstFiveLettersOfTheName) {
  // IOB183 gives "IO183", and the loop then tells the driver "IO183 rev. B", "IO180" and nothing
  // at all. For the last one the board also refuses to have its name read.
  const std::string name = std::string("IO") + std::string(kind().name).substr(3, 3);
  for (const std::string& told : {name + " rev. B", name.substr(0, 4) + "0", std::string()}) {
    Rig rig;
    const auto board = AddTo(rig);
    board->set_name(told);
    if (told.empty()) board->refuse(0x1008, 0);
    // IOB112 starts whatever name it is told, so it expects no error 435 in any of the three
    // rounds.
    const bool isTaken = told.starts_with(name) || name == "IO112";
    EXPECT_EQ(rig.Start(), isTaken) << told;
    EXPECT_EQ(std::ranges::count(rig.Errors(), "435"), isTaken ? 0 : 1) << told;
  }
}

// The board goes on reporting its old version, and is still updated only once.
TEST_P(IobStart, InstallsThePackagesThatTheBoardWants) {
  // "0104>0105" splits into the board's 0104 and the package's 0105. The second part runs to the
  // end of the text, so that 10000 keeps its five digits.
  const auto installs = [](const std::string& versions) {
    Rig rig;
    int count = 0;
    // The count is raised before it is compared, so the answer is always true and the installation
    // passes as done.
    rig.network.onFirmware = [&](sim::Node&, const std::string&) { return ++count > 0; };
    AddTo(rig)->set_version(versions.substr(0, 4));
    Offer(rig.folder, versions.substr(5));
    EXPECT_TRUE(rig.Start()) << versions;
    EXPECT_THAT(rig.Errors(), IsEmpty()) << versions;
    return count;
  };
  for (const std::string& versions : kind().updated) EXPECT_EQ(installs(versions), 1) << versions;
  for (const std::string& versions : kind().leftAlone) EXPECT_EQ(installs(versions), 0) << versions;
}

TEST_P(IobStart, AFailedUpdateEndsTheStart) {
  // IOB238 has no package that it would take, so no update of it can fail.
  if (kind().updated.empty()) return;
  Rig rig;
  rig.network.onFirmware = [](sim::Node&, const std::string&) { return false; };
  AddTo(rig);
  Offer(rig.folder, "0111");
  EXPECT_FALSE(rig.Start());
  EXPECT_THAT(rig.Errors(), ElementsAre("430"));
}

TEST_P(IobStart, ComesUpBehindAGatewayWithNewFirmware) {
  const TemporaryFolder folder;
  const plat::TestClock clock({1'700'000'000, 0}, 200);
  const MachineNetwork network;
  TestApp app;
  TWFflag input, output = 1;
  sim::Gateway gateway(1);
  TWFauto automation;

  const Pair pair = kind().make();
  gateway.attach(0, pair.board);
  // Here the board does report the new version after the update, which the check of the driver's
  // version below relies on.
  gateway.on_firmware([board = pair.board](const sim::Firmware& firmware) {
    board->set_version("0111");
    return firmware.node == node;
  });
  ASSERT_TRUE(gateway.power_on());
  Offer(folder, "0111");
  // This driver is wired by names instead of module and channel, but to the same input 1 and
  // output 1 that the pair's lambdas use.
  if (std::dynamic_pointer_cast<IOB238>(pair.driver) != nullptr) {
    pair.driver->BindAxisInput("Button:1.1", input);
    pair.driver->BindAxisOutput("Led:1", output);
  } else {
    pair.driver->BindDigitalIn(1, 1, input);
    pair.driver->BindDigitalOut(1, 1, output);
  }
  automation.AddDriver(pair.driver);

  ASSERT_TRUE(automation.Start(TWFauto::Pace::stepped)) << testing::PrintToString(app.errors());
  EXPECT_EQ(pair.driver->version.get(),
            kind().name + std::string(kind().updated.empty() ? " V0110" : " V0111"));
  pair.switchInputOn();
  // Step comes first in the condition because the automation is started at a stepped pace: these
  // calls drive the cycle that carries the input in and the output out.
  EXPECT_TRUE(Eventually([&] { return automation.Step() && input != 0 && pair.isOutputOn(); }));
  EXPECT_THAT(app.errors(), IsEmpty());
}
