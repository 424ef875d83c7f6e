#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "printing/job_plan.h"

/// Keeps the record of one job, writes the job into the event log, and counts what the machine does for the
/// job. Only Open, BeginPause and Close wait for the disk. Used by job control's thread.
class JobAccount {
 public:
  /// Begins the job's record.
  void Open(const PrintOrder& order, const JobPlan& plan);

  /// Adds `mm` to the way that the machine's carriage has gone.
  void CountTravel(double mm);
  /// Counts a pass. `ink` is what each ink channel has used for the pass, in ml.
  void CountPass(const std::array<double, inkChannelLimit>& ink);
  /// Counts a swathe that is printed, after which the media has moved on by `advance` mm.
  void CountSwathe(double advance);
  /// Returns how much media the job has printed, in mm.
  [[nodiscard]] double PrintedLength() const { return length_; }

  /// Notes that a pause of the job begins. If the machine did not get ready again after the previous pause,
  /// EndPause was not called, so the previous pause ends first.
  void BeginPause();
  /// Notes that the job goes on after a pause. Does nothing when there was none.
  void EndPause();

  /// Completes the job's record, and saves the record and the machine's counters.
  void Close(PrintJobRecord::Status status);

 private:
  double width_ = 0, length_ = 0;  ///< the width of the print, and the length printed so far, in mm
  /// When the present pause began, in ms of the monotonic clock. Nothing while the job does not pause.
  std::optional<std::int64_t> pauseStart_;
  std::int64_t pausedFor_ = 0;  ///< how long all earlier pauses have lasted together, in ms
};
