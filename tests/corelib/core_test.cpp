/*
 * Checks the start and end of the core library, its two kinds of singleton, the callbacks of the
 * platform object and the contents of exceptions. The platform manager is a process-wide
 * singleton, so the first test shuts the core down before it looks at anything.
 */
#include "corelib/core.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "corelib/exception.h"
#include "corelib/system/platform_windows.h"

using tw::system::IPlatform;
using tw::system::platform_events_t;
using tw::system::PlatformWindows;
using Platform = tw::Singleton<tw::system::PlatformManager>;

TEST(Core, HasThePlatformObjectWhileStarted) {
  tw::shutdown();
  EXPECT_FALSE(Platform::exists());

  EXPECT_TRUE(tw::initialize(1));
  const IPlatform* const platform = Platform::instance();
  ASSERT_TRUE(platform);
  EXPECT_EQ(platform->notifyThreadExit(), 0);
  // A second start with another argument succeeds and keeps the object that is already there.
  EXPECT_TRUE(tw::initialize(0));
  EXPECT_EQ(Platform::instance(), platform);

  tw::shutdown();
  EXPECT_FALSE(Platform::exists());
}

// Looks itself up from its own constructor and then fails. The singleton therefore has to be
// registered before construction ends and taken back when the constructor throws.
struct Picky : tw::Singleton<Picky>::Dynamic {
  static inline bool known_early = false;

 protected:
  Picky() {
    known_early = tw::Singleton<Picky>::exists();
    throw tw::Exception("refused");
  }
};

TEST(Singleton, IsKnownWhileBuiltAndForgottenWhenThatFails) {
  EXPECT_THROW(tw::Singleton<Picky>::create(), tw::Exception);
  EXPECT_TRUE(Picky::known_early);
  EXPECT_FALSE(tw::Singleton<Picky>::exists());
}

struct Lazy : tw::Singleton<Lazy>::Static<1> {
  // Atomic, because the constructor may run on any of the threads below.
  static inline std::atomic<int> made = 0;

 protected:
  Lazy() { ++made; }
};

TEST(Singleton, StaticIsMadeOnceAtItsFirstUse) {
  EXPECT_EQ(Lazy::made, 0);
  std::vector<const Lazy*> seen(4);
  {
    // Each thread writes only its own slot. The vector of jthreads joins them at the end of this
    // block, so `seen` is complete when it is read.
    std::vector<std::jthread> users;
    for (const Lazy*& one : seen) users.emplace_back([&one] { one = &Lazy::instance(); });
  }
  EXPECT_EQ(Lazy::made, 1);
  EXPECT_EQ(seen, std::vector<const Lazy*>(4, &Lazy::instance()));
}

namespace {
std::vector<std::string> calls;
}

TEST(Platform, CallsBackTheProgram) {
  platform_events_t events;
  // emplace_back returns the new string, so this records the call and also answers true.
  events.init_callback = [] { return calls.emplace_back("init") == "init"; };
  events.exit_callback = [] { calls.emplace_back("exit"); };
  events.thread_start_callback = [] { calls.emplace_back("thread start"); };
  // Records nothing, which is why the list below has no entry for the thread's exit.
  events.thread_exit_callback = [] { return 7; };
  {
    // The init callback runs during construction and the exit callback during destruction, so the
    // list is compared only after this block.
    const PlatformWindows platform(events);
    platform.notifyThreadStart();
    EXPECT_EQ(platform.notifyThreadExit(), 7);
  }
  EXPECT_EQ(calls, (std::vector<std::string>{"init", "thread start", "exit"}));

  calls.clear();
  events.init_callback = [] { return false; };
  try {
    const PlatformWindows platform(events);
    FAIL();
  } catch (const tw::Exception& error) {
    EXPECT_STREQ(error.what(), "internal error (init_callback failed)");
    EXPECT_TRUE(error.file().ends_with("corelib/system/iplatform.cpp"));
    EXPECT_NE(error.function().find("IPlatform"), std::string::npos);
  }
  // A platform that was never fully built must not call the exit callback.
  EXPECT_TRUE(calls.empty());
}

TEST(Exception, IsSetAsAWholeAndApartFromItsCopies) {
  tw::Exception error("first");
  const tw::Exception copy = error;
  // The temporary string dies with this statement, so the exception has to keep its own copy of
  // the file name.
  error.set("", std::string("a file that is named at run time").c_str(), 7, "f()");
  EXPECT_STREQ(error.what(), "");
  EXPECT_EQ(error.file(), "a file that is named at run time");
  EXPECT_EQ(error.line(), 7);
  EXPECT_EQ(error.function(), "f()");
  EXPECT_STREQ(copy.what(), "first");
}
