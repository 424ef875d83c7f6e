#include "printing/test_orders.h"

#include <fmt/format.h>

#include <algorithm>

#include "model/inks.h"
#include "model/parameters.h"

namespace {

/// The settings that the operator can choose for test prints, with a bit for each. A test print follows only
/// some of them, and has fixed values for the others.
enum Choice : unsigned {
  nothing = 0,
  colours = 1U << 0,
  mode = 1U << 1,
  direction = 1U << 2,
  dotSize = 1U << 3,
  everything = colours | mode | direction | dotSize,
};
/// How wide a test print is: as wide as the machine's other prints ("Status.PrintWidth"), or as wide as is
/// set for tests ("TestWidth").
enum class Width { ofPrints, ofTests };
/// How long a test print is: two swathes, the length that is set for tests ("TestLength"), or four swathes
/// with the feed step that the operator wants to test ("Status.Test.FeedStepMM").
enum class Length { twoSwathes, ofTests, fourFeedSteps };

struct TestPrint {
  int id;  ///< the id for PRINT_TestDraw; a button that starts the print has the same id
  /// Null for a print that no page has a button for. Its name is then made of its id, such as "Test 451".
  const char* name;
  unsigned choices;  ///< the settings that the print follows, as bits of Choice
  Width width = Width::ofPrints;
  Length length = Length::twoSwathes;
  /// The speed class in which a test of the heads' voltages prints. Other test prints have none, and take
  /// their speed from the print mode.
  std::optional<int> voltageClass = {};
};

constexpr TestPrint testPrints[] = {
    {25, "Test draw", nothing},
    {198, "Feeding cross", dotSize, Width::ofTests, Length::fourFeedSteps},
    {443, "XT test A", colours},
    {444, "XT test B", colours},
    {445, "X Alignment", colours},
    {446, "Carriage bar Check", dotSize, Width::ofTests},
    {447, "X Fine forward", colours | dotSize | direction},
    {448, "X Fine reverse", colours | dotSize | direction},
    {449, "X encoder check", everything, Width::ofTests},
    {450, "Dual X encoder check", nothing},
    {451, nullptr, nothing},
    {452, nullptr, nothing},
    {453, "Slant rel. black", colours | dotSize | direction},
    {454, "Check pattern", colours},
    {455, "Stack adjust (all)", colours},
    {456, "Slant/stack (single)", colours},
    {457, "Slant test (all)", colours},
    {458, "Stack fine (single)", colours},
    {459, "Y Alignment", colours},
    {463, "WF", colours | dotSize, Width::ofTests},
    {464, "Grid", colours | dotSize, Width::ofTests},
    {593, "Slant test", colours},
    {595, "Voltage Adjust 30KHZ Test", nothing, Width::ofPrints, Length::twoSwathes, 1},
    {596, "Voltage Adjust 20KHZ Test", nothing, Width::ofPrints, Length::twoSwathes, 0},
    {1328, "All levels test draw", colours | mode | direction},
    {1329, "Long bidir alignment", nothing, Width::ofTests},
    {1330, "Planar check test", colours | dotSize, Width::ofTests},
    {1331, "Advance bidir test", colours | dotSize},
    {1332, "Full density", everything, Width::ofTests, Length::ofTests},
    {1333, "Vertical Lines", everything, Width::ofTests, Length::ofTests},
    {1339, "Bidirectional alignment test", mode},
    {1340, "Bidirectional alignment check", mode},
    {1342, "Feeding step test", nothing, Width::ofTests, Length::fourFeedSteps},
    {1345, "Bitmap", colours},
};

/// Returns the ink channels that print, with a bit for each. With `onlyChosen` these are the channels that
/// the operator has chosen for test prints, or all channels in use if he has chosen none. Without
/// `onlyChosen` these are always all channels in use.
std::uint8_t ColoursInUse(bool onlyChosen) {
  unsigned inUse = 0, chosen = 0;
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    if (!InkChannelInUse(ink)) continue;
    inUse |= 1U << ink;
    if (onlyChosen && Parm("Color%dTestPrint", ink).IsOn()) chosen |= 1U << ink;
  }
  return static_cast<std::uint8_t>(chosen != 0 ? chosen : inUse);
}

/// Makes an order with the operator's settings for test prints. `choices` are the settings that the print
/// follows, as bits of Choice. The others get fixed values: the machine's first print mode, passes in both
/// directions, the smallest dots, and all inks. Width and length are always those that are set for tests.
PrintOrder TestOrder(std::string name, PrintOrder::Kind kind, unsigned choices) {
  using enum PrintJobRecord::Direction;
  // The parameter "TestDirection" is 0 for passes in one direction. "TestDotSize" counts the sizes from 0,
  // but an order counts them from 1 to 3.
  const bool isOneWay = (choices & direction) != 0 && !Parm("TestDirection").IsOn();
  return {.name = std::move(name),
          .kind = kind,
          .mode = (choices & mode) != 0 ? PRINT_TestMode() : PRINT_ActiveModes().front(),
          .direction = isOneWay ? unidirectional : bidirectional,
          .dotSize = (choices & dotSize) != 0 ? std::min(Parm("TestDotSize").GetInt() + 1, 3) : 1,
          .colours = ColoursInUse((choices & colours) != 0),
          .width = Parm("TestWidth").GetDouble(),
          .length = Parm("TestLength").GetDouble()};
}

/// Changes an order so that it tests the voltage of one ink's heads, at the speed of this class. The order
/// keeps its print mode when the machine has no mode of this class.
void MakeVoltageTest(int speedClass, PrintOrder& order) {
  order.colours = static_cast<std::uint8_t>(1U << Parm("VoltageTestColor").GetInt());
  for (const PrintMode& mode : PRINT_ActiveModes()) {
    if (mode.speedClass == speedClass) order.mode = mode;
  }
}

}  // namespace

std::optional<PrintOrder> OrderOfTestPrint(int id) {
  const auto test = std::ranges::find(testPrints, id, &TestPrint::id);
  if (test == std::end(testPrints)) return std::nullopt;

  PrintOrder order = TestOrder(test->name ? test->name : fmt::format("Test {}", id),
                               PrintOrder::Kind::testPrint, test->choices);
  // TestOrder has set the width and the length for tests. The other sizes replace them.
  if (test->width == Width::ofPrints) order.width = Parm("Status.PrintWidth").GetDouble();
  if (test->length == Length::twoSwathes) order.swathes = 2;
  if (test->length == Length::fourFeedSteps) {
    order.swathes = 4;
    order.advance = Parm("Status.Test.FeedStepMM").GetDouble();
  }
  if (test->voltageClass) MakeVoltageTest(*test->voltageClass, order);
  return order;
}

PrintOrder OrderOfConnectionTest() {
  return TestOrder("Heads connection test", PrintOrder::Kind::connectionTest, everything);
}
