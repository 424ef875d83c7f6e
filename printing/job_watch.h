#pragma once

#include <cstdint>
#include <string_view>

#include "model/words/job_state.h"

/// "<Print job failed>", with the reason.
inline constexpr int errorPrintJobFailed = 210;

/// Tells whether a job may go on, and keeps the gravest reason why it may not. Job control's thread.
class JobWatch {
 public:
  /// A job that waits looks again after so many ms.
  static constexpr int pollMs = 100;

  enum class Stop { none, abort, error, emergency };

  /// `movesMachine`: the job depends on the machine's state.
  explicit JobWatch(bool movesMachine);

  /// The job has no heads: nothing is warmed, spat or sent.
  [[nodiscard]] bool IsDry() const { return isDry_; }
  [[nodiscard]] Stop Reason() const { return reason_; }

  /// Looks for an emergency, an error, failed heads and the wish to abort.
  bool GoesOn();
  /// Changes JobState, unless the job is to end.
  [[nodiscard]] bool Enter(JobStateCode next);
  /// Returns `hasSucceeded`. A failure that neither an error nor an emergency explains raises
  /// errorPrintJobFailed with that text.
  bool Require(bool hasSucceeded, std::string_view failure);
  /// Raises errorPrintJobFailed for a step that an aborted job has to do as well, and could not. False when
  /// an error has told why.
  [[nodiscard]] bool TellFailureAtEnd(std::string_view text);

 private:
  void Note(Stop reason);
  /// Returns whether it has raised the error.
  bool Fail(std::string_view text);

  /// True also for an emergency that was over before anybody looked.
  [[nodiscard]] bool HadEmergency() const;

  const bool movesMachine_, isDry_;
  const std::uint32_t emergencies_;  ///< before the job
  JobStateCode state_ = JobStateCode::starting;
  Stop reason_ = Stop::none;
};
