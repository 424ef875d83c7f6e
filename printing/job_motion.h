#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "frameworklib/core/mandate.h"
#include "machine/commands/rolls_of_job.h"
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

  // The machine is the job's from where it takes it to where it gives it back (job_turns.cpp).
  /// Somebody wants it to print, and nothing halts the machine. A machine that is halted, or was since then,
  /// is taken out of remote mode.
  [[nodiscard]] bool HasTurn() { return Turn().has_value(); }
  /// Of the job's start, after a stop that of its resumption.
  [[nodiscard]] const TWFmandate& Mandate() const { return mandate_; }
  /// Returns when the machine is ready for the job's next move: at once, or after a pause.
  [[nodiscard]] bool Proceed();
  /// Proceeds and makes the move. One that a stop has cut short is made again after the pause; `failure`
  /// tells why the job ends with one that has failed.
  [[nodiscard]] bool Make(std::string_view failure, const std::function<bool()>& move);
  /// Belt and rolls are the operator's, until the job proceeds. Nothing when they are his already.
  void GiveBack();

  // Moves.
  /// As the page of the tests can ask for. The belt's moves do nothing then, and the external rolls must not
  /// turn for them.
  [[nodiscard]] static bool MediaStays();
  /// Uncaps, goes to the start of the first pass, and prepares all that carries the media. That is first
  /// taken back by `advancesBack`.
  [[nodiscard]] bool MakeReady(int advancesBack);
  /// To the other end, with the UV lamps on.
  [[nodiscard]] bool Pass();
  /// To the start, after the pass of a unidirectional job.
  [[nodiscard]] bool Return();
  /// By one advance. Returns the mm that the belt has moved.
  [[nodiscard]] std::optional<double> Advance();
  // At the jog speed, to where the carriage has something to do, and back to where its last pass ended.
  [[nodiscard]] bool LeaveFor(std::int32_t x);
  [[nodiscard]] bool ComeBack() { return LeaveFor(lastX_); }

  // The end.
  /// The slow feed that follows a completed job. It can be more than the dancers hold: the rolls go along.
  [[nodiscard]] bool RunOut();
  /// Caps the heads, unless something is in the way, or a stop has come since somebody wanted the print or
  /// its end. Also in local mode.
  void Park();
  /// All that the job has switched on. What belongs to a feed stays for the operator's.
  void SwitchOff();

 private:
  /// Of the belt, which a stop can halt before its drive has taken it.
  struct Way {
    std::int32_t counts = 0;
    std::optional<std::int64_t> end{};  ///< known once it was begun
  };

  static constexpr double leastWay = 0.05;  ///< mm that the belt is moved to complete one

  // Turns and pauses (job_turns.cpp).
  /// The number of the turn that is given to jobs; none in a pause.
  [[nodiscard]] std::optional<std::uint32_t> Turn();
  void SitOutPause();
  /// From the start each time, whatever a pause has cut short.
  void TakeMachine();
  /// For a step that has failed: an error, unless a stop or a pause has come meanwhile.
  void Explain(std::string_view failure);
  /// Somebody may move the heads or the media in a pause.
  void NoteWhatHasMoved();
  // The steps, false when they have failed.
  [[nodiscard]] bool ReachPrintPosition();
  [[nodiscard]] bool TakeRolls();
  [[nodiscard]] bool PrepareFeed();
  [[nodiscard]] bool BringBeltBack();

  [[nodiscard]] TWFmandate MandateToPark() const;

  void PrepareRollsAndLamps();
  [[nodiscard]] bool StepBack(int advances);
  [[nodiscard]] bool Traverse(std::int32_t x, std::int32_t speed);
  /// Makes what is left of it.
  [[nodiscard]] bool Feed(Way& way, std::int32_t speed);
  /// In counts; 0 when it is less than these mm.
  [[nodiscard]] static std::int32_t LeftOf(const Way& way, double tolerance);
  /// Asked after a move that was told as done.
  [[nodiscard]] bool WasHalted(const std::function<bool()>& hasArrived) const;

  const JobPlan& plan_;
  JobWatch& watch_;
  JobAccount& account_;

  TWFmandate mandate_;
  std::optional<std::uint32_t> turn_;  ///< its number; none before the job's first, and in a pause
  bool isReady_ = false;               ///< the machine, for the next move
  std::optional<RollsOfJob> rolls_;

  std::int32_t lastX_ = plan_.startX;  ///< counts: where the last pass ended
  bool areHeadsAway_ = true;           ///< their height, or that place
  /// Counts: where the belt stood before it was moved to make the machine ready. Known until that is done,
  /// unless somebody moves the media.
  std::optional<std::int32_t> beltPlace_;
  std::int32_t beltAtPause_ = 0;

  FeedDirection direction_ = feedingForward;  ///< for which washer and pressure roll are placed
  std::int64_t movedFor_ = 0;                 ///< ms, since the last advance began
};
