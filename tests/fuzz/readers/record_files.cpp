// The machine's files of records: each is loaded, read as the pages do, and then added to. The input's first
// byte chooses the file; with its highest bit each record gets the mark without which the file is put aside.
#include <filesystem>
#include <tuple>

#include "frameworklib/core/app.h"
#include "fuzz/fuzz_target.h"
#include "model/machine_info.h"
#include "model/parameters.h"
#include "model/records/climate_log.h"
#include "model/records/counters.h"
#include "model/records/events.h"
#include "model/records/head_history.h"
#include "model/records/printed_jobs.h"
#include "model/records/record_fields.h"
#include "platform/clock.h"

namespace {

namespace fs = std::filesystem;

// Puts the input in place of one of the machine's record files and runs the function that the
// table pairs with it. Seeds runs the same functions to produce the files in the first place. The
// low seven bits, modulo the table's size, choose the entry: 0x83 means heads.dat with marks, and
// 11 wraps round to the first entry.
constexpr std::uint8_t marked = 0x80;
// One place of 40 bytes for each minute of 31 days, which makes 44640 places.
constexpr std::size_t ringSize = 31 * 1440 * 40;
/// The minute that has the first place in the ring of head temperatures.
constexpr std::int64_t ringStart = 635 * 31 * 86400;

void UseCounters() {
  // The process loads the counters once; for later inputs they are already there and have to be
  // read again.
  CountersAreLoaded() ? ReloadCounters() : LoadCounters();
  MarkLoadedInks();
  CountInkCleaning(0, 1);
  CountInkPrinted(0, 2.5);
  for (const InkUsageEntry& ink : GetInkUsage()) std::ignore = ink.InkToClean();
  SaveCounters();
}

void UseInfo() {
  LoadInfo();
  SaveInfo();
}

void UseJobs() {
  LoadPrintJobs();
  PrintJobRecord job;
  job.name = "Roses";
  job.inkCount = 1;
  job.inks[0].waveform = "Reactive";
  OpenJobRecord(job);
  CountJobEvent(3);
  CloseJobRecord(PrintJobRecord::Status::completed);
}

void UseHeads() {
  LoadHeads();
  const auto history = GetHeadHistory();
  for (const HeadHistoryRecord* head : history->Replaced(4, 2)) std::ignore = head->InkName();
  if (const HeadHistoryRecord* head = history->At(0, 0)) std::ignore = head->InkColourCode();
  EnterHeads(std::array{FoundHead{0, 0, 123'456}, FoundHead{1, 0, 0}});
}

void UseEvents() {
  const EventLog log = ReadEventLog();
  // The elements are fetched for the work this causes, and their values are dropped.
  for (std::size_t i = 0; i < log.size(); ++i) std::ignore = log[i];
  EventList::LogEvent(eventPause, "Pause", "Lunch");
}

void UseReasons() {
  TheEventList.Load();
  SaveEventList();
}

void UseClimate() {
  LoadClimateLog();
  AppendEnvLog(plat::now().seconds, 21, 45);
}

void UseHeadTemperatures() {
  // A short input is padded with zeros to a full ring and a longer one is cut. The test for
  // existence is needed because resize_file throws if there is no file, as when the seeds are
  // made.
  if (fs::exists(headTempFile)) fs::resize_file(headTempFile, ringSize);
  LoadClimateLog();
  std::ignore = ReadHeadTemp(0);
  AppendHeadTemp();
}

void UseAccounts() {
  TheApp->LoadAccounts("admins.dat", "users.dat");
  std::string name;
  for (const int list : {TWFaccounts::users, TWFaccounts::admins}) {
    int level = 0;
    for (int i = 0; TheApp->GetAccount(list, i, name, &level); ++i) std::ignore = TheApp->AccountExists(name);
  }
  // Both lists share the variable, so the login is tried with whatever name GetAccount left in it
  // last.
  std::ignore = TheApp->CheckLogin(name, "secret", true);
  std::ignore = TheApp->CheckAccountsFile("admins.dat");
}

struct File {
  const char* name;
  void (*use)();
  // The distance between the ends of two marks. With 0 the file gets no marks, even if the input
  // asks for them.
  std::size_t markEvery = 0;  ///< bytes
};
// The position in this table is part of the input format, so a new order would give stored inputs
// another meaning.
constexpr File files[] = {
    {"counters2.dat", UseCounters, 96},
    {"info.dat", UseInfo},
    {"printjobs6.dat", UseJobs, PrintJobRecord::storedSize},
    {"heads.dat", UseHeads, 496},
    {"events.log", UseEvents},
    {"events2.dat", UseReasons},
    {"events.dat", UseReasons},
    {envLogFile, UseClimate},
    {headTempFile, UseHeadTemperatures, 40},
    {"users.dat", UseAccounts},
    {"admins.dat", UseAccounts},
};

class RecordFiles : public FuzzTarget {
 public:
  RecordFiles() {
    Parm("InkSet.Color%d.InkWaveform", 0).SetFromText("Reactive");
    Parm("InkSet.Color%d.ColorIndex", 0).SetInt(1);
  }

 private:
  std::vector<std::string> Seeds() override {
    app_.AddAccount(TWFaccounts::users, "anna", "secret", "secret", levelUser);
    app_.AddAccount(TWFaccounts::admins, "root", "secret", "secret", levelDeveloper);
    MachineIdentity.set({"M-1", 1'600'000'000, "4711"});
    folder.write("events.dat", "\x09\x01Lunch");
    std::vector<std::string> seeds;
    for (const File& file : files) {
      file.use();
      // The number of seeds so far equals the file's index, so the third file gets 0x82.
      seeds.push_back(static_cast<char>(marked + seeds.size()) + folder.read(file.name).substr(0, 2048));
    }
    return seeds;
  }

  bool Read(std::string_view bytes) override {
    const std::uint8_t choice = TakeByte(bytes);
    const File& file = files[(choice & ~marked) % std::size(files)];
    std::string content(bytes);
    // A mark takes the last bytes of each whole record and leaves the size unchanged. With records
    // of 96 bytes, an input of 200 bytes is marked up to 96 and 192, and the last 8 bytes stay as
    // they are.
    for (std::size_t end = file.markEvery; choice & marked && end != 0 && end <= content.size();
         end += file.markEvery) {
      content.replace(end - recordMark.size(), recordMark.size(), recordMark);
    }
    // Files left by the last input would otherwise be loaded together with this one.
    for (const File& other : files) fs::remove(other.name);
    folder.write(file.name, content);
    file.use();
    // Removal succeeds only if the file was put aside under this name, so it both cleans up and
    // tells that the input was rejected.
    return !fs::remove(std::string(file.name) + ".old");
  }

  // At this time the next head temperature goes to the start of the ring, within the 2048 bytes
  // that a seed keeps.
  const plat::TestClock clock_{{ringStart, 0}};
  TWFapp app_;
  const ParameterCatalogue parameters_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<RecordFiles>();
}
