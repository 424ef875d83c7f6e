/*
 * Tests the driver of a heater board, IOB231, on a simulated plain node: its start, its wires, its
 * error word, and when it resets an alarm or lets the controller run. Tests set the board's inputs
 * by name, let them settle and then look at the outputs. Settle() is needed after every such
 * change, since the board holds its inputs back and the driver would still see the old ones.
 */
#include "drivers/boards/iob231.h"

#include <gmock/gmock.h>

#include "drivers/objects.h"
#include "simulation/devices/boards/plain_tables.h"
#include "support/rig.h"

using testing::ElementsAre;

namespace {

struct Iob231 : testing::Test, Rig {
  /// Longer than the board keeps its inputs back.
  void Settle() { RunFor(110); }

  static constexpr const char* address = "tarn_iob:1->can1:7";
  std::shared_ptr<sim::PlainNode> board = Attach(address, std::make_shared<sim::PlainNode>(7, sim::iob231()));
  std::shared_ptr<IOB231> driver = Add(IOB231::Create("Heater", 115, address));
};

}  // namespace

TEST_F(Iob231, WritesItsDictionaryAndTheSettingsThatWereGiven) {
  // The bytes stand low byte first: 58,02 is 0x0258 = 600, written after the defaults and before
  // the settings.
  folder.write("heater.ccr", "0x2012, 25, 2,58,02\n");
  driver->SetConfig("ConfigFile", {"heater.ccr"});
  driver->SetConfig("OUT Diagnostic", {0});
  // The time has to fit one byte and is limited to 255. Input 9 in the next line has no place and
  // leads to no write.
  driver->SetConfig("DI Set Latch Time", {2, 300'000});
  driver->SetConfig("DI Set Latch Time", {9, 1000});
  driver->SetConfig("Ki", {7});
  // Output 3 is bit 2: the 4 at subindex 18 selects it and the 0 at subindex 19 is its value.
  driver->SetConfig("DO Set Value On Error", {3, 0});
  driver->SetConfig("AI Threshold", {9, 12});
  driver->SetConfig("DI Inhibit Time", {20});
  board->refuse(0x2012, 2);
  ASSERT_TRUE(Start());
  EXPECT_EQ(
      Written(*board),
      "1800:2/1=255 1800:3/2=200 1800:5/2=0 1801:2/1=255 1801:3/2=1000 1801:5/2=0 "
      "1802:2/1=255 1802:3/2=0 1802:5/2=0 1803:2/1=255 1803:3/2=1000 1803:5/2=0 "
      "2012:1/2=100 2012:2/2=60 2012:3/2=0 2012:19/2=0 2012:37/1=0 2012:25/2=600 "
      "2011:16/2=12 2011:18/2=4 2011:19/2=0 2012:2/2=7 2011:41/1=1 2011:49/1=255 2011:62/1=0 2012:37/1=1");
  // 8210 is 0x2012 in decimal, followed by the subindex of the refused Ki. The start goes on after
  // such a refusal, whereas a missing dictionary ends it.
  EXPECT_THAT(Errors(), ElementsAre("434/8210/2"));
}

TEST_F(Iob231, AMissingDictionaryEndsTheStart) {
  driver->SetConfig("ConfigFile", {"missing.ccr"});
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), ElementsAre("431"));
}

TEST_F(Iob231, FollowsItsWires) {
  TWFflag pidOk, valve = 1;
  plat::Shared<std::int16_t> aux;
  driver->BindDigitalIn(18, pidOk);
  driver->BindDigitalOutNamed(3, valve, "Opener");
  driver->BindAnalogIn(2, aux);
  driver->BindAnalogOut(1, aux);
  board->set_input("PID OK", 1);
  board->set_input("T.IN:2", -15);
  board->set_input("D", -3);
  ASSERT_TRUE(Start());
  Settle();
  EXPECT_TRUE(pidOk && board->output("D.OUT:3") && IoValue(*driver, "Opener") && IoValue(*driver, "PID OK"));
  EXPECT_EQ(aux, -15);
  EXPECT_EQ(IoValue(*driver, "D"), -3);
  // The variable aux is bound to analog output 1 too and holds -15 by now, yet nothing of it shows
  // here.
  EXPECT_EQ(board->output("T.SETP:") + board->output("A.OUT:1"), 0);
}

TEST_F(Iob231, RaisesEachNewErrorWordOnce) {
  ASSERT_TRUE(Start());
  // Bit 15 does not count: 0x8044 equals 0x44 and raises nothing new, and 0x8000 alone equals no
  // error. That leaves two errors from four words, each with its lowest set bit and the whole
  // word: 4/68 and 64/64.
  for (const int word : {0x44, 0x8044}) {
    board->set_input("Errors:", word);
    Settle();
    EXPECT_EQ(TWFdrv_ErrorText(driver.get()), "E0004 <Main input>|<Probe shortcut>");
  }
  for (const int word : {0x40, 0x8000}) {
    board->set_input("Errors:", word);
    Settle();
  }
  EXPECT_EQ(TWFdrv_ErrorText(driver.get()), "");
  EXPECT_THAT(Errors(), ElementsAre("500/4/68", "500/64/64"));
  EXPECT_THAT(app.events()[1].text, testing::HasSubstr("overtemperature"));
  EXPECT_THAT(app.logged("Error 0x"), ElementsAre("Error 0x0044!", "Error 0x0040!"));
}

TEST_F(Iob231, ResetsItsAlarmOnceTheProbeIsCoolOrWhenAskedTo) {
  const auto resets = [&](int errors, int temperature) {
    // The temperature settles before the error word changes, so the driver decides on the new
    // value and not on the one from the call before.
    board->set_input("T.IN:2", temperature);
    Settle();
    board->set_input("Errors:", errors);
    board->set_input("Alarm", errors != 0);
    Settle();
    return board->output("PID:AL.RESET:1") != 0;
  };
  ASSERT_TRUE(Start());
  // Only error 64, overtemperature, is reset by itself, and only below 750. Error 16 stays however
  // cool the probe is, until ResetFault() asks for it.
  EXPECT_FALSE(resets(64, 750));
  EXPECT_TRUE(resets(64, 749));
  EXPECT_FALSE(resets(0, 200));
  EXPECT_FALSE(resets(16, 200));
  EXPECT_TRUE(driver->ResetFault());
  EXPECT_TRUE(resets(16, 200));
}

TEST_F(Iob231, RunsOnlyWithASetPointAndWithoutAnAlarm) {
  const auto runs = [&](int setPoint) {
    driver->SetConfig("SetPoint", {setPoint});
    driver->SetConfig("Run", {1});
    Settle();
    return board->output("PID.RUN:1") != 0;
  };
  ASSERT_TRUE(Start());
  driver->debugLevel = logSteps;
  EXPECT_TRUE(runs(450));
  EXPECT_EQ(board->output("T.SETP:"), 450);
  // The target line must come once in these 90 seconds and not with each cycle.
  periodMs = 100;
  RunFor(90'000);
  EXPECT_THAT(app.logged("Target:"), ElementsAre("Target: 450, CurTemp:0, Y:0, P:0, I:0, D:0"));
  EXPECT_FALSE(runs(0));
  board->set_input("Alarm", 1);
  EXPECT_FALSE(runs(450));
}
