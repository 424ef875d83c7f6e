#include "model/machine_data.h"

#include <algorithm>

#include "model/inks.h"
#include "model/machine_info.h"
#include "model/media_profile.h"
#include "model/records/climate_log.h"
#include "model/records/counters.h"
#include "model/records/event_list.h"
#include "model/records/head_history.h"
#include "model/records/printed_jobs.h"
#include "platform/text.h"

namespace {

/// The files whose content shows whether they are damaged or belong to another program. `isSound` returns
/// true for a file that is neither.
constexpr struct {
  const char* name;
  bool (*isSound)(std::string_view content);
} recordFiles[] = {
    {"info.dat", IsInfoFile},         {"counters2.dat", IsCountersFile}, {"heads.dat", IsHeadsFile},
    {"headtemp.dat", IsHeadTempFile}, {"printjobs6.dat", IsJobsFile},
};

}  // namespace

void LoadMachineData() {
  // ReloadCounters and LoadCounters both read the counters and the machine's identity. LoadCounters also
  // counts a start of the machine. So LoadCounters is called only at boot, and not after a restore.
  CountersAreLoaded() ? ReloadCounters() : LoadCounters();
  LoadInks();  // marks the loaded inks in the table of ink usage, which has come with the counters
  LoadPrintJobs();
  LoadHeads();
  TheEventList.Load();
  LoadClimateLog();
  // A profile's file without a CRC counts as damaged. So files of the older format, which have none, get
  // their CRC here (`upgrade`) before a profile is loaded.
  MEDIA_ScanProfiles(/*upgrade=*/true);
  MEDIA_LoadProfile(MEDIA_CurrentName());
  MEDIA_ApplyHeadGapOffset();  // the parameter with this offset was loaded anew
}

bool IsDamagedDataFile(std::string_view name, std::string_view content) {
  return std::ranges::any_of(recordFiles, [&](const auto& file) {
    return plat::equal_ignoring_case(name, file.name) && !file.isSound(content);
  });
}
