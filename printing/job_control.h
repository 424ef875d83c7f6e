#pragma once

#include <memory>

#include "platform/threads/shared.h"

struct PrintOrder;
class SwatheFeed;

// Print-job control: the one thread that takes a job through its states. Any thread but the automation cycle.

/// Starts job control's thread. To be called once in a run, when the parameters exist.
void PRINT_StartJobControl();
/// For the program's end: aborts the job and waits for it. No job starts afterwards.
void PRINT_StopJobControl();

/// The only way to start a job. When it returns, JobState is `starting`, and the caller hands the job's
/// swathes to the feed. Null while another job runs. A job that the machine is not ready for ends at once,
/// with error 210.
[[nodiscard]] std::shared_ptr<SwatheFeed> PRINT_StartJob(const PrintOrder& order);

/// Takes kind and interval of the automatic cleaning over from their parameters, also for a job that runs.
void PRINT_ComputeAutoCleaningInterval();

/// The washer's blade is cleaned after the next swathe.
extern plat::Shared<bool> BladeCleaningRequest;
