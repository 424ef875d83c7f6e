/*
 * Checks how the IOB224 driver turns settings and wires into writes to a simulated plain node.
 * Settings given before Start() go out together during the start, while later ones are written
 * straight away. Each test compares the text of Written(*board), which holds just what is new
 * since the last call, or the values at the two ends of a wire. Numbers outside the board's range
 * must leave a log line and no write.
 */
#include "drivers/boards/iob224.h"

#include <gmock/gmock.h>

#include "drivers/objects.h"
#include "frameworklib/core/last_log_line.h"
#include "simulation/devices/boards/plain_tables.h"
#include "support/rig.h"

using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

struct Iob224 : testing::Test, Rig {
  static constexpr const char* address = "tarn_iob:1->can0:4";
  std::shared_ptr<sim::PlainNode> board = Attach(address, std::make_shared<sim::PlainNode>(4, sim::iob224()));
  std::shared_ptr<IOB224> driver = Add(IOB224::Create("AFS-IO", 104, address));
};

}  // namespace

TEST_F(Iob224, WritesAllSettingsAtTheStart) {
  // The key is written in lower case here and as "AI Filter" further down: case does not matter.
  driver->SetConfig("ai filter", {3});
  driver->SetConfig("AI Threshold", {2, 40});
  driver->SetConfig("AI Inhibit Time", {500});
  // Outputs are bits counted from 1. Keeping output 2 clears bit 1 of the mask, 65535 - 2 = 65533,
  // and any value but 0 for output 3 sets bit 2, which gives the 4 at subindex 19.
  driver->SetConfig("DO Keep Last On Error", {2});
  driver->SetConfig("DO Set Value On Error", {3, 7});
  driver->SetConfig("AO Keep Last On Error", {1});
  driver->SetConfig("AO Set Value On Error", {2, 900});
  // Input 8 uses subindexes 40 + 7 = 47 for the switch and 48 + 7 = 55 for the time, which goes
  // out in tens: 250 / 10 = 25.
  driver->SetConfig("DI Set Latch Time", {8, 250});
  // The last argument is 0, so the action is off and zeros are written in place of its other
  // numbers.
  driver->SetConfig("AI Set Threshold Action", {1, 2, 100, 3000, 0});
  // The refused write must not end the start; the settings behind it still go out.
  board->refuse(0x2011, 9);
  ASSERT_TRUE(Start());
  const std::string written = Written(*board);
  EXPECT_THAT(written, testing::StartsWith(
                           "1800:2/1=255 1800:3/2=0 1800:5/2=0 1801:2/1=255 1801:3/2=500 1801:5/2=0 "
                           "2011:8/1=10 2011:9/1=10 2011:10/1=5 2011:11/1=3 2011:16/2=0 2011:17/2=40 "
                           "2011:18/2=65533 2011:19/2=4 2011:20/1=0 2011:21/2=0 2011:22/1=1 2011:23/2=900 "
                           "2011:40/1=0 2011:48/1=0 2011:41/1=0 "));
  EXPECT_THAT(written,
              testing::EndsWith("2011:47/1=1 2011:55/1=25 2011:56/1=0 2011:58/2=0 2011:60/1=0 2011:62/1=0 "
                                "2011:57/1=0 2011:59/2=0 2011:61/1=0 2011:63/1=0"));
}

TEST_F(Iob224, LogsASettingThatItLacksUnlessThatIsOnlyOffered) {
  // The driver has no key spelt like this. An offer may pass unheeded, but a direct setting must
  // leave a trace in the log.
  driver->OfferConfig("AI Treshold", {2, 40});
  EXPECT_THAT(last_log_line(), testing::Not(HasSubstr("Treshold")));
  driver->SetConfig("AI Treshold", {2, 40});
  EXPECT_THAT(last_log_line(), HasSubstr("there is no setting AI Treshold"));
}

TEST_F(Iob224, WritesLatchesAtOnceAndThresholdActionsWhenTheyChange) {
  ASSERT_TRUE(Start());
  Written(*board);
  driver->SetConfig("AI Set Threshold Action", {2, 4, 100, 3000, 1});
  // 3000 is sent in tens as a single byte: 300 - 256 = 44.
  EXPECT_EQ(Written(*board), "2011:57/1=4 2011:59/2=100 2011:61/1=44 2011:63/1=1");
  // Only the number that differs, 101, is written again. The latch goes out even though both its
  // zeros were already sent at the start.
  driver->SetConfig("AI Set Threshold Action", {2, 4, 101, 3000, 1});
  driver->SetConfig("DI Set Latch Time", {1, 0});
  EXPECT_EQ(Written(*board), "2011:59/2=101 2011:40/1=0 2011:48/1=0");
  Step();
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Iob224, FollowsItsWires) {
  TWFflag latch, sameLatch, lamp = 1, overruled = 0;
  plat::Shared<std::uint16_t> level, speed = 40'000;
  driver->BindDigitalIn(26, latch);
  driver->BindDigitalIn(26, sameLatch);
  // Two variables may read one input and both get its value, but of two bound to one output the
  // later decides: lamp, not overruled.
  driver->BindDigitalOut(4, overruled);
  driver->BindDigitalOut(4, lamp);
  driver->BindAnalogInNamed(2, level, "Fold");
  driver->BindAnalogOut(2, speed);
  board->set_input("A.IN:2-LATCH", 1);
  board->set_input("A.IN:2", 1234);
  ASSERT_TRUE(Start());
  Step(3);
  EXPECT_TRUE(latch && sameLatch && board->output("D.OUT:4"));
  EXPECT_EQ(level, 1234);
  EXPECT_EQ(board->output("A.OUT:2"), 40'000);
  EXPECT_EQ(IoValue(*driver, "Fold"), 1234);
  EXPECT_EQ(IoValue(*driver, "A.IN:2-LATCH"), 1);
}

TEST_F(Iob224, IgnoresWhatHasNoPlace) {
  ASSERT_TRUE(Start());
  Written(*board);
  TWFflag flag;
  plat::Shared<std::int16_t> word;
  driver->BindDigitalIn(0, flag);
  driver->BindDigitalOut(65, flag);
  driver->BindAnalogOut(5, word);
  // A number without a place still returns true, as does an unknown key; false is kept for
  // arguments that are missing or of the wrong kind. The three bindings and three settings make
  // the six log lines.
  EXPECT_TRUE(driver->SetConfig("DI Set Latch Time", {9, 100}));
  EXPECT_TRUE(driver->SetConfig("AI Set Threshold Action", {0, 1, 1, 1, 1}));
  EXPECT_TRUE(driver->SetConfig("DO Set Value On Error", {17, 1}));
  EXPECT_THAT(app.logged("AFS-IO: no place"), SizeIs(6));

  EXPECT_TRUE(driver->SetConfig("No such key", {}));
  EXPECT_FALSE(driver->SetConfig("DI Set Latch Time", {1}));
  EXPECT_FALSE(driver->SetConfig("AI Filter", {"fast"}));
  EXPECT_EQ(Written(*board), "");
}
