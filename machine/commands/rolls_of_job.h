#pragma once

/// Keeps the rolls in automatic mode for a job, for as long as the object lives. In this mode the rolls
/// follow the media. The shared variable "PrintingON" meanwhile tells other programs that the machine prints.
/// Used by job control's thread.
class RollsOfJob {
 public:
  /// Asks for automatic mode, and waits until the rolls are in this mode. Follow tells whether that has
  /// succeeded.
  RollsOfJob();
  /// Gives the rolls back, and waits for that. The rolls return to manual mode unless somebody else still
  /// needs them in automatic mode.
  ~RollsOfJob();
  RollsOfJob(const RollsOfJob&) = delete;
  RollsOfJob& operator=(const RollsOfJob&) = delete;

  /// Returns true when all rolls that are needed follow the media. Returns false when a roll has failed, or
  /// when the thread's mandate ended before the rolls were ready.
  [[nodiscard]] bool Follow() const { return follow_; }

 private:
  /// True from the request for automatic mode until the rolls are given back. This object has to give them
  /// back even if they have never reached automatic mode.
  bool mustGiveBack_ = false;
  bool follow_ = false;
};
