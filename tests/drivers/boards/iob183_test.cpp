/*
 * Checks the driver of a motor board, its settings, inputs and the motions home, move and jog,
 * against a simulated board on a bus. A test asks for a motion, lets simulated time run, and
 * compares the driver's result and errors with what the board did and which objects were written
 * to it. Several tests disturb a motion at chosen moments, through faults, stops or missing
 * replies. What they guard is that the motor does not turn unless the driver counts itself busy.
 */
#include "drivers/boards/iob183.h"

#include <gmock/gmock.h>

#include "drivers/boards/motor_boards.h"
#include "drivers/objects.h"
#include "frameworklib/core/mandate.h"
#include "simulation/bus/pace.h"

using testing::ElementsAre;
using testing::IsEmpty;
using Board = sim::MotorBoard;

namespace {

struct Carriage : MotorBoardAxis<IOB183, Board::Kind::iob183> {
  explicit Carriage(Rig& rig) : MotorBoardAxis(rig) {
    // The trouble comes during the search for the switch, which looks only at "Execute".
    results.insert(results.begin(), {TWFmotion::home, Trouble::fault, errorHomeNotStarted});
  }
};

// Rig stands before Carriage among the bases, so it is complete when Carriage receives it and adds
// the driver to it.
struct Iob183 : testing::Test, Rig, Carriage {
  Iob183() : Carriage(static_cast<Rig&>(*this)) {}

  // Gives the driver 100 ms to see the new place. Reading the written objects also empties the
  // list, so the tests that follow see only their own writes.
  void StartAt(int place, bool referenced = true) {
    ASSERT_TRUE(Start());
    board->put_at(place);
    board->set_referenced(referenced);
    RunFor(100);
    Written(*board);
  }
  // The waiting form: it returns when the motion has ended. Tests that interfere with a motion
  // call the function with noWait instead.
  TWFaxisResult Home() { return TWFauto_Home(plat::forever, driver, 0, 100, 2000); }
  TWFaxisResult Move(int mode, int position) {
    return TWFauto_Move(plat::forever, driver, 0, mode, position, 1000, keepValue, keepValue, 0);
  }
  TWFaxisResult Jog(bool on, int direction) {
    return TWFauto_Jog(plat::forever, driver, 0, on, direction, 1000, keepValue, keepValue);
  }

  // Refers to the driver's own axis data, so values set here before the start take part in it.
  TWFaxis& words = driver->axes[0];
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(IOB183, Motions, MotionCasesOf<Carriage>(), MotionCaseName);

TEST_F(Iob183, WritesItsSettingsAndTakesTheBoardsRamps) {
  // These are the ramps stored in the board. The driver takes them over where nothing is set,
  // while moveAcc keeps its own 50.
  board->set<std::uint16_t>(0x2071, 7, 300);
  board->set<std::uint16_t>(0x2071, 8, 1400);
  words.moveAcc = 50;
  driver->SetConfig("AI Threshold", {1, 20});
  ASSERT_TRUE(Start());
  EXPECT_EQ(Written(*board),
            "2071:4/2=1 2071:5/2=1250 2071:11/4=100 2071:28/1=55 2071:3/2=10243 2011:16/2=1");
  EXPECT_EQ(words.jogAcc, 300);
  EXPECT_EQ(words.homeDec, 1400);

  EXPECT_EQ(Move(moveRelative, -100), axisDone);
  EXPECT_EQ(board->place(), 900);
  // The move needs 50 instead of the board's 300, so it is written first. The homing afterwards
  // has to put 300 back.
  EXPECT_EQ(Written(*board), "2071:7/2=50");
  EXPECT_EQ(Home(), axisDone);
  EXPECT_EQ(Written(*board), "2071:12/2=2000 2071:13/2=100 2071:7/2=300");
}

TEST_F(Iob183, TakesItsDictionaryAndNamesAnObjectThatIsRefused) {
  // Lines hold the object, its subindex, its size and the bytes in hex, lowest first: 00,21 is
  // 0x2100, or 8448, and 40 is 64. Subindex 3 is written last although the file names it first.
  folder.write("z.ccr", "0x2071,  3, 2,00,21\n0x2071, 29, 1,40\n");
  driver->SetConfig("ConfigFile", {"z.ccr"});
  words.option = 1;
  ASSERT_TRUE(Start());
  EXPECT_THAT(Written(*board), testing::EndsWith("2071:29/1=64 2071:3/2=8448"));

  Stop();
  board->refuse(0x2071, 29);
  Add(IOB183::Create("Carriage", 10, address))->SetConfig("ConfigFile", {"z.ccr"});
  EXPECT_FALSE(Start());
  // The error carries the object as a decimal number: 8305 is 0x2071.
  EXPECT_THAT(Errors(), ElementsAre("434/8305/29", "433"));
  EXPECT_THAT(app.events()[0].text, testing::HasSubstr("KVal Run"));
}

TEST_F(Iob183, FollowsItsWires) {
  TWFflag level, trap, limit, valve = 1;
  plat::Shared<std::int16_t> humidity;
  driver->BindDigitalIn(16, level);
  driver->BindAxisInput("aux in", trap);
  driver->BindAxisInput("PosLimit", limit);
  driver->BindDigitalOut(9, valve);
  driver->BindAnalogIn(2, humidity);
  driver->BindAnalogIn(3, humidity);
  // These three channels feed the bound level, the aux input and the positive limit.
  for (const int channel : {16, 17, 19}) board->set_input(channel, true);
  board->set_environment(25, 200, 777);
  StartAt(1000);
  EXPECT_TRUE(level && trap && limit && board->output(9));
  EXPECT_EQ(humidity, 200);
  for (const char* name : {"Max Level 8", "Aux In", "Limit H", "Ready", "Vi 5"}) {
    EXPECT_EQ(IoValue(*driver, name), 1) << name;
  }
  EXPECT_EQ(IoValue(*driver, "PTC"), 777);
  TWFanswer answer;
  ASSERT_TRUE(driver->GetInfo("ENV Status Address", {}, answer));
  // Both values share one number: 200 in the upper 16 bits and 25 in the lower, which makes
  // 13107225.
  EXPECT_EQ(answer.Integer(0), 200 << 16 | 25);
}

TEST_F(Iob183, EachBoardHasTheReadyInputOfItsFirmware) {
  const auto old = Attach("ixxat_can:9", std::make_shared<Board>(9, Board::Kind::iob183));
  // The two boards report different versions, and each driver has to go by its own board's.
  old->set_version("9999");
  const auto second = Add(IOB183::Create("Second", 9, "ixxat_can:9"));
  const auto texts = [&] {
    RunFor(100);
    return std::vector{TWFdrv::GetStatusText(driver.get(), 0).text,
                       TWFdrv::GetStatusText(second.get(), 0).text};
  };
  ASSERT_TRUE(Start());
  EXPECT_THAT(texts(), ElementsAre("Ready", "Ready"));
  old->set_ready(false);
  board->set_flag(Board::Flag::emergency, true);
  // The carriage comes first: its emergency flag reads as missing power, while the old board's
  // lost ready signal reads as a disabled motor.
  EXPECT_THAT(texts(), ElementsAre("Warning: Driver power missing", "Warning: Motor disabled"));
}

TEST_F(Iob183, SoftwareLimitsWaitForTheReferenceAndKeepAJogFromGoingFurther) {
  words.minPosition = 2000;
  words.maxPosition = 3000;
  StartAt(1000, false);
  RunFor(100);
  // Without a reference the position means nothing yet, so no limits are written.
  EXPECT_EQ(Written(*board), "");
  board->set_referenced(true);
  RunFor(100);
  // With the reference both limits go out, and then the option word with 128 added: 10243 becomes
  // 10371.
  EXPECT_EQ(Written(*board), "2071:17/4=2000 2071:18/4=3000 2071:3/2=10371");

  // At 1000 the axis already lies below the minimum of 2000. A jog further out counts as done at
  // once, without a motion or an error.
  EXPECT_EQ(Jog(true, directionReverse), axisDone);
  RunFor(50);
  EXPECT_FALSE(driver->IsBusy());
  EXPECT_EQ(board->place(), 1000);
  EXPECT_THAT(Errors(), IsEmpty());

  // Towards the range the jog is let through, and it is the reported limit that ends it.
  Jog(true, directionForward);
  RunFor(400);
  EXPECT_THAT(Errors(), ElementsAre("500/17"));
  EXPECT_THAT(app.events()[0].text, testing::HasSubstr("Position limit reached"));
}

TEST_F(Iob183, AJogTurnsRoundWhenItIsAskedToWithoutARelease) {
  StartAt(5000);
  Jog(true, directionForward);
  RunFor(50);
  // A repeated request in the same direction must not interrupt the motion, so the speed is
  // checked at once, with no time passing.
  EXPECT_EQ(Jog(true, directionForward), axisDone);
  EXPECT_GT(board->speed(), 0) << "the same way goes on";
  EXPECT_EQ(Jog(true, directionReverse), axisDone);
  RunFor(50);
  EXPECT_LT(board->speed(), 0);
}

TEST(Iob183InHaste, AJogDoesNotRunOnWhenTheBoardFailsAsItIsAskedFor) {
  // Set before the rig is made so that the whole run is slow. This is why the test builds its own
  // rig and does not use the fixture.
  const sim::PaceOverride pace(sim::slow);
  Rig rig;
  Carriage carriage(rig);
  ASSERT_TRUE(rig.Start());
  rig.RunFor(50);
  // Moves the fault through the first 30 ms after the request, one millisecond at a time, to meet
  // each stage of the exchange with the board.
  for (int ms = 0; ms < 30; ++ms) {
    SCOPED_TRACE(ms);
    rig.After(ms, [&] { carriage.Fault(); });
    TWFauto_Jog(noWait, carriage.driver, 0, true, directionForward, 1000, keepValue, keepValue);
    rig.RunFor(300);
    // Whatever the moment of the fault, the board may turn only while the driver counts itself
    // busy.
    EXPECT_EQ(carriage.board->speed() != 0, carriage.driver->IsBusy());
    TWFauto_Jog(noWait, carriage.driver, 0, false, directionForward, 1000, keepValue, keepValue);
    rig.RunFor(1000);
    EXPECT_EQ(carriage.board->speed(), 0);
  }
}

TEST_F(Iob183, AMotorThatTurnsWhileNothingIsAskedOfItLosesItsPower) {
  constexpr std::uint64_t run = 1 << 6, startJog = 1 << 2;
  StartAt(1000);
  // Goes straight to the board, past the driver, so the driver sees a motion it never asked for.
  board->receive(1, sim::to_bytes(run | startJog));
  ASSERT_TRUE(RunUntil([&] { return board->speed() != 0; }, 100));
  EXPECT_TRUE(RunUntil([&] { return board->speed() == 0; }, 350));
  RunFor(300);
  // Run is back once the motor stands, and the jog bit has been cleared.
  EXPECT_EQ(board->commands(), run) << "until it stands";
}

TEST_F(Iob183, WhatTheBoardHasNotBegunIsTakenBackByAStop) {
  StartAt(1000);
  const std::function<void()> motions[] = {
      [&] { TWFauto_Home(noWait, driver, 0, 100, 2000); },
      [&] { TWFauto_Move(noWait, driver, 0, moveAbsolute, 5000, 1000, keepValue, keepValue, 0); },
      [&] { TWFauto_Jog(noWait, driver, 0, true, directionForward, 1000, keepValue, keepValue); },
  };
  for (const int ms : {0, 1, 2, 200, 499}) {
    for (const auto& ask : motions) {
      constexpr int onlyHomingTakesLonger = 2;
      // Homing, the first entry, is tried at all five moments; the move and the jog only up to 2
      // ms, as they begin sooner.
      if (&ask != motions && ms > onlyHomingTakesLonger) continue;
      SCOPED_TRACE(testing::Message() << ms << " ms, motion " << &ask - motions);
      ask();
      RunFor(ms);
      TWFmandate::EndAll();
      RunFor(50);
      // Two seconds without any movement show that the withdrawn request does not take effect
      // late.
      EXPECT_FALSE(RunUntil([&] { return board->speed() != 0; }, 2000));
      EXPECT_FALSE(driver->IsBusy());
    }
  }
  // A motion asked for within an endless mandate is not touched by EndAll and still begins.
  const TWFmandate::Scope scope(TWFmandate::Endless());
  motions[0]();
  RunFor(200);
  TWFmandate::EndAll();
  EXPECT_TRUE(RunUntil([&] { return board->speed() != 0; }, 2000)) << "as the heads' lift after an error";
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Iob183, OnItsSwitchItHomesWithoutASearch) {
  // A negative place lies on the switch. The first motion seen must then be the homing itself,
  // with no jog before it.
  StartAt(-300, false);
  EXPECT_EQ(TWFauto_Home(noWait, driver, 0, 100, 2000), axisStarted);
  ASSERT_TRUE(RunUntil([&] { return board->motion() != Board::Motion::none; }));
  EXPECT_EQ(board->motion(), Board::Motion::homing);
}

TEST_F(Iob183, HomesHoweverLongTheSearchRunsOut) {
  // In ms, at the speed of the search.
  for (const int runOut : {16, 18, 20, 22, 25, 40, 100, 400, 900}) {
    SCOPED_TRACE(runOut);
    // Chooses the deceleration so that the search, at half of 2000, takes runOut ms to stop. For
    // 100 ms that is 10000; for 16 ms it is 62500, which still fits into 16 bits.
    words.homeDec = 1000 * 2000 / 2 / runOut;
    // Only the first round starts the rig; later ones put the board back and clear its reference.
    if (!IsRunning()) StartAt(1000, false);
    board->put_at(5000);
    board->set_referenced(false);
    RunFor(200);
    EXPECT_EQ(Home(), axisDone) << testing::PrintToString(Errors());
    EXPECT_TRUE(board->is_referenced());
    EXPECT_EQ(board->place(), 0);
  }
}

TEST_F(Iob183, AHomingIsNotDoneWithoutItsReference) {
  constexpr std::uint64_t runAndAbort = 1 << 6 | 1 << 8;
  StartAt(-9000, false);
  TWFauto_Home(noWait, driver, 0, 100, 2000);
  ASSERT_TRUE(RunUntil([&] { return board->motion() == Board::Motion::homing; }));
  // Aborts the homing at the board behind the driver's back. The motion ends without a reference,
  // and the driver must report that instead of success.
  board->receive(1, sim::to_bytes(runAndAbort));
  EXPECT_FALSE(TWFauto_WaitDone(driver));
  EXPECT_THAT(Errors(), ElementsAre("510"));
}

TEST_F(Iob183, ASearchThatFindsNoSwitchIsStopped) {
  // So far away that the switch is not reached before the search times out.
  StartAt(1'000'000);
  driver->debugLevel = logWords;
  bool wasStopped = false;
  TWFauto_Home(noWait, driver, 0, 100, 2000);
  ASSERT_TRUE(RunUntil([&] {
    // Collected over the whole run, because the stop signal may be gone again by the time the
    // driver is no longer busy.
    wasStopped = wasStopped || IoValue(*driver, "Stop Jog") != 0;
    return !driver->IsBusy();
  }));
  EXPECT_TRUE(wasStopped);
  EXPECT_EQ(IoValue(*driver, "Execute"), 0);
  EXPECT_EQ(driver->Outcome(0), errorHomeTimeout);
  EXPECT_THAT(Errors(), ElementsAre("506/1"));
  EXPECT_THAT(app.logged("status: RUN"), ElementsAre("status: RUN REF_DONE"));
}

TEST_F(Iob183, EachWaitForTheBoardHasItsTimeout) {
  using enum Board::Hang;
  const auto home = [&] { return Home(); };
  const auto move = [&] { return Move(moveRelative, 10); };
  // Returns the result of the release, so a row with a jog tests how the stop is answered. The 10
  // ms let the jog get under way first.
  const auto jog = [&] {
    Jog(true, directionForward);
    RunFor(10);
    return Jog(false, directionForward);
  };
  // Each row names where the board hangs, the starting place, the motion, the expected error and
  // the time until it. Homing is allowed 500 ms more than a move. In the first row nothing hangs:
  // an absolute move without a reference is refused at once.
  const struct {
    Board::Hang hang;
    int place;
    std::function<TWFaxisResult()> ask;
    const char* error;
    int ms;
  } cases[] = {
      {none, 100, [&] { return Move(moveAbsolute, 0); }, "510", 0},
      {begin, 100, home, "502", 500 + 1600},
      {begin, -100, home, "502", 500 + 1600},
      {begin, 100, move, "503", 1600},
      {begin, 100, jog, "501", 250},
      {end, -100, home, "506/2", 500 + 3000},
      {end, 100, move, "507", 3000},
      {end, 100, jog, "505", 1000},
  };
  StartAt(0, false);
  for (const auto& row : cases) {
    board->put_at(row.place);
    RunFor(300);
    board->hang(row.hang);
    const std::int64_t asked = Now();
    EXPECT_EQ(row.ask(), axisFailed) << row.error;
    // The tolerance grows with the pace of the bus, since the driver learns of the board's state
    // only through its messages.
    EXPECT_NEAR(Now() - asked, row.ms, 20 + 3 * sim::pace().tell) << row.error;
    EXPECT_EQ(Errors().back(), row.error);
    board->hang(none);
    RunFor(200);
    // After a timeout the start bits must be withdrawn, or the board could begin the motion once
    // it recovers.
    EXPECT_EQ(board->commands(), 1 << 6) << row.error << ": only Run is left";
  }
  // Exactly one error for each row, so no failure is reported twice.
  EXPECT_EQ(Errors().size(), std::size(cases));
}
