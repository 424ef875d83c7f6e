#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "frameworklib/core/mandate.h"
#include "model/records/print_job_record.h"
#include "model/words/machine_state.h"
#include "platform/threads/shared.h"

// What drivers, machine control and pages know of the print job. Any thread.

/// The numbers are those that logs and browsers show.
enum class JobStateCode : std::int32_t {
  idle = 0,
  starting = 1,
  receiving = 2,
  awaitingRemoteMode = 3,  ///< shown as printing
  heating = 4,             ///< the heads
  printing = 5,
  aborting = 6,  ///< by AbortJob
};
extern plat::Shared<JobStateCode> JobState;

/// True in every state but idle.
[[nodiscard]] inline bool JobRuns() {
  return JobState != JobStateCode::idle;
}
[[nodiscard]] inline bool JobIsPrinting() {
  return JobState == JobStateCode::printing;
}

/// Nobody has asked for the job's end.
[[nodiscard]] inline bool JobIsWanted() {
  return JobState != JobStateCode::aborting;
}

/// Of the job that runs, else of the last. A copy allocates: the automation cycle looks at it through `with`.
extern plat::Guarded<PrintJobRecord> CurrentJobRecord;

/// Code and two sub-codes; code 0 is none.
using JobError = std::array<std::int32_t, 3>;
/// Makes it CurrentJob.firstError, if a job runs and has had none.
void NoteFirstErrorOfJob(const JobError& error);

extern plat::Shared<std::int32_t> PrintedSwathes, JobSwathes;
/// 0 for a job of the RIP; not 0 for a test print, which the machine draws itself.
extern plat::Shared<std::int32_t> TestPrintFlags;

/// What job control and machine control tell each other.
struct JobWords {
  /// The job holds the machine, and alone moves carriage, heads, belt and rolls for itself. Only its thread
  /// writes it.
  plat::Shared<bool> isAtWork;
  plat::Shared<std::int32_t> firstAdvance;  ///< counts of the belt
  plat::Shared<bool> testDrawRunning;
  plat::Shared<bool> slowFeed;  ///< the media is being fed slowly
  plat::Shared<bool> mediaPresentAtStart;
  plat::Guarded<JobError> firstError;                     ///< it may come before the job has a record
  plat::Guarded<std::optional<TWFmandate>> abortMandate;  ///< of whoever has ended the job
};
extern JobWords CurrentJob;

/// Makes job control end the job. Its heads go home with the caller's mandate where a stop has ended the
/// job's.
void AbortJob();

/// True when keys and buttons may feed the media: no job holds the machine, and nobody wants one to.
[[nodiscard]] inline bool OperatorMayFeed() {
  return !CurrentJob.isAtWork && !RemoteMode;
}
