#include "printing/test_orders.h"

#include <fmt/format.h>

#include <algorithm>

#include "model/inks.h"
#include "model/parameters.h"

namespace {

enum class Width { ofPrints, ofTests };
enum class Length { twoSwathes, ofTests, fourFeedSteps };

struct TestPrint {
  int id;
  const char* name;  ///< null: it has no button
  Width width = Width::ofPrints;
  Length length = Length::twoSwathes;
  /// Of a test of the voltages: the speed class that its name tells.
  std::optional<int> voltageClass = {};
};

constexpr TestPrint testPrints[] = {
    {25, "Test draw"},
    {198, "Feeding cross", Width::ofTests, Length::fourFeedSteps},
    {443, "XT test A"},
    {444, "XT test B"},
    {445, "X Alignment"},
    {446, "Carriage bar Check", Width::ofTests},
    {447, "X Fine forward"},
    {448, "X Fine reverse"},
    {449, "X encoder check", Width::ofTests},
    {450, "Dual X encoder check"},
    {451, nullptr},
    {452, nullptr},
    {453, "Slant rel. black"},
    {454, "Check pattern"},
    {455, "Stack adjust (all)"},
    {456, "Slant/stack (single)"},
    {457, "Slant test (all)"},
    {458, "Stack fine (single)"},
    {459, "Y Alignment"},
    {463, "WF", Width::ofTests},
    {464, "Grid", Width::ofTests},
    {593, "Slant test"},
    {595, "Voltage Adjust 30KHZ Test", Width::ofPrints, Length::twoSwathes, 1},
    {596, "Voltage Adjust 20KHZ Test", Width::ofPrints, Length::twoSwathes, 0},
    {1328, "All levels test draw"},
    {1329, "Long bidir alignment", Width::ofTests},
    {1330, "Planar check test", Width::ofTests},
    {1331, "Advance bidir test"},
    {1332, "Full density", Width::ofTests, Length::ofTests},
    {1333, "Vertical Lines", Width::ofTests, Length::ofTests},
    {1339, "Bidirectional alignment test"},
    {1340, "Bidirectional alignment check"},
    {1342, "Feeding step test", Width::ofTests, Length::fourFeedSteps},
    {1345, "Bitmap"},
};

/// The chosen ones, else all in use.
std::uint8_t TestColours() {
  unsigned inUse = 0, chosen = 0;
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    if (!InkChannelInUse(ink)) continue;
    inUse |= 1U << ink;
    if (Parm("Color%dTestPrint", ink).IsOn()) chosen |= 1U << ink;
  }
  return static_cast<std::uint8_t>(chosen != 0 ? chosen : inUse);
}

/// With all that the page of the tests sets.
PrintOrder TestOrder(std::string name, PrintOrder::Kind kind) {
  using enum PrintJobRecord::Direction;
  return {.name = std::move(name),
          .kind = kind,
          .mode = PRINT_TestMode(),
          .direction = Parm("TestDirection").IsOn() ? bidirectional : unidirectional,
          .dotSize = std::min(Parm("TestDotSize").GetInt() + 1, 3),
          .colours = TestColours(),
          .width = Parm("TestWidth").GetDouble(),
          .length = Parm("TestLength").GetDouble()};
}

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

  PrintOrder order =
      TestOrder(test->name ? test->name : fmt::format("Test {}", id), PrintOrder::Kind::testPrint);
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
  return TestOrder("Heads connection test", PrintOrder::Kind::connectionTest);
}
