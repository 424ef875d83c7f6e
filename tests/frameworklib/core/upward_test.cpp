/*
 * Checks the queue that hands posts to a panel and wakes it through the callback given to Attach.
 * The queue is static and shared by all tests, so each one empties it and detaches any panel it
 * attached; leftovers would show up in the next test.
 */
#include "frameworklib/core/upward.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "frameworklib/core/errors.h"

namespace {

TWFpanelPost command(int number) {
  return {.kind = TWFpanelPost::Kind::update, .wParam = number, .lParam = 0, .error = nullptr};
}

std::vector<int> takeAll() {
  std::vector<int> numbers;
  while (const auto post = TWFpanelPosts::Take()) numbers.push_back(post->wParam);
  return numbers;
}

TEST(PanelPosts, WaitInOrderForThePanel) {
  for (int i = 0; i < 3; ++i) TWFpanelPosts::Post(command(i));
  int wakes = 0;
  TWFpanelPosts::Attach([&] { ++wakes; });
  // Three waiting posts cause a single wake on attaching; after that, a new post brings its own.
  EXPECT_EQ(wakes, 1);
  TWFpanelPosts::Post(command(3));
  EXPECT_EQ(wakes, 2);
  EXPECT_EQ(takeAll(), (std::vector{0, 1, 2, 3}));
  TWFpanelPosts::Attach(nullptr);
}

TEST(PanelPosts, AreTakenOutByTheirCommands) {
  for (int i = 0; i < 4; ++i) TWFpanelPosts::Post(command(i));
  // One match is enough for true: 9 was never posted.
  EXPECT_TRUE(TWFpanelPosts::Remove({1, 3, 9}));
  EXPECT_FALSE(TWFpanelPosts::Remove({1, 3, 9}));
  EXPECT_EQ(takeAll(), (std::vector{0, 2}));
}

TEST(PanelPosts, LoseOnlyTheOldestAndOnlyWithoutAPanel) {
  constexpr int many = 100'000;
  for (int i = 0; i < many; ++i) TWFpanelPosts::Post(command(i));
  const std::vector<int> kept = takeAll();
  EXPECT_LT(kept.size(), 10'000u);
  EXPECT_EQ(kept.back(), many - 1);

  TWFpanelPosts::Attach([] {});
  for (int i = 0; i < many; ++i) TWFpanelPosts::Post(command(i));
  EXPECT_EQ(takeAll().size(), many);
  TWFpanelPosts::Attach(nullptr);
}

TEST(PanelPosts, CallNoPanelThatHasLeft) {
  std::atomic<bool> stop = false;
  std::jthread poster([&] {
    while (!stop) TWFpanelPosts::Post(command(0));
  });
  for (int i = 0; i < 1000; ++i) {
    // The counter dies at the end of each round, so a wake arriving after Attach(nullptr) has
    // returned would touch freed memory.
    auto panel = std::make_unique<std::atomic<int>>(0);
    TWFpanelPosts::Attach([&panel = *panel] { ++panel; });
    TWFpanelPosts::Attach(nullptr);
  }
  // The poster loops on this flag, so joining before it is set would never return.
  stop = true;
  poster.join();
  takeAll();
}

}  // namespace
