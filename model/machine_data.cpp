#include "model/machine_data.h"

#include "model/climate_log.h"
#include "model/counters.h"
#include "model/event_list.h"
#include "model/head_history.h"
#include "model/inks.h"
#include "model/media_profile.h"
#include "model/printed_jobs.h"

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
