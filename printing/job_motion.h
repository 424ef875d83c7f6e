#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "frameworklib/core/mandate.h"
#include "model/words/shared_variables.h"
#include "printing/job_account.h"
#include "printing/job_plan.h"
#include "printing/job_watch.h"

/// Moves the machine for a job, and sits out its pauses: no move begins in local mode, nor after a stop. An
/// operation is false when the job is to end; the watch knows why. Job control's thread.
class JobMotion {
 public:
  /// `mandate`: of the job's start.
  JobMotion(const JobPlan& plan, JobWatch& watch, JobAccount& account, const TWFmandate& mandate)
      : plan_(plan), watch_(watch), account_(account), mandate_(mandate) {}

  /// The machine is in remote mode. One that is halted, or was since the job's last resumption, is taken out
  /// of it first.
  [[nodiscard]] bool OwnsMachine();
  /// Of the job's start, after a pause that of its resumption.
  [[nodiscard]] const TWFmandate& Mandate() const { return mandate_; }

  /// Uncaps, goes to the start of the first pass, and prepares all that carries the media. That is first
  /// taken back by `advancesBack`.
  [[nodiscard]] bool MakeReady(int advancesBack);
  /// Returns at once in remote mode, else when the job was resumed and the machine is ready again.
  [[nodiscard]] bool Proceed();
  /// Proceeds and makes the move. One that a cover has cut short is made again after the pause; `otherwise`
  /// tells why the job ends with one that has failed.
  [[nodiscard]] bool Make(std::string_view otherwise, const std::function<bool()>& move);

  /// To the other end, with the UV lamps on.
  [[nodiscard]] bool Pass();
  /// To the start, after the pass of a unidirectional job.
  [[nodiscard]] bool Return();
  /// By one advance. Returns the mm that the belt has moved.
  [[nodiscard]] std::optional<double> Advance();
  /// At its jog speed, to where it has something to do. CurrentJob.lastX stays.
  [[nodiscard]] bool JogCarriage(std::int32_t x);

  // The end.
  /// The slow feed that follows a completed job. It can be more than the dancers hold: the rolls go along.
  [[nodiscard]] bool RunOut();
  /// The external rolls stop following.
  void StopRolls();
  /// Caps the heads, unless something is in the way. Also in local mode.
  void Park();
  /// All that the job has switched on.
  void SwitchOff();

 private:
  /// As JobWatch::Require, within the scope of what was tried. What fails because a cover or a pause has come
  /// meanwhile is no failure: the resumption does it again.
  [[nodiscard]] bool Require(bool hasSucceeded, std::string_view otherwise);
  [[nodiscard]] bool SitOutPause();
  [[nodiscard]] bool PrepareMachine();
  [[nodiscard]] bool ReachPrintPosition();
  [[nodiscard]] bool StepBack(int advances);
  [[nodiscard]] bool PrepareRolls();
  void PrepareRollsAndLamps();
  void NoteLeavingItsPlace();

  /// Of the belt, which a cover can halt before its drive has taken it.
  struct Way {
    std::int32_t counts = 0;
    std::optional<std::int64_t> end{};  ///< known once it was begun
  };

  [[nodiscard]] bool Traverse(std::int32_t x, std::int32_t speed);
  /// Makes what is left of it.
  [[nodiscard]] bool Feed(Way& way, std::int32_t speed);
  [[nodiscard]] static std::int32_t LeftOf(const Way& way);
  /// Asked after a move that was told as done.
  [[nodiscard]] bool WasHalted(const std::function<bool()>& hasArrived) const;

  const JobPlan& plan_;
  JobWatch& watch_;
  JobAccount& account_;
  TWFmandate mandate_;
  FeedDirection direction_ = feedingForward;  ///< for which washer and pressure roll are placed
  std::int64_t movedFor_ = 0;                 ///< ms, since the last advance began
};
