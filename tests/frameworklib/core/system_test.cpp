/*
 * Exercises the system layer: paths, text conversion, file lists, dotted numbers packed into 32
 * bits, version lookup, processes, adapters and folders. Tests that touch the disk create a
 * TemporaryFolder first and then use relative paths, so it has to outlive the calls that rely on
 * it. Failure is expected as a return value, except in the strict text conversions, which throw.
 */
#include "frameworklib/core/system.h"

#include <gtest/gtest.h>

#include "platform/settings.h"
#include "support/host/temporary_folder.h"
#include "support/peers/windows_files.h"

TEST(System, JoinsPaths) {
  EXPECT_EQ(SYS_JoinPath("Skins", "Default"), "Skins/Default");
  EXPECT_EQ(SYS_JoinPath("Skins\\", "Default"), "Skins\\Default");
  EXPECT_EQ(SYS_JoinPath("Skins", "/Default"), "Skins/Default");
  EXPECT_EQ(SYS_JoinPath("", "x"), "x");
  EXPECT_EQ(SYS_JoinPath("x", ""), "x");
  EXPECT_EQ(SYS_JoinPathW(L"Ω", L"x"), L"Ω/x");
  // A backslash outranks a later slash: the slash at 3 is ignored in favour of the backslash at 1.
  EXPECT_EQ(SYS_LastSeparator("a\\b/c"), 1u);
  EXPECT_EQ(SYS_LastSeparator("a/b/c"), 3u);
  EXPECT_EQ(SYS_LastSeparator("a"), std::string_view::npos);
}

TEST(System, ConvertsOnlyUnicodeStrictly) {
  EXPECT_EQ(SYS_WideToUtf8(SYS_Utf8ToWide("é😀")), "é😀");
  // A lone E9 byte is an unfinished UTF-8 sequence, so the strict conversion throws, while
  // SYS_ToWide below falls back to reading it as one character.
  EXPECT_THROW(std::ignore = SYS_Utf8ToWide("\xE9"), std::domain_error);
  EXPECT_THROW(std::ignore = SYS_WideToUtf8(std::wstring(1, 0xD800)), std::domain_error);
  EXPECT_EQ(SYS_ToWide("\xE9"), L"é");
}

TEST(System, ListsFilesInTheOrderAskedFor) {
  const TemporaryFolder folder;
  folder.write("b/2.txt", "22");
  folder.write("b/1.txt", "4444");
  folder.write("a/3.txt", "1");
  const auto names = [](SYS_Compare order) {
    std::string text;
    // The first character is the digit only because the entry's name leaves out the folder.
    for (const SYS_FileEntry& file : SYS_ListFiles("b/*.txt|a/*.txt", order)) text += file.name[0];
    return text;
  };
  EXPECT_EQ(names(nullptr), "123");
  EXPECT_EQ(names(SYS_CompareByNameDesc), "321");
  // Sizes are 4, 2 and 1 bytes for files 1, 2 and 3, so ascending size gives 321.
  EXPECT_EQ(names(SYS_CompareBySizeAsc), "321");
  EXPECT_EQ(names(SYS_CompareBySizeDesc), "123");
}

TEST(System, ReadsAndWritesDottedNumbers) {
  // A missing fourth part counts as 0 and text after the number is ignored, but a part above 255
  // makes the whole result 0. 4294967297 is 2^32 + 1, which would pass as 1 if it wrapped in 32
  // bits.
  const std::pair<const char*, std::uint32_t> cases[] = {
      {"2.10.0.5", 0x020A0005},
      {"192.168.1", 0xC0A80100},
      {"7.84.11 beta", 0x07540B00},
      {"1.2.3.256", 0},
      {"4294967297.1", 0},
      {"abc", 0},
      {"", 0},
  };
  for (const auto& [text, number] : cases) EXPECT_EQ(SYS_ParseIpAddress(text), number) << text;

  EXPECT_EQ(SYS_MakeIpAddress(2, 10, 0, 5), 0x020A0005u);
  EXPECT_EQ(SYS_FormatDottedNumber(0x07540B00, true), "7.84.11");
  EXPECT_EQ(SYS_FormatDottedNumber(0x07540B00, false), "7.84.11.0");
  EXPECT_EQ(SYS_FormatDottedNumber(0, true), "0");
}

TEST(System, FindsVersionsInProgramFiles) {
  const TemporaryFolder folder;
  // The number lies across the end of a piece in which the file is read.
  const std::string filler((1 << 20) - 20, 'x');
  // The 17 characters before the number leave "7.8" in the first MiB and "4.11" after it. The
  // quote must end the number, and the lower-case text must still match.
  folder.write("program", filler + "installerversion 7.84.11\"9");
  EXPECT_EQ(SYS_FindAddressInFile("program", "InstallerVersion "), 0x07540B00u);
  EXPECT_EQ(SYS_FindAddressInFile("program", "other"), 0u);
  EXPECT_EQ(SYS_FindAddressInFile("missing", "InstallerVersion "), 0u);

  const std::string library = windows_files::program("6,2,4,300");
  folder.write("library.dll", library);
  std::string version;
  EXPECT_TRUE(SYS_GetFileVersion("library.dll", version));
  EXPECT_EQ(version, "6.2.4.300");
  folder.write("torn.dll", library.substr(0, library.size() / 2));
  EXPECT_FALSE(SYS_GetFileVersion("torn.dll", version));
  // A failed call clears the version left by the successful one.
  EXPECT_EQ(version, "");
}

TEST(System, RunsProcesses) {
  const TemporaryFolder folder;
  EXPECT_EQ(SYS_RunProcess("sh -c \"echo done > 'a file'; exit 7\"", true), 7);
  EXPECT_EQ(folder.read("a file"), "done\n");
  // The shell kills itself, so there is no exit code to return and -1 stands in.
  EXPECT_EQ(SYS_RunProcess("sh -c \"kill -9 $$\"", true), -1);
  EXPECT_EQ(SYS_RunProcess("true", false), 0);
  EXPECT_EQ(SYS_RunProcess("no-such-program -x", true), SYS_ProcessNotStarted);
  EXPECT_EQ(SYS_RunProcess("", false), SYS_ProcessNotStarted);
}

TEST(System, KnowsTheDataPort) {
  const plat::SettingOverride adapter("adapter.DataPort 2", "lo");
  std::string name;
  EXPECT_EQ(SYS_GetAdapterId("DataPort", &name), 0u);
  EXPECT_EQ(SYS_GetAdapterId("DataPort*", &name), 0u) << "the loopback interface has no address";
  // The pattern finds the adapter and fills in its full name even though the returned id is 0.
  EXPECT_EQ(name, "DataPort 2");
  EXPECT_FALSE(SYS_SetIpAddress("DataPort 2", "10.0.0.1", "255.0.0.0", "")) << "not the panel computer";
}

TEST(System, CreatesOneFolder) {
  const TemporaryFolder folder;
  EXPECT_TRUE(SYS_EnsureFolder("Media"));
  EXPECT_TRUE(SYS_EnsureFolder("Media"));
  // Only the last folder of a path is created; a missing parent is a failure, an existing folder
  // is not.
  EXPECT_FALSE(SYS_EnsureFolder("missing/Media"));
  folder.write("file", "");
  EXPECT_FALSE(SYS_EnsureFolder("file"));
}
