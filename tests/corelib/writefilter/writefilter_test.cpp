/*
 * Checks a library that commits files through a write filter to the protected disk, by way of its
 * C functions and of the classes beneath them. The system's version decides between two kinds of
 * filter, UWF and FBWF, and shared tests run once for each kind. A successful init has to come
 * before query, enable, disable and commit, and deinit ends their use. Failures appear as a
 * negative result and a line in the log, which the fixture collects. Tests that need a real
 * overlay are skipped where none can be mounted.
 */
#include "corelib/writefilter/writefilter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <future>
#include <optional>
#include <string>
#include <vector>

#include "corelib/io/paths.h"
#include "corelib/writefilter/fbwf_filter.h"
#include "corelib/writefilter/uwf_filter.h"
#include "corelib/writefilter/volume_path.h"
#include "corelib/writefilter/writefilter_app.h"
#include "platform/files/files.h"
#include "platform/processes/module.h"
#include "platform/settings.h"
#include "support/eventually.h"
#include "support/host/protected_disk.h"
#include "support/host/system_commands.h"
#include "support/host/temporary_folder.h"

using namespace tw::writefilter;
using Log = std::vector<std::string>;

namespace {

/// Code and text of what the call throws.
template <class F>
std::string failure_of(F call) {
  // The code stands first, then a blank and the text. An empty result means that nothing was
  // thrown, and an exception of another type passes through.
  try {
    call();
  } catch (const WriteFilterException& error) {
    return std::to_string(error.code()) + " " + error.what();
  }
  return {};
}

}  // namespace

// Ends the library in its destructor body, while the folder and the volume setting are still in
// place. A test that stops halfway therefore does not leave an initialized library to the next
// one.
class WriteFilter : public testing::Test {
 protected:
  WriteFilter() { log_.clear(); }
  ~WriteFilter() override { tw_writefilter_deinit(); }

  /// A volume, though the working folder needs none.
  void protect() {
    std::filesystem::create_directory("volume");
    volume_.emplace("volume", (folder_.path() / "volume").string());
  }

  // Puts the level before the text, so a line at level 1 reads "1 invalid filename".
  static void log(const char* text, int level) { log_.push_back(std::to_string(level) + " " + text); }
  /// Starts the library and forgets the line that tells the kind of filter.
  static void start() {
    // A failed assertion here leaves only this function; the calling test goes on.
    ASSERT_EQ(tw_writefilter_init(&config_), 0);
    log_.clear();
  }

  // Static because the callback is a plain function pointer without an object. It therefore
  // outlives each test and is emptied in the constructor.
  static inline Log log_;
  static constexpr tw_writefilter_config config_{0, &log};
  TemporaryFolder folder_;
  // Declared after the folder, so the setting is withdrawn before the folder it points to goes
  // away.
  std::optional<plat::SettingOverride> volume_;
};

/// What holds for both kinds of filter.
class EitherWriteFilter : public WriteFilter, public testing::WithParamInterface<const char*> {
  // Set before the test body runs, so start() already finds this version.
  const plat::SettingOverride version_{"system_version", GetParam()};
};
INSTANTIATE_TEST_SUITE_P(Systems, EitherWriteFilter, testing::Values("10.0", "6.1"));

TEST_P(EitherWriteFilter, CommitsFilesThroughTheFilter) {
  ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  ASSERT_TRUE(plat::make_folder("Data"));
  // Written after the overlay is mounted, so without a commit these files would be lost at the
  // restart below.
  for (const char* name : {"a", "b", "c"}) ASSERT_TRUE(plat::replace_file(std::string("Data/") + name, name));
  start();
  bool now = false, next = false;
  EXPECT_EQ(tw_writefilter_query(&now, &next), 0);
  EXPECT_TRUE(now && next);
  // The three commits use a relative path, one with a drive letter and an absolute path of the
  // host. All have to reach the same folder, and success writes nothing to the log.
  EXPECT_EQ(tw_writefilter_commit("Data/a"), 0);
  EXPECT_EQ(tw_writefilter_commit("C:\\Data\\b"), 0);
  EXPECT_EQ(tw_writefilter_commit((std::filesystem::current_path() / "Data/c").c_str()), 0);
  EXPECT_EQ(log_, Log{});

  EXPECT_EQ(tw_writefilter_commit("Data/missing.par"), -1);
  EXPECT_EQ(tw_writefilter_commit(nullptr), -1);
  EXPECT_EQ(log_, (Log{"1 cannot commit file 'Data/missing.par' (error code = 0x2)", "1 invalid filename"}));
  // After the restart only what has reached the disk can be read.
  ASSERT_TRUE(computer.StartAnew());
  for (const char* name : {"a", "b", "c"}) EXPECT_EQ(plat::read_file(std::string("Data/") + name), name);
}

TEST_P(EitherWriteFilter, CannotBeSwitchedAndSaysSo) {
  protect();
  start();
  EXPECT_EQ(tw_writefilter_disable(), -1);
  EXPECT_EQ(tw_writefilter_enable(), -1);
  EXPECT_THAT(log_, testing::Each(testing::EndsWith("(error code = 0x5f)")));
  // Both start as true so that the false below must have been written by the query.
  bool now = true, next = true;
  EXPECT_EQ(tw_writefilter_query(&now, &next), 0);
  EXPECT_FALSE(now || next) << "the working folder is on no protected disk";
}

TEST_F(WriteFilter, IsChosenByTheSystemsVersionAndSaysWhenThereIsNone) {
  const Log unified = {"0 Windows 10 version detected",
                       "1 could not retrieve UWF Filter Object through query (error code = 0x1)"};
  const Log file_based = {"0 Windows 7 version detected", "1 cannot load library 'fbwflib.dll'"};
  // No volume is protected yet, so init fails with -2, unlike the -1 for calls out of order. The
  // log shows which kind was tried.
  EXPECT_EQ(tw_writefilter_init(&config_), -2);
  EXPECT_EQ(log_, unified);
  // UWF is not tried for any of these versions: 10.1 and a text that is no number also end up with
  // the file-based filter.
  for (const char* version : {"6.1", "6.3", "10.1", "ten"}) {
    const plat::SettingOverride setting("system_version", version);
    log_.clear();
    EXPECT_EQ(tw_writefilter_init(&config_), -2);
    EXPECT_EQ(log_, file_based) << version;
  }
  EXPECT_EQ(tw_writefilter_commit("a"), -1);
  // The failed attempts must not block a later init once there is a volume.
  protect();
  EXPECT_EQ(tw_writefilter_init(&config_), 0);
}

TEST_F(WriteFilter, RefusesCallsOutOfOrder) {
  // Ending a library that was not started is no error.
  EXPECT_EQ(tw_writefilter_deinit(), 0);
  protect();
  start();
  // The second init is refused, but the first stays in force, as the query after it shows.
  EXPECT_EQ(tw_writefilter_init(nullptr), -1);
  bool now = true, next = true;
  EXPECT_EQ(tw_writefilter_query(&now, &next), 0);
  EXPECT_EQ(tw_writefilter_deinit(), 0);

  // A refused query leaves both results untouched.
  now = next = true;
  EXPECT_EQ(tw_writefilter_query(&now, &next), -1);
  EXPECT_TRUE(now && next);
  // The state is checked before the argument: the log complains about the missing init, not about
  // the null name.
  EXPECT_EQ(tw_writefilter_commit(nullptr), -1);
  EXPECT_EQ(log_,
            (Log{"1 bad api call (called init function more than once)",
                 "1 bad api call (library not initialized)", "1 bad api call (library not initialized)"}));

  // The classes keep the same order on their own and throw where the C functions return -1.
  EXPECT_EQ(failure_of([] { WriteFilterApp().enable(); }), "-1 bad api call (no implementation instance)");
  EXPECT_EQ(failure_of([] { uwf::UWFFilter().enable(); }), "-1 WMI services not initialized");
  plat::volume::offer_library();
  fbwf::FBWFFilter filter;
  filter.init({});
  EXPECT_EQ(failure_of([&] { filter.init({}); }), "-1 bad api call (filter already initialized)");
}

TEST_F(WriteFilter, ReportsAVolumeThatIsGone) {
  const ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  const plat::SettingOverride gone("volume", "/no/such/folder");
  ASSERT_TRUE(plat::replace_file("a", "1"));
  // Runs each call against the missing volume and returns the log of this run alone, since start()
  // empties it first.
  const auto try_all = [](const char* version) {
    const plat::SettingOverride setting("system_version", version);
    start();
    bool now = true, next = true;
    std::ignore = tw_writefilter_query(&now, &next);
    // Three failures of -1 each add up to -3.
    EXPECT_EQ(tw_writefilter_enable() + tw_writefilter_disable() + tw_writefilter_commit("a"), -3);
    tw_writefilter_deinit();
    return log_;
  };
  // With UWF the query fails as well and adds the first line; the other filter logs nothing for it
  // and has three lines.
  EXPECT_EQ(
      try_all("10.0"),
      (Log{"1 could not retrieve UWF Filter Object through query (error code = 0x1)",
           "1 could not retrieve UWF Filter object (error code = 0x1, while executing method 'Enable')",
           "1 could not retrieve UWF Filter object (error code = 0x1, while executing method 'Disable')",
           "1 no WMI UWF Volume object to be retrieved"}));
  EXPECT_EQ(try_all("6.1"), (Log{"1 could not enable write filter (error code = 0x5f)",
                                 "1 could not disable write filter (error code = 0x5f)",
                                 "1 cannot commit file 'a' (error code = 0x13)"}));
}

TEST_F(WriteFilter, NeedsEveryProcedureOfItsLibrary) {
  void* const any = reinterpret_cast<void*>(+[]() -> std::uint32_t { return 0; });
  // This library has only four procedures, so init stops at the first one it cannot find and names
  // it.
  plat::Module::add_builtin(
      "fbwflib.dll",
      {{"FbwfCommitFile", any}, {"FbwfRestoreFile", any}, {"FbwfFindFirst", any}, {"FbwfFindNext", any}});
  fbwf::FBWFFilter filter;
  EXPECT_EQ(failure_of([&] { filter.init({}); }),
            "-1 cannot find procedure 'FbwfFindClose' in library 'fbwflib.dll'");
  protect();
  plat::volume::offer_library();
  // The same object can be initialized again after its failure, now with the full library.
  EXPECT_EQ(failure_of([&] { filter.init({}); }), "");
}

TEST_F(WriteFilter, StartsTheManagerProgramWhenAsked) {
  protect();
  plat::volume::offer_library();
  // Makes a fresh filter for each commit and returns the failure's text, empty on success.
  const auto commit = [](int flags) {
    fbwf::FBWFFilter filter;
    filter.init({.flags = flags});
    return failure_of([&] { filter.commit("C:/My Data/a; b.par"); });
  };
  {
    // The command writes each argument in angle brackets and exits with 1. The commit still counts
    // as done, so the exit code is not taken into account. The brackets show that the blank and
    // the semicolon stay within one argument.
    const SystemCommands system({{"fbwfMgr.exe", R"(printf '<%s>' "$@" >arguments; exit 1)"}});
    EXPECT_EQ(commit(tw_writefilter_flag_use_fbwfmgr), "");
    EXPECT_TRUE(
        Eventually([] { return plat::read_file("arguments") == R"(</commit><C:><\My Data\a; b.par>)"; }));
    EXPECT_NE(commit(1), "") << "the library misses the file";
  }
  // Now the program cannot be started at all, and this does reach the caller.
  const SystemCommands none({});
  EXPECT_EQ(commit(tw_writefilter_flag_use_fbwfmgr),
            "-1 cannot commit file 'C:/My Data/a; b.par' (error code = 0x2)");
}

TEST_P(EitherWriteFilter, MayEndWhileOthersCommit) {
  const ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  ASSERT_TRUE(plat::replace_file("a.par", "a"));
  for (int round = 0; round < 10; ++round) {
    ASSERT_EQ(tw_writefilter_init(nullptr), 0);
    std::atomic<int> commits = 0;
    // Commits in a loop until the library refuses, which happens once deinit has gone through.
    // That refusal is what lets the wait below return.
    const auto saver = std::async(std::launch::async, [&] {
      while (tw_writefilter_commit("a.par") == 0) ++commits;
    });
    // Makes sure that the end comes in the midst of running commits and not before the first.
    EXPECT_TRUE(Eventually([&] { return commits > 0; }));
    EXPECT_EQ(tw_writefilter_deinit(), 0);
    // Nothing is under way any more that could bring the copy back.
    std::filesystem::remove(computer.OnDisk() / "a.par");
    saver.wait();
    // Had deinit returned during a commit, that commit could have written the file again after its
    // removal.
    EXPECT_FALSE(std::filesystem::exists(computer.OnDisk() / "a.par"));
  }
}

TEST_F(WriteFilter, PartsAPathIntoVolumeAndRest) {
  folder_.write("App/a.par", "");
  // Relative names are completed from here, so Data/a.par becomes \App\Data\a.par on C:.
  ASSERT_TRUE(tw::io::set_current_path("C:/App"));
  // A network path keeps server and share together as its volume, a host path without a drive has
  // an empty volume, and "." and "old\.." drop out.
  const struct {
    std::wstring name, volume, path;
  } cases[] = {
      {L"C:/Data/a.par", L"C:", L"\\Data\\a.par"},
      {L"\\\\office\\share\\a.par", L"\\\\office\\share", L"\\a.par"},
      {L"Data/.\\old\\..\\a.par", L"C:", L"\\App\\Data\\a.par"},
      {L"/srv/a.par", L"", L"\\srv\\a.par"},
  };
  for (const auto& [name, volume, path] : cases) {
    const VolumePath split = split_volume_path(make_absolute_path(name));
    EXPECT_EQ(split.volume, volume);
    EXPECT_EQ(split.path, path);
  }
  // Passed without being made absolute first: a drive letter with no separator after it has no
  // root to split at.
  EXPECT_EQ(failure_of([] { (void)split_volume_path(L"C:é"); }), "-1 PathSkipRoot failed on path 'C:é'");
}
