#include "web/machine/jobs.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <span>
#include <vector>

#include "frameworklib/core/utilities.h"
#include "frameworklib/http/text.h"
#include "model/inks.h"
#include "model/parameters.h"
#include "model/records/events.h"
#include "model/records/printed_jobs.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"
#include "printing/print_modes.h"
#include "printing/status_text.h"
#include "web/machine/ink_colours.h"
#include "web/machine/ink_figures.h"
#include "web/machine/job_texts.h"

namespace {

using Status = PrintJobRecord::Status;

/// Returns the distance between heads and media as the panel shows it, in mm. The record has it in tenths of
/// a millimetre, and without the offset that the parameter adds.
double HeadGapOf(const PrintJobRecord& job) {
  return job.headGap / 10.0 + Parm("Motion.CarriageHeight.OffsetMM").GetDouble();
}

/// Returns true when the record tells how many rows of heads have printed the job, and the machine has more
/// than one row.
bool TellsActiveRows(const PrintJobRecord& job) {
  return job.activeRows != 0 && HeadRowCount > 1;
}

/// Returns the fire density in percent. This is one of the settings with which the heads were fired. The
/// record has a code for it: 0 is 100 %, and each step more is 25 % less.
int FireDensityOf(const PrintJobRecord& job) {
  return std::max(0, 100 - 25 * job.fireDensity);
}

/// Writes the text unless it is empty.
void WriteIfAny(TWFhttpresource& reply, std::string_view name, const std::string& text) {
  if (!text.empty()) reply.WriteText(name, text);
}

void WriteStatus(TWFhttpresource& reply, const PrintJobRecord& job) {
  reply.WriteInt("Status", static_cast<int>(job.status));
  if (job.status == Status::error) reply.WriteText("Error", JobErrorText(job));
}

/// Returns the word by which the scripts of our pages enable or disable a button.
const char* EnabledIf(bool isEnabled) {
  return isEnabled ? "enabled" : "disabled";
}

}  // namespace

const std::vector<EventLogRecord>& JobEvents::Of(const PrintJobRecord& job) {
  // `firstEvent` is the index of the log's record before the first event of the job.
  const std::int64_t first = std::int64_t{job.firstEvent} + 1;
  // The events that were read last are returned again if they are still those of this job. For this their
  // place in the log and their number have to agree. The start time has to agree as well, because after a
  // restore another job can have its events in the same place.
  if (job.startTime == jobStart_ && first == first_ && events_.size() == job.eventCount) return events_;

  const EventLog log = ReadEventLog();
  const std::int64_t end = std::min<std::int64_t>(first + job.eventCount, log.size());
  jobStart_ = job.startTime;
  // The record of the job comes from a file, which could name a place before the beginning of the log.
  first_ = std::max<std::int64_t>(first, 0);
  events_.clear();
  for (std::int64_t i = first_; i < end; ++i) events_.push_back(log[i]);
  return events_;
}

// The functions that follow write the records of jobs for other programs.

void TWFjobResource::WriteJobInfo(const PrintJobRecord& job, std::int64_t endTime) {
  BeginObject("TWjobinfo");
  // Clients have to decode the name and the UUID, because these two texts are URL-encoded.
  WriteText("Name", HTTP_UrlEncode(job.name));
  WriteIfAny(*this, "UUID", HTTP_UrlEncode(job.uuid));
  WriteStatus(*this, job);
  WriteIfAny(*this, "User", job.user);
  WriteText("PrintMode", PRINT_GetModeName(job.printMode));
  WriteText("Direction", JobDirectionText(job.direction));
  if (TellsActiveRows(job)) WriteInt("ActiveRows", job.activeRows);
  WriteIfAny(*this, "Order", job.orderNumber);
  WriteIfAny(*this, "Media", job.mediaName);
  WriteDouble("HeadGap", HeadGapOf(job));
  WriteInt("Width", job.printWidth);
  if (job.hasFireSettings) {
    WriteInt("FireDensity", FireDensityOf(job));
    WriteInt("FireCount", job.fireCount);
    WriteInt("FireDistance", job.fireDistance);
    WriteInt("FirePulses", job.firePulses);
    WriteInt("ShadedSize", job.shadedSize);
  }
  WriteInt("RequestedLength", job.requestedLength);
  WriteInt("StartTime", job.startTime);
  if (endTime != 0) WriteInt("EndTime", endTime);
  WriteInt("PrintedLength", job.printedLength);
  WriteInt("MediaCounterAtStart", job.mediaCounterAtStart);
  WriteInt("MediaCounterAtEnd", job.mediaCounterAtEnd);
  WriteInt("FoldDetected", job.foldDetections);
  if (job.pauseCount != 0) {
    WriteInt("PauseCounter", job.pauseCount);
    WriteInt("PauseTime", job.pauseTime);
  }
  WriteInkUsage(job);
  if (job.eventCount != 0) WriteEvents(job);
  EndNode();
}

/// Writes what the job has used of each ink whose channel is in use today. The reply to "/json/job?id=NUMBER"
/// has the inks of all channels that the machine had when the job began.
void TWFjobResource::WriteInkUsage(const PrintJobRecord& job) {
  BeginArray("TWinkusage");
  for (int channel = 0; channel < inkChannelLimit; ++channel) {
    if (!InkChannelInUse(channel)) continue;
    const PrintJobRecord::Ink& ink = job.inks[channel];
    BeginObject("Ink");
    WriteText("Color", InkColourName(ink.colour));
    WriteText("Type", ink.waveform);
    WriteIfAny(*this, "PartNumber", ink.partNumber);
    InkFigures(ink).Write(*this);
    EndNode();
  }
  EndNode();
}

void TWFjobResource::WriteEvents(const PrintJobRecord& job) {
  BeginArray("TWevents");
  for (const EventLogRecord& event : events_.Of(job)) {
    BeginObject("Event");
    WriteInt("Time", event.time);
    WriteInt("Code", event.code);
    WriteText("Description", event.description);
    WriteIfAny(*this, "Notes", event.notes);
    if (event.duration != 0) WriteInt("Duration", event.duration);
    if (event.position != 0) WriteDouble("Meters", event.position);
    EndNode();
  }
  EndNode();
}

TWFhttpResult TWF_HTTP_XJ_Status::Handle(const TWFhttpRequest& request) {
  const std::int64_t now = plat::now().seconds;
  const PrintJobRecord job = CurrentJobRecord.get();
  SetContentTypeByPath(request);
  BeginObject("TWstatus");
  WriteText("StatusString", PRINT_GetStatusText());
  WriteUInt("CurrentTime", now);
  // Until the first job since the program's start, the record has the start time 0. The reply gives the
  // present time as the end of the job, even when the job is over. Clients get the real end of a job from
  // "/json/jobid".
  if (MachineState == MachineStateCode::ready && job.startTime != 0) WriteJobInfo(job, now);
  EndNode();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_XJ_JobDetails::Handle(const TWFhttpRequest& request) {
  const std::string& path = request.path;
  int number = request.GetInt("id", 0);
  // The number of the job stands in the path, as in "/xml/jobid-7", or else in the argument "id". When no
  // number follows the dash, `number` stays -1, which is the number of no job.
  if (const std::size_t dash = path.find('-'); dash != path.npos) {
    number = -1;
    std::from_chars(path.data() + dash + 1, path.data() + path.size(), number);
  }
  const PrintJobs jobs = GetPrintJobs();
  SetContentTypeByPath(request);
  if (number >= 0 && number < std::ssize(jobs)) WriteJobInfo(jobs[number], jobs[number].endTime);
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_XJ_JobList::Handle(const TWFhttpRequest& request) {
  const PrintJobs jobs = GetPrintJobs();
  const int count = static_cast<int>(jobs.size()), last = std::clamp(request.GetInt("last", count), 0, count);
  const int from = request.GetInt("from_id", -1);
  SetContentTypeByPath(request);
  BeginArray("TWjoblist");
  // With "from_id" the list has the jobs with the numbers from "from_id" to "last" - 1. Without "from_id" the
  // list begins with the newest job, and "last" is how many jobs the client wants.
  for (int i = std::max(from, 0); i < last; ++i) {
    const int number = from == -1 ? count - 1 - i : i;
    const PrintJobRecord& job = jobs[number];
    BeginObject("Job");
    WriteInt("Id", number);
    // In JSON the times of this list are texts, while those of WriteJobInfo are numbers. Both forms are part
    // of the interface for other programs.
    WriteText("StartTime", std::to_string(job.startTime));
    WriteIfAny(*this, "Name", HTTP_UrlEncode(job.name));
    WriteDouble("Length", PrintedMetres(job));
    if (job.endTime != 0) WriteText("EndTime", std::to_string(job.endTime));
    WriteStatus(*this, job);
    EndNode();
  }
  EndNode();
  return TWFhttpResult::done;
}

// The functions below write the texts about a job for our own web pages.

TWFhttpResult TWF_HTTP_JSON_PrintJob_Details::Handle(const TWFhttpRequest& request) {
  const PrintJobs jobs = GetPrintJobs();
  const int number = request.GetInt("id", -1);
  // When the client names no job of the list, it gets the job that is being printed or was printed last.
  // Until the first job since the program's start, that record has the start time 0.
  const PrintJobRecord job = number >= 0 && number < std::ssize(jobs) ? jobs[number] : CurrentJobRecord.get();

  SetContentType("application/json");
  BeginObject("Job");
  WriteText("machine_status", PRINT_GetStatusText());
  WriteInt("jobs_count", std::ssize(jobs));
  // An idle entry of the list stands for the time between two jobs.
  WriteText("idle_entry", IsIdleEntry(job) ? "true" : "false");
  // These three values tell the scripts of our pages whether to offer the buttons that switch the printer
  // off, abort the job and pause it.
  WriteText("power_off", Parm("Devices.Enable.PowerControl").IsOn() ? EnabledIf(PowerOffAllowed) : "hidden");
  WriteText("abort_job", EnabledIf(JobRuns()));
  WriteText("pause_job", EnabledIf(JobRuns()));
  if (job.startTime != 0) {
    WriteProgress(job, request.accessLevel);
    WriteText("job_name", job.name);
    WriteIfAny(*this, "order_number", job.orderNumber);
    WriteIfAny(*this, "user_name", job.user);
    WriteTimes(job);
    WriteText("job_status", job.status == Status::error ? "Terminated with error code " + JobErrorText(job)
                                                        : std::string(JobStatusText(job.status)));
    WriteSettings(job);
    if (!IsIdleEntry(job)) {
      WriteInt("fold_detected", job.foldDetections);
      if (job.pauseCount != 0)
        WriteText("pause_counter", fmt::format("{} ({})", job.pauseCount, JobDurationText(job.pauseTime)));
    }
    WriteInks(job);
    if (job.eventCount != 0) WriteEvents(job);
  }
  EndNode();
  return TWFhttpResult::done;
}

void TWF_HTTP_JSON_PrintJob_Details::WriteProgress(const PrintJobRecord& job, int accessLevel) {
  // `swathes` is 0 for a job that is over, and then its progress is 0 as well.
  const std::int64_t swathes = job.status == Status::inProgress ? JobSwathes.load() : 0;
  WriteInt("job_progress", swathes != 0 ? std::int64_t{PrintedSwathes} * 100 / swathes : 0);
  // PRINT_GetProgress returns how much of the job was sent to the heads so far, in percent.
  if (swathes != 0 && accessLevel >= levelTWAdministrator) WriteInt("buffer_value", PRINT_GetProgress());
}

void TWF_HTTP_JSON_PrintJob_Details::WriteTimes(const PrintJobRecord& job) {
  // The time of a job that is still running, or whose end was not recorded, is measured up to now.
  const std::int64_t until =
      job.status != Status::inProgress && job.endTime != 0 ? job.endTime : plat::now().seconds;
  WriteText("start_time", TIME_Format(timeDate | timeOfDay, job.startTime));
  const std::int64_t elapsed = SecondsFrom(job.startTime, until);
  if (elapsed == 0) return;
  WriteText("elapsed_time", JobDurationText(elapsed));
  if (job.printedLength <= 0) return;
  WriteValue("average_speed", "%.1f m/h", PrintedMetres(job) * 3600 / static_cast<double>(elapsed));
  WriteValue("printed_length", "%.1f m", PrintedMetres(job));
}

void TWF_HTTP_JSON_PrintJob_Details::WriteSettings(const PrintJobRecord& job) {
  WriteText("print_mode",
            fmt::format("{} {}", PRINT_GetModeName(job.printMode), JobDirectionText(job.direction)));
  if (TellsActiveRows(job)) WriteInt("active_heads", job.activeRows);
  WriteText("media_name", job.mediaName);
  WriteValue("head_gap", "%.1f mm", HeadGapOf(job));
  WriteValue("print_width", "%d mm", job.printWidth);
  if (job.hasFireSettings) {
    WriteInt("fire_density", FireDensityOf(job));
    WriteInt("fire_count", job.fireCount);
    WriteInt("fire_distance", job.fireDistance);
    WriteInt("fire_pulses", job.firePulses);
    WriteInt("shaded_size", job.shadedSize);
  }
  WriteValue("requested_length", "%.1f m", job.requestedLength / 1000.0);
}

void TWF_HTTP_JSON_PrintJob_Details::WriteInks(const PrintJobRecord& job) {
  InkFigures sum;
  BeginArray("inks");
  for (const PrintJobRecord::Ink& ink :
       std::span(job.inks).first(std::min<int>(job.inkCount, inkChannelLimit))) {
    BeginObject("Ink");
    WriteText("color", InkColourName(ink.colour));
    WriteText("type", ink.waveform);
    WriteText("rgbcolor", WebInkColour(ink.colour));
    WriteInt("clean_soft", ink.softCleanings);
    WriteInt("clean_normal", ink.normalCleanings);
    WriteInt("clean_strong", ink.strongCleanings);
    WriteDouble("ink_toprint", ink.inkToPrint);
    WriteDouble("ink_toclean", ink.inkToClean);
    WriteDouble("ink_total", ink.inkToPrint + ink.inkToClean);
    EndNode();
    sum.Add(InkFigures(ink));
  }
  EndNode();
  WriteInt("sum_clean_soft", sum.cleanings[0]);
  WriteInt("sum_clean_normal", sum.cleanings[1]);
  WriteInt("sum_clean_strong", sum.cleanings[2]);
  WriteDouble("sum_ink_toprint", sum.toPrint);
  WriteDouble("sum_ink_toclean", sum.toClean);
  WriteDouble("sum_ink_total", sum.toPrint + sum.toClean);
}

void TWF_HTTP_JSON_PrintJob_Details::WriteEvents(const PrintJobRecord& job) {
  BeginArray("events");
  for (const EventLogRecord& event : events_.Of(job)) {
    BeginObject("event");
    WriteText("time", TIME_Format(timeDate | timeHourMinute, event.time));
    WriteText("duration", event.duration != 0 ? TIME_Format(timeDuration, event.duration) : "");
    WriteValue("code", "%02d", event.code);
    WriteText("position", event.position != 0 ? fmt::format("{:.2f}m", event.position) : "");
    WriteText("description", event.description);
    WriteText("notes", event.notes);
    EndNode();
  }
  EndNode();
}
