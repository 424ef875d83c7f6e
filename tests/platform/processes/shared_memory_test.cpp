/*
 * Checks named memory areas: content outlives the creator's close, a second opener finds it by
 * name, and bad names, sizes or permissions are refused. OwnAreas tells where an area's file lies,
 * which lets the tests plant or alter it directly.
 */
#include "platform/processes/shared_memory.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdint>
#include <fstream>

#include "support/host/own_areas.h"

namespace {

namespace fs = std::filesystem;
using plat::SharedMemory;

TEST(SharedMemory, IsSeenByWhoeverOpensItsNameAndEndsAtItsSize) {
  const OwnAreas areas;
  SharedMemory first, second;
  EXPECT_EQ(second.open("a"), plat::error_area_not_found);
  ASSERT_EQ(first.open_or_create("a", 20), 0);
  first.store<std::uint64_t>(8, 0x0102'0304'0506'0708);
  // These 8 bytes would end at 24, past the size of 20, so the store is dropped whole: the 4 bytes
  // at 16, which do fit, later read as 0.
  first.store<std::uint64_t>(16, 1);
  first.close();

  ASSERT_EQ(second.open_or_create("a", 4), 0);
  EXPECT_EQ(second.size(), 20);
  // The low byte comes first: offset 10 holds 06 and offset 11 holds 05.
  EXPECT_EQ(second.load<std::uint16_t>(10), 0x0506);
  EXPECT_EQ(second.load<std::uint32_t>(16), 0);
  EXPECT_EQ(first.load<std::uint8_t>(8), 0);

  EXPECT_EQ(first.open_or_create("a", 21), plat::error_area_too_small);
  EXPECT_EQ(first.open_or_create("../a", 1), plat::error_area_bad_name);
  SharedMemory::remove("a");
  EXPECT_EQ(first.open("a"), plat::error_area_not_found);
  // Removing the name leaves existing mappings usable.
  EXPECT_EQ(second.load<std::uint8_t>(8), 8);
}

TEST(SharedMemory, WhoeverWasKilledBeforeItHadASizeIsInNobodysWay) {
  const OwnAreas areas;
  std::ofstream(areas.path("a")).close();
  SharedMemory area;
  EXPECT_EQ(area.open("a", 8), plat::error_area_not_found);
  ASSERT_EQ(area.open_or_create("a", 8), 0);
  EXPECT_EQ(area.size(), 8);
}

TEST(SharedMemory, IsForOneUserAndGroupWhateverTheUmask) {
  const OwnAreas areas;
  SharedMemory area;
  // With 077, a mode given at creation alone would end as 0600.
  for (const mode_t mask : {0, 077}) {
    SharedMemory::remove("a");
    const mode_t before = ::umask(mask);
    EXPECT_EQ(area.open_or_create("a", 8), 0);
    ::umask(before);
    EXPECT_EQ(fs::status(areas.path("a")).permissions(), fs::perms{0660});
  }

  fs::permissions(areas.path("a"), fs::perms{0662});
  EXPECT_EQ(area.open_or_create("a", 8), plat::error_area_not_permitted);
  EXPECT_FALSE(area.is_open());

  // One that a stranger made first. Only the system's administrator can play that.
  fs::permissions(areas.path("a"), fs::perms{0660});
  if (::chown(areas.path("a").c_str(), 54321, 54321) != 0) return;
  EXPECT_EQ(area.open_or_create("a", 8), plat::error_area_not_permitted);
}

}  // namespace
