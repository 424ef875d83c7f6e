/*
 * Checks how a request for an error becomes an event: which registered text is taken, how its
 * placeholders are filled, how the number is written, and what reaches the panel or the list file.
 * Request() builds the input, and Event() and Message() of the fixture pass it to the app and hand
 * back the result. Texts are registered first, since a request is answered from what is registered
 * at that moment. The last test does both at once from two threads.
 */
#include "frameworklib/core/errors.h"

#include <gtest/gtest.h>

#include <thread>

#include "frameworklib/core/app.h"
#include "frameworklib/core/upward.h"
#include "support/host/temporary_folder.h"

namespace {

// Lets errors through except code 99. When the hook answers false, the raising call does so too
// and the panel gets no post.
struct App : TWFapp {
  bool SetError(const TWFerrorEvent& event) override { return event.code != filteredCode; }
  static constexpr int filteredCode = 99;
};

// Stands for unit 5: texts registered with it fit requests for unit 5, but not those for unit 6.
struct Feeder : TWFerrorUnit {
  [[nodiscard]] int ErrorUnitId() const override { return 5; }
  [[nodiscard]] std::string ErrorUnitName() const override { return "Feeder"; }
  [[nodiscard]] std::string ErrorAxisName(int axis) const override { return "Axis" + std::to_string(axis); }
};

// Unit 0 and axis -1 mean that there is none, and their names stay empty. Axis 0 is a real axis.
// The unit is called "Feeder" whatever its number, so names in the messages come from the request
// and not from the registered unit.
TWFerrorDef Request(int unit, int axis, int code, int sub1 = 0, int sub2 = 0, int sub3 = 0) {
  TWFerrorDef request;
  request.unit = unit;
  if (unit > 0) request.unitName = "Feeder";
  request.axis = axis;
  if (axis >= 0) request.axisName = "Y";
  request.code = code;
  request.sub1 = sub1;
  request.sub2 = sub2;
  request.sub3 = sub3;
  return request;
}

class Errors : public testing::Test {
 protected:
  [[nodiscard]] std::unique_ptr<TWFerrorEvent> Event(const TWFerrorDef& request) const {
    return app.BuildErrorEvent(request, false);
  }
  [[nodiscard]] std::string Message(const TWFerrorDef& request) const { return Event(request)->text; }

  App app;
  Feeder feeder;
};

}  // namespace

TEST_F(Errors, TakeTheBestFittingText) {
  ERR_RegisterAxis(TWFerrorUnit::any, errorAnyAxis, 514, "any", 0);
  ERR_RegisterAxis1(TWFerrorUnit::any, errorAnyAxis, 514, 1, "any,1", 0);
  ERR_RegisterAxis1(&feeder, 2, 514, 1, "feeder:2,1", 0);
  ERR_RegisterText(&feeder, errorNoAxis, 514, 7, 0, 0, "feeder,7", 0);
  ERR_Register2(60, 0, 4, "60,0,4", 0);
  ERR_Register3(60, 0, 0, 4, "60,0,0,4", 0);
  // The first sub-code 4 rules out a request with 9, which ends as "Error #61,9". Both texts for
  // 60 have 0 in that place and so remain candidates for sub-code 9.
  ERR_Register1(61, 4, "61,4", 0);

  const struct {
    TWFerrorDef request;
    const char* message;
  } cases[] = {
      {Request(5, 1, 514, 1), "any,1"},
      {Request(5, 1, 514, 3), "any"},
      {Request(5, 2, 514, 1), "feeder:2,1"},
      {Request(6, 2, 514, 1), "any,1"},
      {Request(5, -1, 514, 7), "feeder,7"},
      {Request(0, -1, 514, 7), "feeder,7"},  // without a unit, those of the texts do not count
      {Request(0, -1, 514, 0), "any"},
      {Request(0, -1, 60, 9), "60,0,0,4"},  // none shares a sub-code: the more general one
      {Request(0, -1, 61, 9), "Error #61,9"},
      {Request(5, -1, 61, 4), "<Feeder unit>|Error #61,4"},  // a unit's error never takes a text of no unit
  };
  for (const auto& [request, message] : cases) {
    EXPECT_EQ(Message(request), message) << Event(request)->idText;
  }

  // The same unit, axis, code and sub-code as "any,1" above: the later registration replaces both
  // text and flags.
  ERR_RegisterAxis1(TWFerrorUnit::any, errorAnyAxis, 514, 1, "newer", errorContinueButton);
  EXPECT_EQ(Message(Request(5, 1, 514, 1)), "newer");
  EXPECT_EQ(Event(Request(5, 1, 514, 1))->flags, errorContinueButton);
}

// A message whose pattern has no $m is put at the end, as in the first row. The flag for
// hexadecimal sub-codes changes the number text, where -2 becomes 0xFFFFFFFE, but not $2, which
// stays -2. "$$", the unknown "$x" and a single "$" at the end leave nothing.
TEST_F(Errors, PutWhatIsKnownIntoTheText) {
  const TWFerrorDef plain = Request(0, -1, 70, 1, -2, 3);
  const TWFerrorDef unit = Request(5, -1, 70, 1, -2, 3);
  const TWFerrorDef axis = Request(5, 0, 70, 1, -2, 3);
  const struct {
    const char* pattern;
    const TWFerrorDef& request;
    const char* message;
  } cases[] = {
      {"$c: $1 $2 $3", plain, "70: 1 -2 3$m <$1>"},
      {"[$m] $i", plain, "[$m <$1>] #70,0x1,0xFFFFFFFE,0x3"},
      {"$e$m", axis, "#70,U5:0,0x1,0xFFFFFFFE,0x3$m <$1>"},
      {"$m$u$a$d", plain, "$m <$1>"},
      {"$m$u$a$d", unit, "$m <$1><Feeder unit><Feeder unit>"},
      {"$m$u$a$d", axis, "$m <$1><Feeder unit><Y axis><Feeder:Y unit>"},
      {"$m: 5$$, $x$", plain, "$m <$1>: 5, "},
  };
  for (const auto& [pattern, request, message] : cases) {
    // Each round replaces the pattern of the round before, as the key stays the same.
    ERR_RegisterText(TWFerrorUnit::any, errorAnyAxis, 70, 0, 0, 0, pattern, errorHexSubCodes);
    TWFerrorDef withText = request;
    withText.text = "$m <$1>";  // from outside: it stays as it is
    EXPECT_EQ(Message(withText), message) << pattern;
  }
}

TEST_F(Errors, AreNamedByTheirNumbers) {
  EXPECT_EQ(Event(Request(3, 0, 514, 1))->idText, "#514,U3:0,1");
  EXPECT_EQ(Event(Request(0, -1, 514))->idText, "#514");

  const auto event = Event(Request(5, -1, 80, 0, 7));
  // The zero before the 7 is kept in the number text, or the 7 would pass for the first sub-code.
  // The message below leaves it out.
  EXPECT_EQ(event->idText, "#80,U5,0,7");
  EXPECT_EQ(event->text, "<Feeder unit>|Error #80,7");
  EXPECT_EQ(Message(Request(5, 1, 80)), "<Feeder:Y unit>|Error #80");

  EXPECT_EQ(ERR_Describe(80, 0, 0, 0, "why").text, "Error #80|why");
  EXPECT_EQ(ERR_Describe(80, 0, 0, 0, "").text, "Error #80|");

  // This negative code brings its own text and a continue button, but no number.
  const TWFerrorEvent account = ERR_Describe(-3, 0, 0, 0, "");
  EXPECT_EQ(account.text, "<Password mismatch>");
  EXPECT_EQ(account.idText, "");
  EXPECT_EQ(account.flags, errorContinueButton);
}

TEST_F(Errors, ReachThePanelUnlessTheHookKeepsThem) {
  ERR_Register(905, "$m|Connection Lost!", errorContinueButton);
  EXPECT_FALSE(app.RaiseErrorText(App::filteredCode, "kept"));
  EXPECT_TRUE(app.RaiseErrorArg(905, 3, "Link"));

  const auto post = TWFpanelPosts::Take();
  ASSERT_TRUE(post && post->error);
  EXPECT_EQ(post->kind, TWFpanelPost::Kind::error);
  EXPECT_EQ(post->error->text, "Link|Connection Lost!");
  EXPECT_EQ(post->error->idText, "#905,3");
  // The one post was that of 905, so the filtered error has left none.
  EXPECT_FALSE(TWFpanelPosts::Take());
}

TEST_F(Errors, AreListedInAFile) {
  const TemporaryFolder folder;
  // Slash and colon become underscores in the file name, which keeps the file in the folder.
  app.machineName.set("../VX:4");
  ERR_Register(905, "$m|<Connection|lost>", 0);
  ERR_RegisterAxis1(&feeder, 1, 501, 2, "$d|<Jog not started>", 0);
  ERR_RegisterAxis(TWFerrorUnit::any, errorAnyAxis, 501, "$d $a $u", 0);
  ERR_Register(501, "Own text", 0);  // listed as itself, though the text for any unit fits it as well

  app.DumpErrors();
  EXPECT_EQ(folder.read("errors (.._VX_4).txt"),
            "#501                     [Unit:Axis] [Axis] [Unit]\r\n"
            "#501                     Own text\r\n"
            "#501,U5:1,2              Feeder:Axis1 unit|Jog not started\r\n"
            "#905                     [custom_message]|Connection\r\nlost\r\n");
}

TEST_F(Errors, KeepTheirTextsWhenTheyAreListed) {
  ERR_Register2(700, 1, 9, "first", 0);
  ERR_Register2(700, 1, 2, "second", 0);
  EXPECT_NE(app.DescribeErrors("\n"), "");
  // Sub-code 5 fits neither text better, so the one registered first wins. Listing must not
  // disturb that order.
  EXPECT_EQ(ERR_Describe(700, 1, 5, 0, "").text, "first");
}

TEST_F(Errors, AreRaisedWhileTextsAreRegisteredAndListed) {
  ERR_Register(905, "$m", 0);
  std::thread raising([&] {
    // Both patterns used below begin with $m, so the text starts with "x" whichever is in force.
    for (int i = 0; i < 500; ++i) EXPECT_EQ(ERR_Describe(905, i, 0, 0, "x").text.substr(0, 1), "x");
  });
  for (int i = 0; i < 100; ++i) {
    ERR_Register(905, i % 2 ? "$m" : "$m!", 0);
    // Adds new codes, so the table also grows while the other thread searches it.
    ERR_Register(i, "text", 0);
    EXPECT_NE(app.DescribeErrors("\n"), "");
  }
  raising.join();
}
