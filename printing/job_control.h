#pragma once

#include <memory>

#include "platform/threads/shared.h"

struct PrintOrder;
class SwatheFeed;

// Job control has one thread, which carries out one print job at a time. These functions may be called by any
// thread but the automation cycle.

/// Starts job control's thread. To be called once at the program's start, after the parameters are loaded.
void PRINT_StartJobControl();
/// Aborts the job that runs, and waits until it has ended. No job can start afterwards. To be called at the
/// program's end.
void PRINT_StopJobControl();

/// Starts a job, and returns at once. The caller then has to call SendSwathe of the returned feed until
/// that returns false. Returns null while another job runs, and while job control itself does not run. If the
/// machine is not ready for the job, the job still starts, but ends at once with error 210.
[[nodiscard]] std::shared_ptr<SwatheFeed> PRINT_StartJob(const PrintOrder& order);

/// Reads from the parameters how the heads are cleaned during jobs, and after how many metres. A job that
/// runs follows the new values too.
void PRINT_ComputeAutoCleaningInterval();

/// Set by the operator's button to have the blade of the belt's washer cleaned. The print job does so
/// between its next two swathes, and clears this flag.
extern plat::Shared<bool> BladeCleaningRequest;
