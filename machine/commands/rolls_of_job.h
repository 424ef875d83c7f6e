#pragma once

/// Keeps the rolls in automatic mode for a job, for as long as the object lives, and tells other programs by
/// the shared variable "PrintingON" that the machine prints. Constructor and destructor wait for the rolls.
/// Used by job control's thread.
class RollsOfJob {
 public:
  RollsOfJob();
  ~RollsOfJob();
  RollsOfJob(const RollsOfJob&) = delete;
  RollsOfJob& operator=(const RollsOfJob&) = delete;

  /// Returns true when all rolls that are needed follow the media. Returns false when a roll has failed, or
  /// when the thread's mandate ended before the rolls were ready.
  [[nodiscard]] bool Follow() const { return follow_; }

 private:
  /// True when automatic mode was asked for. It has to be given back then, even if the rolls have not reached
  /// it.
  bool isAskedFor_ = false;
  bool follow_ = false;
};
