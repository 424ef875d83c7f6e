/*
 * Drives the real panel without a screen, by command ids and synthetic key presses, and checks
 * what comes of it: accounts and their levels, pages and event log entries, the language, and the
 * answers to a question. The dialogs block their caller until they close, so their answers are
 * queued on the event loop before the command that opens them is given. The accounts and the event
 * log are read back through the application's own functions, not from the panel.
 */
#include "pages/frame/efw_panel.h"

#include <gtest/gtest.h>

#include <QKeyEvent>
#include <QTimer>
#include <deque>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/answered.h"
#include "frameworklib/ui/offscreen_application.h"
#include "frameworklib/ui/panel/page.h"
#include "model/records/events.h"
#include "pages/kit/control_ids.h"
#include "support/host/temporary_folder.h"

namespace {

// Holds a panel with what it needs to run, and plays the person at its keyboards. Give queues the
// first answer and AnswerNext queues the one after it, so a chain of keyboards is worked through
// within a single command.
class EfwPanelTest : public testing::Test {
 protected:
  /// Gives the command, and a line of text to each keyboard that opens then. An empty line closes it.
  void Give(int id, std::vector<std::string> lines = {}) {
    lines_ = std::move(lines);
    // Queued before the command, because OnCommand returns only when the keyboards are closed. The
    // timer fires inside the event loop that the first keyboard runs.
    if (!lines_.empty()) QTimer::singleShot(0, [this] { AnswerNext(); });
    panel_.OnCommand({.id = id});
    // A line left over means that fewer keyboards opened than the test expected.
    EXPECT_TRUE(lines_.empty()) << lines_.front();
  }
  int LevelOf(std::string name, const char* password) { return app_.CheckLogin(name, password, true); }
  /// 0: none was raised.
  int RaisedError() {
    // Taking the post also removes it, so a later call does not meet the same error again.
    const auto post = TWFpanelPosts::Take();
    return post && post->error ? post->error->code : 0;
  }

 private:
  void AnswerNext() {
    TWFwnd* keyboard = nullptr;
    for (QObject* child : panel_.children()) {
      // Keeps the last match. Qt lists children in the order they were added, so this is the
      // keyboard opened latest.
      if (auto* const window = dynamic_cast<TWFwnd*>(child)) keyboard = window;
    }
    ASSERT_TRUE(keyboard);
    const QString line = QString::fromStdString(lines_.front());
    lines_.erase(lines_.begin());
    // Must be queued before the keys are struck: Return may open the next keyboard, and that one
    // waits for its answer in turn.
    if (!lines_.empty()) QTimer::singleShot(0, [this] { AnswerNext(); });
    // The button that opened the keyboard is pressed once more.
    panel_.OnCommand({.id = ID_ADDUSER});
    // The whole line travels as the text of a single key press. The second press then confirms it,
    // or cancels if the line is empty.
    Strike(*keyboard, Qt::Key_A, line);
    Strike(*keyboard, line.isEmpty() ? Qt::Key_Escape : Qt::Key_Return, "");
  }
  static void Strike(TWFwnd& keyboard, int key, const QString& text) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QCoreApplication::sendEvent(&keyboard, &event);
  }

  // Members are made in the order written here and destroyed in reverse. The Qt application has to
  // exist before any window and outlive it, and the folder, the app and the parameters are ready
  // before the panel.
  const OffscreenApplication application_;

 protected:
  const TemporaryFolder folder_;
  TWFapp app_;
  const ParameterCatalogue parameters_;
  EfwPanel panel_;

 private:
  std::vector<std::string> lines_;
};

TEST_F(EfwPanelTest, AddsAccounts) {
  // Three keyboards: the name, the password and the password again.
  Give(ID_ADDUSER, {"Ann", "one", "one"});
  Give(ID_ADDPOWERUSER, {"Bea", "two", "two"});
  Give(ID_ADDADMIN, {"Cid", "three", "three"});
  Give(ID_ADDTWADMIN, {"Dan", "four", "four"});
  EXPECT_EQ(RaisedError(), 0);
  EXPECT_EQ(LevelOf("Ann", "one"), levelUser);
  EXPECT_EQ(LevelOf("Bea", "two"), levelPowerUser);
  EXPECT_EQ(LevelOf("Cid", "three"), levelAdministrator);
  EXPECT_EQ(LevelOf("Dan", "four"), levelTWAdministrator);

  // One line is enough: a name already taken is refused before any password is asked for.
  Give(ID_ADDUSER, {"Dan"});
  EXPECT_EQ(RaisedError(), -1);
  // The two passwords differ, so the account is refused with a code of its own.
  Give(ID_ADDUSER, {"Eve", "five", "six"});
  EXPECT_EQ(RaisedError(), -3);
  // Cancels at the password, and the next command cancels at the name. Neither may raise an error
  // or leave an account behind.
  Give(ID_ADDUSER, {"Eve", ""});
  Give(ID_ADDUSER, {""});
  EXPECT_EQ(RaisedError(), 0);
  EXPECT_FALSE(app_.AccountExists("Eve"));
}

TEST_F(EfwPanelTest, ANewMachineGetsItsFirstAdminAsTheReadmeTells) {
  const plat::SettingOverride service("service_login", "0102030405060708655ec7e9609ad23d787efd751f2dad3f");
  panel_.Login(TWFpanel::loginAndShow, "secret");
  ASSERT_EQ(app_.login.get().userLevel, levelAdministrator);
  Give(ID_ADDADMIN, {"First", "one", "one"});
  // The account just added was saved in users.dat; under the new name it becomes the file of
  // administrators.
  std::filesystem::rename("users.dat", "admins.dat");

  // A separate set of accounts that knows nothing but the files, as after a restart. An account
  // from the administrators' file ranks as TW administrator, although it was added as a plain
  // administrator.
  TWFaccounts nextRun;
  EXPECT_TRUE(nextRun.LoadAccounts("admins.dat", "users.dat"));
  std::string name = "First";
  EXPECT_EQ(nextRun.CheckLogin(name, "one", true), levelTWAdministrator);
}

TEST_F(EfwPanelTest, OpensPagesAndTellsTheEventLog) {
  // A deque, because adding to its end leaves the earlier pages at their addresses, and pages are
  // found and shown by address.
  std::deque<TWFpage> pages;
  for (const char* name : {"GeneralSettings", "Passwords2", "LocalModePage", "Info_PrintedJobs",
                           "Info_Firmware", "Diagnostics", "Cleaning", "MediaAndAlignments"}) {
    pages.emplace_back(name);
  }
  const auto outcome = [&](int id) {
    // The number of entries before the command is also the index of the first one it adds. The
    // result is the page's name, followed by that entry's code if there is one.
    const std::size_t before = ReadEventLog().size();
    EfwPanelApi::GiveCommand(id);
    const EventLog log = ReadEventLog();
    return panel_.GetCurrentPage()->Name() +
           (log.size() > before ? " " + std::to_string(log[before].code) : "");
  };
  EXPECT_EQ(outcome(211), "GeneralSettings") << "the event log is off";
  EXPECT_EQ(outcome(110), "LocalModePage");

  Parm("Settings.EventLog.EnableLog").SetInt(1);
  // The cases run in this order and build on each other: a command without a page leaves the one
  // shown before it, as 243 does after 210.
  const std::pair<int, const char*> cases[] = {
      {277, "Passwords2"},
      {211, "GeneralSettings 154"},
      {110, "LocalModePage"},
      {210, "GeneralSettings 154"},
      {243, "GeneralSettings"},  // there is no such page
      {1482, "LocalModePage 159"},
      {154, "Info_PrintedJobs 152"},
      {1352, "Diagnostics"},
      {156, "Info_PrintedJobs"},
      {297, "Diagnostics 158"},
      {127, "Cleaning 160"},
      {172, "MediaAndAlignments 156"},
      {1730, "LocalModePage 157"},
  };
  for (const auto& [id, expected] : cases) EXPECT_EQ(outcome(id), expected) << id;

  // With the job list disabled both commands lead to the firmware page instead, while 154 still
  // logs its entry.
  Parm("Settings.DisablePrintjobList").SetInt(1);
  EXPECT_EQ(outcome(156), "Info_Firmware");
  EXPECT_EQ(outcome(154), "Info_Firmware 152");
  // The pages are local to this test and end before the panel does, so the panel must let go of
  // them first.
  panel_.DisplayPage(nullptr);
}

TEST_F(EfwPanelTest, SpeaksTheChosenLanguage) {
  folder_.write("Languages.csv", "English,Italian\nEnglish,Italiano\n");
  app_.LoadLanguages();
  const auto names = std::make_shared<const std::vector<std::string>>(app_.languageNames);
  Parm("Settings.LanguageString").SetChoices(names);
  Parm("Settings.LanguageString").SetText("<Italian>");
  Give(ID_LANGUAGE);
  // Italian is the second name in the first line of the file, hence index 1.
  EXPECT_EQ(app_.Language(), 1);
}

TEST_F(EfwPanelTest, OnlyYesIsYes) {
  panel_.show();
  const auto ask = [](const std::function<void()>& act) {
    bool yes = false;
    Answer([&] { yes = EfwPanelApi::AskYesNo("Clean?"); }, act);
    return yes;
  };
  const auto press = [](std::string_view caption) {
    // Looks for the button by its untranslated caption, so the test does not depend on which of
    // the two ids means yes.
    for (const int id : {10000, 10001}) {
      if (TopWindow().GetWidget(id).GetRawCaption() == caption) return TopWindow().OnCommand({.id = id});
    }
  };
  EXPECT_TRUE(ask([&] { press("<Yes>"); }));
  EXPECT_FALSE(ask([&] { press("<No>"); }));
  // Closing the window without pressing a button must count as no.
  EXPECT_FALSE(ask([&] { panel_.EndModal(TWFpanel::closed); }));
}

}  // namespace
