#include "frameworklib/core/archives/backup.h"

#include <gmock/gmock.h>

#include "frameworklib/core/binary_content.h"
#include "platform/clock.h"
#include "support/temporary_folder.h"

using testing::ElementsAre;
using testing::Field;

namespace {

constexpr std::int64_t in_2040 = 2'208'988'800;

/// What a packed backup consists of, so that a test can spoil a part.
struct Packed {
  std::string version = number(100, 2);
  std::string count = number(1, 2);
  std::string data_size = number(7, 4);
  std::string entry = field("Settings.par", 36) + field("Settings", 44) + number(5, 4) + number(7, 4);
  std::string data = compressed("content");

  [[nodiscard]] std::string bytes() const {
    return version + count + field("name", 32) + number(in_2040, 4) + data_size + number(data.size(), 4) +
           entry + field("", 88) + data;
  }
};

}  // namespace

class Backup : public testing::Test {
 protected:
  class Program : public TWFbackups {
   public:
    std::vector<TWFbackupEntry> BackupList() const override {
      return {
          {"Settings.par", ""}, {"missing.dat", ""}, {"admins.dat", ""}, {"empty.dat", ""}, {"good.dat", ""}};
    }
  };

  TemporaryFolder folder_;
  Program backups_;
  std::string message_;
};

TEST_F(Backup, RestoresWhatItHolds) {
  const plat::TestClock clock({in_2040, 0});
  folder_.write("Settings.par", "settings");
  folder_.write("admins.dat", "admins");
  folder_.write("empty.dat", "");
  folder_.write("Media/Vinyl 1", std::string(100'000, 'v'));
  folder_.write("program", "#!");
  const std::string packed =
      backups_.CreateBackup("Machine 7 of the northern factory hall", {{"[TITLE]", "Parameters"},
                                                                       {"Settings.par", "Settings"},
                                                                       {"missing.dat", "Missing"},
                                                                       {"admins.dat", "Admins"},
                                                                       {"empty.dat", "Empty"},
                                                                       {"Media/Vinyl 1", "Vinyl 1"},
                                                                       {"program", "The program"}});
  ASSERT_TRUE(BACKUP_WriteFile("backup.vxbk", packed));

  const auto backup = backups_.ReadBackupFile("backup.vxbk", message_);
  ASSERT_TRUE(backup) << message_;
  EXPECT_EQ(backup->name, "Machine 7 of the northern facto");
  EXPECT_EQ(backup->created, in_2040);
  EXPECT_THAT(backup->entries,
              ElementsAre(Field(&TWFbackupEntry::title, "Parameters"), Field(&TWFbackupEntry::size, 8),
                          Field(&TWFbackupEntry::size, 6), Field(&TWFbackupEntry::size, 0),
                          Field(&TWFbackupEntry::size, 100'000)));

  folder_.write("Settings.par", "changed");
  folder_.write("admins.dat", "changed");
  std::filesystem::remove_all("Media");
  EXPECT_TRUE(backups_.RestoreBackup("backup.vxbk", {false, false, false, false, true}, message_));
  EXPECT_EQ(folder_.read("Settings.par"), "changed");
  EXPECT_EQ(folder_.read("Media/Vinyl 1"), std::string(100'000, 'v'));

  EXPECT_TRUE(backups_.RestoreBackup("backup.vxbk", {}, message_));
  EXPECT_EQ(folder_.read("Settings.par"), "settings");
  EXPECT_EQ(folder_.read("admins.dat"), "changed");
}

TEST_F(Backup, WritesNothingButTheFilesOfItsList) {
  const char* const refused[] = {"../outside.dat",
                                 "Media/../host.dat",
                                 "Media\\..\\..\\outside.dat",
                                 "/tmp/outside.dat",
                                 "C:outside.dat",
                                 "C:\\outside.dat",
                                 "Logs/a.log",
                                 "Media/",
                                 "Media/a/b",
                                 "host.conf",
                                 "other.dat",
                                 "Media/.hidden",
                                 "Media/C:x",
                                 "./Settings.par",
                                 ""};
  for (const char* path : refused) {
    EXPECT_FALSE(
        backups_.ExtractBackupFiles({"", 0, {{path, "", 0, 1}, {"good.dat", "", 0, 4}}, "-good"}, {}))
        << path;
    EXPECT_EQ(folder_.read("good.dat"), "");
  }
  folder_.write("admins.dat", "admins");
  for (const char* path : {"ADMINS.dat", "./admins.dat", "Media\\..\\admins.DAT", "C:/admins.dat"}) {
    EXPECT_TRUE(backups_.ExtractBackupFiles({"", 0, {{path, "", 0, 1}}, "-"}, {})) << path;
  }
  std::vector<std::string> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(".")) {
    if (entry.is_regular_file()) files.push_back(entry.path());
  }
  EXPECT_THAT(files, ElementsAre("./admins.dat"));
  EXPECT_EQ(folder_.read("admins.dat"), "admins");
}

TEST_F(Backup, TellsWhatIsWrongWithAFile) {
  const std::string good = Packed().bytes();
  const std::string unpacked = "<Backup file decompression error>";
  const std::pair<std::string, std::string> cases[] = {
      {good.substr(0, 135), "<Invalid backup file header>"},
      {good.substr(0, 136), "<Invalid backup file list>"},
      {Packed{.count = number(-1, 2)}.bytes(), "<Invalid backup file list>"},
      {Packed{.count = number(32767, 2)}.bytes(), "<Invalid backup file list>"},
      {good.substr(0, good.size() - 1), "<Invalid backup file data>"},
      {Packed{.data = "no stream"}.bytes(), unpacked},
      {Packed{.data_size = number(6, 4)}.bytes(), unpacked},
      {Packed{.data_size = number(-1, 4)}.bytes(), unpacked},
      {Packed{.data_size = number(0x7FFFFFFF, 4)}.bytes(), unpacked},
      {Packed{.data = compressed("conten")}.bytes(), unpacked},
      {Packed{.entry = field("Settings.par", 84) + number(-1, 4)}.bytes(), unpacked},
      {Packed{.version = number(0, 2)}.bytes(), "Invalid parameter file length!"},
  };
  for (const auto& [bytes, message] : cases) {
    folder_.write("backup.vxbk", bytes);
    EXPECT_FALSE(backups_.ReadBackupFile("backup.vxbk", message_));
    EXPECT_EQ(message_, message);
    EXPECT_FALSE(backups_.InflateBackup(bytes, message_));
    EXPECT_EQ(message_, message[0] == '<' ? unpacked : "Parameter file decompression error!");
  }
  EXPECT_TRUE(backups_.InflateBackup(good, message_));
  EXPECT_FALSE(backups_.RestoreBackup("missing.vxbk", {}, message_));
  EXPECT_EQ(message_, "<Backup file not found>");
}

TEST_F(Backup, ReadsTheOldForm) {
  const std::string header = number(0, 4) + field("old", 32) + number(1'000, 4) + number(8, 4) +
                             field(field("Settings.par", 24) + field("Settings", 36) + number(3, 4), 2048) +
                             field(field("Vinyl", 24) + number(5, 4), 1792);
  const auto backup = backups_.InflateBackup(header + compressed("setmedia"), message_);
  ASSERT_TRUE(backup) << message_;
  std::string lines;
  for (const TWFbackupEntry& entry : backup->entries) lines += entry.path + "=" + entry.title + "|";
  EXPECT_EQ(lines,
            "[TITLE]=Parameters|Settings.par=Settings|[COLUMN]=|[TITLE]=Media Settings|Media/Vinyl=Vinyl|");
  EXPECT_TRUE(backups_.ExtractBackupFiles(*backup, {}));
  EXPECT_EQ(folder_.read("Settings.par") + folder_.read("Media/Vinyl"), "setmedia");
}
