#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "frameworklib/core/mandate.h"
#include "model/records/print_job_record.h"
#include "model/words/machine_state.h"
#include "platform/threads/shared.h"

// What drivers, machine control and pages know of the print job. Any thread.

/// The state of the print job. Logs and browsers show these numbers.
enum class JobStateCode : std::int32_t {
  idle = 0,  ///< there is no job
  starting = 1,
  receiving = 2,           ///< the job waits for its first swathe; a test of the heads' connection stays here
  awaitingRemoteMode = 3,  ///< the job waits until somebody presses "play"
  heating = 4,             ///< the job waits until the heads are warm
  printing = 5,
  aborting = 6,  ///< somebody has called AbortJob, and the job is about to end
};
extern plat::Shared<JobStateCode> JobState;

/// Returns true in every state but idle.
[[nodiscard]] inline bool JobRuns() {
  return JobState != JobStateCode::idle;
}
[[nodiscard]] inline bool JobIsPrinting() {
  return JobState == JobStateCode::printing;
}

/// Returns true unless somebody has asked for the job's end. Also returns true when there is no job.
[[nodiscard]] inline bool JobIsWanted() {
  return JobState != JobStateCode::aborting;
}

/// The record of the present job, or of the last one while no job runs. To copy the record takes memory, so
/// the automation cycle looks at it through `with` instead.
extern plat::Guarded<PrintJobRecord> CurrentJobRecord;

/// The code of an error and its two sub-codes. The code 0 stands for no error.
using JobError = std::array<std::int32_t, 3>;
/// Keeps `error` as the first error of the job (CurrentJob.firstError). Does nothing when no job runs, or
/// when the job has had an error already.
void NoteFirstErrorOfJob(const JobError& error);

/// How many swathes of the job are printed, and how many the job has.
extern plat::Shared<std::int32_t> PrintedSwathes, JobSwathes;
/// 1 while a job runs that the program itself has made: a test print, or a test of the heads' connection. 0
/// while a job runs that another computer has sent, and while there is no job.
extern plat::Shared<std::int32_t> TestPrintFlags;

/// What job control and machine control tell each other.
struct JobWords {
  /// True while the job holds the machine. Then carriage, heads, belt and rolls move only for the job. Only
  /// the job's thread writes this word.
  plat::Shared<bool> isAtWork;
  /// The job's first advance, in encoder counts of the belt. The VXK family's own unwinder takes its first
  /// speed from this length.
  plat::Shared<std::int32_t> firstAdvance;
  plat::Shared<bool> testDrawRunning;      ///< a test print is under way
  plat::Shared<bool> slowFeed;             ///< the job feeds the media slowly, after its last swathe
  plat::Shared<bool> mediaPresentAtStart;  ///< there was media on the belt when the job began
  plat::Guarded<JobError> firstError;      ///< kept here, as it may come before the job has a record
  /// The mandate of whoever has aborted the job. With it the heads go home when a stop has ended the job's
  /// own mandate.
  plat::Guarded<std::optional<TWFmandate>> abortMandate;
};
extern JobWords CurrentJob;

/// Makes job control end the job. Afterwards the heads go home with the job's mandate. If a stop has ended
/// that mandate, they go home with the caller's. When no job runs, JobState only becomes `aborting` for a
/// moment.
void AbortJob();

/// Returns true when keys and buttons may feed the media: no job holds the machine, and nobody wants a job to
/// hold it.
[[nodiscard]] inline bool OperatorMayFeed() {
  return !CurrentJob.isAtWork && !RemoteMode;
}
