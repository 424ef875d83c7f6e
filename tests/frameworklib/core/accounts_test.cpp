/*
 * Tests the accounts kept in memory together with the two files that store them, admins.dat and
 * users.dat. Most tests change accounts or load prepared files, then check logins and compare the
 * files byte by byte with records from account_files.h. A record has 64 bytes, so a file's size
 * tells how many it holds. A recurring theme is what happens to a file that is torn, too large,
 * damaged or not writable, and which accounts remain usable then.
 */
#include "frameworklib/core/accounts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "frameworklib/core/account_files.h"
#include "frameworklib/core/binary_content.h"
#include "support/host/temporary_folder.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

class Accounts : public testing::Test {
 protected:
  // Finds the account by its password alone; CheckLogin fills in the name, which is dropped here.
  [[nodiscard]] int ByPassword(std::string_view password) const {
    std::string name;
    return accounts.CheckLogin(name, password, false);
  }
  // Takes the name by value because CheckLogin wants a string that it may change.
  [[nodiscard]] int ByName(std::string name, std::string_view password) const {
    return accounts.CheckLogin(name, password, true);
  }
  // Gives the password twice, as AddAccount wants it repeated. Tests of a wrong repetition call
  // AddAccount directly.
  int Add(int list, std::string_view name, std::string_view password, int level) {
    return accounts.AddAccount(list, name, password, password, level);
  }

  // Declared before the accounts, so the folder is there when they are constructed and is removed
  // after them.
  TemporaryFolder folder;
  // Collects the failures that would be told, so that tests can look at their texts.
  struct Telling : TWFaccounts {
    void TellAccountsFailure(const std::string& text) override { told.push_back(text); }
    std::vector<std::string> told;
  } accounts;
};

TEST_F(Accounts, LogInByPasswordAndName) {
  Add(TWFaccounts::users, "Anna", "1234", levelUser);
  // Both users have the same password. By password alone the first one added is found, and after
  // the next step an admin comes before both.
  Add(TWFaccounts::users, "Bruno", "1234", levelPowerUser);
  std::string name;
  EXPECT_EQ(accounts.CheckLogin(name, "1234", false), levelUser);
  EXPECT_EQ(name, "Anna");

  Add(TWFaccounts::admins, "Service", "1234", levelTWAdministrator);
  name.clear();
  EXPECT_EQ(accounts.CheckLogin(name, "1234", false), levelTWAdministrator);
  EXPECT_EQ(name, "Service");

  EXPECT_EQ(ByName("Bruno", "1234"), levelPowerUser);
  EXPECT_EQ(ByName("Bruno", "12345"), levelNone);
  EXPECT_EQ(ByName("bruno", "1234"), levelNone);
  EXPECT_EQ(ByName("", "1234"), levelNone);
  // An empty password fits no account until one is stored with it, as Guest is below.
  EXPECT_EQ(ByPassword(""), levelNone);

  Add(TWFaccounts::users, "Guest", "", levelUser);
  EXPECT_EQ(ByPassword(""), levelUser);
}

TEST_F(Accounts, AreAddedChangedAndRemoved) {
  const std::string longName = "A name of more than thirty-one bytes";
  EXPECT_EQ(Add(TWFaccounts::admins, "Service", "abc", levelTWAdministrator), 0);
  // The repetition is wrong here too, but the name taken in the other list is noticed first: -1,
  // not -3.
  EXPECT_EQ(accounts.AddAccount(TWFaccounts::users, "Service", "x", "y", levelUser), -1);
  EXPECT_EQ(accounts.AddAccount(TWFaccounts::users, "Anna", "x", "y", levelUser), -3);
  // A list that is neither admins nor users gives 0 and adds nothing, so 0 alone does not prove
  // that the account exists.
  EXPECT_EQ(Add(2, "Anna", "x", levelUser), 0);
  EXPECT_FALSE(accounts.AccountExists("Anna"));
  // The name field has 32 bytes, so the name is stored shortened. Logging in with the full name
  // still has to work.
  EXPECT_EQ(Add(TWFaccounts::users, longName, "long", levelUser), 0);
  EXPECT_EQ(ByName(longName, "long"), levelUser);

  std::string name;
  int level = 0;
  EXPECT_TRUE(accounts.GetAccount(TWFaccounts::admins, 0, name, &level));
  EXPECT_EQ(name, "Service");
  EXPECT_EQ(level, levelTWAdministrator);
  // In admins.dat the last byte of a record is the level less one.
  EXPECT_EQ(folder.read("admins.dat").back(), levelTWAdministrator - 1);
  EXPECT_FALSE(accounts.GetAccount(TWFaccounts::admins, 1, name, nullptr));
  EXPECT_FALSE(accounts.GetAccount(2, 0, name, nullptr));

  EXPECT_TRUE(accounts.ChangePassword("Service", "changed"));
  EXPECT_EQ(ByName("Service", "abc"), levelNone);
  EXPECT_EQ(ByName("Service", "changed"), levelTWAdministrator);
  EXPECT_FALSE(accounts.ChangePassword("Anna", "x"));

  EXPECT_TRUE(accounts.RemoveAccount("Service"));
  EXPECT_FALSE(accounts.RemoveAccount("Service"));
  EXPECT_EQ(folder.read("admins.dat"), "");
  EXPECT_EQ(folder.read("users.dat").size(), 64u);
}

TEST_F(Accounts, KeepTheirFiles) {
  // The four bytes after the two whole records are cut off on loading, and the file is written
  // back with 128 bytes. That admins.dat does not exist is no failure.
  folder.write("users.dat", AccountRecord("Anna", 3) + AccountRecord("Bruno", 1) + "torn");
  EXPECT_TRUE(accounts.LoadAccounts("admins.dat", "users.dat"));
  EXPECT_EQ(folder.read("users.dat"), AccountRecord("Anna", 3) + AccountRecord("Bruno", 1));
  EXPECT_EQ(ByName("Anna", "secret"), levelAdministrator);

  Add(TWFaccounts::users, "Carla", "clear text", levelUser);
  EXPECT_THAT(folder.read("users.dat"), Not(HasSubstr("clear")));
  // A second object knows only what the first has saved.
  TWFaccounts next;
  EXPECT_TRUE(next.LoadAccounts("admins.dat", "users.dat"));
  std::string name = "Carla";
  EXPECT_EQ(next.CheckLogin(name, "clear text", true), levelUser);
}

TEST_F(Accounts, LeaveAFileThatTheyCannotReadAsItIs) {
  const std::string tooLarge(3'000'000, 'x');
  folder.write("users.dat", tooLarge);
  EXPECT_FALSE(accounts.LoadAccounts("admins.dat", "users.dat"));
  // After the failed load the new account lives in memory only; saving it would destroy the file
  // that could not be read.
  Add(TWFaccounts::users, "Anna", "1", levelUser);
  EXPECT_EQ(folder.read("users.dat"), tooLarge);
  EXPECT_EQ(ByName("Anna", "1"), levelUser);
}

TEST_F(Accounts, OutliveATornFile) {
  folder.write("users.dat", "less than one record");
  EXPECT_FALSE(accounts.LoadAccounts("admins.dat", "users.dat"));
  // Less than one record holds nothing to keep, so unlike a file that is too large this one is
  // written over.
  Add(TWFaccounts::users, "Anna", "1", levelUser);
  EXPECT_EQ(folder.read("users.dat").size(), 64u);

  folder.write("users.dat", "torn again");
  // The account in memory survives the failed load and goes back into the file without another
  // change. A null name leaves the admins out.
  EXPECT_FALSE(accounts.LoadAccounts(nullptr, "users.dat"));
  EXPECT_EQ(folder.read("users.dat").size(), 64u);
  EXPECT_EQ(ByName("Anna", "1"), levelUser);
}

TEST_F(Accounts, ImportOnlyANewerIntactAdminsFile) {
  folder.write("D/6.dat", AdminsFile(6));
  folder.write("D/7.dat", AdminsFile(7));
  folder.write("D/8.dat", AdminsFile(8));
  // One byte less than a record.
  folder.write("D/short.dat", AdminsFile(8).substr(0, 63));
  std::string damaged = AdminsFile(8);
  // Changes the level of the last record from 4 to 5, so the checksum in the first record no
  // longer fits.
  damaged.back() = 5;
  folder.write("D/damaged.dat", damaged);

  EXPECT_TRUE(accounts.CheckAccountsFile("D/7.dat"));
  const std::uint32_t changes = accounts.AccountChanges();
  EXPECT_TRUE(accounts.ImportAccountsFile("D/7.dat"));
  EXPECT_NE(accounts.AccountChanges(), changes) << "remembered logins are checked again";
  EXPECT_EQ(folder.read("admins.dat"), AdminsFile(7));
  EXPECT_EQ(ByName("Service", "secret"), levelTWAdministrator);

  EXPECT_TRUE(accounts.ChangePassword("Service", "own"));
  // Stamps 6 and 7 are not newer than the 7 already imported. The last two are a file that does
  // not exist and a folder.
  for (const char* refused : {"D/6.dat", "D/7.dat", "D/short.dat", "D/damaged.dat", "D/none.dat", "D"}) {
    EXPECT_FALSE(accounts.CheckAccountsFile(refused)) << refused;
    EXPECT_FALSE(accounts.ImportAccountsFile(refused)) << refused;
  }
  EXPECT_EQ(ByName("Service", "own"), levelTWAdministrator);
  // Only the first record of the file carries the stamp, and this removes it.
  EXPECT_TRUE(accounts.RemoveAccount("Service"));
  EXPECT_FALSE(accounts.CheckAccountsFile("D/7.dat")) << "the stamp has gone on to the next record";
  EXPECT_EQ(ByName("Developer", "secret"), levelDeveloper);
  EXPECT_TRUE(accounts.CheckAccountsFile("D/8.dat"));
}

TEST_F(Accounts, TakeNoAdminsThatCouldNotLogIn) {
  Add(TWFaccounts::admins, "Own", "1", levelDeveloper);
  const std::string own = folder.read("admins.dat");
  // Length 6 instead of 24 in both records. The checksum is made afterwards and fits, and 9 would
  // be new enough, so the lengths alone decide.
  folder.write("D/other.dat", AdminsFile(9, 6));
  EXPECT_FALSE(accounts.ImportAccountsFile("D/other.dat"));
  EXPECT_THAT(accounts.told, ElementsAre(HasSubstr("D/other.dat:|none of its passwords")));

  // The same file in place of the own one: loading fails, keeps the admins in memory and writes
  // them back.
  folder.write("admins.dat", AdminsFile(9, 6));
  EXPECT_FALSE(accounts.LoadAccounts("admins.dat", nullptr));
  EXPECT_EQ(ByName("Own", "1"), levelDeveloper);
  EXPECT_EQ(folder.read("admins.dat"), own);
}

TEST_F(Accounts, DamagedRecordsAreNoneAndStay) {
  const std::string endless(32, 'n');
  // Levels 99, 0 and -1 are out of range, the fourth name fills its 32 bytes without a closing
  // zero, and the last record has a password length of 31 (octal 37).
  const std::string users = AccountRecord("High", 99) + AccountRecord("Low", 0) + AccountRecord("Minus", -1) +
                            AccountRecord(endless, 1) + AccountRecord("Long", 1).replace(62, 1, "\37");
  folder.write("users.dat", users);
  // A stored 5 would be level 6 among the admins, one above the Developer's stored 4.
  folder.write("admins.dat", AccountRecord("Six", 5));
  EXPECT_TRUE(accounts.LoadAccounts("admins.dat", "users.dat"));
  EXPECT_EQ(ByPassword("secret"), levelNone);
  for (const char* name : {"High", "Low", "Minus", "Long", "Six", endless.c_str()}) {
    EXPECT_FALSE(accounts.FindAccount(name, nullptr)) << name;
  }

  // A damaged record does not occupy its name, nor a place in the list: the new account has index
  // 0.
  EXPECT_EQ(Add(TWFaccounts::users, "High", "new", levelUser), 0);
  std::string name;
  int level = 0;
  EXPECT_TRUE(accounts.GetAccount(TWFaccounts::users, 0, name, &level));
  EXPECT_EQ(level, levelUser);
  EXPECT_TRUE(accounts.RemoveAccount("High"));
  // The damaged records are written along with each save, so the file is again what it was.
  EXPECT_EQ(folder.read("users.dat"), users);
}

TEST_F(Accounts, TellOfAChangeThatCouldNotBeSaved) {
  // A folder of this name makes each save fail. Adding, changing and removing each tell it once.
  std::filesystem::create_directory("users.dat");
  Add(TWFaccounts::users, "Anna", "1", levelUser);
  accounts.ChangePassword("Anna", "2");
  accounts.RemoveAccount("Anna");
  EXPECT_THAT(accounts.told, testing::Contains(HasSubstr("Cannot write users.dat|")).Times(3));

  // Stays in memory unsaved until the folder is gone and the save is tried again.
  Add(TWFaccounts::users, "Bruno", "1", levelUser);
  std::filesystem::remove("users.dat");
  EXPECT_FALSE(TWFaccounts::AreAccountsSaved());
  accounts.SaveUnsavedAccounts();
  EXPECT_TRUE(TWFaccounts::AreAccountsSaved());
  EXPECT_THAT(folder.read("users.dat"), HasSubstr("Bruno"));
}

TEST_F(Accounts, NamesAreStoredInTheOlderCharacterSetWhereTheyFit) {
  Add(TWFaccounts::admins, "René", "1", levelDeveloper);
  Add(TWFaccounts::users, "Ωmega", "2", levelUser);
  // é takes two bytes in UTF-8 but one, 0xE9, in the file. Ω has no place in that set, and its
  // name must still be found.
  EXPECT_EQ(folder.read("admins.dat").substr(0, 32), field("Ren\xE9", 32));
  // Starts with the wrong list, so the check below shows that FindAccount has set it.
  TWFaccounts::List list = TWFaccounts::users;
  EXPECT_TRUE(accounts.FindAccount("René", &list));
  EXPECT_EQ(list, TWFaccounts::admins);
  EXPECT_EQ(ByName("Ωmega", "2"), levelUser);
}

TEST(Scramble, GivesAByteOrALetterForEachByte) {
  const std::string text(40, 'x');
  EXPECT_THAT(TWFaccounts::ScrambleToLetters(text, true), testing::MatchesRegex("[a-z]{40}"));
  const std::string bytes = TWFaccounts::ScrambleToLetters(text, false);
  // Equal blocks of eight come out different, but the pattern repeats after 32 bytes.
  EXPECT_NE(bytes.substr(0, 8), bytes.substr(8, 8));
  EXPECT_EQ(bytes.substr(0, 8), bytes.substr(32));
}

TEST_F(Accounts, MayChangeWhileOthersLogIn) {
  Add(TWFaccounts::users, "Anna", "1", levelUser);
  std::atomic<bool> done = false;
  // Logs in without pause while two threads change both lists. Anna must be found each time.
  std::thread panel([&] {
    while (!done) EXPECT_EQ(ByName("Anna", "1"), levelUser);
  });
  std::thread web([&] {
    for (int i = 0; i < 5; ++i) Add(TWFaccounts::users, "Web " + std::to_string(i), "2", levelUser);
  });
  for (int i = 0; i < 5; ++i) Add(TWFaccounts::admins, "Panel " + std::to_string(i), "3", levelDeveloper);
  // Joined before done is set, so the logins go on until the last change.
  web.join();
  done = true;
  panel.join();
  // Anna and five from the web; a change lost between the threads would leave a file short.
  EXPECT_EQ(folder.read("users.dat").size(), 6u * 64);
  EXPECT_EQ(folder.read("admins.dat").size(), 5u * 64);
}

}  // namespace
