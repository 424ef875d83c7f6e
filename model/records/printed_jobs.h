#pragma once

#include <string_view>

#include "model/records/print_job_record.h"
#include "model/records/snapshot.h"

// The list of printed jobs ("printjobs6.dat"), oldest first. Its last entry may be open: that of the job in
// CurrentJobRecord, or one for idle time. Any thread but the automation cycle. What the disk refuses stays in
// the list and is written with the next save.

using PrintJobs = Snapshot<PrintJobRecord>;

/// A job that is found in progress was cut off: it becomes an error. No entry is open afterwards.
void LoadPrintJobs();
/// True for a list of jobs with at least one entry. LoadPrintJobs takes an empty list too.
[[nodiscard]] bool IsJobsFile(std::string_view content);
/// Waits for no file. `validOnly`: those with a start time whose name does not begin with '#'.
[[nodiscard]] PrintJobs GetPrintJobs(bool validOnly = false);

/// Makes the record the CurrentJobRecord and adds it to the list, in progress. Without a start time it gets
/// the present. The events that follow are the job's.
void OpenJobRecord(PrintJobRecord record);
/// Adds "#IDLE#", unless an entry is open. It lasts, and takes the events, until the next job.
void OpenIdleRecord();
/// Brings the open entry, if there is one, up to date in list and file.
void SaveJobRecord();
/// Gives the job its status and the present as its end, and saves it for the last time.
void CloseJobRecord(PrintJobRecord::Status status);

/// For AppendEvent: the log's record of that index belongs to the open entry.
void CountJobEvent(int index);
