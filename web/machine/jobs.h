#pragma once

#include <cstdint>
#include <vector>

#include "frameworklib/http/resource.h"
#include "model/records/event_records.h"

struct PrintJobRecord;

// The machine's status and its jobs' records, for other programs and for our own pages. A job's number is its
// place in the list of printed jobs, from 0.

/// Reads the events of a job from the log. It keeps those of the last job, so that polling a job opens no
/// file.
class JobEvents {
 public:
  /// The job's events that the log still holds. Valid until the next call.
  [[nodiscard]] const std::vector<EventLogRecord>& Of(const PrintJobRecord& job);

 private:
  std::int64_t jobStart_ = 0;  ///< the job's startTime
  std::int64_t first_ = 0;     ///< in the log
  std::vector<EventLogRecord> events_;
};

/// The base of the resources that give other programs a job's whole record.
class TWFjobResource : public TWFhttpview {
 protected:
  /// `endTime`: 0 when the job has none.
  void WriteJobInfo(const PrintJobRecord& job, std::int64_t endTime);

 private:
  void WriteInkUsage(const PrintJobRecord& job);
  void WriteEvents(const PrintJobRecord& job);

  JobEvents events_;
};

/// The status text, and the job that is being printed or was printed last.
class TWF_HTTP_XJ_Status : public TWFjobResource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// "/xml/jobid-7" or "/xml/jobid?id=7". Empty for a number that no job has.
class TWF_HTTP_XJ_JobDetails : public TWFjobResource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The newest "last" jobs, newest first; with "from_id" the jobs from that number up to "last" - 1.
class TWF_HTTP_XJ_JobList : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The job "id", else the present one, as texts for a page; and which commands the machine would take.
class TWF_HTTP_JSON_PrintJob_Details : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  void WriteProgress(const PrintJobRecord& job, int accessLevel);
  void WriteTimes(const PrintJobRecord& job);
  void WriteSettings(const PrintJobRecord& job);
  void WriteInks(const PrintJobRecord& job);
  void WriteEvents(const PrintJobRecord& job);

  JobEvents events_;
};
