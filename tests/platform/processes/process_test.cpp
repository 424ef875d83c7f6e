/*
 * Starts real programs, mostly shell scripts, and checks what the caller learns of their end,
 * output and descendants. Files in a temporary working folder serve as signals between test and
 * script: a script loops until a file appears or goes, which fixes the order of events without
 * relying on timing. The OwnProcess tests run the separate program process_probe through Probe, as
 * restarting or ending would otherwise strike the test program itself.
 */
#include "platform/processes/process.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "platform/processes/program.h"
#include "platform/settings.h"
#include "support/eventually.h"
#include "support/host/system_commands.h"
#include "support/host/temporary_folder.h"

using Outcome = plat::RunResult::Outcome;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// Signal 0 delivers nothing and just asks whether the process exists. One that has ended but was
// not reaped still exists, so a true result proves the reaping too.
bool is_gone(int process) {
  return kill(process, 0) != 0 && errno == ESRCH;
}

std::vector<std::string> shell(const std::string& script) {
  return {"/bin/sh", "-c", script};
}

/// The probe program at work, with what it wrote so far.
struct Probe {
  // The probe lies beside the test program. The output function keeps a pointer to this object,
  // which must therefore stay where it is.
  explicit Probe(std::vector<std::string> arguments) {
    const std::filesystem::path program = plat::program_path();
    arguments.insert(arguments.begin(), program.parent_path() / "process_probe");
    plat::RunOptions options;
    options.output = [this](char c) { output += c; };
    Outcome why;
    child = plat::Child::start(arguments, options, why);
  }
  ~Probe() {
    if (child) child->kill();
  }
  // Waits until the output ends with the text. The end of the child also stops the waiting, so the
  // output is compared once more afterwards.
  bool wrote(const std::string& text) {
    return child && Eventually([&] { return child->wait(0) || output.ends_with(text); }) &&
           output.ends_with(text);
  }

  // Declared before `child` and so destroyed after it, because the child's output function writes
  // here.
  std::string output;
  std::unique_ptr<plat::Child> child;
};

}  // namespace

TEST(Process, TellsHowAChildEnded) {
  const TemporaryFolder folder;
  folder.write("no program", "");
  const struct {
    std::vector<std::string> arguments;
    Outcome outcome;
    // Wider than the eight bits of a normal exit status, which would turn 3010 into 194. A child
    // passes such a number through the descriptor named in ELKFW_EXIT_FD; if what it writes there
    // is no number, its normal status counts.
    std::int64_t exit_code;
  } cases[] = {
      {{}, Outcome::not_found, 0},
      {{"no-such-program-anywhere"}, Outcome::not_found, 0},
      {{"./missing"}, Outcome::not_found, 0},
      {{"Q:\\missing"}, Outcome::not_found, 0},
      {{"./no program"}, Outcome::not_permitted, 0},
      {{"true"}, Outcome::exited, 0},
      {shell("exit 7"), Outcome::exited, 7},
      {shell("kill -9 $$"), Outcome::killed, 0},
      {shell("echo 3010 >&$ELKFW_EXIT_FD; exit 1"), Outcome::exited, 3010},
      {shell("echo no number >&$ELKFW_EXIT_FD; exit 2"), Outcome::exited, 2},
  };
  for (const auto& [arguments, outcome, exit_code] : cases) {
    // back() must not be called on the empty argument list of the first case.
    SCOPED_TRACE(arguments.empty() ? "nothing" : arguments.back());
    const plat::RunResult result = plat::run(arguments);
    EXPECT_EQ(result.outcome, outcome);
    EXPECT_EQ(result.exit_code, exit_code);
  }
  EXPECT_EQ(plat::run({"sleep", "1000"}, {}, 20).outcome, Outcome::timed_out);
}

TEST(Process, PassesArgumentsFolderAndStreams) {
  const TemporaryFolder folder;
  folder.write("Sub/run me", "#!/bin/sh\nprintf '[%s]' \"$@\"; pwd; cat; echo error >&2\n");
  chmod("Sub/run me", 0755);
  std::string output;
  // More than any pipe holds goes in and comes out.
  const std::string input(300'000, 'x');
  // Input and output have to be moved in turns: if all the input were written first, the child
  // would block on its full output and both would wait forever.
  plat::RunOptions options{.folder = "Sub", .input = input, .output = [&](char c) { output += c; }};
  // The program is found from the caller's folder and not from options.folder, in spite of the
  // backslash and the small letter. No shell touches the arguments, so the quotes and $HOME arrive
  // as they are.
  EXPECT_TRUE(plat::run({"sub\\run me", "a b", "", "\"$HOME\""}, options).succeeded());
  EXPECT_EQ(output, "[a b][][\"$HOME\"]" + (folder.path() / "Sub").string() + "\n" + input + "error\n");
}

TEST(Process, StartsAProgramThatIsStillBeingClosed) {
  const TemporaryFolder folder;
  folder.write("fresh", "#!/bin/sh\nexit 4\n");
  chmod("fresh", 0755);
  // Linux refuses to execute a file that is open for writing. run() must therefore keep trying
  // until the thread below closes it after 30 ms.
  const int writer = open("fresh", O_WRONLY | O_CLOEXEC);
  std::thread closer([writer] {
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    close(writer);
  });
  EXPECT_EQ(plat::run({"./fresh"}).exit_code, 4);
  closer.join();
}

TEST(Process, HandsOutputOnWhileTheChildRuns) {
  const TemporaryFolder folder;
  std::string output;
  plat::RunOptions options;
  // The first character creates the file the script waits for. If output were handed on at the end
  // only, the script would never get there.
  options.output = [&](char c) {
    output += c;
    folder.write("seen", "");
  };
  EXPECT_TRUE(
      plat::run(shell("printf 1; while [ ! -e seen ]; do sleep 0.01; done; printf 2"), options).succeeded());
  EXPECT_EQ(output, "12");
}

TEST(Process, OutputAndEndAreIndependent) {
  const TemporaryFolder folder;
  folder.write("busy", "");
  const std::string while_busy = "while [ -e busy ]; do sleep 0.01; done";
  std::string output;
  plat::RunOptions options;
  options.output = [&](char c) { output += c; };

  // A grandchild keeps the output open, and even fills it.
  EXPECT_TRUE(plat::run(shell("(yes & " + while_busy + "; kill $!) & echo end"), options).succeeded());
  EXPECT_THAT(output, HasSubstr("end\n"));

  // The child closes its output long before its end.
  Outcome why;
  // The opposite case: the end of the output must not be taken for the end of the process.
  const auto child = plat::Child::start(shell("exec >&- 2>&-; " + while_busy + "; exit 3"), options, why);
  ASSERT_TRUE(child);
  EXPECT_FALSE(child->wait(50));
  std::filesystem::remove("busy");
  EXPECT_EQ(plat::wait_any({child.get()}), 0u);
  EXPECT_EQ(child->wait()->exit_code, 3);
  // The result is kept and can be asked for again after the process was reaped.
  EXPECT_EQ(child->wait()->exit_code, 3);
}

TEST(Process, KillEndsWhatTheChildStarted) {
  const TemporaryFolder folder;
  // The process number keeps test programs that run at the same time from finding each other's
  // script.
  const std::string name = "left" + std::to_string(getpid()) + ".exe";  // found by its whole name too
  folder.write(name, "#!/bin/sh\nwhile :; do sleep 0.1; done\n");
  chmod(name.c_str(), 0755);
  Outcome why;
  // The script is a child of the shell, so kill() has to reach more than the process it started.
  const auto child = plat::Child::start(shell("./" + name + " & wait"), {}, why);
  ASSERT_TRUE(child);
  EXPECT_TRUE(Eventually([&] { return plat::is_process_running(name); }));
  child->kill();
  EXPECT_EQ(child->wait()->outcome, Outcome::killed);
  EXPECT_TRUE(Eventually([&] { return !plat::is_process_running(name); }));
}

TEST(Process, ChildInheritsNothing) {
  const int open_file = fcntl(STDERR_FILENO, F_DUPFD, 60);  // not closed by itself at exec
  // Blocked and ignored signals both survive exec, so the child shows them unless they are reset
  // on the way.
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  const auto previous = signal(SIGPIPE, SIG_IGN);
  std::string output;
  plat::RunOptions options;
  options.output = [&](char c) { output += c; };
  (void)plat::run(shell("[ -e /proc/$$/fd/" + std::to_string(open_file) + " ] && echo open\n" +
                        "grep -E 'SigBlk|SigIgn' /proc/self/status"),
                  options);
  // Put back before anything is checked, so that the tests that follow run with normal signals.
  signal(SIGPIPE, previous);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  close(open_file);
  // Above the first 28 signals the C library keeps two of its own ignored.
  EXPECT_THAT(output, AllOf(StartsWith("SigBlk:\t0000000000000000\nSigIgn:"), EndsWith("0000000\n")));
}

TEST(Process, SeveralThreadsStartChildrenAtOnce) {
  std::vector<std::thread> threads;
  std::atomic<int> right = 0;
  for (int number = 0; number < 8; ++number) {
    // If a child inherited the write end of another child's input pipe, that other `cat` would not
    // see the end of its input while the first one lives.
    threads.emplace_back([&right, number] {
      for (int round = 0; round < 10; ++round) {
        std::string output;
        plat::RunOptions options{
            .folder = {}, .input = std::to_string(number), .output = [&](char c) { output += c; }};
        const plat::RunResult result = plat::run(shell("cat; exit " + std::to_string(round)), options);
        right += result.exit_code == round && output == std::to_string(number);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(right, 80);
}

TEST(Process, ChildrenThatNobodyWaitsForRunOnAndAreReaped) {
  const TemporaryFolder folder;
  plat::RunOptions options;
  options.output = [](char) { ADD_FAILURE() << "after the end of the child's object"; };
  Outcome why;
  // Each script writes far more than a pipe holds and notes its process number only if that
  // succeeded. So output that nobody takes must neither block nor break it.
  const std::string script =
      "while [ ! -e alone ]; do sleep 0.01; done; head -c 200000 /dev/zero && echo $$ >";
  auto child = plat::Child::start(shell(script + "dropped"), options, why);
  ASSERT_TRUE(child);
  // Dropping the object leaves the process running, but its output must not reach the function any
  // more.
  child.reset();
  EXPECT_EQ(plat::run_detached(shell(script + "detached"), options).outcome, Outcome::running);
  folder.write("alone", "");
  for (const char* name : {"dropped", "detached"}) {
    ASSERT_TRUE(Eventually([&] { return folder.read(name).ends_with('\n'); })) << name;
    EXPECT_TRUE(Eventually([&] { return is_gone(std::stoi(folder.read(name))); })) << name;
  }
}

TEST(Process, SplitsCommandLines) {
  // A backslash is special just before a quote: there two make one, and an odd one makes the quote
  // literal. Two quotes inside a quoted part give one, and a part left open runs to the end of the
  // line.
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"", {}},
      {" \t ", {}},
      {R"(tool  -node=3	"My files\a.mhx")", {"tool", "-node=3", R"(My files\a.mhx)"}},
      {R"(a"b c"d "" e)", {"ab cd", "", "e"}},
      {R"(C:\dir\\x \"q\" "ends in\\" \\\"z)", {R"(C:\dir\\x)", R"("q")", R"(ends in\)", R"(\"z)"}},
      {R"("say ""hi"" now" "open end)", {R"(say "hi" now)", "open end"}},
  };
  for (const auto& [line, arguments] : cases) EXPECT_EQ(plat::split_command_line(line), arguments) << line;
}

TEST(Process, FindsARunningProgramByName) {
  // The case of the letters and an ending ".exe" do not count, but the rest must be the whole
  // name.
  EXPECT_TRUE(plat::is_process_running("Platform_Tests.EXE"));
  EXPECT_FALSE(plat::is_process_running("platform_test"));
  EXPECT_FALSE(plat::is_process_running(""));
}

// One test for both ways, as tests that run side by side would share the probe's lock.
TEST(OwnProcess, RestartsOrBecomesAnotherAsIfStartedAnew) {
  const struct {
    std::vector<std::string> arguments;
    std::string output;
  } cases[] = {
      {{"restart", "a b", "", "-x=\"1\""}, "[restart][a b][][-x=\"1\"]\nin FOLDER\nfirst 1"},
      // Its lock was never let go.
      {{"become another"}, "[restart][as another]\nin FOLDER\nfirst 0"},
  };
  for (const auto& [arguments, output] : cases) {
    SCOPED_TRACE(arguments[0]);
    const TemporaryFolder folder;
    std::string expected = output + "\nopen 0\nby nohup 1\ndefault signals 1\n";
    expected.replace(expected.find("FOLDER"), 6, folder.path().string());
    Probe probe(arguments);
    EXPECT_TRUE(probe.wrote("default signals 1\n"));
    EXPECT_EQ(probe.output, expected);
    // What it had started before is still its child, and may still be writing its number.
    ASSERT_TRUE(Eventually([&] { return folder.read("child").ends_with('\n'); }));
    const int child = std::stoi(folder.read("child"));
    EXPECT_FALSE(is_gone(child));
    // Lets the loop of the old child end. The program that replaced its parent never started it
    // itself, yet must reap it.
    folder.write("end", "");
    EXPECT_TRUE(Eventually([&] { return is_gone(child); }));

    // It holds the instance lock until it ends by whatever cause.
    EXPECT_TRUE(Probe({"lock"}).wrote("second\n"));
    // The lock must become free even when its holder is killed and cannot release it.
    probe.child->kill();
    (void)probe.child->wait();
    EXPECT_TRUE(Probe({"lock"}).wrote("first\n"));
  }
}

TEST(OwnProcess, LeavesItsRestartToASupervisor) {
  const plat::SettingOverride supervised("supervised", "on");
  // Under a supervisor the program just ends, here with status 3, and leaves the new start to it.
  EXPECT_EXIT(plat::restart_self(), testing::ExitedWithCode(3), "");
}

TEST(OwnProcess, IsAskedToEnd) {
  for (const int signal : {SIGTERM, SIGHUP}) {
    Probe probe({"terminate"});
    // A signal sent before the probe is ready could end it in the default way.
    ASSERT_TRUE(probe.wrote("ready\n"));
    kill(probe.child->id(), signal);
    EXPECT_EQ(probe.child->wait()->exit_code, 5);
    EXPECT_THAT(probe.output, HasSubstr("asked"));
  }
  Probe probe({"terminate by nohup"});
  ASSERT_TRUE(probe.wrote("ready\n"));
  kill(probe.child->id(), SIGHUP);
  // A program started with SIGHUP ignored must go on ignoring it, so after 100 ms the probe still
  // runs; its destructor then kills it.
  EXPECT_FALSE(probe.child->wait(100));
}
