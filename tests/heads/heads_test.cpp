/*
 * Runs the control of the print heads against simulated ones: start, restart, failure, warming,
 * ink use and the loading of waveforms. A fixture prepares a machine, fills the global words and
 * parameters that describe the heads, and shuts the heads down at the end. The tests ask for a
 * change by a command and then move a test clock until the global state shows it. What arrived is
 * read back from the simulated heads or from the status words.
 */
#include "heads/heads.h"

#include <gmock/gmock.h>

#include <numeric>

#include "heads/simulated_heads.h"
#include "model/parameters.h"
#include "model/records/head_history.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "platform/clock.h"
#include "simulation/machines/start_files.h"
#include "support/host/temporary_folder.h"

namespace {

using enum HeadsStateCode;

/// Three colours in two rows: the controller is the row, the port the column.
class Heads : public testing::Test {
 protected:
  Heads() {
    EXPECT_TRUE(sim::prepare(sim::Build(11)));
    SimulatorMode = true;
    Parm("HeadsLayout.NumberOfColors").SetInt(3);
    HeadRowCount = 2;
    // The colours become 5, 6 and 7, all different, so a head that got its neighbour's colour
    // would show.
    for (int column = 0; column < 3; ++column) {
      InkChannelWaveform[column].set("Simulated A.wf");
      InkChannelColour[column] = static_cast<std::uint8_t>(column + 5);
    }
  }
  // The body runs before the members are destroyed, so the heads are down while the clock, the
  // catalogue and the folder still exist.
  ~Heads() override { HEAD_Shutdown(); }

  // It also succeeds at once if the state is already there, so after a new request a test must
  // first wait for a state that differs from the old one.
  [[nodiscard]] bool Reaches(HeadsStateCode state) {
    return clock.advance_until([&] { return HeadsInitState == state; });
  }
  [[nodiscard]] bool Start() {
    HEAD_Control(headsStart);
    return Reaches(ready);
  }

  const TemporaryFolder folder;
  plat::TestClock clock;
  const ParameterCatalogue catalogue;
  SimulatedHeads& heads = TheSimulatedHeads();
};

TEST_F(Heads, StartWithTheirWaveformsVoltagesAndTrims) {
  // Parameters name the column first and the row second, HeadAt() the other way round: Color2Row1
  // is HeadAt({1, 2}).
  Parm("Color%dRow%dVoltageOffset", 2, 1).SetDouble(1.5, false);
  Parm("Color%dRow%dTrim%d", 2, 1, 3).SetDouble(21, false);
  Parm("HeadsLayout.Color%dRow%d.Port", 0, 0).SetInt(19);  // no such port
  HeadsLayoutChanged = true;
  ASSERT_TRUE(Start());

  const SimulatedHeads::Head head = heads.HeadAt({1, 2});
  EXPECT_EQ(head.waveform, FindWaveform("Simulated A.wf"));
  EXPECT_EQ(head.colour, 7);
  EXPECT_EQ(head.voltage, 1.5);
  EXPECT_EQ(head.trims, (HeadTrims{0, 0, 0, 21}));
  EXPECT_EQ(GetHeadHistory()->At(2, 1)->serial, head.serial);
  // Column 0 lost its port to the 19, which leaves bits 1 and 2 of the first row.
  EXPECT_EQ(HeadPortsUsed[0], 0b110);
  EXPECT_FALSE(HeadPositionInUse[0][0]);
  EXPECT_FALSE(HeadsLayoutChanged);
  EXPECT_EQ(Plotter.headsPower, 1);
  EXPECT_EQ(Parm("Status.HeadsPower").GetInt(), 1);
}

TEST_F(Heads, ASecondSetLeavesTheNumberOfColours) {
  Parm("HeadsLayout.NumberOfHeads").SetInt(2);
  for (const HeadRequest request : {headsStart, headsRestart}) {
    HEAD_Control(request);
    // In the second round the heads are still ready from the first, so waiting for ready alone
    // would prove nothing.
    ASSERT_TRUE(Reaches(initializing));
    ASSERT_TRUE(Reaches(ready));
    EXPECT_EQ(Parm("HeadsLayout.NumberOfColors").GetInt(), 3);
  }
  // Two sets of three colours fill columns 0 to 5, so 6 is the first free one.
  EXPECT_TRUE(HeadPositionInUse[5][0]);
  EXPECT_FALSE(HeadPositionInUse[6][0]);
}

TEST_F(Heads, WithoutALinkTakeNothing) {
  SimulatorMode = false;
  HEAD_Control(headsStart);
  ASSERT_TRUE(Reaches(failed));
  EXPECT_EQ(HeadsStatusText.get(), "<Heads initialization failed!>");
  EXPECT_EQ(HeadPortState[0][0], HeadPortCode::noController);
  EXPECT_EQ(Plotter.headsPower, 0);

  HeadSimulation = true;
  HEAD_Control(headsStart);
  ASSERT_TRUE(Reaches(simulation));
  EXPECT_FALSE(HEAD_StartJob({}));
  EXPECT_FALSE(TWHC_Spitting(Spitting::start));
  EXPECT_FALSE(HEAD_SetHeadVoltage(0, 0, 1));
  EXPECT_EQ(TWHC_QueryState(0), 0);
}

TEST_F(Heads, FailByAnErrorOrAnEmptyPortAndComeBackByARestart) {
  ASSERT_TRUE(Start());
  heads.SetFaults({1, 1}, 1 << 14);
  ASSERT_TRUE(Reaches(failed));
  EXPECT_EQ(HeadsStatusText.get(), "<Head failure!>");
  EXPECT_EQ(HeadErrorBits[1][1], 1 << 14);

  // Serial number 0 stands for an empty port. The state is still failed from the fault before, so
  // the test waits for off first and only then for the new failure.
  heads.ExchangeHead({1, 1}, 0);
  HEAD_Control(headsRestart);
  ASSERT_TRUE(Reaches(off));
  EXPECT_EQ(HeadsStatusText.get(), "<Heads switched off!>");
  ASSERT_TRUE(Reaches(failed));
  EXPECT_EQ(HeadPortState[1][1], HeadPortCode::noHead);

  heads.ExchangeHead({1, 1}, 123456);
  HEAD_Control(headsRestart);
  ASSERT_TRUE(Reaches(ready));
  // The serial number is filled up to eight digits and split in the middle.
  EXPECT_EQ(GetHeadHistory()->At(1, 1)->serialText, "0012-3456");
  EXPECT_TRUE(heads.HeadAt({1, 1}).waveform) << "the new head gets what the old one had";
}

TEST_F(Heads, WarmUpToTheirInksTemperature) {
  ASSERT_TRUE(Start());
  Parm("InkSupply.Color%d.TargetTemperature", 1).SetDouble(45, false);
  ASSERT_TRUE(HEAD_StopPrinting());
  EXPECT_EQ(HeadHeaterCountdown, 5 * 600);
  ASSERT_TRUE(HEAD_ApplyHeaterSetpoints(true));
  EXPECT_EQ(HeadHeaterCountdown, 0) << "it would switch them off in the middle of the job";
  EXPECT_FALSE(HEAD_AreWarm());
  ASSERT_TRUE(clock.advance_until(HEAD_AreWarm));
  EXPECT_GE(heads.HeadAt({0, 1}).temperature, 43);
}

TEST_F(Heads, UseInkOnTheActiveRowsForTheChosenColours) {
  ASSERT_TRUE(Start());
  Parm("Settings.ActiveHeadsRows").SetInt(2);  // after both rows, and the first alone
  ASSERT_TRUE(HEAD_StartJob({.dotSize = 2, .colours = 0b101}));
  EXPECT_EQ(heads.ControllerAt(0).banks, 0);
  // The choice of colours does not narrow the banks: all three are on, and 0b101 shows only in the
  // ink, where colour 1 used none.
  EXPECT_EQ(heads.ControllerAt(1).banks, 0b111);
  ASSERT_TRUE(HEAD_SendSwathe({.width = 2000, .height = 250}));
  const auto ink = HEAD_EndPass();
  ASSERT_TRUE(ink);
  EXPECT_THAT(*ink, testing::Pointwise(testing::DoubleNear(1e-9), {4, 0, 4, 0, 0, 0, 0, 0}));
  EXPECT_FALSE(HEAD_EndPass()) << "nothing more was sent";
}

TEST_F(Heads, AreSentWholeWaveformsOfPlainNamesOnly) {
  ASSERT_TRUE(Start());
  Waveform ramp, stored;
  // Neighbouring values differ, so a shifted or swapped entry would show in the comparison.
  std::iota(ramp.begin(), ramp.end(), 0);
  // The stored form is made with the descrambler itself. That works because a second pass, when
  // the file is loaded, gives the ramp back.
  HEAD_DescrambleWaveform(ramp, stored);
  const std::string file(stored.begin(), stored.end());
  for (const char* path : {"Inks/WFtest/new.wf", "outside.wf"}) folder.write(path, file);
  folder.write("Inks/short.wf", file.substr(1));

  // WFtest/new.wf does exist under Inks and is still refused for its separator, while the plain
  // new.wf below is found. The short file lacks one byte.
  for (const char* name : {"../outside.wf", "WFtest/new.wf", "WFtest\\new.wf", "short.wf", "none.wf", ""}) {
    EXPECT_FALSE(HEAD_DownloadWaveform(0, 0, name, 1, true)) << name;
  }
  EXPECT_TRUE(HEAD_DownloadWaveform(0, 0, "new.wf", 1, false));
  EXPECT_EQ(heads.HeadAt({0, 0}).waveform, ramp);
  EXPECT_EQ(std::ranges::max(FindWaveform("Simulated B.wf").value()), 180) << "the simulator scrambles alike";
}

}  // namespace
