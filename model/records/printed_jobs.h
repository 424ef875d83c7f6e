#pragma once

#include <string_view>

#include "model/records/print_job_record.h"
#include "model/records/snapshot.h"

// The list of printed jobs ("printjobs6.dat"), with the oldest first. Its last entry may be open, which means
// that it can still change: it belongs to the job in CurrentJobRecord, or to the idle time since the last
// job. An entry that the disk refuses stays in the list, and is written with the next save. Any thread may
// call these functions, but not the automation cycle.

using PrintJobs = Snapshot<PrintJobRecord>;

/// Reads the list. A job that is still in progress in the file was cut off by the end of an earlier run, so
/// it gets the status "error". Afterwards no entry is open.
void LoadPrintJobs();
/// Returns true when `content` is that of an undamaged "printjobs6.dat" with at least one job. A restore
/// leaves the file out when the result is false, so a backup without jobs does not empty the present list.
/// LoadPrintJobs takes an empty list too.
[[nodiscard]] bool IsJobsFile(std::string_view content);
/// Returns the list as it is now, and waits for no file. `validOnly` leaves out the entries without a start
/// time, and those whose name begins with '#', such as idle times.
[[nodiscard]] PrintJobs GetPrintJobs(bool validOnly = false);

/// Begins the entry of a new job: makes `record` the CurrentJobRecord, and adds it to the list as a job in
/// progress. A record without a start time gets the present time. All events from now on count for this job.
void OpenJobRecord(PrintJobRecord record);
/// Begins an entry "#IDLE#" for the time between two jobs, unless an entry is open already. The entry stays
/// open until the next job begins, and all events until then count for it.
void OpenIdleRecord();
/// Brings the open entry, if there is one, up to date in the list and the file.
void SaveJobRecord();
/// Ends the entry of the current job with this status and the present time, and saves it for the last time.
void CloseJobRecord(PrintJobRecord::Status status);

/// Counts an event for the open entry, which is that of the present job or idle time. `index` is the index of
/// the event's record in the event log. The functions of events.h call this function for each event that they
/// have written. The file gets the new count when the list is saved next.
void CountJobEvent(int index);
