/*
 * Pins down how the byte buffer grows, where its cursor goes and how it stores lengths, texts and
 * other buffers. Size, capacity and cursor are separate: growing changes the first two, while
 * reading and writing move the third. The tests go to the edges, with sizes that overflow 32 bits,
 * memory that runs out, input taken from the buffer itself and stored data that breaks off.
 */
#include "corelib/io/buffer.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "corelib/byte_fixtures.h"
#include "platform/host.h"

namespace {

using namespace std::string_literals;
using tw::io::Buffer;

TEST(Buffer, GrowsInStepsThatDouble) {
  Buffer buffer(1024);
  EXPECT_EQ(buffer.data(), nullptr);
  // The step doubles with each growth. 3000 needs three steps of 1024, 5000 then one of 2048 (3072
  // + 2048 = 5120), and 5121 one of 4096 (5120 + 4096 = 9216).
  for (const auto& [size, capacity] : {std::pair{3000u, 3072u}, {5000u, 5120u}, {5121u, 9216u}}) {
    ASSERT_TRUE(buffer.ensureSize(size));
    EXPECT_EQ(buffer.capacity(), capacity);
  }
  EXPECT_TRUE(buffer.ensureSize(10));
  EXPECT_EQ(buffer.size(), 5121u);

  buffer.seek(7);
  const Buffer copy = buffer;
  EXPECT_EQ(copy, buffer);
  EXPECT_EQ(copy.offset(), 7u);
  // A copy starts again with the small step: 5121 rounded up to 1024s is 6144.
  EXPECT_EQ(copy.capacity(), 6144u);

  buffer[2] = 'x';
  // Keeps the memory with the old 'x' in it, so growing afterwards has to fill the bytes with
  // zeros.
  buffer.reset();
  EXPECT_EQ(buffer.capacity(), 9216u);
  ASSERT_TRUE(buffer.ensureAvailable(20'000));
  EXPECT_EQ(TextOf(buffer), std::string(20'000, '\0'));

  buffer.clear();
  EXPECT_EQ(buffer.data(), nullptr);
  buffer.write("x", 1);
  // After clear the step is back at 1024 as well.
  EXPECT_EQ(buffer.capacity(), 1024u);
  EXPECT_EQ(Buffer(0).granularity(), 1u);
}

TEST(Buffer, RefusesMoreThanItCanCount) {
  Buffer buffer = BufferOf("abc");
  buffer.seekEnd();
  // The cursor is at 3, so 3 + 0xFFFFFFFE would wrap around to 1 in 32 bits. Appending 0xFFFFFFFD
  // bytes would wrap to exactly 0.
  EXPECT_FALSE(buffer.ensureAvailable(0xFFFFFFFE));
  EXPECT_EQ(buffer.write("x", 0xFFFFFFFE), 0u);
  EXPECT_EQ(buffer.append("x", 0xFFFFFFFD), 0u);
  EXPECT_EQ(TextOf(buffer), "abc");
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they end the program instead
TEST(Buffer, IsClearedWhenTheHeapRefuses) {
  Buffer buffer = BufferOf("abc");
  rlimit before{};
  getrlimit(RLIMIT_AS, &before);
  // Leaves room for 1 GiB, while the request below is for 3.75 GiB. Only the soft limit is
  // lowered, so it can be raised again.
  const rlimit tight{*plat::committed_memory() + (1u << 30), before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_AS, &tight), 0);
  EXPECT_FALSE(buffer.ensureSize(0xF0000000));
  setrlimit(RLIMIT_AS, &before);
  // A failed growth also drops the three bytes that were there.
  EXPECT_EQ(buffer.data(), nullptr);
}
#endif

TEST(Buffer, WritesAtTheCursorAndAppendsAtTheEnd) {
  Buffer buffer = BufferOf("abcd");
  buffer.seek(1);
  // Writing moves the cursor to 2, while append and poke leave it there. Poke replaces "cdef" from
  // that place and adds the fifth byte at the end.
  EXPECT_EQ(buffer.write("X", 1), 1u);
  EXPECT_EQ(buffer.append("ef", 2), 2u);
  EXPECT_EQ(buffer.poke("12345", 5), 5u);
  EXPECT_EQ(TextOf(buffer), "aX12345");
  EXPECT_EQ(buffer.offset(), 2u);
  EXPECT_EQ(TextOf(buffer.block(3)), "aX1");

  Buffer other(7);
  other.swap(buffer);
  EXPECT_EQ(other.offset(), 2u);
  // The step size changes sides along with the bytes.
  EXPECT_EQ(buffer.granularity(), 7u);
  EXPECT_EQ(other.assign(nullptr, 4), 0u);
  EXPECT_TRUE(other.empty());
}

TEST(Buffer, TakesItsOwnBytes) {
  // The source lies inside the buffer that is being changed. If growing moves the bytes first, a
  // pointer taken before would lead to freed memory.
  const std::pair<void (*)(Buffer&), std::string> cases[] = {
      {[](Buffer& b) { b.append(b); }, "abcdabcd"},
      {[](Buffer& b) { b.write(b); }, "aabcd"},
      {[](Buffer& b) { b.poke(b.data(), 3); }, "aabc"},
      {[](Buffer& b) { b.assign(b.data() + 1, 2); }, "bc"},
      {[](Buffer& b) { b = *&b; }, "abcd"},
      {[](Buffer& b) { b.writeBuffer(b); }, "a\4\0abcd"s},
      {[](Buffer& b) { EXPECT_TRUE(b.writeBuffer(b) && b.seek(1) && b.readBuffer(b)); }, "abcd"},
  };
  for (const auto& [change, expected] : cases) {
    Buffer buffer(1);  // so that every growth moves the bytes
    buffer.assign("abcd", 4);
    buffer.seek(1);
    change(buffer);
    EXPECT_EQ(TextOf(buffer), expected);
  }
}

TEST(Buffer, KeepsTheCursorWithItsByteWhenErasing) {
  struct Case {
    std::uint32_t cursor, position, count;
    std::string left;
    std::uint32_t cursor_after;
  };
  // A cursor inside the erased range goes to its start, and one behind it moves back by the erased
  // count: 5 - 2 = 3. A count past the end is cut off, and erasing at the very end succeeds
  // without removing anything.
  for (const Case& one : {Case{1, 1, 2, "adef", 1}, Case{2, 1, 2, "adef", 1}, Case{5, 1, 2, "adef", 3},
                          Case{6, 4, 0xFFFFFFFF, "abcd", 4}, Case{3, 6, 1, "abcdef", 3}}) {
    Buffer buffer = BufferOf("abcdef");
    buffer.seek(one.cursor);
    EXPECT_TRUE(buffer.erase(one.position, one.count));
    EXPECT_EQ(TextOf(buffer), one.left);
    EXPECT_EQ(buffer.offset(), one.cursor_after);
    // Position 7 lies past the end, which fails even for no bytes at all.
    EXPECT_FALSE(buffer.erase(7, 0));
    // Drops everything before the cursor, which then stands at 0.
    buffer.compact();
    EXPECT_EQ(TextOf(buffer), one.left.substr(one.cursor_after));
    EXPECT_EQ(buffer.offset(), 0u);
  }
}

TEST(Buffer, StoresLengthsTextsAndBuffers) {
  Buffer buffer;
  // Lengths up to 65534 take two bytes, lowest first. 65535 is written as the mark FFFF and then
  // the length in four bytes. Wide text is stored as UTF-8, so "ä" has length 2.
  EXPECT_TRUE(buffer.writeLength(65534) && buffer.writeLength(65535) && buffer.writeString(L"ä"));
  buffer << ""
         << "hi";
  EXPECT_TRUE(buffer.writeBuffer(BufferOf("z")) && buffer.writeBuffer(Buffer()));
  EXPECT_EQ(buffer.toHex(), "FEFFFFFFFFFF00000200C3A400000200686901007A0000");

  buffer.rewind();
  std::uint32_t short_one = 0, long_one = 0;
  std::wstring wide;
  std::string none = "old", hi;
  Buffer inner;
  EXPECT_TRUE(buffer.readLength(short_one) && buffer.readLength(long_one) && buffer.readString(wide));
  buffer >> none >> hi;
  EXPECT_EQ(std::tie(short_one, long_one, wide, none, hi), std::make_tuple(65534u, 65535u, L"ä", "", "hi"));
  EXPECT_TRUE(buffer.readBuffer(inner) && inner == BufferOf("z"));
  EXPECT_TRUE(buffer.readBuffer(inner) && inner.empty());

  // A broken length uses up the bytes it has, so the cursor ends at 1 or 4. When the length is
  // whole but the text is short, the cursor stays right behind the length, at 2 or 6.
  for (const auto& [torn, cursor] :
       {std::pair{"01", 1u}, {"FFFF0100", 4u}, {"03006162", 2u}, {"FFFFFFFFFFFF61", 6u}}) {
    ASSERT_TRUE(buffer.fromHex(torn));
    std::string text = "old";
    EXPECT_FALSE(buffer.readString(text)) << torn;
    EXPECT_EQ(text, "");
    EXPECT_EQ(buffer.offset(), cursor) << torn;
  }
}

}  // namespace
