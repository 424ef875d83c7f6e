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

/// Moves the machine for a job, and waits while the job pauses. No move for the print begins in local mode,
/// or after a stop that the operator has not answered with "play". Proceed, Make and the moves return false,
/// or nothing, when the job is to end, and JobWatch then knows the reason. Used by job control's thread.
class JobMotion {
 public:
  /// `mandate` is the mandate of whoever has started the job.
  JobMotion(const JobPlan& plan, JobWatch& watch, JobAccount& account, const TWFmandate& mandate)
      : plan_(plan), watch_(watch), account_(account), mandate_(mandate) {}

  // These operations take the machine for the job, and give it back to the operator (job_turns.cpp).
  /// Returns true when the job may move the machine. This is so in remote mode, while no cover is open and no
  /// stop has come since the operator pressed "play". When something has halted the machine, also enters
  /// local mode, so that the operator has to press "play" again.
  [[nodiscard]] bool HasTurn() { return Turn().has_value(); }
  /// Returns the mandate with which the job moves the machine. It comes from whoever has started the job or,
  /// after a stop, from whoever has resumed the job.
  [[nodiscard]] const TWFmandate& Mandate() const { return mandate_; }
  /// Makes the machine ready for the job's next move, and returns true. During a pause first waits until the
  /// operator lets the job go on. Returns false when the job is to end.
  [[nodiscard]] bool Proceed();
  /// Calls Proceed and then `move`, which returns true when it has succeeded. When a stop or a pause has cut
  /// the move short, calls both again. Any other failure ends the job with the error text `failure`.
  [[nodiscard]] bool Make(std::string_view failure, const std::function<bool()>& move);
  /// Gives the machine back to the operator, until Proceed takes it again. First waits until carriage, belt
  /// and heads stand. Does nothing when the job does not hold the machine.
  void GiveBack();

  // Moves.
  /// Returns true when the operator wants test prints without feeding, so that the media stays where it is.
  /// The command CMD_Y_POSITION then succeeds without moving the belt, and the external rolls must not turn.
  [[nodiscard]] static bool MediaStays();
  /// Prepares the first pass: uncaps the heads, moves the carriage to the start of the pass, and prepares all
  /// that moves the media. Then takes the media back by `advancesBack` advances, because the operator can
  /// let a test print begin further back.
  [[nodiscard]] bool MakeReady(int advancesBack);
  /// Moves the carriage over the media to the other end of its pass. On a UV machine a lamp follows the
  /// heads.
  [[nodiscard]] bool Pass();
  /// Moves the carriage back to the start of the pass without printing. Only a unidirectional job needs this.
  [[nodiscard]] bool Return();
  /// Moves the media on by one advance. Returns how far the belt has moved, in mm.
  [[nodiscard]] std::optional<double> Advance();
  /// Moves the carriage between two passes to the position `x`, in encoder counts, at its jog speed.
  [[nodiscard]] bool LeaveFor(std::int32_t x);
  /// Moves the carriage back to where its last pass ended.
  [[nodiscard]] bool ComeBack() { return LeaveFor(lastX_); }

  // The end.
  /// Feeds the media slowly after a completed job, as far as the parameter "Settings.EndOfPrintFeeding" says.
  [[nodiscard]] bool RunOut();
  /// Brings the heads home and caps them, also in local mode. Leaves them where they are after an error, when
  /// a fold or an open cover is in the way of the carriage, and after a stop that nobody has answered with
  /// "play" or by aborting the job. If no error has told the operator why, he is told of the uncapped heads.
  void Park();
  /// Switches off what the job has switched on. If the operator feeds the media by now, what the feed needs
  /// stays on.
  void SwitchOff();

 private:
  /// A distance that the belt has to move. When a stop cuts this move short, the rest is made up for later.
  /// So the belt's target is noted as a position, which stays right however far the belt has come.
  struct Way {
    std::int32_t counts = 0;  ///< the whole distance in encoder counts, below 0 for a move back
    /// The belt's target in encoder counts. Empty until the belt is first asked to move.
    std::optional<std::int64_t> end{};
  };

  static constexpr double leastWay = 0.05;  ///< the belt is not moved for a shorter distance, in mm

  // Turns and pauses (job_turns.cpp).
  /// Returns the number of the present turn, which changes with each "play". Returns nothing when the job may
  /// not move the machine. When something has halted the machine, also enters local mode.
  [[nodiscard]] std::optional<std::uint32_t> Turn();
  /// Gives the machine back, and returns when the pause is over or the job is to end.
  void SitOutPause();
  /// Takes the machine and makes it ready for the next move. Always does all steps, whatever the last pause
  /// has cut short. When a step fails, the machine is not ready afterwards, and Proceed decides how to go on.
  void TakeMachine();
  /// Ends the job with the error text `failure`, because a step has failed. Does nothing when a stop or a
  /// pause explains the failure, because the job then repeats the step.
  void EndUnlessInterrupted(std::string_view failure);
  /// Looks whether somebody has moved the machine in a pause. Sets `areHeadsAway_` when the heads are no
  /// longer where the print goes on. Forgets `beltPlace_` when the media was moved, which then stays where it
  /// is.
  void NoteWhatHasMoved();
  // These are steps of TakeMachine. Each returns false when it has failed.
  /// Uncaps the heads and brings the carriage to `lastX_`, unless they are there already.
  [[nodiscard]] bool ReachPrintPosition();
  /// Makes the rolls follow the media.
  [[nodiscard]] bool TakeRolls();
  /// Prepares washer and pressure roll for the direction in which the belt will move.
  [[nodiscard]] bool PrepareFeed();
  /// Moves the belt back to `beltPlace_`. But the belt does not run backwards while the washer is up, nor on
  /// a machine with an external dryer. PrepareFeed, which always comes before, has noted this position, and
  /// may then have moved the belt.
  [[nodiscard]] bool BringBeltBack();

  /// Returns the mandate with which the heads go home at the job's end. That is the job's own or, if a stop
  /// has ended it, that of whoever has aborted the job.
  [[nodiscard]] TWFmandate MandateToPark() const;

  /// Tells the rolls and the UV lamps how the job will print.
  void PrepareRollsAndLamps();
  /// Takes the media back by `advances` advances, one after the other, so that a test print begins further
  /// back. Then prepares the machine to feed forward.
  [[nodiscard]] bool StepBack(int advances);
  /// Moves the carriage to the position `x`, in encoder counts. `speed` is in the unit of the carriage's
  /// drive. Returns false when the carriage has not arrived.
  [[nodiscard]] bool Traverse(std::int32_t x, std::int32_t speed);
  /// Moves the belt by what is left of `way`. Notes the belt's target in `way` before the move begins, so
  /// that a move that is cut short can be completed later. `speed` is in the unit of the belt's drive.
  /// Returns false when the belt has not arrived.
  [[nodiscard]] bool Feed(Way& way, std::int32_t speed);
  /// Returns how far the belt still has to move, in encoder counts. Returns 0 when that is `tolerance` mm or
  /// less. Also returns 0 when the operator has moved the media in a pause, past the belt's target or far
  /// away from it.
  [[nodiscard]] static std::int32_t LeftOf(const Way& way, double tolerance);
  /// Returns true when a move that counts as done was in truth halted. Some drives report success for a move
  /// that an open cover has kept from beginning. `hasArrived` tells by the axis's position whether the move
  /// was made.
  [[nodiscard]] bool WasHalted(const std::function<bool()>& hasArrived) const;

  const JobPlan& plan_;
  JobWatch& watch_;
  JobAccount& account_;

  TWFmandate mandate_;
  /// The number of the turn with which the job has taken the machine. Empty before the first turn, and in a
  /// pause.
  std::optional<std::uint32_t> turn_;
  bool isReady_ = false;             ///< the machine is ready for the next move
  std::optional<RollsOfJob> rolls_;  ///< keeps the rolls in automatic mode while the job holds the machine

  /// Where the carriage ended its last pass, or where it begins the first one, in encoder counts.
  std::int32_t lastX_ = plan_.startX;
  /// True when the carriage is not at `lastX_`, or the heads are not at their height for printing.
  bool areHeadsAway_ = true;
  /// Where the belt has to stand when the machine is ready, in encoder counts. TakeMachine notes this
  /// position, because a washer that rises can leave the belt elsewhere, and so can a measurement of the
  /// rolls' diameters that is cut short. Empty once the machine is ready, or when somebody has moved the
  /// media in a pause.
  std::optional<std::int32_t> beltPlace_;
  std::int32_t beltAtPause_ = 0;  ///< where the belt stood when the pause began, in encoder counts

  /// The direction in which the belt will move next. Washer and pressure roll are prepared for it.
  FeedDirection direction_ = feedingForward;
  /// How long the last advance and the passes since then have taken, in ms. From this the speed of the media
  /// is worked out, which the external rolls follow.
  std::int64_t movedFor_ = 0;
};
