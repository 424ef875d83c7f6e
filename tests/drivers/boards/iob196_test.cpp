/*
 * Drives a simulated IOB196 motor board through its driver and checks settings, wires, moves and
 * failures. Wiper pairs the board with the driver; the fixture joins it to a Rig, and the shared
 * Motions cases run on it as well. Most tests start, place the board and mark it referenced, then
 * call MoveTo, which waits for the end of the motion and returns its result. Rotating axes get the
 * most attention, because there the driver also sets the board's encoder after a move.
 */
#include "drivers/boards/iob196.h"

#include <gmock/gmock.h>

#include "drivers/boards/motor_boards.h"
#include "drivers/objects.h"
#include "simulation/bus/pace.h"

using testing::ElementsAre;
using testing::IsEmpty;
using Hang = sim::MotorBoard::Hang;

namespace {

/// It keeps its power between the motions.
struct Wiper : MotorBoardAxis<IOB196, sim::MotorBoard::Kind::iob196> {
  // With a timeout of 0 the driver would drop Run for one cycle after a motion, which one test
  // below sets on purpose.
  explicit Wiper(Rig& rig) : MotorBoardAxis(rig) { driver->SetConfig("PowerTimeout", {500}); }
};

struct Iob196 : testing::Test, Rig, Wiper {
  // The fixture is both a Rig and a Wiper, so without the cast *this would fit Wiper's copy
  // constructor as well. Rig stands before Wiper in the base list and is therefore ready when the
  // board and driver are added to it.
  Iob196() : Wiper(static_cast<Rig&>(*this)) {}

  // The place and the reference are set on the running board, and the 100 ms let the driver take
  // them in. A failed ASSERT_TRUE leaves this helper but not the calling test.
  void StartReferencedAt(int place) {
    ASSERT_TRUE(Start());
    board->put_at(place);
    board->set_referenced(true);
    RunFor(100);
  }
  TWFaxisResult MoveTo(int position, int mode = moveAbsolute) {
    return TWFauto_Move(plat::forever, driver, 0, mode, position, 1000, 0, 0, 0);
  }

  static constexpr int run = 1 << 6, setEncoder = 1 << 10;
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(IOB196, Motions, MotionCasesOf<Wiper>(), MotionCaseName);

TEST_F(Iob196, WritesItsSettingsAtTheStartAndLimitsWhenTheyChange) {
  for (const char* key : {"invertHomeSwitch", "Brake", "ReverseDirection"}) driver->SetConfig(key, {1});
  TWFaxis& words = driver->axes[0];
  words.homeValue1 = 30;
  words.homeValue2 = 700;
  words.maxPosition = 9000;
  ASSERT_TRUE(Start());
  RunFor(100);
  EXPECT_EQ(Written(*board),
            "2071:5/2=10000 2071:7/2=2000 2071:8/2=2000 2071:12/2=700 2071:13/2=30 2071:40/1=1 "
            "2071:17/4=0 2071:18/4=9000 2071:3/2=26760");

  words.minPosition = 9000;
  RunFor(100);
  // With both limits at 9000 no range is left, and the configuration word loses bit 7: 26760 - 128
  // = 26632.
  EXPECT_EQ(Written(*board), "2071:17/4=9000 2071:3/2=26632");
  EXPECT_EQ(TWFauto_Home(plat::forever, driver, 0, 30, 900), axisDone);
  // The first home value is still 30, so just the second one, 900 in place of 700, is written.
  EXPECT_EQ(Written(*board), "2071:12/2=900");
}

TEST_F(Iob196, TakesItsConfigurationWordFromItsDictionary) {
  // The data bytes come low byte first: 01,20 is 0x2001 = 8193. The brake setting is then added to
  // that word as bit 3, giving 8201.
  folder.write("wiper.ccr", "0x2071,  3, 2,01,20\n");
  driver->SetConfig("ConfigFile", {"wiper.ccr"});
  driver->SetConfig("Brake", {true});
  ASSERT_TRUE(Start());
  EXPECT_THAT(Written(*board), testing::EndsWith("2071:8/2=2000 2071:3/2=8193 2071:3/2=8201"));
}

TEST_F(Iob196, FollowsItsWires) {
  TWFflag tank, home, ready, pump = 1, unlock = 1;
  driver->BindDigitalInNamed(3, tank, "Tank");
  driver->BindAxisInput("Home", home);
  driver->BindAxisInput("Ready", ready);
  driver->BindDigitalOut(2, pump);
  driver->BindAxisOutput("UnlockBrake", unlock);
  driver->SetConfig("BrakeOverride", {1});
  board->set_input(3, true);
  StartReferencedAt(-5);
  EXPECT_TRUE(tank && home && ready && board->output(2));
  EXPECT_EQ(board->commands(), 1 << 13 | run | 1 << 5);
  for (const char* name : {"Tank", "Home", "Ready", "Ref.Done", "Run", "D.OUT:2"}) {
    EXPECT_EQ(IoValue(*driver, name), 1) << name;
  }
  EXPECT_EQ(IoValue(*driver, "Encoder"), -5);
  EXPECT_EQ(TWFdrv::GetStatusText(driver.get(), 0).text, "Ready");
}

TEST_F(Iob196, DropsItsPowerForOneCycleWithoutAPowerTimeout) {
  driver->SetConfig("PowerTimeout", {0});
  StartReferencedAt(0);
  EXPECT_EQ(MoveTo(100), axisDone);
  EXPECT_EQ(IoValue(*driver, "Run"), 0);
  Step();
  EXPECT_EQ(IoValue(*driver, "Run"), 1);
}

TEST_F(Iob196, ARotatingAxisTurnsOneWayAndKeepsItsEncoderWithinOneTurn) {
  // A positive round-up makes the axis turn upwards only. From 3900 to 100 it runs on to 4100, and
  // the encoder is then set back by 4000 to 100; place() keeps counting, encoder() does not.
  driver->SetConfig("EncoderRoundUp", {4000});
  StartReferencedAt(3900);
  EXPECT_EQ(MoveTo(100), axisDone);
  EXPECT_EQ(board->place(), 4100);
  EXPECT_EQ(driver->axes[0].position, 100);
  EXPECT_EQ(MoveTo(600), axisDone) << "at once after it";
  EXPECT_EQ(board->place(), 4600);

  // A negative round-up turns the axis downwards. The target 700 becomes 700 - 4000 = -3300, so
  // from encoder 600 it travels -3900 and the place goes from 4600 to 700. The relative move leads
  // to -3300 - 3400 = -6700, which becomes -2700 within the turn.
  driver->SetConfig("EncoderRoundUp", {-4000});
  EXPECT_EQ(MoveTo(700), axisDone);
  EXPECT_EQ(board->place(), 700);
  EXPECT_EQ(board->encoder(), -3300);
  EXPECT_EQ(MoveTo(-3400, moveRelative), axisDone);
  EXPECT_EQ(board->encoder(), -2700);
}

TEST(Iob196InHaste, AMoveThatTakesThePlaceOfAnotherEndsAtItsOwnTarget) {
  // Each pace gets a Rig of its own, and the pace is declared first so that it outlasts that Rig.
  // The first move is given up after 0 to 39 ms, to hit each stage of its handshake; the second
  // must end at 1000 and not at 4000.
  for (const int look : {0, 4, 25}) {
    const sim::PaceOverride pace({.look = look});
    Rig rig;
    Wiper wiper(rig);
    ASSERT_TRUE(rig.Start());
    wiper.board->set_referenced(true);
    rig.RunFor(50);
    for (int ms = 0; ms < 40; ++ms) {
      SCOPED_TRACE(testing::Message() << ms << " ms, a look each " << look << " ms");
      TWFauto_Move(noWait, wiper.driver, 0, moveAbsolute, 4000, 1000, 0, 0, 0);
      rig.RunFor(ms);
      wiper.driver->Abandon(0);
      if (ms % 2 == 0) {
        rig.RunFor(200);
        EXPECT_EQ(wiper.board->speed(), 0) << "nobody waits for it any more";
      }
      EXPECT_EQ(TWFauto_Move(plat::forever, wiper.driver, 0, moveAbsolute, 1000, 1000, 0, 0, 0), axisDone);
      EXPECT_EQ(wiper.board->place(), 1000);
    }
  }
}

TEST_F(Iob196, AFailedMoveLeavesTheEncoderAlone) {
  driver->SetConfig("EncoderRoundUp", {4000});
  StartReferencedAt(0);
  // The failure comes while the axis is under way. The encoder must then still agree with the
  // place, since a correction for the turn belongs to a completed move.
  After(100, [&] { board->fail(8, 5); });
  EXPECT_EQ(MoveTo(3000), axisFailed);
  RunFor(200);
  EXPECT_NEAR(board->encoder(), board->place(), 1);
  EXPECT_THAT(Errors(), ElementsAre("500/8"));
  EXPECT_THAT(app.logged("Error code"), ElementsAre("Error code: 8 "));
  EXPECT_THAT(app.logged("Move Execution"),
              ElementsAre("Move Execution Error 8", "Move Execution Parameter 5 invalid"));
}

TEST_F(Iob196, GivesUpOnAnEncoderThatIsNotSet) {
  driver->SetConfig("EncoderRoundUp", {4000});
  StartReferencedAt(0);
  board->hang(Hang::set_encoder);
  EXPECT_EQ(MoveTo(300), axisFailed);
  RunFor(200);
  // The request to set the encoder has been withdrawn, leaving Run alone. Otherwise the board
  // would carry it out late, once it stops hanging; the encoder staying at 300 below shows that it
  // does not.
  EXPECT_EQ(board->commands(), run);

  EXPECT_FALSE(driver->SetConfig("Encoder", {77}));
  RunFor(200);
  EXPECT_EQ(board->commands(), run);
  board->hang(Hang::none);
  RunFor(200);
  EXPECT_EQ(board->encoder(), 300);
  EXPECT_THAT(Errors(), ElementsAre("518"));

  EXPECT_TRUE(driver->SetConfig("Encoder", {77}));
  EXPECT_EQ(driver->axes[0].position, 77);
}
