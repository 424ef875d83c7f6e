/*
 * Takes named parameters from .par files into memory and back, with real files in a temporary
 * folder. The part of a name before the dot selects the file, so A.x is a line in A.par. Typically
 * a test creates its parameters, calls TWFparm::Load, changes values and compares the file's bytes
 * after SaveAll or after the background saver has run. Named parameters have to be created before
 * Load, as doing so afterwards throws. The saver goes by plat::TestClock, so a test that holds one
 * decides when time passes.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <filesystem>
#include <stdexcept>
#include <thread>

#include "frameworklib/core/app.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/core/parameters/parm_files.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "support/host/temporary_folder.h"

namespace fs = std::filesystem;

// The deque keeps the references from Int and Text valid while more parameters are added. Declared
// after the folder, the parameters are destroyed before it.
class ParmStore : public testing::Test {
 protected:
  // With minimum and maximum both 0 there is no range, so 1234 can be stored. The default 1 tells
  // an untouched parameter from a zeroed one.
  TWFparm& Int(std::string_view name, TWFbound bound = TWFunbound<int>) {
    return parms_.emplace_back(name, 0, 1, 0, bound, 0, "%.0lf");
  }
  TWFparm& Text(std::string_view name) { return parms_.emplace_back(name, "", nullptr, 0); }

  TemporaryFolder folder;

 private:
  std::deque<TWFparm> parms_;
};

TEST_F(ParmStore, ReadsWhatTheFilesHold) {
  // The bad lines, the name that belongs to B.par and the missing line end after 1234 must not
  // keep the good lines from loading.
  folder.write("A.par",
               "junk\r\nA.negated=-5\r\nA.choice=1\r\nA.broken=\r\nA.unknown=3\r\nB.other=8\r\nA.last=1234");
  // The lone byte E9 is é in Latin-1 but not valid UTF-8. The text has an equals sign of its own,
  // so a line is split at its first one.
  folder.write("B.par", "B.text=caf\xE9=1\n");
  // The minus sign in the format concerns typing and display; the file's -5 is the value itself
  // and must not become 5.
  const TWFparm negated("A.negated", -9, 0, 9, TWFunbound<int>, 0, "-%.0lf");
  // The texts are digits in reverse order: a stored 1 has to be taken as index 1, not as the text
  // "1", whose index is 0.
  const TWFparm choice("A.choice", 0, 0, 2, TWFunbound<std::uint8_t>, 0, "",
                       std::make_shared<const std::vector<std::string>>(std::vector<std::string>{"1", "0"}));
  plat::Shared<int> bound;
  const TWFparm& last = Int("A.last", &bound);
  const TWFparm& broken = Int("A.broken");
  const TWFparm& text = Text("B.text");
  // A name is found only after Load, whereas ReadFromFile looks into the file without it.
  EXPECT_FALSE(TWFparm::FindByName("A.last").IsValid());
  EXPECT_EQ(TWFparm::ReadFromFile("A.last"), "1234");
  EXPECT_EQ(TWFparm::ReadFromFile("A.none"), std::nullopt);

  EXPECT_TRUE(TWFparm::Load());
  EXPECT_EQ(&TWFparm::FindByName("A.last"), &last);
  EXPECT_FALSE(TWFparm::FindByName("A.unknown").IsValid());
  EXPECT_EQ(bound, 1234);
  EXPECT_EQ(broken.GetInt(), 1);
  EXPECT_EQ(negated.GetInt(), -5);
  EXPECT_EQ(choice.GetInt(), 1);
  EXPECT_EQ(text.GetText(), "café=1");
  EXPECT_THROW(Int("A.late"), std::logic_error);
  EXPECT_THROW(TWFparm::FindByName("A.last").InitInt("", 0, 0, 0, "", 0), std::logic_error);
  EXPECT_EQ(TWFparm::FindByName("A.last").GetInt(), 1234);
  EXPECT_EQ(folder.read("B.par"), "B.text=caf\xE9=1\n");
}

TEST_F(ParmStore, ReadsBackWhatItWrote) {
  const plat::TestClock clock;  // keeps the saver away
  TWFparm pressure("A.pressure", 0, 0, 100, TWFunbound<int>, 0, "%.0lf");
  TWFparm gateway("A.gateway", "", nullptr, 0, "%N");
  pressure.AllowAnyStoredValue();
  TWFparm::Load();
  pressure.SetInt(-60);  // measured, whatever the operator's range
  EXPECT_TRUE(TWFparm::SaveAll(false));
  pressure.SetInt(5);
  EXPECT_TRUE(gateway.SetFromText("10.0.0.1"));

  EXPECT_TRUE(TWFparm::Load());
  EXPECT_EQ(pressure.GetInt(), -60);
  EXPECT_EQ(gateway.GetText(), "");
}

TEST_F(ParmStore, WhatIsLoadedDuringAnEditOutlastsItsCancelling) {
  const plat::TestClock clock;  // keeps the saver away
  plat::Shared<int> bound;
  TWFparm& number = Int("A.number", &bound);
  TWFparm& text = Text("A.text");
  TWFparm::Load();
  for (TWFparm* parm : {&number, &text}) {
    parm->BeginEdit();
    EXPECT_TRUE(parm->SetText("5"));
  }

  const std::string restored = "A.number=7\r\nA.text=restored\r\n";
  folder.write("A.par", restored);
  // The loaded values count at once, in the bound variable too, although both edits are open.
  // Cancelling must then not bring back what was there before BeginEdit.
  EXPECT_TRUE(TWFparm::Load());
  EXPECT_EQ(bound, 7);
  number.CancelEdit();
  text.CancelEdit();
  EXPECT_EQ(number.GetInt(), 7);
  EXPECT_TRUE(TWFparm::SaveAll(true));
  EXPECT_EQ(folder.read("A.par"), restored);
}

TEST_F(ParmStore, AReloadSparesTheFilesThatWereNotReplaced) {
  const plat::TestClock clock;  // keeps the saver away
  TWFparm& replaced = Int("A.x");
  TWFparm& other = Int("B.x");
  TWFparm::Load();
  ASSERT_TRUE(TWFparm::SaveAll(false));
  folder.write("A.par", "A.x=7\r\n");
  replaced.SetInt(2);
  other.SetInt(2);
  // Letter case does not matter, but a folder does: a.par means A.par, while Media/B.par is not
  // the B.par of this folder. So A.x is read again, and B.x keeps its unsaved 2.
  EXPECT_TRUE(PARM_Reload({"Media/B.par", "a.par"}));
  EXPECT_EQ(replaced.GetInt(), 7);
  EXPECT_EQ(other.GetInt(), 2);
  EXPECT_TRUE(TWFparm::SaveAll(false));
  EXPECT_EQ(folder.read("B.par"), "B.x=2\r\n");
}

TEST_F(ParmStore, TakesOnlyNumbersThatTheProgramMayHaveStored) {
  folder.write("A.par",
               "A.bound=500\r\nA.limit=100000\r\nA.choice=2\r\nA.lastChoice=1\r\n"
               "A.trim=21\r\nA.trim=0.000000\r\nA.measured=-60\r\nA.tooWide=300\r\n");
  const auto choices = std::make_shared<const std::vector<std::string>>(std::vector<std::string>{"a", "b"});
  plat::Shared<std::int16_t> speed;
  plat::Shared<std::uint8_t> measured8;
  plat::Shared<int> measured32;
  // The three numbers are minimum, default and maximum. 500 is above 100, so the default 10 stays.
  const TWFparm bound("A.bound", 1, 10, 100, &speed, 0, "");
  const TWFparm limit("A.limit", 10, 100, 100, TWFunbound<std::uint8_t>, 0, "");
  // For choices the length of the list decides, not the maximum: 2 is refused with two texts
  // despite the maximum 100, and A.lastChoice takes 1 despite the maximum 0.
  const TWFparm choice("A.choice", 0, 0, 100, TWFunbound<std::uint8_t>, 0, "", choices);
  const TWFparm lastChoice("A.lastChoice", -1, 0, 0, TWFunbound<std::uint8_t>, 0, "", choices);
  // The later of the two lines wins. Its 0 is below the minimum 20 but equals the default, which
  // is enough to be accepted.
  const TWFparm trim("A.trim", 20, 0, 24, TWFunbound<float>, 0, "");
  TWFparm measured("A.measured", 0, 0, 100, &measured32, 0, "");
  // AllowAnyStoredValue lifts the range, not the limits of the type: 300 does not fit a byte, and
  // cutting it would give a plausible 44.
  TWFparm tooWide("A.tooWide", 0, 5, 100, &measured8, 0, "");
  measured.AllowAnyStoredValue();
  tooWide.AllowAnyStoredValue();
  const std::uint32_t firstLine = TWFlogger::Instance().LineCount();

  EXPECT_TRUE(TWFparm::Load());
  EXPECT_EQ(speed, 10);
  EXPECT_EQ(limit.GetInt(), 100);
  EXPECT_EQ(choice.GetInt(), 0);
  EXPECT_EQ(lastChoice.GetInt(), 1);
  EXPECT_EQ(trim.GetDouble(), 0) << "its default, which says that it is not set";
  EXPECT_EQ(measured32, -60);
  EXPECT_EQ(measured8, 5);

  std::vector<std::string> logged;
  TWFlogLine line;
  for (std::uint32_t number = firstLine; TWFlogger::Instance().ReadLine(number, line); ++number)
    logged.push_back(line.text);
  EXPECT_THAT(logged, testing::ElementsAre(testing::EndsWith("A.par: refused A.bound=500"),
                                           testing::EndsWith("A.par: refused A.limit=100000"),
                                           testing::EndsWith("A.par: refused A.choice=2"),
                                           testing::EndsWith("A.par: refused A.tooWide=300")));
}

TEST_F(ParmStore, WritesTextsInTheOlderCharacterSetWhereTheyFit) {
  TWFparm& latin = Text("A.latin");
  TWFparm& greek = Text("A.greek");
  TWFparm::Load();
  latin.SetFromText("café");
  greek.SetFromText("é Ω");
  EXPECT_TRUE(TWFparm::SaveAll(false));
  // The character set is chosen per text. Ω does not fit the single-byte set, so A.greek is UTF-8
  // throughout, its é included, while A.latin gets the byte E9. Lines are sorted by name, not by
  // order of creation.
  EXPECT_EQ(folder.read("A.par"), "A.greek=é Ω\r\nA.latin=caf\xE9\r\n");
  EXPECT_TRUE(TWFparm::Load());
  EXPECT_EQ(latin.GetText() + greek.GetText(), "caféé Ω");
}

TEST_F(ParmStore, TheSaverWritesWhatChanged) {
  plat::TestClock clock;
  folder.write("A.par", "A.x=1\r\n");
  plat::Shared<int> bound;
  Int("A.y", &bound);
  TWFparm& x = Int("A.x");
  Int("B.z");
  EXPECT_FALSE(TWFparm::Load());

  x.SetFromText("5");
  EXPECT_TRUE(clock.advance_until([&] { return folder.read("A.par") == "A.x=5\r\nA.y=1\r\n"; }));
  EXPECT_TRUE(clock.advance_until([&] { return folder.read("B.par") == "B.z=1\r\n"; })) << "it was missing";
  // This bypasses the parameter, so the saver has to look at the bound variable itself.
  bound = 7;
  EXPECT_TRUE(clock.advance_until([&] { return folder.read("A.par") == "A.x=5\r\nA.y=7\r\n"; }));
}

TEST_F(ParmStore, AFailedSaveIsToldOnceAndTriedAgain) {
  struct App : TWFapp {
    bool SetError(const TWFerrorEvent& event) override {
      errors.push_back(event.code);
      return false;
    }
    std::vector<int> errors;
  } app;
  plat::TestClock clock;
  folder.write("A.par", "A.x=1\r\n");
  TWFparm& x = Int("A.x");
  EXPECT_TRUE(TWFparm::Load());
  fs::remove("A.par");
  fs::create_directory("A.par");
  x.SetInt(5);
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(TWFparm::SaveAll(false));
  EXPECT_THAT(app.errors, testing::ElementsAre(errorCannotSave));
  EXPECT_TRUE(IsUnsaved("A.par"));
  fs::remove("A.par");
  // The change is still pending after the failures, so the saver writes it without another SetInt.
  EXPECT_TRUE(clock.advance_until([&] { return folder.read("A.par") == "A.x=5\r\n"; }));
}

TEST_F(ParmStore, AFileThatCannotBeReadIsToldOfAndNotOverwritten) {
  struct App : TWFapp {
    bool SetError(const TWFerrorEvent& event) override {
      if (event.code == errorInvalidData) told.set(event.text);
      return false;
    }
    plat::Guarded<std::string> told;
  } app;
  ERR_Register(errorInvalidData, "$m", 0);
  plat::TestClock clock;
  TWFparm& x = Int("A.x");
  Text("B.text");
  // Two strings are joined because B is a hex digit and would otherwise extend the escape \xBF.
  folder.write("B.par", std::string("\xEF\xBB\xBF") + "B.text=edited\r\n");
  const std::string unreadable[] = {"", std::string(100, '\0'), "\xFF\xFE" + plat::utf16le("A.x=1\r\n"),
                                    "C.y=3\r\n", std::string(17 << 20, '\n')};
  for (const std::string& content : unreadable) {
    folder.write("A.par", content);
    // While this lock is held, the failure must not be announced yet; the sleep gives a premature
    // message time to appear.
    auto reading = LockDataFiles();
    EXPECT_FALSE(TWFparm::Load());
    x.SetInt(5);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(app.told.get(), "");
    reading.unlock();
    EXPECT_TRUE(clock.advance_until([&] { return app.told.get() == "A.par"; }));
    app.told.set({});

    EXPECT_FALSE(TWFparm::SaveAll(true));
    // A failing EXPECT_EQ would print contents of up to 17 MiB.
    EXPECT_TRUE(folder.read("A.par") == content);
  }
  EXPECT_EQ(TWFparm::ReadFromFile("B.text"), "edited");

  folder.write("A.par", "A.x=2\r\n");
  EXPECT_TRUE(TWFparm::Load());
  x.SetInt(6);
  EXPECT_TRUE(TWFparm::SaveAll(true));
  EXPECT_EQ(folder.read("A.par"), "A.x=6\r\n");
}

TEST_F(ParmStore, NoChangeIsLostBetweenThreads) {
  plat::Shared<int> bound;
  TWFparm& x = Int("A.x", &bound);
  TWFparm& text = Text("A.text");
  TWFparm::Load();
  std::atomic<bool> stop = false;
  std::thread saver([&] {
    while (!stop) EXPECT_TRUE(TWFparm::SaveAll(true));
  });
  std::thread display([&] {
    while (!stop) (void)(x.Format(TWFparm::forDisplay) + text.Format(TWFparm::forDisplay) + x.ToJson());
  });
  for (int i = 1; i <= 2000; ++i) {
    x.SetInt(i);
    ASSERT_EQ(bound, i);
    text.SetFromText(std::to_string(i));
  }
  EXPECT_TRUE(TWFparm::SaveAll(true));
  // The saver thread is still rewriting the file here, so the read also shows that a reader meets
  // a complete file.
  EXPECT_EQ(folder.read("A.par"), "A.text=2000\r\nA.x=2000\r\n");
  stop = true;
  saver.join();
  display.join();
  EXPECT_EQ(x.GetInt(), 2000);
}

TEST_F(ParmStore, AKilledProcessLeavesWholeFiles) {
  for (int round = 0; round < 10; ++round) {
    fs::remove("A.par");
    const pid_t child = fork();
    ASSERT_NE(child, -1);
    if (child == 0) {
      for (int i = 0; i < 2000; ++i) Text("A.parameter" + std::to_string(i));
      TWFparm::Load();
      for (;;) {
        TWFparm::FindByName("A.parameter0").SetFromText("changed");
        TWFparm::SaveAll(false);
      }
    }
    for (int ms = 0; ms < 60'000 && !fs::exists("A.par"); ++ms) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // Waiting 0 to 9 ms lets the kill fall at different moments of the rewriting.
    std::this_thread::sleep_for(std::chrono::milliseconds(round));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    const std::string content = folder.read("A.par");
    EXPECT_EQ(std::ranges::count(content, '\n'), 2000);
    // Only A.parameter0 gets a text. In sorted order A.parameter999 comes last with an empty one,
    // so a file cut short would not end like this.
    EXPECT_TRUE(content.ends_with("=\r\n"));
  }
}
