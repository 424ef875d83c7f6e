#pragma once

/// Holds "PrintingON" and the rolls' automatic mode for a job, for as long as it lives. Nothing else takes or
/// returns them for a job. Constructor and destructor wait for the rolls. Job control's thread.
class RollsOfJob {
 public:
  RollsOfJob();
  ~RollsOfJob();
  RollsOfJob(const RollsOfJob&) = delete;
  RollsOfJob& operator=(const RollsOfJob&) = delete;

  /// True when all rolls that are needed follow the media. False also when the thread's mandate ended first.
  [[nodiscard]] bool Follow() const { return follow_; }

 private:
  bool isAskedFor_ = false;  ///< the automatic mode, which has to be given back whatever has become of it
  bool follow_ = false;
};
