#pragma once

#include <array>
#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "machine/units/cleaning/recipes.h"
#include "machine/units/ink/ink_valves.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// One cleaning of the heads: ink is pressed through the heads over the capping, the heads are wiped, and the
/// carriage returns. The cleaning moves the machine by commands, on its caller's thread. While the heads are
/// wiped, a second thread brings the ink's pressure back. A step that returns false has failed, and the
/// operator has already been told why.
class HeadsCleaning {
 public:
  explicit HeadsCleaning(InkSelection selection) : selection_(selection) {}

  /// Cleans the heads, and returns the same as WIPING_CleanHeads. To be called only once for each object.
  std::optional<int> Execute(CleaningKind kind);

 private:
  /// The states of the second thread. It vents the tanks (`atmospheric`), puts them under vacuum
  /// (`negative`), and then opens the heads' inlets. After a soft cleaning the tanks are vented already, so
  /// the thread begins with `negative`.
  enum class Restore { idle, atmospheric, negative, openInlet, done, error };
  /// One print head. Some heads print several inks.
  struct Head {
    std::int32_t position = 0;  ///< where the carriage stands when this head is wiped, in encoder counts
    InkSelection inks;          ///< the inks that this head prints
  };

  // The sequence (cleaning.cpp).
  /// Does the whole cleaning, and then leaves the ink supply ready to print, however the cleaning has ended.
  [[nodiscard]] bool Clean(CleaningKind kind);
  /// Does the steps of the cleaning from the purge until the carriage has returned.
  [[nodiscard]] bool PurgeAndWipe(CleaningKind kind);
  /// Presses ink through the heads, step by step as the recipe tells.
  [[nodiscard]] bool RunRecipe(const CleaningRecipe& recipe);
  /// Carries out one step of a recipe for one group of inks after the other.
  [[nodiscard]] bool PurgeByGroups(const CleaningStep& step);
  /// Opens valve A, the inlet of the heads, for all inks in use, or closes it for all inks. A cleaning only
  /// closes it.
  static void SetAllValvesA(bool open);
  /// Counts the cleaning for each selected ink, in the job's record and in the machine's counters.
  void CountCleaning(CleaningKind kind) const;
  /// Writes the cleaning into the event log, and returns the index of its record. `startTime` is in seconds
  /// since 1970.
  [[nodiscard]] int RecordCleaning(CleaningKind kind, std::int64_t startTime, std::int64_t durationMs) const;
  /// Waits for `ms` milliseconds. Returns false at once when the cleaning is aborted, its mandate has ended
  /// or the automation cycle has stopped. Both threads call this function.
  [[nodiscard]] bool Wait(int ms);

  // The carriage and the wiper (cleaning_moves.cpp).
  /// Brings the heads to the capping, at the height for a purge. Remembers where the carriage was.
  [[nodiscard]] bool MoveToCleaningPosition();
  /// Lets the heads drip over the open capping after the purge, while the capping's pumps run.
  [[nodiscard]] bool PurgeAtCapping();
  /// Shakes the carriage to and fro over the capping.
  [[nodiscard]] bool ShakeCarriage();
  /// Wipes all heads that print a selected ink.
  [[nodiscard]] bool WipeHeads();
  /// Wipes a head on a machine that does so with the command CMD_WIPING.
  [[nodiscard]] bool WipeInOneCommand(const Head& head);
  /// Wipes a head on the other machines: lowers the heads onto the wiper, and draws the wiper along.
  [[nodiscard]] bool WipeByStroke(const Head& head);
  /// Waits until the heads are so high above the wiper that the next moves may begin.
  [[nodiscard]] bool AwaitHeadsLifted();
  /// Notes that these inks need not be waited for any more, because their heads are wiped.
  void MarkWiped(InkSelection inks);
  /// Takes the heads back to where the job was printing. Without such a job caps the heads.
  [[nodiscard]] bool ReturnFromCleaning() const;

  // The pressure (cleaning_restore.cpp).
  /// Starts the thread that brings the ink's pressure back. `first` is the state with which it begins.
  void StartRestore(Restore first);
  /// Waits until that thread has ended. With `abort` the thread ends at once. Raises an error when the
  /// restore of the pressure takes too long. Returns false when the restore was cut short.
  [[nodiscard]] bool FinishRestore(bool abort);
  /// Does the thread's work, and returns its last state. `purged` are the inks whose pressure it brings back.
  [[nodiscard]] Restore RestoreThread(Restore first, InkSelection purged);
  /// Opens the tanks to the air until the pressure of the purge has gone.
  [[nodiscard]] bool RestoreAtmospheric(InkSelection purged);
  /// Puts the tanks under vacuum, until the ink is held in the nozzles again.
  [[nodiscard]] bool RestoreNegative(InkSelection purged);
  /// Waits until `isReached` returns true, which looks at the pressure in the tanks. A pressure unit measures
  /// one pressure for all tanks. A machine without such a unit waits for `blindMs` milliseconds instead.
  /// Returns false as Wait does.
  [[nodiscard]] bool AwaitPressure(bool (*isReached)(), int blindMs);
  /// Opens the inlets of the heads ink by ink, each as soon as its head is wiped. Returns `error` when the
  /// wiping takes too long.
  [[nodiscard]] Restore OpenInlets();
  /// Waits until the ink is held in the nozzles again, if the settings ask for that before the wiping. The
  /// wait ends after 40 s in any case. Returns false as Wait does.
  [[nodiscard]] bool AwaitMeniscusBeforeWiping();

  InkSelection selection_;   ///< the inks whose heads are cleaned
  std::int32_t startX_ = 0;  ///< where the carriage was before the cleaning, in encoder counts
  bool isOfPrint_ = false;   ///< the cleaning comes between two swathes of a job that is not paused

  // Shared with the thread that brings the pressure back.
  std::array<TWFflag, inkChannelLimit> wiped_;  ///< set for an ink whose head is wiped, or that takes no part
  plat::Event abort_{plat::Event::Reset::manual};  ///< ends all waits of the cleaning
  plat::Event restoreEnded_{plat::Event::Reset::manual};
  Restore restoreResult_ = Restore::idle;  ///< the thread's last state; to be read once the thread has ended
  plat::Thread restore_;
};
