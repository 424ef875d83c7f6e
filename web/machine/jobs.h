#pragma once

#include <cstdint>
#include <vector>

#include "frameworklib/http/resource.h"
#include "model/records/event_records.h"

struct PrintJobRecord;

// These resources tell other programs and our own web pages how the machine is doing, and what the records of
// its print jobs hold. A job's number is its place in the list of printed jobs, counted from 0.

/// Reads the events of a print job from the event log. The object keeps the events that it has read last. So
/// when a client asks for the same job again and again, no file is opened.
class JobEvents {
 public:
  /// Returns the events of the job that the log still holds. The next call changes the returned list.
  [[nodiscard]] const std::vector<EventLogRecord>& Of(const PrintJobRecord& job);

 private:
  std::int64_t jobStart_ = 0;  ///< start time of the job whose events were read last
  std::int64_t first_ = 0;     ///< place of the first event in `events_` within the log
  std::vector<EventLogRecord> events_;
};

/// The base of the resources that tell other programs everything that is recorded of a job.
class TWFjobResource : public TWFhttpview {
 protected:
  /// Writes the record of a job. `endTime` is what the reply gives as the end of the job, in seconds since
  /// 1970. With 0 the reply names no end.
  void WriteJobInfo(const PrintJobRecord& job, std::int64_t endTime);

 private:
  void WriteInkUsage(const PrintJobRecord& job);
  void WriteEvents(const PrintJobRecord& job);

  JobEvents events_;
};

/// The status of the machine as text. While the machine is ready, the reply also has the record of the job
/// that is being printed or was printed last.
class TWF_HTTP_XJ_Status : public TWFjobResource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The record of one job. Its number stands in the path, as in "/xml/jobid-7", or in the argument "id". The
/// reply is empty when no job has that number.
class TWF_HTTP_XJ_JobDetails : public TWFjobResource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// A list of jobs. Without the argument "from_id" these are the newest jobs, newest first, and "last" is how
/// many the client wants. With "from_id" these are the jobs with the numbers from "from_id" to "last" - 1,
/// oldest first.
class TWF_HTTP_XJ_JobList : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// A job as texts for our own web pages. The argument "id" is the number of the job. Without this argument,
/// or when no job has that number, the reply is about the job that is being printed or was printed last. The
/// reply also tells which commands the machine would take now.
class TWF_HTTP_JSON_PrintJob_Details : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  /// Writes how much of the job is printed, in percent. While the job is in progress, a client with at least
  /// the access level of a TW-Administrator also learns how much of the job was sent to the heads.
  void WriteProgress(const PrintJobRecord& job, int accessLevel);
  void WriteTimes(const PrintJobRecord& job);
  void WriteSettings(const PrintJobRecord& job);
  void WriteInks(const PrintJobRecord& job);
  void WriteEvents(const PrintJobRecord& job);

  JobEvents events_;
};
