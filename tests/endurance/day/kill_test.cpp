// The plug is pulled: a child process works the day in a folder that stays, and is killed again and again.
// The suite has the short form; scripts/work-a-day runs the whole.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <signal.h>

#include <atomic>
#include <cmath>
#include <ctime>
#include <fstream>
#include <regex>

#include "endurance/day/file_journal.h"
#include "endurance/day/working_day.h"
#include "model/records/counters.h"
#include "model/records/event_list.h"
#include "model/records/head_history.h"
#include "model/records/printed_jobs.h"
#include "model/words/job_state.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "simulation/machines/start_files.h"

namespace fs = std::filesystem;

namespace {

// In the folder that the parent gives its children.
constexpr const char *machineFolder = "machine", *journalName = "journal", *notesName = "notes";
// The child's lines. The second tells the kill from a crash.
constexpr const char* startedLine = "The start-up page is there, with all records.";
constexpr const char* killedLine = "The kill is on its way.";

/// When the kill comes.
enum class Aim {
  start,    ///< some real time after the program's start
  moment,   ///< after some time of the machine
  writing,  ///< from then on, within one of the next writes
  startWriting,
  none  ///< the last start, which only looks
};

/// By the system's timer, which needs no thread of ours to be on time.
void KillIn(std::int64_t microseconds) {
  fmt::print("{}\n", killedLine);
  std::fflush(stdout);
  sigevent event{};
  event.sigev_notify = SIGEV_SIGNAL;
  event.sigev_signo = SIGKILL;
  timer_t timer{};
  const itimerspec due{.it_interval = {},
                       .it_value = {microseconds / 1'000'000, microseconds % 1'000'000 * 1000 + 1}};
  ASSERT_TRUE(timer_create(CLOCK_MONOTONIC, &event, &timer) == 0 &&
              timer_settime(timer, 0, &due, nullptr) == 0);
}

/// What a run knows of its records, for the next to compare.
struct Notes {
  std::int64_t time = 0;  ///< of the wall clock
  std::size_t jobs = 0, events = 0, heads = 0;
  std::size_t earlierJobs = 0, earlierEvents = 0;  ///< digests of all but the last
  std::int32_t scans = 0;                          ///< at the end of the last job

  static std::size_t Digest(const auto& records, std::size_t count, const auto& text) {
    std::size_t digest = 0;
    for (std::size_t i = 0; i + 1 < count && i < records.size(); ++i) {
      digest = digest * 31 + std::hash<std::string>()(text(records[i]));
    }
    return digest;
  }
  static std::size_t JobsDigest(std::size_t count) {
    return Digest(GetPrintJobs(), count, [](const PrintJobRecord& job) { return job.Bytes(); });
  }
  static std::size_t EventsDigest(std::size_t count) {
    return Digest(EventList::ReadLog(), count, [](const EventLogRecord& event) {
      return fmt::format("{} {} {} {}", event.time, event.code, event.description, event.notes);
    });
  }

  void Update() {
    time = plat::now().seconds;
    const std::int32_t counted = Counters.get().carriageScans;
    if (!JobRuns()) scans = counted;
    if (const std::size_t now = GetPrintJobs().size(); now != jobs) earlierJobs = JobsDigest(jobs = now);
    if (const std::size_t now = EventList::ReadLog().size(); now != events) {
      earlierEvents = EventsDigest(events = now);
    }
    heads = GetHeadHistory()->records.size();
  }

  void ExpectAllButTheLast() const {
    const PrintJobs loaded = GetPrintJobs();
    EXPECT_GE(loaded.size() + 1, jobs);
    EXPECT_EQ(JobsDigest(jobs), earlierJobs);
    for (std::size_t i = 0; i < loaded.size(); ++i) {
      EXPECT_NE(loaded[i].status, PrintJobRecord::Status::inProgress);
    }
    EXPECT_GE(EventList::ReadLog().size() + 1, events);
    EXPECT_EQ(EventsDigest(events), earlierEvents);
    EXPECT_GE(GetHeadHistory()->records.size(), heads);
    EXPECT_GE(Counters.get().carriageScans, scans);
  }

  // So few bytes are written whole or not at all.
  void Write(std::fstream& file) const {
    file.seekp(0).write(reinterpret_cast<const char*>(this), sizeof *this).flush();
  }
  void Read(std::fstream& file) { file.read(reinterpret_cast<char*>(this), sizeof *this).clear(); }
};

/// The child. Its folder, seed and aim are in the environment.
TEST(Kills, DISABLED_WorksUntilItIsKilled) {
  const fs::path home = fs::current_path();
  const auto aim = static_cast<Aim>(RunSetting("ELKFW_AIM", 0));
  const auto seed = static_cast<std::uint32_t>(RunSetting("ELKFW_SEED", 1));
  std::mt19937 random(seed);
  const sim::Build build(static_cast<int>(RunSetting("ELKFW_MODEL", 11)));
  TestProgram program(build);
  fs::current_path(home / machineFolder);
  const plat::SettingOverride drive("drive.C", fs::current_path().string());

  Notes notes;
  std::fstream notesFile(home / notesName, std::ios::in | std::ios::out | std::ios::binary);
  notes.Read(notesFile);
  if (notes.time != 0) program.clock.set_wall({notes.time + 60, 0});

  // A write takes between some microseconds and some milliseconds, and its first steps are the quick ones.
  const auto intoWrite =
      static_cast<std::int64_t>(std::pow(10, std::uniform_real_distribution(1.3, 3.0)(random)));
  const int writes = static_cast<int>(1 + random() % (aim == Aim::startWriting ? 8 : 4));
  std::atomic<int> writesToGo = aim == Aim::startWriting ? writes : 0;
  journal::Keep(home / journalName, [&] {
    if (writesToGo > 0 && --writesToGo == 0) KillIn(intoWrite);
  });
  if (aim == Aim::start) KillIn(random() % 1'500'000);
  // As if the whole day were cut at random: the time to the next kill knows nothing of the last.
  const double seconds =
      std::exponential_distribution(1.0 / static_cast<double>(RunSetting("ELKFW_SECONDS", 1)))(random);
  const std::int64_t moment = plat::ticks_ms() + static_cast<std::int64_t>(seconds * 1000);

  WorkingDay day(program, build, seed);
  ASSERT_TRUE(program.Start());
  ASSERT_EQ(program.Page(), "StartupPage");
  ASSERT_EQ(program.Box(), std::nullopt);
  EXPECT_THAT(program.Logged("is not readable"), testing::IsEmpty());
  EXPECT_THAT(program.Logged(".par: refused"), testing::IsEmpty());
  notes.ExpectAllButTheLast();
  fmt::print("{}\n", startedLine);
  std::fflush(stdout);
  if (aim == Aim::none) KillIn(0);

  bool isArmed = aim != Aim::moment && aim != Aim::writing;
  day.onLook = [&] {
    notes.Update();
    notes.Write(notesFile);
    if (isArmed || plat::ticks_ms() < moment) return;
    isArmed = true;
    aim == Aim::moment ? KillIn(random() % 20'000) : writesToGo.store(writes);
  };
  day.AttachPeer();
  if (RunSetting("ELKFW_BROWSES", 0) != 0) day.AttachBrowser();
  day.Begin();
  day.Work(8 * 3'600'000);
}

class Plug {
 public:
  explicit Plug(int model) {
    fs::create_directory(machineFolder);
    folder_.write(notesName, "");
    fs::current_path(machineFolder);
    EXPECT_TRUE(sim::prepare(sim::Build(model)));
    fs::copy(SOURCE_FOLDER "/frameworklib/data/Languages.csv", ".");
    fs::copy(SOURCE_FOLDER "/simulation/admins.dat", ".");
    fs::current_path(folder_.path());
    files_ = journal::ReadDataFiles(machineFolder);
    setenv("ELKFW_MODEL", std::to_string(model).c_str(), 1);
    setenv("TMPDIR", (folder_.path() / "temporary").c_str(), 1);
  }

  /// One life of the program, and the look at its files. `seconds`: the machine's, on average until the kill.
  void Pull(Aim aim, std::uint32_t seed, std::int64_t seconds = 1, bool browses = false) {
    SCOPED_TRACE(fmt::format("aim {}, seed {}", static_cast<int>(aim), seed));
    setenv("ELKFW_AIM", std::to_string(static_cast<int>(aim)).c_str(), 1);
    setenv("ELKFW_SEED", std::to_string(seed).c_str(), 1);
    setenv("ELKFW_SECONDS", std::to_string(seconds).c_str(), 1);
    setenv("ELKFW_BROWSES", browses ? "1" : "0", 1);
    std::error_code ignored;  // the browser of the last life takes a while to notice its end
    fs::remove_all("temporary", ignored);
    fs::create_directory("temporary");
    fs::remove(journalName);

    std::string said;
    const plat::RunResult result = plat::run(
        {plat::program_path(), "--gtest_also_run_disabled_tests", "--gtest_filter=*WorksUntilItIsKilled"},
        {.folder = "", .input = {}, .output = [&](char letter) { said += letter; }});
    const bool hasStarted = said.find(startedLine) != std::string::npos;
    const bool hasFailed = said.find("Failure") != std::string::npos;
    EXPECT_TRUE(said.find(killedLine) != std::string::npos &&
                result.outcome == plat::RunResult::Outcome::killed && !hasFailed &&
                (hasStarted || aim == Aim::start || aim == Aim::startWriting))
        << said;

    const journal::DataFiles after = journal::ReadDataFiles(machineFolder);
    const journal::Verdict verdict = journal::Judge(journalName, std::exchange(files_, after), after);
    EXPECT_THAT(verdict.faults, testing::IsEmpty());
    ++tally[aim == Aim::none ? "last look" : "kills"];
    tally["starts that were checked"] += hasStarted;
    tally["starts with a browser"] += browses && hasStarted;
    tally["changes of data files"] += verdict.changes;
    NoteWork(said);
    if (!verdict.unfinished) return;
    ++tally["kills within a write"];
    ++tally[fmt::format("  of {}, which is {}", *verdict.unfinished, verdict.isNew ? "new" : "old")];
  }

  std::map<std::string, int> tally;

 private:
  /// The day's last line tells when the kill came, and into what.
  void NoteWork(const std::string& said) {
    static const std::regex line(R"((\d+):(\d\d):(\d\d) ([^:\n]+))");
    std::smatch last;
    for (std::sregex_iterator each(said.begin(), said.end(), line), end; each != end; ++each) last = *each;
    if (last.empty()) return;
    tally["minutes of the machine"] += std::stoi(last[1]) * 60 + std::stoi(last[2]);
    ++tally[fmt::format("  after \"{}\"", last.str(4))];
  }

  const TemporaryFolder folder_;
  journal::DataFiles files_;
};

TEST(Kills, LeaveEveryFileOldOrNewAndTheNextStartItsRecords) {
  Plug plug(3);
  plug.Pull(Aim::startWriting, 1);
  plug.Pull(Aim::writing, 2);
  plug.Pull(Aim::none, 3);
}

TEST(Kills, DISABLED_InFull) {
  constexpr Aim aims[] = {Aim::start,   Aim::startWriting, Aim::moment,  Aim::moment,  Aim::moment,
                          Aim::writing, Aim::writing,      Aim::writing, Aim::writing, Aim::writing};
  const int model = static_cast<int>(RunSetting("ELKFW_MODEL", 11));
  const std::int64_t seed = RunSetting("ELKFW_SEED", 1), kills = RunSetting("ELKFW_KILLS", 250);
  const std::int64_t seconds = RunSetting("ELKFW_SECONDS", 180);
  fmt::print("model {}, seed {}\n", model, seed);
  std::mt19937 random(seed);
  Plug plug(model);
  for (int kill = 1; kill <= kills; ++kill) {
    const Aim aim = aims[random() % std::size(aims)];
    plug.Pull(aim, random(), seconds, random() % 2 == 0);
    if (kill % 10 == 0) fmt::print("{} kills, {} within a write\n", kill, plug.tally["kills within a write"]);
    std::fflush(stdout);
  }
  plug.Pull(Aim::none, 0);
  for (const auto& [what, count] : plug.tally) fmt::print("{:6} {}\n", count, what);
}

}  // namespace
