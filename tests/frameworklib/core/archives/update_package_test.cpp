/*
 * Tests reading update packages and writing their members to disk. Each package is built in
 * memory, saved to a temporary folder and opened from there. ExtractFiles writes the members below
 * the install folders, and ExtractEntry writes a single one to a path of the caller's choice. Most
 * failures are checked through the last log line too, so that line must be read before the next
 * call logs something.
 */
#include "frameworklib/core/archives/update_package.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <random>

#include "frameworklib/core/archives/packages.h"
#include "frameworklib/core/last_log_line.h"
#include "support/host/temporary_folder.h"

using namespace std::string_literals;

TEST(UpdatePackage, ExtractsItsMembers) {
  const TemporaryFolder folder;
  const plat::SettingOverride install("install_folders", "Dest");
  std::string large(300'000, '\0');
  std::mt19937 random;  // the same content each time
  for (char& byte : large) byte = static_cast<char>(random());
  // Kind 7 is extracted, kind 5 only names a file that must exist, and kind 6 is ignored. With the
  // target folder set, just the last part of a path is used, so "a/b\c.dll" lands in Dest/c.dll.
  folder.write("program.pkg", package({{7, "a/b\\c.dll", compressed("new")},
                                       {7, "x/large.dll", compressed(large)},
                                       {7, "..", compressed("leaves the folder")},
                                       {5, "Bin\\expected.dll", ""},
                                       {6, "other.dll", compressed("no member")}}));
  // Longer than the new content, so a tail left behind would show.
  folder.write("Dest/c.dll", "old and longer");
  folder.write("a/b/.keep", "");

  TWFupdatePackage package;
  ASSERT_TRUE(package.Open("program.pkg"));
  // One byte for each part: 7, 84 = 0x54, 11 = 0x0B, and 0 for the part that is not given.
  EXPECT_EQ(package.GetVersion(), 0x07540B00u);
  package.SetTargetFolder("Dest");
  EXPECT_FALSE(package.ExtractFiles(true)) << "one member has no name";
  EXPECT_EQ(folder.read("Dest/c.dll"), "new");
  EXPECT_EQ(folder.read("Dest/large.dll"), large);
  EXPECT_EQ(access("Dest/large.dll", X_OK), 0) << "members are programs";
  EXPECT_FALSE(exists(folder.path() / "Dest/other.dll"));

  EXPECT_TRUE(package.HasMissingFiles());
  folder.write("Dest/expected.dll", "");
  EXPECT_FALSE(package.HasMissingFiles());

  package.SetTargetFolder("");
  EXPECT_TRUE(package.ExtractEntry(0, "a/b\\c.dll"));
  EXPECT_EQ(folder.read("a/b/c.dll"), "new");
  // The package has five members, so 5 is the first index past the end.
  EXPECT_FALSE(package.ExtractEntry(5, "none"));
  EXPECT_FALSE(package.ExtractEntry(0, "missing/c.dll"));
  EXPECT_EQ(last_log_line(), "can't open missing/c.dll for write");
}

TEST(UpdatePackage, KeepsTheOldFileWhenAMemberIsDamaged) {
  const TemporaryFolder folder;
  const plat::SettingOverride install("install_folders", ".");
  const std::string stream = compressed("a new content");
  // The first stream stops after 8 bytes, the second is no stream at all and the third is empty.
  // In each case the old file must survive, and the good member behind them is still written.
  folder.write("program.pkg", package({{7, "short", stream.substr(0, 8)},
                                       {7, "corrupt", "no stream"},
                                       {7, "empty", ""},
                                       {7, "good", stream}}));
  for (const char* name : {"short", "corrupt", "empty", "good"}) folder.write(name, "old");
  TWFupdatePackage package;
  ASSERT_TRUE(package.Open("program.pkg"));
  EXPECT_FALSE(package.ExtractFiles(false));
  EXPECT_EQ(folder.read("short") + folder.read("corrupt") + folder.read("empty"), "oldoldold");
  EXPECT_EQ(folder.read("good"), "a new content");

  const char* const problems[] = {"can't read", "inflate error", "can't read"};
  for (int i = 0; i < 3; ++i) {
    EXPECT_FALSE(package.ExtractEntry(i, "file"));
    EXPECT_EQ(last_log_line(), problems[i]);
  }
}

TEST(UpdatePackage, WritesOnlyBelowTheInstallFolders) {
  const TemporaryFolder folder;
  for (const char* name : {"Dryer/Bin/.keep", "Dryer2/.keep", "Heads/.keep"}) folder.write(name, "");
  // Both links lie inside Dryer but lead out of it: one to the folder above, the other to a file
  // that does not exist yet and that a write through the link would create.
  std::filesystem::create_directory_symlink(folder.path(), "Dryer/Link");
  std::filesystem::create_symlink("../escaped.txt", "Dryer/Dangling");
  const auto extract = [&](const std::string& path) {
    folder.write("program.pkg", package({{7, path, compressed("new")}}));
    TWFupdatePackage package;
    return package.Open("program.pkg") && package.ExtractFiles(false);
  };
  EXPECT_FALSE(extract("C:\\Dryer\\escaped.txt")) << "no folder is set";

  // Two folders separated by a bar. Letter case, the closing backslash and the blanks must not
  // matter, yet Dryer2 must not pass just because its name starts with Dryer.
  const plat::SettingOverride install("install_folders", "C:\\dryer\\ | Heads");
  EXPECT_TRUE(extract("C:\\Dryer\\Bin\\dryer.exe"));
  EXPECT_TRUE(extract("Heads/heads.exe"));
  for (const std::string& path : {"escaped.txt"s, "Dryer\\..\\escaped.txt"s, "C:/Dryer/../escaped.txt"s,
                                  "Dryer2/escaped.txt"s, "Dryer/Link/escaped.txt"s, "Dryer/Dangling"s,
                                  (folder.path() / "escaped.txt").string(), "E:/escaped.txt"s}) {
    EXPECT_FALSE(extract(path)) << path;
    EXPECT_TRUE(last_log_line().starts_with("outside the install folders")) << path;
  }
  EXPECT_EQ(folder.read("escaped.txt") + folder.read("Dryer/escaped.txt") + folder.read("Dryer2/escaped.txt"),
            "");
}

TEST(UpdatePackage, RefusesOtherFiles) {
  const TemporaryFolder folder;
  const std::string good = package({{7, "file", compressed("content")}});
  // The trailer is the last 72 + 44 + 4 + 4 + 2 + 2 = 128 bytes. The directory's position is at
  // 116 in it, the number of members at 124.
  const std::size_t trailer = good.size() - 128;
  const auto with = [&](std::size_t at, const std::string& bytes) {
    return std::string(good).replace(trailer + at, bytes.size(), bytes);
  };
  // Seeking to -5 fails at once, while a position far beyond the end is only noticed when reading.
  // 32767 members would need a directory of 32767 * 516 bytes, far more than the file has.
  const std::pair<std::string, const char*> cases[] = {
      {"", "invalid update package!"},
      {good.substr(0, good.size() - 1), "invalid update package!"},
      {with(124, number(-1, 2)), "invalid update package!"},
      {with(116, number(-5, 4)), "seek failed!"},
      {with(116, number(1 << 30, 4)), "can't read directory!"},
      {with(124, number(32767, 2)), "can't read directory!"},
  };
  TWFupdatePackage package;
  for (const auto& [content, problem] : cases) {
    folder.write("file.pkg", content);
    EXPECT_FALSE(package.Open("file.pkg"));
    EXPECT_EQ(last_log_line(), "file.pkg: " + std::string(problem));
  }
  EXPECT_FALSE(package.Open("missing.pkg"));
  EXPECT_TRUE(package.ExtractFiles(false)) << "closed: there is nothing to write";
}

TEST(UpdatePackage, ReadsShortAndLongVersions) {
  const TemporaryFolder folder;
  // Four parts fill four bytes, but 300 does not fit into one and makes the whole version 0.
  // Without dots the first digit is the first part and the rest the second, so "712" gives 7 and
  // 12 = 0x0C. Of "5.1" only the 5 counts.
  const std::pair<const char*, std::uint32_t> cases[] = {
      {"2.10.0.5", 0x020A0005}, {"300.1.0.0", 0},    {"7", 0x07000000}, {"71", 0x07010000},
      {"712", 0x070C0000},      {"5.1", 0x05000000}, {"", 0},           {"new", 0},
  };
  for (const auto& [text, version] : cases) {
    folder.write("empty.pkg", package({}, text));
    TWFupdatePackage package;
    ASSERT_TRUE(package.Open("empty.pkg"));
    EXPECT_EQ(package.GetVersion(), version) << text;
  }
}
