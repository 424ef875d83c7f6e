#include "model/machine_data.h"

#include "model/inks.h"
#include "model/media_profile.h"
#include "model/records/climate_log.h"
#include "model/records/counters.h"
#include "model/records/event_list.h"
#include "model/records/head_history.h"
#include "model/records/printed_jobs.h"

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
