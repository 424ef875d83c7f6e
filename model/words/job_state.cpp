#include "model/words/job_state.h"

constinit plat::Shared<JobStateCode> JobState;
plat::Guarded<PrintJobRecord> CurrentJobRecord;
constinit plat::Shared<std::int32_t> PrintedSwathes, JobSwathes;
constinit plat::Shared<std::int32_t> TestPrintFlags;
JobWords CurrentJob;

void AbortJob() {
  // A mandate that has ended could not take the heads home, so it must not replace one that still holds.
  if (const TWFmandate mandate = TWFmandate::Current(); mandate.Holds()) CurrentJob.abortMandate.set(mandate);
  JobState = JobStateCode::aborting;
}

void NoteFirstErrorOfJob(const JobError& error) {
  if (!JobRuns()) return;
  CurrentJob.firstError.with([&](JobError& first) {
    if (first[0] == 0) first = error;
  });
}
