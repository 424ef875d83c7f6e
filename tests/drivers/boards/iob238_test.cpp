/*
 * Tests a keypad driver, IOB238, that turns contacts into commands for the panel. A test changes a
 * contact on the simulated board or through a bound variable, lets time pass and takes the posts
 * from the TWFpanelPosts queue as text, command/1 for a press and command/0 for a release. Much
 * depends on time: a contact with a long press command is decided only when it is released or has
 * been held for about 1500 ms. What is already held at the start counts as no press.
 */
#include "drivers/boards/iob238.h"

#include <gmock/gmock.h>

#include "drivers/objects.h"
#include "frameworklib/core/upward.h"
#include "model/codes/machine_keys.h"
#include "simulation/devices/boards/plain_tables.h"
#include "support/rig.h"

namespace {

struct Iob238 : testing::Test, Rig {
  // Contact 1.1 has separate commands for a short press, a long press and the release, while
  // OnChange:12 covers both contacts of button 12 with one command.
  Iob238() {
    driver->SetConfig("OnPress:1.1", {103});
    driver->SetConfig("onlongpress:1.1", {104});
    driver->SetConfig("OnRelease:1.1", {105});
    driver->SetConfig("OnChange:12", {40});
  }

  /// The commands that the panel gets within that time, as "40/1 40/0".
  std::string Posted(int ms = 10) {
    RunFor(ms);
    std::string text;
    // The queue is emptied, so the next call sees only what was posted after this one.
    while (const auto post = TWFpanelPosts::Take()) {
      text += fmt::format("{}{}/{}", text.empty() ? "" : " ", post->wParam, post->lParam);
    }
    return text;
  }
  std::string Touch(const std::string& contact, bool pressed, int ms = 10) {
    board->set_input("Button:" + contact, pressed);
    return Posted(ms);
  }

  static constexpr const char* address = "tarn_iob:1->can1:2";
  std::shared_ptr<sim::PlainNode> board = Attach(address, std::make_shared<sim::PlainNode>(2, sim::iob238()));
  std::shared_ptr<IOB238> driver = Add(IOB238::Create("Keypad", 202, address));
};

}  // namespace

TEST_F(Iob238, PostsShortAndLongPresses) {
  driver->SetConfig("OnLongPress:2.2", {7});
  ASSERT_TRUE(Start());
  EXPECT_EQ(Written(*board), "2011:40/1=5 2011:41/1=2");
  EXPECT_EQ(Posted(), "");
  EXPECT_EQ(Touch("1.1", true, 1000), "");
  // A long press was still possible until now, so the short press is posted together with the
  // release.
  EXPECT_EQ(Touch("1.1", false), "103/1 105/0");

  EXPECT_EQ(Touch("1.1", true, 1490), "");
  // Held for 3500 ms in all, the contact posts its long press once, and the release then brings no
  // 103.
  EXPECT_EQ(Posted(2000), "104/1");
  EXPECT_EQ(Touch("1.1", false), "105/0");

  EXPECT_EQ(Touch("1.1", true, 1000), "");
  EXPECT_EQ(Touch("2.2", true, 1490), "") << "it takes the place of the first";
  EXPECT_EQ(Posted(20), "7/1");
  Touch("2.2", false);

  driver->SetConfig("OnPress:5.1", {int{keyPause}});
  EXPECT_EQ(Touch("1.1", true, 1000), "");
  EXPECT_EQ(Touch("5.1", true), fmt::format("{}/1", int{keyPause}));
  EXPECT_EQ(Touch("1.1", false), "105/0") << "a pause takes back what the press would have begun";
}

TEST_F(Iob238, ItsPostHasTheMandateOfThePress) {
  ASSERT_TRUE(Start());
  for (const bool stops : {true, false}) {
    EXPECT_EQ(Touch("1.1", true, 1000), "");
    // The mandate is ended between press and release. The post made at the release must carry the
    // one from the press, so it no longer holds; on the second pass it does.
    if (stops) TWFmandate::EndAll();
    board->set_input("Button:1.1", false);
    RunFor(10);
    EXPECT_EQ(TWFpanelPosts::Take()->mandate.Holds(), !stops);
    EXPECT_EQ(Posted(), "105/0");
  }
}

TEST_F(Iob238, ThePanelSeesTheContactsOfTheSameMoment) {
  TWFflag second;
  driver->BindAxisInput("Button:12.2", second);
  ASSERT_TRUE(Start());
  EXPECT_EQ(Touch("12.1", true), "40/1");
  std::vector<int> seen;
  // The callback reads the bound variable while the post is being made: it must already show 1 at
  // the press and 0 at the release.
  TWFpanelPosts::Attach([&] { seen.push_back(second); });
  EXPECT_EQ(Touch("12.2", true), "40/1");
  EXPECT_EQ(IoValue(*driver, "Button:12.2"), 1);
  EXPECT_EQ(Touch("12.2", false), "40/0");
  // The callback refers to local variables, so it has to be detached before they go out of scope.
  TWFpanelPosts::Attach({});
  EXPECT_THAT(seen, testing::ElementsAre(1, 0));
}

TEST_F(Iob238, VariablesPressContactsAndLightLeds) {
  TWFflag presses = 0, led = 6;
  driver->BindAxisOutput("AddInput:12.1", presses);
  driver->BindAxisOutput("Led:12", led);
  ASSERT_TRUE(Start());
  EXPECT_EQ(Posted(300), "");
  presses = 1;
  EXPECT_EQ(Posted(), "40/1");
  // The variable still holds the contact closed, so the real one changes nothing by closing and
  // opening.
  EXPECT_EQ(Touch("12.1", true) + Touch("12.1", false), "");
  // 6 is binary 110, and its two low bits make 2.
  EXPECT_EQ(board->output("Led:12"), 2);
  EXPECT_EQ(IoValue(*driver, "Led:12"), 2);
}

TEST_F(Iob238, WorksWithoutABoard) {
  const auto bare = Add(IOB238::Create("Bare", 1, ""));
  TWFflag presses = 0;
  bare->SetConfig("OnPress:5.1", {9});
  bare->BindAxisOutput("AddInput:5.1", presses);
  ASSERT_TRUE(Start());
  EXPECT_EQ(Posted(100), "");
  presses = 1;
  EXPECT_EQ(Posted(1000), "") << "its device has only now told that it is held";
  // The first rise was taken as the starting state, so the variable has to fall and rise again
  // before a press is posted.
  presses = 0;
  EXPECT_EQ(Posted(), "");
  presses = 1;
  EXPECT_EQ(Posted(), "9/1");
}

TEST_F(Iob238, AContactThatIsHeldAtTheStartIsNoPress) {
  board->set_input("Button:12.1", 1);
  ASSERT_TRUE(Start());
  EXPECT_EQ(Posted(2000), "");
  EXPECT_EQ(Touch("12.1", false), "40/0");
}

TEST_F(Iob238, AContactThatChangesDuringTheStartDoesNotKillTheKeypad) {
  // During the start the contacts read as 1, which the driver takes as 1.1 being held, while on
  // the board it is open. The later correction therefore posts the release 105/0 along with the
  // real press of 12.1.
  board->on_read(0x2011, 1, [](const sim::Bytes&) { return sim::to_bytes(std::uint32_t{1}); });
  ASSERT_TRUE(Start());
  EXPECT_EQ(Touch("12.1", true, 990), "");
  EXPECT_EQ(Posted(20), "105/0 40/1");
}

TEST_F(Iob238, IgnoresWhatHasNoPlace) {
  TWFflag flag;
  for (const char* name : {"Button:13.1", "Button:1.3", "Button:1", "Home"})
    driver->BindAxisInput(name, flag);
  for (const char* name : {"Led:0", "Led:13", "AddInput:0.1"}) driver->BindAxisOutput(name, flag);
  for (const char* name : {"OnPress:3", "OnChange:13", "OnRelease:"})
    EXPECT_TRUE(driver->SetConfig(name, {1}));
  // There is room for 128 of these bindings, and the last one is logged. With four inputs, three
  // outputs and three settings that makes 11.
  for (int i = 0; i < 129; ++i) driver->BindAxisOutput("AddInput:1.1", flag);
  EXPECT_EQ(app.logged("no place").size(), 11u);
}
