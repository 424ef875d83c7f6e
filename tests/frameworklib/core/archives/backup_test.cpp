/*
 * Tests how backups are packed, read and restored, with real files in a temporary folder. Some
 * tests take the whole way from CreateBackup or BackupParameters through a file to RestoreBackup.
 * Others hand ExtractBackupFiles a backup built in memory, whose data is the contents of its
 * entries one after the other, cut apart by their sizes. Parameters and the notes about failed
 * saves are shared by the whole process, so tests that leave such a note clear it again.
 */
#include "frameworklib/core/archives/backup.h"

#include <gmock/gmock.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <functional>
#include <future>

#include "frameworklib/core/binary_content.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/core/parameters/parm.h"
#include "platform/clock.h"
#include "platform/files/descriptor.h"
#include "support/host/full_disk.h"
#include "support/host/temporary_folder.h"

using testing::ElementsAre;
using testing::Field;

namespace {

// Larger than 2'147'483'647, so the four bytes of the creation time only give it back when read as
// unsigned.
constexpr std::int64_t in_2040 = 2'208'988'800;

/// What a packed backup consists of, so that a test can spoil a part.
struct Packed {
  std::string version = number(100, 2);
  std::string count = number(1, 2);
  std::string data_size = number(7, 4);
  std::string entry = field("Settings.par", 36) + field("Settings", 44) + number(5, 4) + number(7, 4);
  std::string data = compressed("content");

  [[nodiscard]] std::string bytes() const {
    // The fields before the entry take 2 + 2 + 32 + 4 + 4 + 4 = 48 bytes and the entry 36 + 44 + 4
    // + 4 = 88, so the entry ends at 136. Another 88 empty bytes come before the data. The packed
    // length follows the data, while data_size stays 7 unless a test changes it.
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
      return {{"Settings.par", ""}, {"missing.dat", ""}, {"admins.dat", ""},
              {"empty.dat", ""},    {"good.dat", ""},    {"users.dat", ""}};
    }
    // A file that new backups do not list but that a restore still accepts.
    std::vector<std::string> OtherDataFiles() const override { return {"older.dat"}; }
    bool IsDamagedDataFile(std::string_view path, std::string_view content) const override {
      return path == "good.dat" && content == "bad";
    }
    void ReloadDataFiles(const std::vector<std::string>& /*restored*/) override { reload(); }
    // Does nothing by default, since calling an empty std::function would throw. A test can put
    // its own step between the restored files and the end of the restore.
    std::function<void()> reload = [] {};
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
  // The heading becomes an entry without a file, missing.dat is dropped silently, and "program" is
  // reported because it is on no list. The profile below Media is taken although BackupList does
  // not name it.
  const auto [packed, leftOut, outdated, damaged] =
      backups_.CreateBackup("Machine 7 of the northern factory hall", {{"[TITLE]", "Parameters"},
                                                                       {"Settings.par", "Settings"},
                                                                       {"missing.dat", "Missing"},
                                                                       {"admins.dat", "Admins"},
                                                                       {"empty.dat", "Empty"},
                                                                       {"Media/Vinyl 1", "Vinyl 1"},
                                                                       {"program", "The program"}});
  EXPECT_THAT(leftOut, ElementsAre("program"));
  EXPECT_EQ(BACKUP_GetSize(packed + "more"), packed.size());
  ASSERT_TRUE(BACKUP_WriteFile("backup.vxbk", packed));

  const auto backup = backups_.ReadBackupFile("backup.vxbk", message_);
  ASSERT_TRUE(backup) << message_;
  // The name field has 32 bytes, which leaves 31 characters and the terminator.
  EXPECT_EQ(backup->name, "Machine 7 of the northern facto");
  EXPECT_EQ(backup->created, in_2040);
  EXPECT_THAT(backup->entries,
              ElementsAre(Field(&TWFbackupEntry::title, "Parameters"), Field(&TWFbackupEntry::size, 8),
                          Field(&TWFbackupEntry::size, 6), Field(&TWFbackupEntry::size, 0),
                          Field(&TWFbackupEntry::size, 100'000)));

  folder_.write("Settings.par", "changed");
  folder_.write("admins.dat", "changed");
  std::filesystem::remove_all("Media");
  // The choices go by position and the heading counts too, so the fifth one selects the profile.
  // Its folder is gone and has to be made again.
  EXPECT_TRUE(backups_.RestoreBackup("backup.vxbk", {false, false, false, false, true}, message_));
  EXPECT_EQ(folder_.read("Settings.par"), "changed");
  EXPECT_EQ(folder_.read("Media/Vinyl 1"), std::string(100'000, 'v'));

  // An empty selection means every entry. Even so admins.dat keeps what is on disk, and the
  // restore still counts as complete.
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
    // The refused entry owns the "-" and good.dat the four bytes after it. Reading "good" shows
    // that a refused entry is skipped together with its data and does not stop the ones behind it.
    const TWFrestoreResult result =
        backups_.ExtractBackupFiles({"", 0, {{path, "", 0, 1}, {"good.dat", "", 0, 4}}, "-good"}, {});
    EXPECT_FALSE(result) << path;
    EXPECT_THAT(result.leftOut, ElementsAre(path));
    EXPECT_EQ(folder_.read("good.dat"), "good");
    // Otherwise the next round could pass with the file of this one.
    std::filesystem::remove("good.dat");
  }
  folder_.write("admins.dat", "admins");
  // Other spellings of admins.dat are recognised as the same file: they are passed over without
  // being reported, and the content on disk stays.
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

TEST_F(Backup, LeavesOutWhatItCannotRestoreAndWritesTheRest) {
  folder_.write("users.dat", "as it was");
  std::filesystem::create_directory("Settings.par");
  // The data splits into "torn", "-" and "old". Four bytes are no whole user record of 64, and a
  // folder stands in the place of Settings.par, so both are left out while older.dat is still
  // written.
  const TWFrestoreResult result = backups_.ExtractBackupFiles(
      {"", 0, {{"users.dat", "", 0, 4}, {"Settings.par", "", 0, 1}, {"older.dat", "", 0, 3}}, "torn-old"},
      {});
  EXPECT_THAT(result.leftOut, ElementsAre("users.dat", "Settings.par"));
  EXPECT_THAT(result.replaced, ElementsAre("older.dat"));
  EXPECT_EQ(folder_.read("users.dat") + folder_.read("older.dat"), "as it wasold");
}

TEST_F(Backup, PutsNoDamagedFileOverASoundOne) {
  TWFparm speed("Settings.Speed", 0, 1, 0, TWFunbound<int>, 0, "%.0lf");
  folder_.write("Settings.par", "Settings.Speed=2\r\n");
  TWFparm::Load();
  // One user record: 62 + 1 + 1 = 64 bytes.
  const std::string anna = field("Anna", 62) + number(0, 1) + number(1, 1);
  const struct {
    std::string path, content;
    bool isSound;
  } cases[] = {
      {"Settings.par", "", false},
      {"Settings.par", std::string(20, '\0'), false},
      {"Media/Wool.par", "any profile", true},
      {"users.dat", std::string(128, '\0'), false},
      {"users.dat", std::string(64, '\0') + anna, true},
      {"users.dat", "", true},
      {"good.dat", "bad", false},
  };
  // An empty Settings.par is damaged because it lacks its parameters, but an empty users.dat is
  // sound. Two records of zeros are damaged, while one of zeros followed by Anna's is sound.
  // Profiles are taken with any content.
  for (const auto& [path, content, isSound] : cases) {
    const std::string before = path == "Settings.par" ? folder_.read(path) : "before";
    folder_.write(path, before);
    const auto size = static_cast<std::int32_t>(content.size());
    const TWFrestoreResult result = backups_.ExtractBackupFiles({"", 0, {{path, "", 0, size}}, content}, {});
    EXPECT_EQ(static_cast<bool>(result), isSound) << path;
    EXPECT_EQ(folder_.read(path), isSound ? content : before) << path;
  }
}

TEST_F(Backup, HasAllFilesOnDiskBeforeTheFirstChanges) {
  // Non-blocking, so that the read below returns at once instead of hanging when nothing was
  // written.
  const plat::Descriptor watch(inotify_init1(IN_NONBLOCK));
  ASSERT_GE(inotify_add_watch(watch.get(), ".", IN_CLOSE_WRITE | IN_MOVED_TO), 0);
  EXPECT_TRUE(backups_.ExtractBackupFiles(
      {"", 0, {{"Settings.par", "", 0, 1}, {"good.dat", "", 0, 1}, {"older.dat", "", 0, 1}}, "abc"}, {}));

  alignas(inotify_event) char events[4096];
  const ssize_t size = read(watch.get(), events, sizeof events);
  std::string steps;
  // The records differ in length, as each is followed by len bytes for the file name.
  for (ssize_t at = 0; at < size;) {
    const auto* const event = reinterpret_cast<const inotify_event*>(events + at);
    steps += event->mask & IN_MOVED_TO ? "renamed " : "written ";
    at += static_cast<ssize_t>(sizeof *event + event->len);
  }
  const std::string theirList = "written renamed ";
  // All three new contents are written and closed first, then one more file is written and renamed
  // into place, and only then do the three renames replace the old files. A failure while writing
  // therefore leaves every old file whole.
  EXPECT_EQ(steps, "written written written " + theirList + "renamed renamed renamed ");
}

TEST_F(Backup, NamesTheProfilesThatAnEntryHasNoRoomFor) {
  // An entry stores é as the single byte E9, so this path takes 6 + 28 + 1 = 35 bytes and fits
  // into 36 with its terminator. In UTF-8 it would need one more. The other path has 36 bytes and
  // no room for the terminator.
  const std::string fitting = std::string(28, 'a') + "é";
  const std::string tooLong(30, 'b');
  for (const std::string& name : {fitting, tooLong}) folder_.write("Media/" + name, "profile");
  const auto [packed, leftOut, outdated, damaged] = backups_.BackupParameters(false);
  EXPECT_THAT(outdated, testing::IsEmpty());
  EXPECT_THAT(damaged, testing::IsEmpty());
  EXPECT_THAT(leftOut, ElementsAre("Media/" + tooLong));
  EXPECT_EQ(packed.substr(48, 36), field("Media/" + std::string(28, 'a') + "\xE9", 36));

  folder_.write("Media/" + fitting, "changed");
  // The stored name has to turn back into UTF-8, or the profile would be written to a second file
  // beside the changed one.
  EXPECT_TRUE(backups_.ExtractBackupFiles(backups_.InflateBackup(packed, message_).value(), {}));
  EXPECT_EQ(folder_.read("Media/" + fitting), "profile");
}

TEST_F(Backup, TellsThatTheLatestValuesCouldNotBeSaved) {
  TWFparm speed("Settings.Speed", 0, 1, 0, TWFunbound<int>, 0, "%.0lf");
  TWFparm::Load();
  ASSERT_TRUE(TWFparm::SaveAll(true));
  speed.SetInt(2);
  {
    // BackupParameters saves before it packs. On a full disk that fails, so the backup holds the
    // older value and says so; once this scope ends, the same call succeeds.
    const FullDisk full(0);
    EXPECT_THAT(backups_.BackupParameters(false).outdated, ElementsAre("Settings.par"));
  }
  EXPECT_THAT(backups_.BackupParameters(false).outdated, testing::IsEmpty());

  NoteSave("good.dat", false);
  EXPECT_THAT(backups_.BackupParameters(false).outdated, ElementsAre("good.dat"));
  NoteSave("good.dat", true);

  // A damaged file is left as it is, and keeps nobody from a backup of the others.
  folder_.write("Settings.par", "damaged");
  TWFparm::Load();
  speed.SetInt(3);
  // The save is held back to keep the damaged file as it is. It is then listed as damaged rather
  // than outdated, and packed with the bytes found on disk.
  const TWFpackedBackup backup = backups_.BackupParameters(false);
  EXPECT_TRUE(IsUnsaved("Settings.par"));
  EXPECT_THAT(backup.outdated, testing::IsEmpty());
  EXPECT_THAT(backup.damaged, ElementsAre("Settings.par"));
  EXPECT_EQ(backups_.InflateBackup(backup.bytes, message_)->data, "damaged");
  NoteSave("Settings.par", true);
}

TEST_F(Backup, NoSaveComesBetweenARestoreAndItsReload) {
  TWFparm speed("Settings.Speed", 0, 1, 0, TWFunbound<int>, 0, "%.0lf");
  TWFparm other("Settings.Other", 0, 1, 0, TWFunbound<int>, 0, "%.0lf");
  TWFparm::Load();
  ASSERT_TRUE(BACKUP_WriteFile("backup.vxbk", backups_.BackupParameters(false).bytes));
  speed.SetInt(2);

  // Declared outside the hook because the destructor of a future from std::async waits for its
  // task. Inside, it would wait for a save that itself waits for the restore to end.
  std::future<bool> saving;
  backups_.reload = [&] {
    other.SetInt(2);
    saving = std::async(std::launch::async, TWFparm::SaveAll, true);
    // Gives the save time to slip in if nothing holds it back. It would then write Speed=2 over
    // the restored 1 before Load reads the file, and the checks below would see 2.
    saving.wait_for(std::chrono::milliseconds(200));
    TWFparm::Load();
  };
  EXPECT_TRUE(backups_.RestoreBackup("backup.vxbk", {}, message_));
  EXPECT_TRUE(saving.get());
  EXPECT_EQ(speed.GetInt(), 1);
  EXPECT_EQ(TWFparm::ReadFromFile("Settings.Speed"), "1");
}

TEST_F(Backup, TellsWhatIsWrongWithAFile) {
  const std::string good = Packed().bytes();
  const std::string unpacked = "<Backup file decompression error>";
  // Up to 136 bytes the header is incomplete; from there on the list is what is missing. A count
  // of -1 or 32767 cannot match the file either.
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
    // InflateBackup has one message for each form, and the leading "<" tells the current form from
    // the old one.
    EXPECT_EQ(message_, message[0] == '<' ? unpacked : "Parameter file decompression error!");
  }
  EXPECT_TRUE(backups_.InflateBackup(good, message_));
  EXPECT_FALSE(backups_.RestoreBackup("missing.vxbk", {}, message_));
  EXPECT_EQ(message_, "<Backup file not found>");
}

TEST_F(Backup, ReadsTheOldForm) {
  // The old form has fixed tables: 2048 bytes for entries of 24 + 36 + 4 = 64, and 1792 for
  // profiles of 24 + 4 = 28. The reader adds the headings and the Media folder itself. The sizes 3
  // and 5 split the data into "set" and "media".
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
