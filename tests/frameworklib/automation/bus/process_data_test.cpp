/*
 * Tests the queue that carries received values from the bus thread, which puts, to the thread that
 * takes them. When it is full, the newest value of each object waits outside and follows later, so
 * intermediate values may be lost but not the last one.
 */
#include "frameworklib/automation/bus/process_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <thread>
#include <vector>

using testing::ElementsAre;

TEST(ProcessData, AFullQueueLosesNoLastValue) {
  ACC_RXQUEUE queue;
  for (std::uint32_t i = 0; i < 128; ++i) ASSERT_TRUE(queue.Put({0, i}));
  // The 129th value does not fit and waits outside, where 130 and then 131 replace it.
  EXPECT_FALSE(queue.Put({0, 128}));
  EXPECT_TRUE(queue.Put({1, 500})) << "it is told once";
  queue.Put({0, 130});
  std::uint64_t last = 0;
  for (int i = 0; i < 128; ++i) last = queue.Take(0)->value;
  EXPECT_EQ(last, 127u);
  queue.Put({0, 131});  // does not overtake 130, which waits outside

  std::vector<std::uint64_t> rest;
  while (const auto entry = queue.Take(0)) rest.push_back(entry->value);
  EXPECT_THAT(rest, ElementsAre(131, 500));
  EXPECT_TRUE(queue.Put({0, 132}));
  EXPECT_EQ(queue.Take(0)->value, 132u);
}

TEST(ProcessData, TheQueueKeepsOrderBetweenThreads) {
  constexpr std::uint32_t count = 200'000;
  ACC_RXQUEUE queue;
  std::jthread bus([&] {
    for (std::uint32_t i = 1; i <= count; ++i) queue.Put({static_cast<std::uint8_t>(i % 2), i});
  });
  std::array<std::uint64_t, 2> last{};
  // The final values are 200000 for object 0 and 199999 for object 1. Values may be skipped when
  // the queue is full, so the check asks only that they do not go back.
  while (last[0] != count || last[1] != count - 1) {
    const auto entry = queue.Take(0);
    if (!entry) continue;
    ASSERT_GE(entry->value, last[entry->pdo]);
    last[entry->pdo] = entry->value;
  }
}
