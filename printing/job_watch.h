#pragma once

#include <cstdint>
#include <string_view>

#include "model/words/job_state.h"

/// The error "<Print job failed>", whose message also tells the reason.
inline constexpr int errorPrintJobFailed = 210;

/// Tells whether a job may go on. Once the job has to end, keeps the gravest reason for that. Used by job
/// control's thread.
class JobWatch {
 public:
  /// How often a job that waits for something looks whether it may go on, in ms.
  static constexpr int pollMs = 100;

  /// The reasons for a job to end, from the least to the gravest.
  enum class Stop { none, abort, error, emergency };

  /// `movesMachine` is false for a job that only sends swathes to the heads. Such a job does not
  /// need a machine that is ready.
  explicit JobWatch(bool movesMachine);

  /// Returns true when a real machine runs without heads (option "-no_heads"). No swathe is sent then, and
  /// nothing is warmed.
  [[nodiscard]] bool IsDry() const { return isDry_; }
  [[nodiscard]] Stop Reason() const { return reason_; }

  /// Returns true while the job may go on. Looks for an emergency, an error, heads that have failed, a
  /// machine that is not ready, and an abort.
  bool GoesOn();
  /// Takes the job to its next state. Returns false when the job is to end instead.
  [[nodiscard]] bool Enter(JobStateCode next);
  /// Returns `hasSucceeded`, which is the result of a step that the job needs. After a failure the job is to
  /// end. Unless something else ends the job already, errorPrintJobFailed is raised with the text `failure`.
  bool Require(bool hasSucceeded, std::string_view failure);
  /// Raises errorPrintJobFailed because a step at the end of the job has failed. Unlike Require, does so for
  /// an aborted job too. Returns false, and raises nothing, after an emergency or another error, because the
  /// operator knows of that already.
  [[nodiscard]] bool TellFailureAtEnd(std::string_view text);

 private:
  /// Notes that the job is to end. A graver reason that was noted before stays.
  void Note(Stop reason);
  /// Raises errorPrintJobFailed with this text, and ends the job. Returns false, and does nothing, when an
  /// error or an emergency ends the job already.
  bool Fail(std::string_view text);

  /// Returns true when there was an emergency since the job began, even if the emergency is over.
  [[nodiscard]] bool HadEmergency() const;

  const bool movesMachine_, isDry_;
  const std::uint32_t emergencies_;  ///< how many emergencies there had been before the job
  /// The state that the job itself has set last. JobState differs from it once somebody has aborted the job.
  JobStateCode state_ = JobStateCode::starting;
  Stop reason_ = Stop::none;
};
