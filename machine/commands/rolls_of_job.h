#pragma once

/// Holds "PrintingON" and the rolls' automatic mode for a job, for as long as it lives. Nobody else takes or
/// gives them for one. Both ends wait for the rolls. Job control's thread.
class RollsOfJob {
 public:
  RollsOfJob();
  ~RollsOfJob();
  RollsOfJob(const RollsOfJob&) = delete;
  RollsOfJob& operator=(const RollsOfJob&) = delete;

  /// All that are needed follow the media. False when that has failed, or the thread's mandate ended first.
  [[nodiscard]] bool Follow() const { return follow_; }

 private:
  bool isAskedFor_ = false;  ///< and has to be given back, whatever has become of it
  bool follow_ = false;
};
