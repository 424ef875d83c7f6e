/*
 * Switches outputs by number and reads back the status codes that follow from them, from the
 * clocks and from words written straight into the Plotter. The machine is built but not started,
 * so nothing has to move. The helpers cast plain integers to the code types, which lets the tests
 * sweep through numbers that have no name.
 */
#include "machine/commands/status.h"

#include <gmock/gmock.h>

#include "machine/measures.h"
#include "model/parameters.h"
#include "support/test_machine.h"

namespace {

int Status(int code) {
  return CTRL_GetStatus(static_cast<StatusCode>(code));
}

void Output(int code, int value) {
  CTRL_SetOutput(static_cast<OutputCode>(code), value);
}

// The scan starts at -1 and ends at 199, so a code outside the known ranges would show up too. The
// result ascends, which lets two snapshots be compared directly.
std::vector<int> CodesThatAreSet() {
  std::vector<int> codes;
  for (int code = -1; code < 200; ++code) {
    if (Status(code) != 0) codes.push_back(code);
  }
  return codes;
}

TEST(Status, EachOutputShowsUnderItsOwnNumberAlone) {
  TestMachine machine(0);
  const std::vector<int> atRest = CodesThatAreSet();
  EXPECT_THAT(atRest, testing::ElementsAre(6, 11, 15, 20, 25, 171)) << "missing axes count as ready";

  for (const auto& [first, last] :
       {std::pair(1, 1), {3, 3}, {17, 18}, {43, 52}, {61, 61}, {68, 73}, {98, 154}}) {
    for (int code = first; code <= last; ++code) {
      std::vector<int> expected = atRest;
      expected.push_back(code);
      Output(code, 1);
      EXPECT_THAT(CodesThatAreSet(), testing::UnorderedElementsAreArray(expected));
      // Without this reset the output would still be set in the next round, whose expected list
      // holds only the codes at rest and one more.
      Output(code, 0);
    }
  }
  for (const int code : {-1, 0, 2, 7, 16, 26, 53, 163, 1000}) Output(code, 1);
  EXPECT_EQ(CodesThatAreSet(), atRest);
}

// Switching 125 on clears 109 but leaves 110, so 109 and 125 are choices of one selector and 110
// belongs to another. Switching off 133, which is not chosen, leaves 125 in place.
TEST(Status, ThePressureValvesAreASelectorThatInksMayShare) {
  TestMachine machine(0);
  Output(109, 1);
  Output(110, 1);
  Output(125, 1);
  Output(133, 0);
  EXPECT_THAT((std::array{Status(109), Status(125), Status(133), Status(110)}),
              testing::ElementsAre(0, 1, 0, 1));

  machine.plotter.ink.commonValves = 1;
  Output(134, 1);
  EXPECT_THAT((std::array{Status(110), Status(131), Status(138)}), testing::ElementsAre(0, 1, 1));
}

TEST(Status, WiperWaterComesOnceADayAndNotIntoAFullTank) {
  TestMachine machine(11);
  const auto comes = [](WiperWater request) {
    Output(43, wiperWaterOff);
    Output(43, request);
    return Status(43) != 0;
  };
  EXPECT_TRUE(comes(wiperWaterOnceADay));
  EXPECT_FALSE(comes(wiperWaterOnceADay));
  EXPECT_TRUE(comes(wiperWaterNow));
  machine.clock.set_wall({plat::now().seconds + 86'401});
  EXPECT_FALSE(comes(wiperWaterOnceADay)) << "setting the date lets no day pass";
  machine.clock.advance_ms(86'401'000);
  EXPECT_TRUE(comes(wiperWaterOnceADay));
  // A day is 86,400 s, so this passes it by one second. The request refused for the full tank must
  // not count as water, or the last daily request would fail.
  machine.clock.advance_ms(86'401'000);
  machine.plotter.wiper.wasteTankFull = 1;
  EXPECT_FALSE(comes(wiperWaterNow));
  machine.plotter.wiper.wasteTankFull = 0;
  EXPECT_TRUE(comes(wiperWaterOnceADay)) << "no water has come since yesterday";
}

// The heights bracket two limits: closed holds 0.19 below the capping position but not 0.21 above
// it, and open begins between 1.5 and 1.6 above wiping. Bit 0 answers for the first code in the
// list and bit 1 for the second.
TEST(Status, TheCappingIsToldByTheCarriagesHeight) {
  TestMachine machine(11);
  const std::int32_t capped = Parm("Motion.Carriage.CappingPositionZ").GetInt();
  const std::pair<std::int32_t, unsigned> cases[] = {{capped - ZCounts(0.19), 0b01},
                                                     {capped + ZCounts(0.21), 0},
                                                     {AboveWiping(1.5), 0},
                                                     {AboveWiping(1.6), 0b10}};
  for (const auto& [height, bits] : cases) {
    Plotter.ZEncoderPosition = height;
    EXPECT_EQ(CTRL_GetStatusBits({StatusCode::cappingClosedFresh, StatusCode::cappingOpen}), bits) << height;
  }
}

}  // namespace
