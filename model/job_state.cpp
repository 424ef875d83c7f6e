#include "model/job_state.h"

constinit plat::Shared<JobStateCode> JobState;
plat::Guarded<PrintJobRecord> CurrentJobRecord;
constinit plat::Shared<std::int32_t> PrintedSwathes, JobSwathes;
constinit plat::Shared<std::int32_t> TestPrintFlags;
constinit JobWords CurrentJob;

void NoteFirstErrorOfJob(const std::array<std::int32_t, 3>& error) {
  if (!JobRuns()) return;
  CurrentJobRecord.with([&](PrintJobRecord& job) {
    // Until a job has opened its own, the record is that of the last.
    if (job.status == PrintJobRecord::Status::inProgress && job.error[0] == 0) job.error = error;
  });
}
