#pragma once

#include <array>
#include <cstdint>

#include "printing/job_plan.h"

/// Keeps a job's record, its events and the machine's counters. Only opening, pausing and closing wait for
/// the disk. Job control's thread.
class JobAccount {
 public:
  void Open(const PrintOrder& order, const JobPlan& plan);

  void CountTravel(double mm);
  /// With the ink that each channel used for it, ml.
  void CountPass(const std::array<double, inkChannelLimit>& ink);
  /// A swathe is printed, and the media has moved by that many mm.
  void CountSwathe(double advance);
  /// mm
  [[nodiscard]] double PrintedLength() const { return length_; }

  void BeginPause();
  void EndPause();

  void Close(PrintJobRecord::Status status);

 private:
  double width_ = 0, length_ = 0;                ///< mm
  std::int64_t pauseStart_ = 0, pausedFor_ = 0;  ///< ms
};
