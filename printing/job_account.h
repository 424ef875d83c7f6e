#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "printing/job_plan.h"

/// Keeps a job's record, its events and the machine's counters. Only opening, pausing and closing wait for
/// the disk. Job control's thread.
class JobAccount {
 public:
  void Open(const PrintOrder& order, const JobPlan& plan);

  void CountTravel(double mm);
  /// `ink`: the ml that each channel has used for the pass.
  void CountPass(const std::array<double, inkChannelLimit>& ink);
  /// A swathe is printed, and the media has moved by `advance` mm.
  void CountSwathe(double advance);
  /// mm
  [[nodiscard]] double PrintedLength() const { return length_; }

  /// Ends the last pause first, if the machine was not ready since.
  void BeginPause();
  /// The machine is ready again. Does nothing when there was no pause.
  void EndPause();

  void Close(PrintJobRecord::Status status);

 private:
  double width_ = 0, length_ = 0;           ///< mm
  std::optional<std::int64_t> pauseStart_;  ///< ms
  std::int64_t pausedFor_ = 0;              ///< ms
};
