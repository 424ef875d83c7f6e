/*
 * Drives the program's panel as an operator would and checks which controls the menus, settings
 * and password pages show, enable and store. A test first sets the model, parameters or login,
 * then shows a page or refreshes it, and only then looks at the controls, because pages take in a
 * changed machine at those moments. Taps may carry the lines to be typed into the keyboards that
 * they open. The words of the machine, such as ModelIndex and Plotter, are global, while accounts
 * and the current login belong to the application object.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <QImage>
#include <deque>
#include <string>
#include <vector>

#include "frameworklib/core/account_files.h"
#include "frameworklib/ui/drawing/skin.h"
#include "model/machine_model.h"
#include "model/words/ink_channels.h"
#include "model/words/plotter_words.h"
#include "model/words/warnings.h"
#include "pages/frame/menu_pages.h"
#include "pages/mechanics/position_keypads.h"
#include "pages/pages_fixture.h"

namespace {

using enum MachineModel;

TEST_F(PagesTest, MenusCloseUpAndOpenOnlyPagesThatExist) {
  // Writes a menu as "row:id" pairs in the order of its controls, so one string comparison covers
  // order, gaps and ids. On the way it checks that an entry can be pressed exactly when the page
  // it leads to exists.
  const auto entries = [this](const char* menu) {
    Show(menu);
    std::string rows;
    for (const TWFcontrol& one : TWFpage::Find(menu)->Controls()) {
      rows += fmt::format("{}:{} ", one.y, one.id);
      EXPECT_EQ(IsEnabled(one.id), TWFpage::Find(MenuPage::PageOf(one.id)) != nullptr) << one.name;
    }
    return rows;
  };
  EXPECT_EQ(entries("MenuSettings"), "0:211 1:243 2:277 3:231 9:110 ");

  EXPECT_EQ(entries("MenuInfo"), "0:156 1:158 2:171 9:110 ");
  // Entry 156 goes and the others move up: 158 from row 1 to 0, 171 from row 2 to 1. Entry 110
  // keeps row 9 throughout.
  Set("Settings.DisablePrintjobList", 1);
  EXPECT_EQ(entries("MenuInfo"), "0:158 1:171 9:110 ");
  Plotter.climate.hasSensor = true;
  EXPECT_EQ(entries("MenuInfo"), "0:155 1:158 2:171 9:110 ");

  ModelIndex = VX3;
  EXPECT_EQ(entries("MenuParms"), "0:1352 1:1347 2:1101 3:298 4:440 5:918 6:1309 7:1450 9:1482 ");
  // This model has entry 594 as well, in row 5, which pushes 918, 1309 and 1450 down by one row
  // each.
  ModelIndex = VX4x;
  EXPECT_EQ(entries("MenuParms"), "0:1352 1:1347 2:1101 3:298 4:440 5:594 6:918 7:1309 8:1450 9:1482 ");
}

TEST_F(PagesTest, TheUpArrowIsLockedWhereAMachineWithoutReverseFeedCleansItsHeads) {
  // The arrow is locked only where model and page come together: VX3 loses it on Cleaning but has
  // it on LocalModePage, and VX4evo_17 has it even on Cleaning. The down arrow stays enabled in
  // each case.
  constexpr struct {
    MachineModel model;
    const char* page;
    bool isOffered;
  } cases[] = {{VX4, "Cleaning", false},
               {VX3, "Cleaning", false},
               {VX4x, "Cleaning", false},
               {VX3, "LocalModePage", true},
               {VX4evo_17, "Cleaning", true}};
  for (const auto& [model, page, isOffered] : cases) {
    ModelIndex = model;
    Show(page);
    panel.RefreshPages(true);
    EXPECT_EQ(IsEnabled(ID_UP), isOffered) << static_cast<int>(model) << ' ' << page;
    EXPECT_TRUE(IsEnabled(ID_DOWN));
  }
}

TEST_F(PagesTest, ASecondSetOfHeadsHasInksOfItsOwnButNoSupply) {
  ModelIndex = VX3;
  // Four colours on two heads make eight inks, so the last one on InkSet has index 7. Cleaning
  // counts the supplies instead and stops after index 3.
  Set("HeadsLayout.NumberOfColors", 4);
  Set("HeadsLayout.NumberOfHeads", 2);
  Show("InkSet");
  EXPECT_TRUE(IsShown(ID_INKCOLOR1[7]));
  Show("Cleaning");
  EXPECT_TRUE(IsShown(ID_CLEANCOLOR1[3]));
  EXPECT_FALSE(IsShown(ID_CLEANCOLOR1[4]));
}

TEST_F(PagesTest, AnInkThatIsRefilledHasItsDropAgain) {
  app.dataFolder = SKIN_DATA_FOLDER;
  // The pictures must be loaded from the real skin folder before the page is shown, as the test
  // compares what is drawn and not the state of a control.
  UI_LoadSkinImages();
  InkChannelColour[0] = 1;
  Show("InkSupplyParms3");
  const QImage full = panel.grab().toImage();
  Plotter.inkSupply.mainTankReserve[0] = 1;
  panel.RefreshPages(true);
  EXPECT_NE(panel.grab().toImage(), full);
  // The refilled panel has to equal the first picture in every pixel, so a drop that stayed away
  // or was drawn differently would show.
  Plotter.inkSupply.mainTankReserve[0] = 0;
  panel.RefreshPages(true);
  EXPECT_EQ(panel.grab().toImage(), full);
}

TEST_F(PagesTest, SettingsFollowTheMachine) {
  // A model with the options switched on for it, the row in which the first text is expected, and
  // the ids of the page's own input controls in their order on the page.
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
    for (const TWFcontrol& control : panel.GetCurrentPage()->Controls()) {
      // Leaves out the button to the local mode page and whatever stands at x of 1 or less; labels
      // are dropped in the next line. What remains are the fields that belong to the settings
      // themselves.
      const bool isOwn = control.id != ID_LOCALMODEPAGE && control.x > 1;
      if (isOwn && (control.style & UI_KIND_MASK) != UI_LABEL) fields.push_back(control.id);
      if (control.id == ID_TEXT1) {
        EXPECT_EQ(control.y, one.firstY);
      }
    }
    EXPECT_EQ(fields, one.fields) << static_cast<int>(one.model);
    EXPECT_EQ(Text(ID_TEXT1), "Limit carriage speed to");
    // Options are parameters that outlive the case, so they are taken back; otherwise the next
    // machine would show fields that it isn't expected to have.
    for (const ParmHandle option : one.options) Set(option, 0);
  }

  // With two heads per colour and the simulator on, the row for active heads takes the place of
  // the speed limit as the first text.
  SimulatorMode = true;
  Set("HeadsLayout.HeadsPerColor", 2);
  Show("GeneralSettings");
  EXPECT_EQ(Text(ID_TEXT1), "Active heads");
  EXPECT_TRUE(IsShown(ID_INK_COMPUTATION));
}

TEST_F(PagesTest, AValueIsChangedWithTheKeyboard) {
  ModelIndex = VXK;
  Show("Passwords2");
  Tap(ID_SETTINGS);
  ASSERT_EQ(PageName(), "GeneralSettings");
  // The typed value must reach both the parameter and the field on the page, which are checked
  // apart.
  Tap(ID_SPEED_LIMIT, {"75"});
  EXPECT_EQ(Parm("Settings.Carriage.SpeedLimit").GetInt(), 75);
  EXPECT_EQ(Widget(ID_SPEED_LIMIT).GetValueText(), "75");
  Tap(ID_GLUE_APPLICATION_MODE);
  EXPECT_EQ(GlueApplicationMode, 1);
}

/// A keypad takes over where the axis stands, whatever the limits.
TEST_F(PagesTest, APositionFromAKeypadOutlastsARestart) {
  // Has to come first: the filter below keeps only parameters that have a page.
  AttachPositionKeypads();
  std::vector<TWFparm*> positions = TWFparm::All();
  std::erase_if(positions, [](const TWFparm* parm) { return parm->name().empty() || !parm->page(); });
  // Guards the loop at the end, which would pass without checking anything if the list were empty.
  ASSERT_GT(positions.size(), 15u);

  ASSERT_TRUE(TWFparm::SaveAll(false));
  std::string lines;
  // Each position is put one above its maximum, so a load that clamped to the limits would be
  // noticed. For a maximum of 100 the file says 101; the format writes no decimals.
  for (const TWFparm* one : positions) lines += fmt::format("{}={:.0f}\r\n", one->name(), one->max() + 1);
  folder.write("Motion.par", lines);
  // Loading the parameters again plays the part of the restart.
  ASSERT_TRUE(TWFparm::Load());
  for (const TWFparm* one : positions) EXPECT_EQ(one->GetDouble(), one->max() + 1) << one->name();
}

TEST_F(PagesTest, OperatorsLogInAndOut) {
  app.AddAccount(TWFaccounts::users, "Ann", "one", "one", levelUser);
  app.AddAccount(TWFaccounts::admins, "Service", "two", "two", levelTWAdministrator);
  // A bit that neither login below leaves set: the administrator's login replaces the whole word
  // with bit 7, and the user's login clears it.
  IgnorableWarnings = 1U << 10;
  Show("Passwords2");
  EXPECT_EQ(Text(ID_USER), "");
  EXPECT_FALSE(IsShown(ID_LOGOUT) || IsShown(ID_CHANGEPASSWORD) || IsEnabled(ID_AUTOMATIC_LOGOUT_TIMEOUT));

  // Only a password is typed; the account, and with it name and level, is found by that.
  Tap(ID_LOGIN, {"two"});
  EXPECT_EQ(Text(ID_USER), "Logged as Service (TW-Admin)");
  EXPECT_EQ(IgnorableWarnings, 1U << 7);
  EXPECT_TRUE(IsEnabled(ID_LOGOUT) && IsEnabled(ID_CHANGEPASSWORD) && IsEnabled(ID_AUTOMATIC_LOGOUT_TIMEOUT));
  EXPECT_FALSE(IsShown(ID_ADDTWADMIN)) << "only developers add those";

  Tap(ID_LOGOUT);
  EXPECT_EQ(Text(ID_USER), "");
  EXPECT_FALSE(IsShown(ID_LOGOUT));

  Tap(ID_LOGIN, {"one"});
  EXPECT_EQ(Text(ID_USER), "Logged as Ann (Authorized user)");
  EXPECT_EQ(IgnorableWarnings, 0U);
  // A failed login doesn't leave the former operator logged in: Ann's name is gone afterwards.
  Tap(ID_LOGIN, {"wrong"});
  EXPECT_EQ(Text(ID_USER), "");
}

TEST_F(PagesTest, OperatorsKeepTheirAccounts) {
  app.AddAccount(TWFaccounts::users, "Ann", "one", "one", levelPowerUser);
  app.login.set({.userName = "Ann", .userLevel = levelPowerUser});
  Show("Passwords2");
  const auto levelOf = [this](std::string name, const char* password) {
    return app.CheckLogin(name, password, true);
  };
  // The new password and its repetition differ, so an error is set and the old password must still
  // work.
  Tap(ID_CHANGEPASSWORD, {"new", "other"});
  EXPECT_EQ(app.lastError, -3);
  EXPECT_EQ(levelOf("Ann", "one"), levelPowerUser);
  Tap(ID_CHANGEPASSWORD, {""});
  EXPECT_EQ(levelOf("Ann", "one"), levelPowerUser) << "an empty password counts as cancelled";
  Tap(ID_CHANGEPASSWORD, {"new", "new"});
  EXPECT_EQ(levelOf("Ann", "new"), levelPowerUser);

  // While somebody types, a browser logs the panel in. The name of that level is also that of an account.
  app.AddAccount(TWFaccounts::users, "Admin", "his", "his", levelAdministrator);
  // Both dialogs are begun by Ann and finished under another login. Neither may act on the account
  // that is logged in by then, nor add one.
  for (const int button : {ID_CHANGEPASSWORD, ID_ADDUSER}) {
    app.login.set({.userName = "Ann", .userLevel = levelPowerUser});
    panel.ShowPage("");
    std::deque<std::string> lines = {"sly", "sly"};
    // Adding a user asks for the name before the password and its repetition, which makes three
    // lines instead of two.
    if (button == ID_ADDUSER) lines.emplace_front("Eve");
    QTimer typist;
    // With an interval of 0 the timer fires whenever the event loop is idle, also inside the modal
    // keyboards that Tap opens. It does nothing while the panel itself is on top, and otherwise
    // types one line per call.
    QObject::connect(&typist, &QTimer::timeout, [&] {
      if (&TopWindow() == &panel) return;
      if (lines.empty()) return TopWindow().EndModal(0);  // the box that tells of the refusal
      app.login.set({.userName = "Admin", .userLevel = levelAdministrator, .webLogin = true});
      const std::string line = lines.front();
      lines.pop_front();
      Type(line);
    });
    typist.start(0);
    Tap(button);
    // Shows that every keyboard really appeared; if the dialog had ended early, the checks below
    // would prove nothing.
    EXPECT_TRUE(lines.empty());
  }
  EXPECT_EQ(levelOf("Admin", "his"), levelAdministrator);
  EXPECT_EQ(levelOf("Ann", "new"), levelPowerUser);
  EXPECT_FALSE(app.AccountExists("Eve"));
  app.login.set({.userName = "Ann", .userLevel = levelPowerUser});
  panel.ShowPage("");

  Tap(ID_ADDPOWERUSER, {"Bea", "two", "two"});
  EXPECT_EQ(levelOf("Bea", "two"), levelPowerUser);
  // The line typed is Ann's own password, so the login succeeds but brings her back at the level
  // she had, which isn't enough for adding an administrator.
  Tap(ID_ADDADMIN, {"new"});
  EXPECT_EQ(app.login.get().userLevel, levelPowerUser) << "whose level is too low is asked to log in";

  // The level would be high enough here; it is the login through the web that locks the buttons
  // for accounts. Logging out remains possible.
  app.login.set({.userName = "Ann", .userLevel = levelAdministrator, .webLogin = true});
  panel.ShowPage("");
  for (const int id : {ID_ADDUSER, ID_ADDPOWERUSER, ID_ADDADMIN, ID_CHANGEPASSWORD})
    EXPECT_FALSE(IsEnabled(id)) << id;
  EXPECT_TRUE(IsEnabled(ID_LOGOUT));

  for (const int disabled : {1, 0}) {
    Tap(ID_DISABLE_HTTP_AUTHENTICATION);
    EXPECT_EQ(app.httpAuthDisabled, disabled);
    EXPECT_EQ(Widget(ID_DISABLE_HTTP_AUTHENTICATION).State(), disabled);
  }
}

TEST_F(PagesTest, AdministratorsAreImportedFromAStick) {
  Show("Passwords2");
  EXPECT_FALSE(IsShown(ID_UPDATEPASSWORDS));
  folder.write("stick/admins.dat", AdminsFile(1));
  panel.RefreshPages(false);
  ASSERT_TRUE(IsShown(ID_UPDATEPASSWORDS));
  Tap(ID_UPDATEPASSWORDS);
  EXPECT_TRUE(app.AccountExists("Service"));
  panel.RefreshPages(false);
  EXPECT_FALSE(IsShown(ID_UPDATEPASSWORDS)) << "it is no longer newer";

  // A file newer than the imported one brings the button back, which the next step needs.
  folder.write("stick/admins.dat", AdminsFile(2));
  panel.RefreshPages(false);
  ASSERT_TRUE(IsShown(ID_UPDATEPASSWORDS));
  std::filesystem::remove(folder.path() / "stick/admins.dat");
  // A folder of the same name takes the place of the file, so the path still exists but can't be
  // read as a file. The page isn't refreshed in between, hence the button can still be tapped.
  std::filesystem::create_directory(folder.path() / "stick/admins.dat");
  Tap(ID_UPDATEPASSWORDS);
  EXPECT_TRUE(app.AccountExists("Service")) << "the stick was pulled out";
  EXPECT_EQ(app.lastError, errorMessage);
  // The failed import must leave the earlier file as it was, not empty or half written.
  EXPECT_EQ(folder.read("admins.dat"), AdminsFile(1));
}

}  // namespace
