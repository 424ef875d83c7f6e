#pragma once

// Print-job control: the one thread that takes a job through its states. Any thread but the automation cycle.

/// Takes kind and interval of the automatic cleaning over from their parameters, also for a job that runs.
void PRINT_ComputeAutoCleaningInterval();
