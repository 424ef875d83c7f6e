// The pages of the heads' layout, alignment and voltages, in the whole program.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/core/app.h"
#include "heads/simulated_heads.h"
#include "model/records/counters.h"
#include "model/words/head_state.h"
#include "pages/kit/operator_page.h"
#include "pages/settings/head_fields.h"
#include "support/test_program.h"

namespace {

// Walks the head pages of the running program and checks that what is typed, chosen or tapped
// there arrives in the ink counters, the parameters, the port table and the simulated heads.
// HeadAt turns a column and a row, both from zero, into a port and reads the head behind it, so
// that position must have a port. Presets go in before the start, because they describe the
// machine that the program finds. Within a test the steps build on one another: scroll positions,
// open sections and head counts carry over to later checks.
SimulatedHeads::Head HeadAt(int column, int row) {
  return TheSimulatedHeads().HeadAt(HeadPortAt(column, row).value());
}

TEST(HeadPages, TheInkOfAnAddedColourIsCounted) {
  TestProgram program(12, "-simulator -no_ctrl");
  program.Preset("HeadsLayout.NumberOfColors=4");
  ASSERT_TRUE(program.Start());
  program.LogIn(levelAdministrator);
  program.ShowPage("HeadsLayout2");
  EXPECT_FALSE(InkUsageOf(5));
  program.Enter(ID_NUMBER_OF_COLORS, "6");
  // The record has to exist before the lines below reach through it, so this stops the test
  // instead of merely noting a failure.
  ASSERT_TRUE(InkUsageOf(5));
  CountInkPrinted(5, 3);
  EXPECT_EQ(InkUsageOf(5)->inkToPrint, 3);
}

TEST(HeadPages, EditsReachTheHeadsOfEightRows) {
  TestProgram program(12, "-simulator -no_ctrl");
  program.Preset("HeadsLayout.HeadsPerColor=8");
  ASSERT_TRUE(program.StartAndHome());
  program.LogIn(levelAdministrator);

  // The voltages of the last rows are reached by scrolling.
  program.Give(ID_HEADS_VOLTAGES);
  program.OnPanel([] {
    // The position is written straight into the widget, and the page learns of it through the
    // command that follows. Position 4 skips four rows, so the first label reads 5 and the eighth
    // row comes into view.
    ThePanel->Widget(ID_SCROLL).scrollPosition = 4;
    ThePanel->GetCurrentPage()->OnCommand({.id = ID_SCROLL});
  });
  program.TakePicture("heads_voltages");
  EXPECT_EQ(program.Text(ID_TEXT1[0]), "5");
  program.Enter(HeadField(ID_HEADVOFFSET_C1_H1, 2, 7), "-1.5");
  ASSERT_TRUE(program.AwaitCommand());
  // A row takes 32 fields, eight columns of four trims. Row 7, column 2, trim 1 is therefore 224 +
  // 8 + 1 = 233, and the head must show the value in its second trim with the others still 0.
  program.Enter(ID_HEAD_SUBVOFFSET_C1_H1_1[32 * 7 + 4 * 2 + 1], "22.5");
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_EQ(HeadAt(2, 7).voltage, -1.5);
  EXPECT_THAT(HeadAt(2, 7).trims, testing::ElementsAre(0, 22.5, 0, 0));
  program.Give(ID_HEADS_ALIGNMENT_PAGE);
  program.TakePicture("heads_alignment_8");

  // One section at a time has room, and with six rows two have.
  const auto open = [&] {
    // Gives one letter per section, x for open, so "--x" means that the third alone is open.
    std::string sections;
    for (int i = 0; i < 3; ++i) sections += program.IconOf(ID_TREE1[i]) == "Tree_Open" ? 'x' : '-';
    return sections;
  };
  program.Give(ID_HEADS_LAYOUT);
  program.Tap(ID_TITLE1[0]);
  EXPECT_EQ(open(), "x--");
  program.TakePicture("heads_layout_8");
  program.Tap(ID_TREE1[2]);
  EXPECT_EQ(open(), "--x");
  program.Choose(ID_FIRE6_PULSES, "3");
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_EQ(HeadAt(2, 7).pulses, 3);
  EXPECT_FALSE(program.IsEnabled(ID_HEADS_REINIT));
  program.Enter(ID_HEADS_PER_COLOR, "6");
  EXPECT_EQ(Parm("Settings.ActiveHeadsRows").Format(TWFparm::forDisplay), "6: 1..6");
  program.Tap(ID_TITLE1[1]);
  EXPECT_EQ(open(), "-xx");
  // With six rows two sections fit. The third has been open longest and closes when the first is
  // opened.
  program.Tap(ID_TITLE1[0]);
  EXPECT_EQ(open(), "xx-");

  program.Choose(ID_RESET_PORTS, "No");
  EXPECT_TRUE(HeadPortAt(0, 0));
  program.Choose(ID_RESET_PORTS, "Yes");
  EXPECT_FALSE(HeadPortAt(7, 5));
  // Row 6 lies outside the six rows now in use (0 to 5), so the reset leaves its port alone.
  EXPECT_TRUE(HeadPortAt(7, 6));
  program.Choose(ID_SET_DEFAULT_PORTS, "Yes");
  EXPECT_TRUE(HeadPortAt(7, 5));
  // Read before 999 is typed, because this value serves as the expected default afterwards.
  const int offset = HeadOffset(1, 1);
  program.Enter(HeadField(ID_HEADOFFSET_C1_H1, 1, 1), "999");
  program.Choose(ID_SET_DEFAULT_XOFFSETS, "Yes");
  EXPECT_EQ(HeadOffset(1, 1), offset);

  // Meanwhile the voltages are locked, but not the menu beside them.
  program.Tap(ID_HEADS_REINIT);
  EXPECT_EQ(program.Page(), "HeadsDiagnostics");
  ASSERT_TRUE(program.RunUntil([] { return !HeadsAreReady(); }));
  program.Tap(ID_HEADS_VOLTAGES);
  // Scroll position 4 suited eight rows. With six, the fourth label reads 6, so the view has moved
  // back to rows 3 to 6.
  EXPECT_EQ(program.Text(ID_TEXT1[3]), "6");
  EXPECT_FALSE(program.IsEnabled(HeadField(ID_HEADVOFFSET_C1_H1, 0, 5)));
  EXPECT_TRUE(program.IsEnabled(ID_MECHPARMS));
  ASSERT_TRUE(program.RunUntil([&] { return program.IsEnabled(ID_TEST_VADJUST_20KHZ); }));
  EXPECT_FALSE(HeadPositionInUse[0][6]);
  program.ShowPage("HeadsDiagnostics");
  program.TakePicture("heads_diagnostics_6");
  EXPECT_TRUE(program.IsShown(ID_SCROLL));
}

TEST(HeadPages, TwoHeadsOfFourColoursAreAlignedCleanedAndTested) {
  TestProgram program(8);
  program.Preset("HeadsLayout.NumberOfHeads=2");
  ASSERT_TRUE(program.StartAndHome());
  program.LogIn(levelAdministrator);
  program.Give(ID_HEADS_LAYOUT);
  program.TakePicture("heads_layout_vx3");
  EXPECT_TRUE(program.IsShown(ID_HEADPORT_C1_H1[7]));
  // Two heads for four colours make eight ports, indexes 0 to 7, so index 8 must stay hidden.
  EXPECT_FALSE(program.IsShown(ID_HEADPORT_C1_H1[8]));

  program.Give(ID_HEADS_ALIGNMENT_PAGE);
  EXPECT_FALSE(program.IsShown(ID_HEADALIGN_FWD_C1_H1[1]));
  program.Enter(ID_HEADALIGN_FWD_C1_H1[4], "-12");
  program.Choose(ID_X_ALIGN_DIRECTION, "Reverse");
  EXPECT_EQ(program.Text(ID_HEADALIGN_REV_C1_H1[4]), "0");
  program.Choose(ID_COPY_REVERSE_ALIGNMENTS, "Yes");
  EXPECT_EQ(program.Text(ID_HEADALIGN_REV_C1_H1[4]), "-12");

  EXPECT_FALSE(program.IsEnabled(ID_HEAD_CLEANING_SOFT_2));
  // One colour is chosen at a time: 2 takes over from 4, and a second tap on 2 does not clear it.
  for (const int colour : {4, 2, 2}) program.Tap(ID_TESTCOLOR1[colour]);
  EXPECT_EQ(program.State(ID_TESTCOLOR1[4]), 0);
  EXPECT_EQ(program.State(ID_TESTCOLOR1[2]), 1);
  ASSERT_TRUE(program.RunUntil([&] { return program.IsEnabled(ID_HEAD_CLEANING_SOFT_2); }));
  program.TakePicture("heads_alignment_vx3");
  EXPECT_EQ(program.State(ID_CAPPING), 1);
  // With the ink out of service the cleaning is refused with a box. The parameter is set back
  // before the same button is tried again.
  Parm("InkSupply.Color%d.DisableInkLoading", 2).SetInt(1);
  program.Tap(ID_HEAD_CLEANING_SOFT_2);
  program.AnswerBox("Ink out of service", "Ok");
  Parm("InkSupply.Color%d.DisableInkLoading", 2).SetInt(0);
  program.Tap(ID_HEAD_CLEANING_SOFT_2);
  EXPECT_TRUE(Parm("Color%dManualCleaning", 2).IsOn());
  EXPECT_TRUE(program.RunUntil([&] { return !program.IsOn("wiper.down"); }));
  ASSERT_TRUE(program.AwaitCommand());

  program.Tap(ID_CHECK_PATTERN);
  EXPECT_EQ(program.Page(), "TestPrintPage");
  ASSERT_TRUE(program.RunUntil([&] { return program.Text(ID_JOBNAME) == "Check pattern"; }));
  program.Tap(ID_ABORTPRINT);
  ASSERT_TRUE(program.AwaitPage("HeadsAlignment2"));
  program.Do("set cover 1");
  EXPECT_TRUE(program.RunUntil([&] { return !program.IsEnabled(ID_HEAD_CLEANING_SOFT_2); }, 5000));
}

}  // namespace
