/*
 * Keeps the books of one job in three places: the current job record, the machine-wide counters
 * and the event log. Open has to come first, because it creates the record that the other methods
 * update and stores the width that CountSwathe needs for the area. Lengths and pause times add up
 * unrounded in the members, and the record gets the rounded total each time. Close settles an open
 * pause before it hands the record over with its status.
 */
#include "printing/job_account.h"

#include <cmath>
#include <limits>

#include "frameworklib/core/app.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/records/events.h"
#include "model/records/printed_jobs.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "platform/clock.h"
#include "platform/number.h"

namespace {

constexpr double mmPerMetre = 1000;

/// Rounds to a whole number. A value that is too large for the type becomes the largest number of the type.
template <class Integer = std::int32_t>
Integer Rounded(double value) {
  return plat::clamp_to_integer<Integer>(std::round(value));
}

/// Returns the machine's media counter, in whole metres.
std::int32_t MediaCounterNow() {
  return Rounded(MediaCounter);
}

}  // namespace

void JobAccount::Open(const PrintOrder& order, const JobPlan& plan) {
  width_ = plan.width;

  PrintJobRecord job;
  job.name = order.name;
  job.user = TheApp->login.get().userName;
  job.printMode = order.mode.code;
  job.direction = order.direction;
  job.printWidth = Rounded(plan.width);
  job.requestedLength = Rounded(plan.length);
  job.mediaName = MEDIA_CurrentName();
  job.headGap = Rounded<std::int16_t>(CurrentMedia.headGap * 10);  // the record holds it in 0.1 mm
  job.headRows = HeadRowCount;
  job.activeRows = static_cast<std::uint8_t>(ActiveHeadRows().count);
  // Both readings start equal, so the record shows no media used until the first swathe is
  // counted.
  job.mediaCounterAtStart = job.mediaCounterAtEnd = MediaCounterNow();
  job.inkCount = static_cast<std::uint8_t>(HeadColumnCount());
  for (int ink = 0; ink < job.inkCount; ++ink) {
    job.inks[ink].waveform = InkChannelWaveform[ink].get();
    job.inks[ink].partNumber = InkChannelPartNumber[ink].get();
    job.inks[ink].colour = InkChannelColour[ink];
  }
  OpenJobRecord(std::move(job));
  AddEvent(eventJobStart);
}

void JobAccount::CountTravel(double mm) {
  Counters.with([&](MachineCounters& counters) { counters.carriageTravel += mm; });
}

void JobAccount::CountPass(const std::array<double, inkChannelLimit>& ink) {
  Counters.with([](MachineCounters& counters) { ++counters.carriageScans; });
  if (!Parm("InkComputation").IsOn()) return;  // the ink is counted only where the settings ask for it
  for (int channel = 0; channel < HeadColumnCount(); ++channel) {
    CountInkPrinted(channel, ink[channel]);
    CurrentJobRecord.with(
        [&](PrintJobRecord& job) { job.inks[channel].inkToPrint += static_cast<float>(ink[channel]); });
  }
}

void JobAccount::CountSwathe(double advance) {
  length_ += advance;
  CurrentJobRecord.with([&](PrintJobRecord& job) {
    // Rounding the total keeps errors from adding up: two advances of 10.4 mm give 21, not 20.
    job.printedLength = Rounded(length_);
    job.mediaCounterAtEnd = MediaCounterNow();
  });
  Counters.with([&](MachineCounters& counters) {
    counters.printedLength += advance / mmPerMetre;
    // In square metres: an advance of 500 mm at a width of 1600 mm adds 0.8.
    counters.printedArea += advance / mmPerMetre * width_ / mmPerMetre;
  });
  PrintedSwathes.fetch_add(1);
}

void JobAccount::BeginPause() {
  EndPause();
  pauseStart_ = plat::ticks_ms();
  CurrentJobRecord.with([](PrintJobRecord& job) {
    // Stops at 65535 instead of wrapping round to 0.
    if (job.pauseCount < std::numeric_limits<std::uint16_t>::max()) ++job.pauseCount;
  });
  AddEvent(eventPause);
}

void JobAccount::EndPause() {
  if (!pauseStart_) return;
  pausedFor_ += plat::ticks_ms() - *pauseStart_;
  // Makes a second call do nothing, so BeginPause and Close can call EndPause without a check.
  pauseStart_.reset();
  CurrentJobRecord.with(
      [&](PrintJobRecord& job) { job.pauseTime = Rounded(static_cast<double>(pausedFor_) / 1000); });
}

void JobAccount::Close(PrintJobRecord::Status status) {
  // A job can end while it pauses, and this pause has to count too.
  EndPause();
  const JobError error = CurrentJob.firstError.get();
  CurrentJobRecord.with([&](PrintJobRecord& job) {
    // The media can have moved since the last CountSwathe, as when the finished print is fed out.
    job.mediaCounterAtEnd = MediaCounterNow();
    job.error = error;
  });
  AddEvent(eventJobEnd);
  CloseJobRecord(status);
  SaveCounters();
}
