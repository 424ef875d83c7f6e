#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "frameworklib/ui/window/gui_thread.h"
#include "platform/files/files.h"
#include "support/host/full_disk.h"
#include "web/web_pages.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

constexpr const char* formType = "application/x-www-form-urlencoded";

class BackupPages : public WebPages {
 protected:
  void SetUp() override {
    WebPages::SetUp();
    for (int i = 0; i < 256; ++i) profile += static_cast<char>(i);
    folder.write("Motion.par", "Motion.Speed=20\r\n");
    folder.write("Media/Cotton", profile);
    folder.write("admins.dat", "admins");
  }

  static std::string Upload(const std::string& image, int level = levelTWAdministrator) {
    return Post(
        "/restore_selection", "multipart/form-data; boundary=XYZ",
        "--XYZ\r\nContent-Disposition: form-data; name=\"backup\"\r\n\r\n" + image + "\r\n--XYZ--\r\n",
        level);
  }
  static std::string Restore(const std::string& form) { return Post("/restore", formType, form); }
  /// The same for one that succeeds: the panel's run ends with the result that starts the program again.
  std::string RestoreAndRestart(const std::string& form) {
    std::string reply;
    std::thread client([&] {
      reply = Client(WebServerPort()).Ask(PostRequest("/restore", formType, form));
      if (reply.find("Restarting...") == std::string::npos) UI_Post([this] { panel.EndModal(0); });
    });
    EXPECT_EQ(panel.RunModal(), TWFpanel::dataRestored);
    client.join();
    return reply;
  }
  static std::string StoredName(const std::string& selectionPage) {
    std::smatch found;
    std::regex_search(selectionPage, found, std::regex("name=\"restore_path\" value=\"([0-9]+\\.bkfile)\""));
    return found[1];
  }

  std::string profile;
};

TEST_F(BackupPages, AFullCycleGivesBackEveryFile) {
  EXPECT_EQ(Json(BodyOf(Get("/json/backupname")))["name"], "VX3%201.vxbk");
  for (const int level : {levelNone, levelAdministrator}) {
    const std::string open = BodyOf(Get("/Backup-x", level));
    EXPECT_THAT(open,
                AllOf(HasSubstr("Motion.par"), Not(HasSubstr("users.dat")), Not(HasSubstr("admins.dat"))));
  }
  const std::string image = BodyOf(Get("/Backup-VX3%201.vxbk", levelTWAdministrator));
  EXPECT_THAT(image, AllOf(HasSubstr("users.dat"), HasSubstr("admins.dat")));
  folder.write("Motion.par", "changed");
  folder.write("Media/Cotton", "changed");
  folder.write("admins.dat", "changed");

  const std::string page = Upload(image);
  EXPECT_THAT(page, HasSubstr("name=\"section_1\" value=\"1\">&nbsp;Motion &lt;b&gt;<br>"));
  EXPECT_THAT(page, HasSubstr("name=\"section_2\" value=\"6\">&nbsp;Cotton<br>"));
  EXPECT_THAT(page, Not(HasSubstr("Administrators")));
  const std::string stored = StoredName(page);
  ASSERT_TRUE(plat::file_exists(stored));

  EXPECT_THAT(Restore("toggle_1=Toggle&restore_path=" + stored),
              AllOf(HasSubstr("Restore failed!"), HasSubstr("No file is selected")));
  const std::string form = "section_1=1&section_1=2&section_2=6&section_2=99999&restore_path=" + stored;
  EXPECT_THAT(RestoreAndRestart(form), AllOf(HasSubstr("succesfully"), HasSubstr("Restarting...")));
  EXPECT_EQ(folder.read("Motion.par"), "Motion.Speed=20\r\n");
  EXPECT_EQ(folder.read("Media/Cotton"), profile);
  EXPECT_EQ(folder.read("admins.dat"), "changed");
  EXPECT_FALSE(plat::file_exists(stored));
}

TEST_F(BackupPages, TellWhetherABackupWillHoldTheAccounts) {
  EXPECT_EQ(Json(BodyOf(Get("/json/backupname"))).size(), 2);
  EXPECT_EQ(Json(BodyOf(Get("/json/backupname?accounts=1", levelAdministrator)))["accounts"], false);
  EXPECT_EQ(Json(BodyOf(Get("/json/backupname?accounts=1", levelTWAdministrator)))["accounts"], true);
}

TEST_F(BackupPages, NameTheProfilesThatABackupWillLack) {
  const std::string tooLong(30, 'b');
  folder.write("Media/" + tooLong + " é", "profile");
  const QJsonValue leftOut = Json(BodyOf(Get("/json/backupname?accounts=1")))["left_out"];
  EXPECT_EQ(leftOut[0]["name"].toString().toStdString(), tooLong + "%20%C3%A9");
  EXPECT_TRUE(leftOut[1].isUndefined());
}

TEST_F(BackupPages, AreRefusedWhileTheyWouldLackTheLatestValues) {
  TWFparm speed("Motion.Speed", 0, 1, 0, TWFunbound<int>, 0, "%.0lf");
  TWFparm::Load();
  speed.SetInt(2);
  {
    const FullDisk full(0);
    EXPECT_THAT(Get("/Backup-x"), AllOf(HasSubstr("422"), HasSubstr("Motion.par")));
  }
  EXPECT_THAT(StatusLine(Get("/Backup-x")), HasSubstr("200"));
}

TEST_F(BackupPages, AFormWithEveryBoxTickedIsTaken) {
  for (int i = 1000; i < 1600; ++i) folder.write("Media/" + std::to_string(i), "profile");
  const std::string page = Upload(BodyOf(Get("/Backup-x")));
  folder.write("Media/1599", "changed");
  // As many boxes as a list can have. Most are the same one, since each file costs a flush of the disk.
  std::smatch lastBox;
  ASSERT_TRUE(std::regex_search(page, lastBox, std::regex("value=\"([0-9]+)\">&nbsp;1599<")));
  std::string form;
  for (int i = 1; i < 1024; ++i) form += "section_1=1&";
  form += lastBox.format("section_2=$1&");
  EXPECT_THAT(RestoreAndRestart(form + "restore_path=" + StoredName(page)), HasSubstr("Restarting..."));
  EXPECT_EQ(folder.read("Media/1599"), "profile");

  EXPECT_THAT(page, Not(HasSubstr("alert-warning")));
  for (int i = 1600; i < 2100; ++i) folder.write("Media/" + std::to_string(i), "profile");
  EXPECT_THAT(Upload(BodyOf(Get("/Backup-x"))), HasSubstr("Only the first 1024 of"));
}

TEST_F(BackupPages, ARestoreInPartNamesWhatIsMissingAndRestarts) {
  std::string image = BodyOf(Get("/Backup-x"));
  image.replace(image.find("Media/Cotton"), 12, "<unknown>.go");
  folder.write("Motion.par", "changed");
  EXPECT_THAT(RestoreAndRestart("section_1=1&section_2=4&restore_path=" + StoredName(Upload(image))),
              HasSubstr("Left out: &lt;unknown&gt;.go. Restarting..."));
  EXPECT_EQ(folder.read("Motion.par"), "Motion.Speed=20\r\n");
}

TEST_F(BackupPages, ADamagedOrHostileImageChangesNothing) {
  const std::string image = BodyOf(Get("/Backup-x"));
  std::string damaged = image;
  damaged[image.size() - 10] ^= 0x55;
  std::string withoutEntries = image;
  withoutEntries[2] = withoutEntries[3] = '\x7f';
  for (const std::string& bad :
       {std::string(), image.substr(0, image.size() - 20), damaged, withoutEntries}) {
    EXPECT_THAT(Upload(bad), HasSubstr("Restore error!"));
  }
  EXPECT_EQ(StatusLine(Upload(image, levelAdministrator)), "HTTP/1.1 401 Unauthorized");
  EXPECT_THAT(plat::list_files("*.bkfile"), IsEmpty());

  std::string hostile = image;
  hostile.replace(hostile.find("Media/Cotton"), 12, "../Cotton.go");
  folder.write("Motion.par", "changed");
  const std::string offer = Upload(hostile);
  EXPECT_THAT(offer, AllOf(HasSubstr("value=\"1\""), Not(HasSubstr("value=\"4\""))));
  EXPECT_THAT(Restore("section_2=4&restore_path=" + StoredName(offer)),
              AllOf(HasSubstr("Restore failed!"), HasSubstr("Left out: ../Cotton.go")));
  EXPECT_EQ(folder.read("Motion.par"), "changed");

  // Only what was uploaded can be restored, once, and nothing else is deleted.
  EXPECT_TRUE(BACKUP_WriteFile("1.bkfile", image));
  for (const char* form : {"", "&restore_path=1.bkfile", "&restore_path=Motion.par"}) {
    EXPECT_THAT(Restore(std::string("section_1=1") + form), HasSubstr("Backup file not found")) << form;
  }
  EXPECT_TRUE(plat::file_exists("1.bkfile") && plat::file_exists("Motion.par"));
  EXPECT_NE(StoredName(Upload(image)), StoredName(Upload(image)));
  // An upload waits for a choice no longer than a day.
  EXPECT_FALSE(plat::file_exists("1.bkfile"));
}

}  // namespace
