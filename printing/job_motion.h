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
  /// `mandate`: that of whoever has started the job.
  JobMotion(const JobPlan& plan, JobWatch& watch, JobAccount& account, const TWFmandate& mandate)
      : plan_(plan), watch_(watch), account_(account), mandate_(mandate) {}

  // The job takes the machine when it proceeds, and holds it until it gives it back (job_turns.cpp).
  /// True when somebody wants the job to print, and nothing has halted the machine since he said so. If
  /// something has, the machine is taken out of remote mode.
  [[nodiscard]] bool HasTurn() { return Turn().has_value(); }
  /// The mandate of whoever has started the job or, after a stop, resumed it.
  [[nodiscard]] const TWFmandate& Mandate() const { return mandate_; }
  /// Returns when the machine is ready for the job's next move: at once, or after a pause.
  [[nodiscard]] bool Proceed();
  /// Proceeds and makes the move. A move that a stop has cut short is made again after the pause. Any other
  /// move that fails ends the job, and `failure` tells why.
  [[nodiscard]] bool Make(std::string_view failure, const std::function<bool()>& move);
  /// Gives belt and rolls back to the operator, until the job proceeds. Does nothing when he has them
  /// already.
  void GiveBack();

  // Moves.
  /// True when the page of the tests asks for a print without feeding. The belt's moves do nothing then, and
  /// the external rolls must not turn for them.
  [[nodiscard]] static bool MediaStays();
  /// Uncaps the heads, goes to the start of the first pass, and prepares all that carries the media. The
  /// media is first taken back by `advancesBack` advances.
  [[nodiscard]] bool MakeReady(int advancesBack);
  /// Moves the carriage to the other end of its way, with the UV lamps on.
  [[nodiscard]] bool Pass();
  /// Moves the carriage to the start, after the pass of a unidirectional job.
  [[nodiscard]] bool Return();
  /// Feeds the media by one advance. Returns the mm that the belt has moved.
  [[nodiscard]] std::optional<double> Advance();
  // LeaveFor moves the carriage to where it has something to do, ComeBack to where its last pass ended, both
  // at the jog speed.
  [[nodiscard]] bool LeaveFor(std::int32_t x);
  [[nodiscard]] bool ComeBack() { return LeaveFor(lastX_); }

  // The end.
  /// Feeds the media slowly after a completed job. That can be more than the dancers hold, so the rolls turn
  /// with it.
  [[nodiscard]] bool RunOut();
  /// Caps the heads, unless something is in the way, or a stop has come since somebody wanted the print or
  /// its end. Also in local mode.
  void Park();
  /// Switches off all that the job has switched on. What a feed needs stays on while the operator feeds.
  void SwitchOff();

 private:
  /// A way that the belt has to go. Its end is noted as a place, as a stop can halt the belt before its drive
  /// has taken the move.
  struct Way {
    std::int32_t counts = 0;
    std::optional<std::int64_t> end{};  ///< counts; known once the belt was to move
  };

  static constexpr double leastWay = 0.05;  ///< mm; the belt does not move for less

  // Turns and pauses (job_turns.cpp).
  /// The number of the turn that is given to jobs; none in a pause.
  [[nodiscard]] std::optional<std::uint32_t> Turn();
  void SitOutPause();
  /// Begins with the first step each time, whichever step a pause has cut short.
  void TakeMachine();
  /// Raises the error for a step that has failed, unless a stop or a pause has come meanwhile.
  void Explain(std::string_view failure);
  /// Looks whether somebody has moved the heads or the media in a pause.
  void NoteWhatHasMoved();
  // The steps of TakeMachine, false when they have failed.
  [[nodiscard]] bool ReachPrintPosition();
  [[nodiscard]] bool TakeRolls();
  [[nodiscard]] bool PrepareFeed();
  [[nodiscard]] bool BringBeltBack();

  [[nodiscard]] TWFmandate MandateToPark() const;

  void PrepareRollsAndLamps();
  [[nodiscard]] bool StepBack(int advances);
  [[nodiscard]] bool Traverse(std::int32_t x, std::int32_t speed);
  /// Moves the belt by what is left of the way.
  [[nodiscard]] bool Feed(Way& way, std::int32_t speed);
  /// What is left of the way, in counts; 0 when that is not more than `tolerance` mm.
  [[nodiscard]] static std::int32_t LeftOf(const Way& way, double tolerance);
  /// True when the machine was halted in a move that its drive has told as done.
  [[nodiscard]] bool WasHalted(const std::function<bool()>& hasArrived) const;

  const JobPlan& plan_;
  JobWatch& watch_;
  JobAccount& account_;

  TWFmandate mandate_;
  std::optional<std::uint32_t> turn_;  ///< the job's; none before its first, and in a pause
  bool isReady_ = false;               ///< the machine is ready for the next move
  std::optional<RollsOfJob> rolls_;

  std::int32_t lastX_ = plan_.startX;  ///< counts: where the last pass ended
  bool areHeadsAway_ = true;           ///< from their height for the print, or from `lastX_`
  /// Where the belt stood, in counts, before the machine is made ready, which can move the belt. Known until
  /// the machine is ready, unless somebody moves the media.
  std::optional<std::int32_t> beltPlace_;
  std::int32_t beltAtPause_ = 0;

  FeedDirection direction_ = feedingForward;  ///< for which washer and pressure roll are placed
  std::int64_t movedFor_ = 0;                 ///< ms that the last advance and the passes since have taken
};
