#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QKeyEvent>
#include <QTimer>
#include <cstring>
#include <string>
#include <vector>

#include "frameworklib/core/utilities.h"
#include "frameworklib/ui/answered.h"
#include "frameworklib/ui/offscreen_application.h"
#include "model/machine_model.h"
#include "model/plotter_words.h"
#include "model/warnings.h"
#include "pages/frame/efw_panel.h"
#include "pages/pages_app.h"
#include "platform/settings.h"
#include "support/temporary_folder.h"

namespace {

using enum MachineModel;
using testing::ElementsAre;

/// The program's own panel with all pages, touched by position.
class PagesTest : public testing::Test {
 protected:
  ~PagesTest() override { panel.DisplayPage(nullptr); }

  void Show(const char* page) {
    panel.show();
    panel.ShowPage(page);
  }
  void Set(ParmHandle parameter, int value) { Parm(parameter).SetInt(value); }

  /// A place in cells of the grid.
  void Tap(double x, double y) {
    const auto [px, py] = panel.ComputePosition(x, y);
    UI_PostToTopWindow(TWFpointer::down, px, py);
    Settle();
    UI_PostToTopWindow(TWFpointer::up, px, py);
    Settle();
  }
  /// The same, with a line for each keyboard that opens then.
  void Tap(double x, double y, std::vector<std::string> lines) {
    lines_ = std::move(lines);
    QTimer::singleShot(0, &panel, [this] { TypeNext(); });
    Tap(x, y);
    EXPECT_THAT(lines_, testing::IsEmpty());
  }
  static void Settle() {
    for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
  }

  std::string Text(int id) { return panel.Widget(id).GetCaption(); }
  bool IsShown(int id) { return panel.GetWidget(id).IsVisible(); }
  bool IsEnabled(int id) { return IsShown(id) && panel.Widget(id).IsEnabled(); }

 private:
  void TypeNext() {
    const auto comeBack = [this] { QTimer::singleShot(0, &panel, [this] { TypeNext(); }); };
    if (&TopWindow() == &panel) return comeBack();
    const QString line = QString::fromStdString(lines_.front());
    lines_.erase(lines_.begin());
    if (!lines_.empty()) comeBack();
    for (const QChar c : line) Strike(c.unicode(), QString(c));
    if (line.isEmpty()) Strike(Qt::Key_Backspace, "");  // Enter waits for a first key
    Strike(Qt::Key_Return, "");
  }
  static void Strike(int key, const QString& text) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QCoreApplication::sendEvent(&TopWindow(), &event);
  }

  const OffscreenApplication application_;
  std::vector<std::string> lines_;

 protected:
  const TemporaryFolder folder;
  const plat::SettingOverride driveD{"drive.D", (folder.path() / "stick").string()};
  PagesApp app;
  OperatorPages pages;
  EfwPanel panel;
};

TEST_F(PagesTest, MenusCloseUpAndOpenOnlyPagesThatExist) {
  const auto entries = [this](const char* menu) {
    Show(menu);
    std::string rows;
    for (const TWFcontrol& one : TWFpage::Find(menu)->Controls()) {
      rows += fmt::format("{}:{}{} ", one.y, one.id, IsEnabled(one.id) ? "" : "-");
    }
    return rows;
  };
  EXPECT_EQ(entries("MenuSettings"), "0:211 1:243- 2:277 3:231- 9:110- ");

  EXPECT_EQ(entries("MenuInfo"), "0:156- 1:158- 2:171- 9:110- ");
  Set("Settings.DisablePrintjobList", 1);
  EXPECT_EQ(entries("MenuInfo"), "0:158- 1:171- 9:110- ");
  Plotter.climate.hasSensor = true;
  EXPECT_EQ(entries("MenuInfo"), "0:155- 1:158- 2:171- 9:110- ");

  const TWFpage logs("LogsPage");
  ModelIndex = VX3;
  EXPECT_EQ(entries("MenuParms"), "0:1352- 1:1347- 2:1101- 3:298- 4:440- 5:918- 6:1309- 7:1450 9:1482- ");
  ModelIndex = VX4x;
  EXPECT_EQ(entries("MenuParms"),
            "0:1352- 1:1347- 2:1101- 3:298- 4:440- 5:594- 6:918- 7:1309- 8:1450 9:1482- ");
}

TEST_F(PagesTest, SettingsFollowTheMachine) {
  struct Case {
    MachineModel model;
    std::vector<ParmHandle> options;
    double firstY;
    std::vector<int> fields;
  };
  const Case cases[] = {
      {VX3, {}, 0.7, {213, 965, 214, 983, 964, 218, 219}},
      {VX3, {"Options.PressureRoll"}, 0.7, {213, 965, 214, 983, 964, 982, 218, 219}},
      {VXKevo, {"Options.EnableDryer"}, 0.7, {213, 965, 214, 983, 964, 980, 979, 218, 219}},
      {VXK, {"Options.InkDustExauster"}, 0.7, {213, 965, 214, 983, 964, 980, 920, 218, 219, 216}},
      {VX3evo, {"Options.EnableStaticBars"}, 0.1, {213, 965, 214, 983, 964, 215, 223, 218, 219}},
      {Corvina, {"Options.PressureRoll"}, 0.1, {213, 965, 214, 983, 964, 980, 982, 957, 958, 218, 219}},
  };
  for (const Case& one : cases) {
    ModelIndex = one.model;
    for (const ParmHandle option : one.options) Set(option, 1);
    Show("GeneralSettings");
    std::vector<int> fields;
    for (const TWFcontrol& control : pages.generalSettings.Controls()) {
      const bool isOwn = control.id != 110 && control.x > 1;
      if (isOwn && (control.style & UI_KIND_MASK) != UI_LABEL) fields.push_back(control.id);
      if (control.id == 1633) {
        EXPECT_EQ(control.y, one.firstY);
      }
    }
    EXPECT_EQ(fields, one.fields) << static_cast<int>(one.model);
    EXPECT_EQ(Text(1633), "Limit carriage speed to");
    for (const ParmHandle option : one.options) Set(option, 0);
  }

  SimulatorMode = true;
  Set("HeadsLayout.HeadsPerColor", 2);
  Show("GeneralSettings");
  EXPECT_EQ(Text(1633), "Active heads");
  EXPECT_TRUE(IsShown(217));
}

TEST_F(PagesTest, AValueIsChangedWithTheKeyboard) {
  ModelIndex = VXK;
  Show("Passwords2");
  Tap(0.5, 0.5);
  ASSERT_EQ(panel.GetCurrentPage(), &pages.generalSettings);
  Tap(5.5, 1, {"75"});
  EXPECT_EQ(Parm("Settings.Carriage.SpeedLimit").GetInt(), 75);
  EXPECT_EQ(panel.Widget(213).GetValueText(), "75");
  Tap(6, 9.5);
  EXPECT_EQ(GlueApplicationMode, 1);
}

TEST_F(PagesTest, OperatorsLogInAndOut) {
  app.AddAccount(TWFaccounts::users, "Ann", "one", "one", levelUser);
  app.AddAccount(TWFaccounts::admins, "Service", "two", "two", levelTWAdministrator);
  IgnorableWarnings = 1U << 10;
  Show("Passwords2");
  EXPECT_EQ(Text(292), "");
  EXPECT_FALSE(IsShown(289) || IsShown(291) || IsEnabled(229));

  Tap(3, 1.6, {"two"});
  EXPECT_EQ(Text(292), "Logged as Service (TW-Admin)");
  EXPECT_EQ(IgnorableWarnings, 1U << 7);
  EXPECT_TRUE(IsEnabled(289) && IsEnabled(291) && IsEnabled(229));
  EXPECT_FALSE(IsShown(288)) << "only developers add those";

  Tap(5, 1.6);
  EXPECT_EQ(Text(292), "");
  EXPECT_FALSE(IsShown(289));

  Tap(3, 1.6, {"one"});
  EXPECT_EQ(Text(292), "Logged as Ann (Authorized user)");
  EXPECT_EQ(IgnorableWarnings, 0U);
  Tap(3, 1.6, {"wrong"});
  EXPECT_EQ(Text(292), "");
}

TEST_F(PagesTest, OperatorsKeepTheirAccounts) {
  app.AddAccount(TWFaccounts::users, "Ann", "one", "one", levelPowerUser);
  app.login.set({.userName = "Ann", .userLevel = levelPowerUser});
  Show("Passwords2");
  const auto levelOf = [this](std::string name, const char* password) {
    return app.CheckLogin(name, password, true);
  };
  Tap(4, 2.4, {"new", "other"});
  EXPECT_EQ(app.lastError, -3);
  EXPECT_EQ(levelOf("Ann", "one"), levelPowerUser);
  Tap(4, 2.4, {""});
  EXPECT_EQ(levelOf("Ann", "one"), levelPowerUser) << "an empty password counts as cancelled";
  Tap(4, 2.4, {"new", "new"});
  EXPECT_EQ(levelOf("Ann", "new"), levelPowerUser);

  Tap(4, 3.9, {"Bea", "two", "two"});
  EXPECT_EQ(levelOf("Bea", "two"), levelPowerUser);
  Tap(4, 4.6, {"new"});
  EXPECT_EQ(app.login.get().userLevel, levelPowerUser) << "whose level is too low is asked to log in";

  app.login.set({.userName = "Ann", .userLevel = levelAdministrator, .webLogin = true});
  panel.ShowPage("");
  for (const int id : {285, 286, 287, 291}) EXPECT_FALSE(IsEnabled(id)) << id;
  EXPECT_TRUE(IsEnabled(289));

  for (const int disabled : {1, 0}) {
    Tap(4, 6.9);
    EXPECT_EQ(app.httpAuthDisabled, disabled);
    EXPECT_EQ(panel.Widget(295).State(), disabled);
  }
}

/// One account, as the maker distributes it.
std::string AdminsFile(std::uint32_t stamp) {
  constexpr int checksumAt = 28, checkedFrom = 32, stampAt = 56;
  std::string file = "Service";
  file.resize(62);
  file += "\30\3";  // the length of salt and hash, and the level
  std::memcpy(&file[stampAt], &stamp, sizeof stamp);
  const std::uint32_t checksum = CRC32_Compute(std::string_view(file).substr(checkedFrom));
  std::memcpy(&file[checksumAt], &checksum, sizeof checksum);
  return file;
}

TEST_F(PagesTest, AdministratorsAreImportedFromAStick) {
  Show("Passwords2");
  EXPECT_FALSE(IsShown(293));
  folder.write("stick/admins.dat", AdminsFile(1));
  panel.RefreshPages(false);
  ASSERT_TRUE(IsShown(293));
  Tap(4, 2.4);
  EXPECT_TRUE(app.AccountExists("Service"));
  panel.RefreshPages(false);
  EXPECT_FALSE(IsShown(293)) << "it is no longer newer";

  folder.write("stick/admins.dat", AdminsFile(2));
  panel.RefreshPages(false);
  ASSERT_TRUE(IsShown(293));
  std::filesystem::remove(folder.path() / "stick/admins.dat");
  std::filesystem::create_directory(folder.path() / "stick/admins.dat");
  Tap(4, 2.4);
  EXPECT_TRUE(app.AccountExists("Service")) << "the stick was pulled out";
  EXPECT_EQ(app.lastError, errorMessage);
  EXPECT_EQ(folder.read("admins.dat"), AdminsFile(1));
}

}  // namespace
