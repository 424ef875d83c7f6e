/*
 * Tests the file class on real files in a temporary folder: how flags become open modes, how
 * position, end and size behave, and how lines, byte order marks and times are handled. Names are
 * given in the Windows manner in places and must still find the file. One File object can be
 * opened again and again, and each open first closes what was open before.
 */
#include "corelib/io/file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "corelib/times.h"
#include "support/host/temporary_folder.h"

namespace {

using tw::io::File;

TEST(File, OpensAsItsFlagsSay) {
  struct Case {
    std::uint32_t flags;
    std::string mode, after_writing;
  };
  const TemporaryFolder folder;
  File file;
  // In the flags 1 is reading, 2 writing, 4 appending and 0x10 text. Appending counts only
  // together with writing: 5 is plain reading, and 0x14 gives no mode and opens nothing.
  for (const Case& one : {Case{1, "rb", "old"}, Case{0x11, "rt", "old"}, Case{5, "rb", "old"},
                          Case{2, "wb", "x\n"}, Case{3, "w+b", "x\n"}, Case{6, "ab", "oldx\n"},
                          Case{7, "a+b", "oldx\n"}, Case{0x12, "wt", "x\r\n"}, Case{0x14, "", "old"}}) {
    folder.write("file", "old");
    EXPECT_EQ(File::modeText(one.flags), one.mode);
    EXPECT_EQ(file.open("C:\\FILE", one.flags), !one.mode.empty());
    // Changes nothing when the file is open for reading only or not at all. In text mode the line
    // end is written as two bytes.
    file.write("x\n", 2);
    EXPECT_FALSE(file.open(L"missing", File::for_reading));  // and closes the first
    EXPECT_EQ(folder.read("file"), one.after_writing) << one.mode;
  }
  // An ordinary open for reading would wait here until someone writes to the pipe.
  ASSERT_EQ(mkfifo("pipe", 0600), 0);
  EXPECT_FALSE(file.open("pipe", File::for_reading));
}

TEST(File, AnswersWhileClosed) {
  File file;
  char byte = 0;
  EXPECT_TRUE(file.close() && file.eof());
  EXPECT_FALSE(file.isOpen() || file.rewind() || file.flush() || file.writeBom(File::bom_utf8));
  EXPECT_FALSE(file.times(nullptr, nullptr, nullptr));
  // Each of these gives 0 on a closed file.
  EXPECT_EQ(file.read(&byte, 1) + file.write(&byte, 1) + file.tell() + file.size(), 0);
}

TEST(File, MovesLongContentAndKeepsItsPosition) {
  const TemporaryFolder folder;
  std::string content(0x200005, 'a');
  // Marks at 1 MiB and at the last byte show whether a long transfer lost or repeated a part.
  content[0x100000] = content.back() = 'b';
  File file("long", File::for_reading | File::for_writing);
  EXPECT_EQ(file.write(content.data(), content.size()), content.size());
  // The unknown origin 9 counts as the beginning, so the position is 2 + 1 = 3 and 0x200002 bytes
  // remain.
  EXPECT_TRUE(file.seek(2, 9) && file.seek(1, File::from_current));
  EXPECT_EQ(file.remaining(), 0x200002);
  // Neither poke nor peek moves the position, so the peek sees the P just written.
  EXPECT_EQ(file.poke("PQ", 2), 2u);
  char next = 0;
  EXPECT_EQ(file.peek(&next, 1), 1u);
  EXPECT_EQ(next, 'P');
  EXPECT_EQ(file.tell(), 3);

  // Asks for ten bytes more than there are, because the end is reported only once a read has run
  // into it.
  std::string back(content.size() + 10, '\0');
  file.rewind();
  EXPECT_FALSE(file.eof());
  back.resize(file.read(back.data(), back.size()));
  EXPECT_TRUE(back == content.replace(3, 2, "PQ"));
  EXPECT_TRUE(file.eof());
  // Going past the end is allowed, and 5 GiB shows that positions are not cut to 32 bits.
  EXPECT_TRUE(file.seek(std::int64_t{5} << 30, File::from_end));
  EXPECT_EQ(file.tell(), (std::int64_t{5} << 30) + 0x200005);
  EXPECT_FALSE(file.seek(-1, File::from_begin));
}

TEST(File, ReadsLines) {
  const TemporaryFolder folder;
  folder.write("lines", "ab\r\n\nc\rd\r");
  using Lines = std::vector<std::string>;
  const auto lines = [](std::uint32_t flags) {
    File file("lines", flags);
    Lines all;
    for (std::string line; file.readLine(line);) all.push_back(line);
    return all;
  };
  // Without text mode the carriage return stays in the line. Text mode removes it only before a
  // line feed, so the single ones stay, and the last line needs no line feed.
  EXPECT_EQ(lines(File::for_reading), (Lines{"ab\r", "", "c\rd\r"}));
  EXPECT_EQ(lines(File::for_reading | File::as_text), (Lines{"ab", "", "c\rd\r"}));
}

TEST(File, WritesByteOrderMarks) {
  const TemporaryFolder folder;
  File file("marks", File::for_writing);
  EXPECT_TRUE(file.writeBom(0) && file.writeBom(1));
  EXPECT_FALSE(file.writeBom(2));
  // Opening again closes the writer, so both marks are in the file when it is read below.
  ASSERT_TRUE(file.open("marks", File::for_reading));
  EXPECT_FALSE(file.writeBom(0));
  EXPECT_EQ(folder.read("marks"), "\xEF\xBB\xBF\xFF\xFE");
}

TEST(File, TellsItsTimesBeyond2038) {
  const TemporaryFolder folder;
  folder.write("file", "x");
  // The access time comes first in this array. 4,102,444,800 seconds is the start of 2100 in UTC,
  // past what a signed 32-bit count can hold.
  const timespec accessed_and_modified[] = {{86'400, 5}, {4'102'444'800, 0}};
  ASSERT_EQ(utimensat(AT_FDCWD, "file", accessed_and_modified, 0), 0);
  File::Time created, modified, accessed;
  ASSERT_TRUE(File::times("file", &created, &modified, &accessed));
  EXPECT_EQ(tw::utils::format_timestamp(modified), "21000101000000");
  EXPECT_EQ(tw::utils::format_timestamp(accessed), "19700102000000");
  // The creation time cannot be set like the others, so only a rough bound is checked.
  EXPECT_GT(created.date().year(), 2020);
  // Times that are not wanted may be null, even all three.
  EXPECT_TRUE(File::times("file", nullptr, nullptr, nullptr));
  EXPECT_FALSE(File::times("missing", &created, nullptr, nullptr));
}

}  // namespace
