/*
 * Runs the file functions on a real temporary folder and looks at the result through the standard
 * library as well as through the functions themselves. Paths may use drives, either slash and any
 * case, and the drives are settings that point into the folder. The later tests break writing off
 * in the middle, by a full disk or by killing a child process at one stop after another, and
 * demand that a file holds its old or its new content and that no working files pile up.
 */
#include "platform/files/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "platform/settings.h"
#include "support/host/full_disk.h"
#include "support/host/kill_at_stop.h"
#include "support/host/temporary_folder.h"

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using namespace std::string_literals;

namespace {

/// A working folder with a stick as drive D: and no drive E:.
class Files : public testing::Test {
 protected:
  [[nodiscard]] static std::vector<std::string> names(std::string_view patterns) {
    std::vector<std::string> names;
    for (const plat::FileEntry& file : plat::list_files(patterns)) names.push_back(file.name);
    return names;
  }
  /// Everything in the working folder, hidden or not.
  [[nodiscard]] static std::vector<std::string> all_names() {
    // Goes past plat::list_files, so leftover working files show up too. The order of a
    // directory_iterator is unspecified, hence UnorderedElementsAre where several names are
    // expected.
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(".")) names.push_back(entry.path().filename());
    return names;
  }
  [[nodiscard]] static mode_t mode(const char* name) {
    struct stat status {};
    EXPECT_EQ(stat(name, &status), 0);
    return status.st_mode & 07777;
  }

  // Has to come first, because drive_d_ is built from its path. Neither drive folder exists until
  // a test creates it.
  TemporaryFolder folder_;
  plat::SettingOverride drive_c_{"drive.C", "drive_c"};
  plat::SettingOverride drive_d_{"drive.D", (folder_.path() / "stick").string()};
  plat::SettingOverride drive_e_{"drive.E", ""};
};

}  // namespace

TEST_F(Files, HostPathFollowsDrivesSlashesAndCase) {
  folder_.write("Media/Default", "");
  folder_.write("Media/default.OLD", "");
  folder_.write("stick/Waveforms/Ink.wf", "");
  const std::string stick = folder_.path() / "stick";
  // Parts that exist take the spelling on disk and missing parts keep their own, as in
  // Media/New/One. On a drive, ".." stops at the drive's folder, so
  // D:..\../../Waveforms/../../Media is stick/Media. An empty result means that there is no such
  // path: a drive without a folder, or a null character inside, which the s suffix keeps in the
  // string.
  const struct {
    std::string path, host;
  } cases[] = {
      {"Media/Default", "Media/Default"},
      {"media\\DEFAULT", "Media/Default"},
      {"MEDIA/New\\One", "Media/New/One"},
      {"Media/", "Media/"},
      {"Media\\.\\x\\..\\default", "Media/Default"},
      {"..", ".."},
      {".", "."},
      {"", ""},
      {"Media/Default\0.par"s, ""},
      {"//", "/"},
      {"\\..\\Dev/NULL", "/dev/null"},
      {"d:\\waveforms\\ink.WF", stick + "/Waveforms/Ink.wf"},
      {"D:waveforms", stick + "/Waveforms"},
      {"D:", stick + "/"},
      {"D:/", stick + "/"},
      {"D:..\\../../Waveforms/../../Media", stick + "/Media"},
      {"C:/x", "drive_c/x"},
      {"E:/x", ""},
      {"Q:", ""},
  };
  for (const auto& [path, host] : cases) {
    EXPECT_EQ(plat::host_path(path), host) << path;
    EXPECT_EQ(plat::host_path(host), host) << "a host path stays as it is";
  }
  EXPECT_TRUE(plat::is_relative("Media\\x"));
  for (const char* path : {"C:x", "/x", "\\x"}) EXPECT_FALSE(plat::is_relative(path)) << path;
}

TEST_F(Files, WorkingFolderIsNamedByItsDrive) {
  EXPECT_EQ(plat::working_folder(), folder_.path());
  // The name begins with two dots but is not the parent folder, so it still counts as inside the
  // drive.
  fs::create_directories("stick/..program");
  fs::current_path("stick");
  EXPECT_EQ(plat::working_folder(), "D:/");
  fs::current_path("..program");
  EXPECT_EQ(plat::working_folder(), "D:/..program");
  EXPECT_TRUE(fs::equivalent(plat::host_path(plat::working_folder()), "."));
}

TEST_F(Files, ListsByPatterns) {
  // Not listed are the hidden file, the name with backslashes, which would be read as a path, the
  // folder sub.wf, the pipe and the dangling link. The name in Latin-1 bytes is listed as UTF-8
  // and can be opened by that name.
  for (const char* name :
       {"b.wf", "A.WF", "a.txt", ".hidden.wf", "é.wf", "\xE9t\xE9.wf", "..\\..\\x.wf", "sub.wf/x"}) {
    folder_.write("Inks/"s + name, "12345");
  }
  folder_.write("stick/z.wf", "");
  mkfifo("Inks/pipe.wf", 0600);
  fs::create_symlink("nowhere", "Inks/lost.wf");

  EXPECT_THAT(names("inks/*.wf|E:/*|Missing/*|D:*.wf|stick"),
              ElementsAre("A.WF", "b.wf", "é.wf", "été.wf", "z.wf"));
  // The question mark stands for a character, not a byte: é takes two bytes in UTF-8. Square
  // brackets further down have no special meaning.
  EXPECT_THAT(names("Inks\\?.w*f"), ElementsAre("A.WF", "b.wf", "é.wf"));
  EXPECT_THAT(names("Inks/*a*t*t"), ElementsAre("a.txt"));
  EXPECT_THAT(names("Inks/|Inks/[ab].wf|"), IsEmpty());

  // What is listed can be opened by the listed name.
  EXPECT_EQ(plat::read_file("Inks/été.wf"), "12345");
  const auto file = plat::list_files("Inks/b.wf").at(0);
  EXPECT_EQ(file.size, 5u);
  EXPECT_EQ(file.modified, plat::file_status("inks/B.wf")->modified);
}

TEST_F(Files, TellsFilesFromFolders) {
  folder_.write("Media/Default", "12345");
  EXPECT_TRUE(plat::file_exists("media/default"));
  EXPECT_FALSE(plat::folder_exists("media/default"));
  EXPECT_TRUE(plat::folder_exists("media\\"));
  EXPECT_FALSE(plat::file_exists("media"));
  EXPECT_EQ(plat::file_status("MEDIA/")->name, "Media");
  EXPECT_FALSE(plat::file_status("E:/"));

  // The folder of drive C: does not exist yet and is made along with the rest; for D: below, a
  // missing drive folder makes the call fail.
  EXPECT_TRUE(plat::make_folder("C:/Updates\\Meteor"));
  EXPECT_TRUE(plat::make_folder("c:/updates/meteor/"));
  EXPECT_TRUE(fs::is_directory("drive_c/Updates/Meteor"));
  EXPECT_FALSE(plat::make_folder("Media/Default/x"));
  EXPECT_FALSE(plat::make_folder("E:/x"));
  EXPECT_FALSE(plat::make_folder("D:/x")) << "the stick is pulled out";
  EXPECT_FALSE(fs::exists("stick"));
}

TEST_F(Files, ReadsRegularFilesUpToALimit) {
  folder_.write("file", "12345");
  mkfifo("pipe", 0600);
  EXPECT_EQ(plat::read_file("file", 5), "12345");
  // A file above the limit is refused as a whole, not cut short. Among the paths below, a pipe
  // without a writer could block and /dev/zero has no end.
  EXPECT_FALSE(plat::read_file("file", 4));
  for (const char* path : {"pipe", "/dev/zero", ".", "missing", "E:/x"})
    EXPECT_FALSE(plat::read_file(path)) << path;
}

TEST_F(Files, ReplacingKeepsLinksAndPermissions) {
  folder_.write("data/users.dat", "old");
  fs::permissions("data/users.dat", fs::perms(0640));
  fs::create_symlink("data/users.dat", "users.dat");
  fs::create_symlink("data/new", "link to nothing");
  fs::create_symlink("circle", "circle");

  // Writing goes through the link to its target, which keeps mode 0640. A dangling link gets its
  // target created, and a circle fails.
  EXPECT_TRUE(plat::replace_file("Users.dat", "new"));
  EXPECT_TRUE(plat::replace_file("link to nothing", "first"));
  EXPECT_FALSE(plat::replace_file("circle", ""));
  EXPECT_TRUE(fs::is_symlink("users.dat"));
  EXPECT_EQ(folder_.read("data/users.dat"), "new");
  EXPECT_EQ(mode("data/users.dat"), 0640u);
  EXPECT_EQ(folder_.read("data/new"), "first");
}

TEST_F(Files, ChangesNothingButRegularFiles) {
  mkfifo("pipe", 0600);
  fs::create_directory("folder");
  for (const char* path : {"pipe", "folder", "new/", "missing/x", "E:/x", "D:", "C:", ""}) {
    EXPECT_FALSE(plat::replace_file(path, "x")) << path;
    EXPECT_FALSE(plat::append_record(path, "x")) << path;
  }
  EXPECT_THAT(all_names(), UnorderedElementsAre("pipe", "folder"));
}

TEST_F(Files, AFullDiskLeavesWhatWasThere) {
  folder_.write("file", "old");
  folder_.write("records", "1111122222");
  {
    // The new content has 22 bytes, and the third record would end at byte 15. The two bytes of it
    // that fit must not stay behind.
    const FullDisk disk(12);
    EXPECT_FALSE(plat::replace_file("file", "more than twelve bytes"));
    EXPECT_FALSE(plat::append_record("records", "33333"));
  }
  EXPECT_EQ(folder_.read("file"), "old");
  EXPECT_EQ(folder_.read("records"), "1111122222");
  EXPECT_THAT(all_names(), UnorderedElementsAre("file", "records"));
}

TEST_F(Files, AKilledProcessLeavesTheOldOrTheNewContent) {
  const std::string old_content(100'000, 'o'), new_content(200'000, 'n');
  int old_seen = 0, new_seen = 0;
  End end = End::killed;
  // Each round kills the child one stop later, until replace_file gets through to its end.
  for (int stops = 0; end == End::killed; ++stops) {
    ASSERT_LT(stops, 2000);
    folder_.write("file", old_content);
    end = kill_at_stop(stops, [&] { return plat::replace_file("file", new_content); });
    if (end == End::untraceable) GTEST_SKIP() << "child processes cannot be traced here";

    const std::string content = folder_.read("file");
    ASSERT_TRUE(content == old_content || content == new_content) << "killed at stop " << stops;
    ++(content == old_content ? old_seen : new_seen);
    // Nothing is cleaned up between rounds, so each call has to deal with what the killed one
    // before it left.
    ASSERT_LE(all_names().size(), 2u) << "what killed processes leave must not pile up";
    ASSERT_THAT(names("*"), ElementsAre("file"));
  }
  EXPECT_GT(old_seen, 1);
  // The run that finishes counts once as new, so more than one proves a kill after the replacement
  // as well.
  EXPECT_GT(new_seen, 1);
  EXPECT_THAT(all_names(), ElementsAre("file"));
}

TEST_F(Files, FilesThatAreReplacedTogetherAreAllOldOrAllNewAtTheNextStart) {
  // The middle file cannot be written for want of its folder, which must not keep the other two
  // from being replaced.
  const plat::FileContent files[] = {{"a", "n"}, {"no folder/x", "n"}, {"Media/b", "n"}};
  const auto contents = [&] { return folder_.read("a") + folder_.read("Media/b"); };
  int mixtures = 0;
  End end = End::killed;
  // Each system call stops twice.
  for (int stops = 0; end == End::killed; stops += 2) {
    for (const char* name : {"a", "Media/b"}) folder_.write(name, "o");
    end = kill_at_stop(stops, [&] { return plat::replace_files(files) == std::vector{true, false, true}; });
    if (end == End::untraceable) GTEST_SKIP() << "child processes cannot be traced here";

    // One file old and the other new. finish_replacing_files then has to complete the set and name
    // both files, and a second call finds nothing to do.
    const bool is_mixed = contents() != "oo" && contents() != "nn";
    mixtures += is_mixed;
    const std::vector<std::string> finished = plat::finish_replacing_files();
    ASSERT_THAT(contents(), testing::AnyOf("oo", "nn")) << "killed at stop " << stops;
    ASSERT_TRUE(!is_mixed || finished == std::vector({"a"s, "Media/b"s}));
    ASSERT_THAT(plat::finish_replacing_files(), IsEmpty());
  }
  EXPECT_GT(mixtures, 0);
}

TEST_F(Files, ThreadsThatReplaceOneFileDoNotMixTheirContents) {
  const auto replace = [](char letter) {
    for (std::size_t round = 1; round <= 15; ++round) {
      EXPECT_TRUE(plat::replace_file("file", std::string(round * 10'000, letter)));
      const std::string content = plat::read_file("file").value_or("");
      EXPECT_EQ(content.size() % 10'000, 0u);
      EXPECT_EQ(content.find_first_not_of(content[0]), std::string::npos);
      EXPECT_TRUE(plat::append_record("records", std::string(7, letter)));
    }
  };
  { const std::jthread a(replace, 'a'), b(replace, 'b'), c(replace, 'c'); }
  // The threads were joined at the end of their block, so all 3 * 15 records of 7 bytes are there.
  EXPECT_EQ(folder_.read("records").size(), 3 * 15 * 7u);
  EXPECT_THAT(all_names(), UnorderedElementsAre("file", "records"));
}

TEST_F(Files, AppendingCutsATornRecordOff) {
  EXPECT_TRUE(plat::append_record("records", "11111"));
  // Eight bytes are one record of five and a torn rest of three, which the next append removes
  // first.
  folder_.write("records", "11111222");
  EXPECT_TRUE(plat::append_record("Records", "33333"));
  EXPECT_EQ(folder_.read("records"), "1111133333");
  EXPECT_FALSE(plat::append_record("records", ""));
}

TEST_F(Files, WritesOneRecordInPlace) {
  // The position is the index times the record's length: 2 * 2 = 4, and the gap before it reads as
  // zeros. Index 3 below would end at byte 8, beyond the limit of 7.
  EXPECT_TRUE(plat::write_record("records", 2, "33"));
  EXPECT_TRUE(plat::write_record("Records", 0, "11"));
  const FullDisk full(7);
  EXPECT_FALSE(plat::write_record("records", 3, "44"));
  // The literal is split because \033 would be read as one octal character, and the length is
  // given because of the zeros inside.
  EXPECT_EQ(folder_.read("records"), std::string("11\0\0"
                                                 "33",
                                                 6));
}

TEST_F(Files, CopiesRenamesAndRemoves) {
  const std::string content(200'000, 'x');
  folder_.write("stick/Tool", content);
  fs::permissions("stick/Tool", fs::perms(0700));
  EXPECT_TRUE(plat::copy_file("D:/tool", "tool"));
  EXPECT_EQ(folder_.read("tool"), content);
  EXPECT_EQ(mode("tool"), 0700u);
  EXPECT_FALSE(plat::copy_file("D:/missing", "tool"));
  EXPECT_FALSE(plat::copy_file("D:/", "tool"));

  folder_.write("other", "");
  EXPECT_TRUE(plat::rename_file("tool", "other"));
  // Both names find the same file when case is ignored, yet its spelling has to change.
  EXPECT_TRUE(plat::rename_file("OTHER", "Other"));
  EXPECT_FALSE(plat::rename_file("missing", "Other"));
  EXPECT_THAT(all_names(), UnorderedElementsAre("stick", "Other"));

  EXPECT_TRUE(plat::remove_file("other"));
  // Removing what is already gone counts as success, even on a drive without a folder.
  EXPECT_TRUE(plat::remove_file("other"));
  EXPECT_TRUE(plat::remove_file("E:/other"));
  EXPECT_FALSE(plat::remove_file("stick"));
  EXPECT_THAT(all_names(), ElementsAre("stick"));
}

TEST_F(Files, RenamingToAnotherDiskCopies) {
  // /dev/shm is normally a file system of its own, and a plain rename cannot cross file systems,
  // so the content must be copied and the source removed. mkdtemp writes the final name into this
  // string.
  std::string other = "/dev/shm/elkfw-XXXXXX";
  if (!mkdtemp(other.data())) GTEST_SKIP() << "no second disk here";
  {
    const plat::SettingOverride drive("drive.F", other);
    folder_.write("file", "content");
    EXPECT_TRUE(plat::rename_file("file", "F:/file"));
    EXPECT_FALSE(plat::file_exists("file"));
    EXPECT_EQ(plat::read_file("F:/file"), "content");
  }
  fs::remove_all(other);
}
