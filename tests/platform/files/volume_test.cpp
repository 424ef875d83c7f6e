/*
 * Checks how files written on an overlay reach the disk beneath it, and what is left after a new
 * start. ProtectedDisk supplies the overlay: StartAnew() drops what was written to it, and
 * OnDisk() is the folder where commit() has to put a file to make it last. Tests write through the
 * overlay by relative names, commit some of the files, start anew and read again. Those that need
 * the overlay skip themselves where it cannot be mounted.
 */
#include "platform/files/volume.h"

#include <gmock/gmock.h>

#include <cerrno>
#include <filesystem>

#include "platform/files/files.h"
#include "platform/settings.h"
#include "support/host/protected_disk.h"

namespace fs = std::filesystem;
namespace volume = plat::volume;

// With nothing protected there is nothing to carry over, so commit() reports success even for a
// path that does not exist.
TEST(Volume, WithoutASettingNothingIsProtected) {
  EXPECT_FALSE(volume::exists() || volume::query().active_now);
  EXPECT_EQ(volume::commit("/no/such/file"), 0);
}

TEST(Volume, CommittedFilesOutlastTheNextStartAndOthersDoNot) {
  ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  const auto write = [](const char* name, const char* text) { ASSERT_TRUE(plat::replace_file(name, text)); };
  // "none" stands for a missing file, so that it differs from an empty one such as "lost".
  const auto read = [](const char* name) { return plat::read_file(name).value_or("none"); };
  EXPECT_TRUE(volume::query().active_now && volume::query().active_after_restart);

  ASSERT_TRUE(plat::make_folder("Data"));
  write("Data/a.par", "old");
  EXPECT_EQ(volume::commit("C:\\Data\\a.par"), 0);
  write("Data/a.par", "new");
  write("lost", "");
  fs::create_symlink("Data", "link");
  // The path leads through a symbolic link, and the second version has to arrive at Data/a.par
  // itself.
  EXPECT_EQ(volume::commit("link/a.par"), 0);
  EXPECT_EQ(volume::commit("missing"), ENOENT);
  EXPECT_EQ(volume::commit("Z:/a.par"), ENOENT) << "there is no such drive";
  ASSERT_TRUE(computer.StartAnew());
  EXPECT_EQ(read("Data/a.par"), "new");
  EXPECT_EQ(read("lost"), "none");

  // A removal is a change like any other: uncommitted, it is undone by the next start. Committing
  // the path of a file that is gone removes it from the disk, whereas "missing" above, which the
  // disk never had, gives ENOENT.
  plat::remove_file("Data/a.par");
  ASSERT_TRUE(computer.StartAnew());
  EXPECT_EQ(read("Data/a.par"), "new");
  plat::remove_file("Data/a.par");
  EXPECT_EQ(volume::commit("Data/a.par"), 0) << "its removal";
  ASSERT_TRUE(computer.StartAnew());
  EXPECT_EQ(read("Data/a.par"), "none");
}

TEST(Volume, APowerCutLeavesNoMixtureOfFilesThatBelongTogether) {
  ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  ASSERT_TRUE(plat::make_folder("Data"));
  int commits = 0, last = 0;
  // Counts each commit asked for but carries out just the first `last` of them, as if the power
  // had failed after that one.
  const auto commit = [&](const std::string& path) {
    if (++commits <= last) {
      EXPECT_EQ(volume::commit(path), 0) << path;
    }
  };
  const auto contents = [] { return *plat::read_file("a") + *plat::read_file("Data/b"); };
  // Runs once for each possible moment of the power cut, from before the first commit to after the
  // last. `commits` still holds the total of the previous round when the condition is tested, so
  // it is reset inside the body and not at its end.
  for (; last <= commits; ++last) {
    for (const char* name : {"a", "Data/b"}) {
      ASSERT_TRUE(plat::replace_file(name, "o"));
      EXPECT_EQ(volume::commit(name), 0);
    }
    commits = 0;
    ASSERT_EQ(plat::replace_files({{{"a", "n"}, {"Data/b", "n"}}}, commit), std::vector({true, true}));
    ASSERT_TRUE(computer.StartAnew());
    // Recovery commits directly, not through the counting function, so its work reaches the disk.
    // The second start below proves that: the contents must stay the same and nothing may be left
    // to finish.
    std::ignore =
        plat::finish_replacing_files([](const std::string& path) { std::ignore = volume::commit(path); });
    const std::string now = contents();
    // With two files the third commit decides: a cut after 0, 1 or 2 commits gives the old pair, a
    // later one the new pair.
    ASSERT_EQ(now, last < 3 ? "oo" : "nn") << "power cut after commit " << last;
    ASSERT_TRUE(computer.StartAnew());
    ASSERT_EQ(contents(), now);
    ASSERT_THAT(plat::finish_replacing_files(), testing::IsEmpty());
  }
}

TEST(Volume, GetsOnlyTheNewRecordsOfALog) {
  const ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  const std::string on_disk = computer.OnDisk() / "log", first = computer.OnDisk() / "first";
  const auto commit = [&] {
    // The 2 is the length of a record in bytes, so "112233" holds three records.
    EXPECT_EQ(volume::commit("log", 2), 0);
    return plat::read_file(on_disk);
  };
  ASSERT_TRUE(plat::replace_file("log", "112233"));
  EXPECT_EQ(commit(), "112233");
  // A second name for the file on the disk. It shows changes made in place, but keeps the old
  // contents once another file takes over the name "log".
  fs::create_hard_link(on_disk, first);

  ASSERT_TRUE(plat::write_record("log", 1, "44") && plat::append_record("log", "55"));
  EXPECT_EQ(commit(), "11443355");
  EXPECT_TRUE(fs::equivalent(on_disk, first)) << "it is still the same file";
  // Seven of eight bytes leave half of the last record, which the next commit has to complete.
  fs::resize_file(on_disk, 7);
  EXPECT_EQ(commit(), "11443355") << "a power cut had left a torn record";

  // Neither a shorter log nor one with other records continues what is on the disk, so a new file
  // must replace it whole.
  for (const char* other : {"1144", "aabbccddeeff"}) {
    ASSERT_TRUE(plat::replace_file("log", other));
    EXPECT_EQ(commit(), other);
    EXPECT_EQ(plat::read_file(first), "11443355") << "a power cut would have left a mixture";
  }
}

TEST(Volume, FailsWhereTheDiskCannotBeWritten) {
  ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  ASSERT_TRUE(plat::replace_file("a.par", "1"));
  for (const char* folder : {"/no/such/folder", "."}) {
    const plat::SettingOverride elsewhere("volume", folder);
    EXPECT_EQ(volume::commit("a.par"), ENODEV) << folder;
  }
  // The disk has a file where the overlay has a folder of the same name, so the folder that a.par
  // needs cannot be made there.
  ASSERT_TRUE(plat::replace_file((computer.OnDisk() / "taken").string(), "a file"));
  fs::remove("taken");
  ASSERT_TRUE(plat::make_folder("taken") && plat::replace_file("taken/a.par", "1"));
  EXPECT_EQ(volume::commit("taken/a.par"), EIO);
  EXPECT_NE(volume::set_active_after_restart(false), 0);

  const std::string outside = computer.OnDisk() / "a.par";
  ASSERT_TRUE(plat::replace_file(outside, "1"));
  EXPECT_EQ(volume::commit(outside), 0) << "it is on a disk already";
}

TEST(Volume, MayHoldTheWholeTree) {
  ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  ASSERT_TRUE(plat::replace_file("a.par", "1"));
  // relative_path() takes off the leading slash. Without that, joining an absolute path would
  // discard OnDisk() and give the current folder itself.
  const fs::path place = computer.OnDisk() / fs::current_path().relative_path();
  fs::create_directories(place);
  EXPECT_EQ(volume::commit("a.par"), 0);
  EXPECT_EQ(plat::read_file((place / "a.par").string()), "1");
}
