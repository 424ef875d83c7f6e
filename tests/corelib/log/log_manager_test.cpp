#include "corelib/log/log_manager.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "corelib/core.h"
#include "corelib/system/platform_windows.h"
#include "corelib/times.h"
#include "platform/clock.h"
#include "support/eventually.h"
#include "support/host/time_zone.h"

namespace {

using tw::log::Dispatcher;
using Posted = std::shared_ptr<tw::log::Message>;
using Log = tw::Singleton<tw::log::LogManager>;

void Say(Dispatcher& log, const std::string& text, std::uint32_t level = 2, int line = 0) {
  log.log(text, "", level, "", line, "");
}

TEST(LogManager, IsThereOnRequestAndDeliversWhatIsLeftAtItsEnd) {
  ASSERT_TRUE(tw::initialize(1));
  EXPECT_FALSE(Log::exists());
  tw::shutdown();

  const TimeZone zone("EST5");
  const plat::TestClock clock({86'400, 250});
  ASSERT_TRUE(tw::initialize(tw::with_log_manager));
  Posted last;
  Log::instance()->connect([&](Posted message) {
    EXPECT_TRUE(tw::Singleton<tw::system::PlatformManager>::exists());
    EXPECT_TRUE(Log::instance()->is_enabled());
    last = message;
  });
  Log::instance()->log("one", "two", 3, "file", 4, "function");
  tw::shutdown();
  EXPECT_FALSE(Log::exists());
  ASSERT_TRUE(last);
  EXPECT_EQ(std::tie(last->text1, last->text2, last->level, last->file, last->line, last->function),
            std::make_tuple("one", "two", 3u, "file", 4, "function"));
  EXPECT_EQ(tw::utils::format_timestamp(last->time), "19700101190000.250");
}

TEST(LogManager, FiltersAtSubmissionAndCallsItsSinksInOrder) {
  std::string heard;
  std::atomic<bool> done = false;
  Dispatcher log;
  EXPECT_FALSE(log.flush());
  {
    const std::scoped_lock no_delivery(log.mutex());
    Say(log, "low", 1);
    Say(log, "a");
    log.set_enabled(false);
    Say(log, "disabled", 9);
    log.set_enabled(true);
    log.set_min_level(0x80000000);
    Say(log, "low", 5);
    Say(log, "b", 0xFFFFFFFF);
    log.connect([&](Posted) { heard += "gone"; }).disconnect();
    log.connect([&](Posted message) {
      heard += message->text1;
      if (message->text1 == "a") Say(log, "c", log.min_level());
    });
    log.connect([&](Posted message) {
      heard += '.';
      done = message->text1 == "c";
    });
  }
  ASSERT_TRUE(Eventually([&] { return done.load(); }));
  EXPECT_EQ(heard, "a.b.c.");
}

TEST(LogManager, DeliversEachMessageOnceWhoeverLogsAndFlushes) {
  constexpr int threads = 4, each = 500;
  std::vector<int> deliveries(threads * each);
  {
    Dispatcher log;
    log.connect([&](Posted message) { ++deliveries[message->line]; });
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < threads; ++caller) {
      callers.emplace_back([&log, caller] {
        for (int i = 0; i < each; ++i) {
          Say(log, "", 2, caller * each + i);
          if (i % 50 != 0) continue;
          log.flush();
          log.set_min_level(i % 3);
          log.connect([](Posted) {}).disconnect();
        }
      });
    }
  }
  EXPECT_THAT(deliveries, testing::Each(1));
}

}  // namespace
