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
/// wiped, a second thread brings the ink's pressure back. A step returns false when it has failed or a stop
/// has ended it.
class HeadsCleaning {
 public:
  explicit HeadsCleaning(InkSelection selection) : selection_(selection) {}

  /// Cleans the heads. Returns the index of the cleaning's record in the event log, or nothing when the
  /// cleaning has failed or another one runs. To be called only once for each object.
  std::optional<int> Execute(CleaningKind kind);

 private:
  /// The states of the thread that brings the ink's pressure back after the purge. The thread vents the tanks
  /// (`atmospheric`), puts them under vacuum (`negative`), and then opens the heads' inlets. After a soft
  /// cleaning the tanks are vented already, so the thread begins with `negative`.
  enum class Restore { idle, atmospheric, negative, openInlet, done, error };
  /// One print head. Some heads print several inks.
  struct Head {
    std::int32_t position = 0;  ///< where the carriage stands when this head is wiped, in encoder counts
    InkSelection inks;          ///< the inks that this head prints
  };

  // The sequence (cleaning.cpp).
  /// Does the whole cleaning, and then leaves the ink supply ready to print, however the cleaning has ended.
  [[nodiscard]] bool Clean(CleaningKind kind);
  /// Does the steps of the cleaning from the purge until the carriage has returned. To be called when the
  /// heads are at the capping.
  [[nodiscard]] bool PurgeAndWipe(CleaningKind kind);
  /// Presses ink through the heads, step by step as the recipe tells.
  [[nodiscard]] bool RunRecipe(const CleaningRecipe& recipe);
  /// Carries out one step of a recipe for one colour after the other. To be called on machines whose colours
  /// share a head.
  [[nodiscard]] bool PurgeByColour(const CleaningStep& step);
  /// Opens valve A, the inlet of the heads, for all inks in use, or closes it for all inks. Only the closing
  /// is used: the cleaning opens the valves with CTRL_OpenInkValves, or one by one.
  static void SetAllValvesA(bool open);
  /// Counts the cleaning for each selected ink, in the job's record and in the machine's counters.
  void CountCleaning(CleaningKind kind) const;
  /// Writes the cleaning into the event log, and returns the index of its record. `startTime` is in seconds
  /// since 1970.
  [[nodiscard]] int RecordCleaning(CleaningKind kind, std::int64_t startTime, std::int64_t durationMs) const;
  /// Waits for `ms` milliseconds. Returns false at once when the cleaning is aborted, its mandate has ended
  /// or the automation cycle has stopped. The cleaning's own thread calls this function, and so does the
  /// thread that brings the pressure back.
  [[nodiscard]] bool Wait(int ms);

  // The carriage and the wiper (cleaning_moves.cpp).
  /// Brings the heads to the capping, at the height for a purge. Remembers where the carriage was, and
  /// whether a job was printing, for ReturnFromCleaning.
  [[nodiscard]] bool MoveToCleaningPosition();
  /// Lets the heads drip over the open capping once the purge is over, while the capping's pumps suck the ink
  /// away. The details depend on the revision of the capping.
  [[nodiscard]] bool PurgeAtCapping();
  /// Shakes the carriage to and fro over the capping while the heads drip.
  [[nodiscard]] bool ShakeCarriage();
  /// Wipes all heads that print a selected ink.
  [[nodiscard]] bool WipeHeads();
  /// Wipes a head on the oldest machines or on the VX3, where the command CMD_WIPING does a whole wiping.
  [[nodiscard]] bool WipeInOneCommand(const Head& head);
  /// Wipes a head on all machines but the oldest ones and the VX3: lowers the heads onto the wiper, and draws
  /// the wiper along under them.
  [[nodiscard]] bool WipeByStroke(const Head& head);
  /// Waits until the heads are so high above the wiper that the next moves may begin.
  [[nodiscard]] bool AwaitHeadsLifted();
  /// Notes that the heads of these inks are wiped. The thread that brings the pressure back waits for that
  /// before it opens the heads' inlets.
  void MarkWiped(InkSelection inks);
  /// Returns true when the cleaning belongs to a job that goes on printing afterwards. Returns false when the
  /// job has been paused meanwhile.
  [[nodiscard]] bool PrintGoesOn() const;
  /// Takes the heads back to where the job was printing before the cleaning. Caps the heads instead when no
  /// job was printing, or when the job has been paused meanwhile.
  [[nodiscard]] bool ReturnFromCleaning() const;

  // The pressure (cleaning_restore.cpp).
  /// Starts the thread that brings the ink's pressure back. `first` is the state with which it begins.
  void StartRestore(Restore first);
  /// Waits until the thread that brings the pressure back has ended. With `abort` the thread ends at once.
  /// Raises an error when the restore of the pressure takes too long. Returns false when the restore was cut
  /// short, so that the tanks may be under any pressure.
  [[nodiscard]] bool FinishRestore(bool abort);
  /// Brings the pressure of the inks `purged` back. This is the work of the thread that StartRestore starts.
  /// Returns the thread's last state, which is `done` also when the work was cut short.
  [[nodiscard]] Restore RestoreThread(Restore first, InkSelection purged);
  /// Opens the tanks to the air until the pressure of the purge has gone.
  [[nodiscard]] bool RestoreAtmospheric(InkSelection purged);
  /// Puts the tanks under vacuum, and waits until the ink is held in the nozzles again.
  [[nodiscard]] bool RestoreNegative(InkSelection purged);
  /// Waits until the tanks have the pressure that `isReached` looks for. A machine without a pressure unit
  /// has no sensor that `isReached` could read, so it waits for `blindMs` milliseconds instead. Returns false
  /// when the cleaning has to end meanwhile.
  [[nodiscard]] bool AwaitPressure(bool (*isReached)(), int blindMs);
  /// Opens the inlets of the heads ink by ink, each as soon as its head is wiped. Returns `error` when the
  /// wiping takes too long. Otherwise returns `done`, also when the cleaning has to end meanwhile.
  [[nodiscard]] Restore OpenInlets();
  /// Waits until the ink is held in the nozzles again, if the settings ask for that before the wiping. The
  /// wait ends after 40 s in any case. Returns false when the cleaning has to end meanwhile.
  [[nodiscard]] bool AwaitMeniscusBeforeWiping();

  InkSelection selection_;   ///< the inks whose heads are cleaned
  std::int32_t startX_ = 0;  ///< where the carriage was before the cleaning, in encoder counts
  bool isOfPrint_ = false;   ///< true when a job that is not paused cleans the heads between two swathes

  // The cleaning shares these members with the thread that brings the pressure back.
  std::array<TWFflag, inkChannelLimit> wiped_;  ///< set for an ink whose head is wiped, or that takes no part
  plat::Event abort_{plat::Event::Reset::manual};  ///< ends all waits of the cleaning
  plat::Event restoreEnded_{plat::Event::Reset::manual};
  Restore restoreResult_ = Restore::idle;  ///< the thread's last state; to be read once the thread has ended
  plat::Thread restore_;
};
