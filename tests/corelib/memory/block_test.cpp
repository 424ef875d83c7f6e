#include "corelib/memory/block.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <list>

#include "corelib/byte_fixtures.h"
#include "corelib/io/file.h"
#include "support/host/full_disk.h"
#include "support/host/temporary_folder.h"

namespace {

using tw::io::Buffer;
using tw::io::File;
using tw::memory::Block;
using tw::memory::Bytes;

TEST(Block, OwnsItsBytesOnceAndKeepsThemWhenGivenItsOwn) {
  Block owner(strdup("abcdef"), 6, true);
  owner.skip(2);
  {
    const Block copy = owner;
    EXPECT_FALSE(copy.owned());
    EXPECT_EQ(copy.cursor(), owner.cursor());
    owner = copy;
  }
  owner = *&owner;
  EXPECT_EQ(owner.offset(), 2u);
  const Block front(owner.data(), 2);
  owner = Block(owner.data() + 3, 2);
  EXPECT_EQ(TextOf(owner), "de");
  owner = front;
  EXPECT_EQ(TextOf(owner), "ab");
  EXPECT_TRUE(owner.owned());

  owner = Block("other", 5);
  EXPECT_FALSE(owner.owned());

  char* const taken_back = strdup("x");
  owner.reset(taken_back, 1, true);
  owner.detach();
  EXPECT_EQ(owner.data(), nullptr);
  std::free(taken_back);
}

TEST(Block, ReadsAndMovesWithinItsBytes) {
  const char* const text = "..abcabc..";
  Block block(text + 2, 6);
  const std::uint8_t* const first = block.data();
  EXPECT_EQ(block.getAt(5), 'c');
  EXPECT_EQ(ErrorOf([&] { (void)block.getAt(6); }), "Invalid buffer position");

  EXPECT_TRUE(block.seek(6));
  EXPECT_TRUE(block.setPosition(first + 6));
  EXPECT_TRUE(block.setPosition(first + 4));
  EXPECT_FALSE(block.seek(7) || block.skip(3) || block.skip(0xFFFFFFFF));
  EXPECT_FALSE(block.setPosition(first - 1) || block.setPosition(first + 7));
  std::array<char, 9> got{};
  EXPECT_EQ(block.peek(got.data(), 1), 1u);
  EXPECT_EQ(block.read(got.data(), 8), 2u);
  EXPECT_STREQ(got.data(), "bc");
  EXPECT_EQ(block.read(got.data(), 8), 0u);

  EXPECT_EQ(block.find("bc"), first + 1);
  EXPECT_EQ(block.find("bcd", 2, first + 2), first + 4);
  EXPECT_EQ(block.find("", first + 3), first + 3);
  EXPECT_EQ(block.find("c."), nullptr);
  EXPECT_EQ(block.find("", first + 6), nullptr);
  EXPECT_EQ(block.find("a", first - 1), nullptr);
  EXPECT_EQ(Block().find(""), nullptr);
  EXPECT_TRUE(block.equals("abcabc", 6) && Block().equals(Block()));
  EXPECT_FALSE(block.equals("abcabd", 6) || block.equals("abc", 3));
}

TEST(Bytes, LoadAndSaveTellEveryFailure) {
  const TemporaryFolder folder;
  folder.write("Ä.bin", "one\r\ntwo");
  folder.write("empty", "");
  folder.write("huge", "");
  std::filesystem::resize_file("huge", (std::uint64_t{1} << 32) + 10);

  Block block;
  Buffer buffer;
  for (Bytes* bytes : std::array<Bytes*, 2>{&block, &buffer}) {
    ASSERT_TRUE(bytes->load(L"C:\\Ä.BIN"));
    EXPECT_FALSE(bytes->load("missing") || bytes->load("C:\\"));
    EXPECT_TRUE(bytes->save("copy"));
    EXPECT_EQ(folder.read("copy"), "one\r\ntwo");
    EXPECT_FALSE(bytes->save("no/folder"));
    EXPECT_FALSE(bytes->writeTo(std::make_shared<BrokenStream>(0, 1)));
    {
      const FullDisk disk(4);
      EXPECT_FALSE(bytes->save("copy"));
    }

    const auto file = std::make_shared<File>("Ä.bin", File::for_reading);
    file->seek(5, File::from_begin);
    EXPECT_TRUE(bytes->readFrom(file));
    EXPECT_EQ(TextOf(*bytes), "two");
    EXPECT_TRUE(bytes->readFrom(file) && bytes->empty());
    file->seek(20, File::from_begin);
    EXPECT_FALSE(bytes->readFrom(file));
    EXPECT_FALSE(bytes->readFrom(std::make_shared<BrokenStream>(5, 4)));
    EXPECT_FALSE(bytes->load("huge"));
    EXPECT_TRUE(bytes->load("empty") && bytes->empty());
  }
}

TEST(Allocators, ServeContainersAndObjectsOfAnySize) {
  std::list<int, tw::memory::StdAllocator<int>> numbers{1, 2}, others{3};
  numbers.splice(numbers.end(), others);
  EXPECT_EQ(numbers.back(), 3);
  EXPECT_THROW((void)tw::memory::SysAllocator<std::uint64_t>().allocate((std::size_t{1} << 61) + 1),
               std::bad_alloc);

  struct Large : tw::Object {
    std::array<char, 1001> bytes{};
  };
  const std::shared_ptr<tw::Object> object(new Large, tw::memory::deleter_t<tw::Object>());
  EXPECT_EQ(dynamic_cast<Large&>(*object).bytes.back(), 0);
}

}  // namespace
