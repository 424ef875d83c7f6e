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

/// The files whose content shows whether they are damaged, or another program's.
constexpr struct {
  const char* name;
  bool (*isSound)(std::string_view content);
} recordFiles[] = {
    {"info.dat", IsInfoFile},         {"counters2.dat", IsCountersFile}, {"heads.dat", IsHeadsFile},
    {"headtemp.dat", IsHeadTempFile}, {"printjobs6.dat", IsJobsFile},
};

}  // namespace

void LoadMachineData() {
  CountersAreLoaded() ? ReloadCounters() : LoadCounters();
  LoadInks();
  LoadPrintJobs();
  LoadHeads();
  TheEventList.Load();
  LoadClimateLog();
  MEDIA_ScanProfiles(true);
  MEDIA_LoadProfile(MEDIA_CurrentName());
  MEDIA_ApplyHeadGapOffset();
}

bool IsDamagedDataFile(std::string_view name, std::string_view content) {
  return std::ranges::any_of(recordFiles, [&](const auto& file) {
    return plat::equal_ignoring_case(name, file.name) && !file.isSound(content);
  });
}
