#pragma once

#include <array>
#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "machine/units/cleaning/recipes.h"
#include "machine/units/ink/ink_valves.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// One cleaning of the heads: purge over the capping, wipe, return. It drives the machine through the command
/// layer. While it wipes, a thread of its own brings the ink's pressure back. Every step that answers false
/// has failed, and whatever failed has reported that itself.
class HeadsCleaning {
 public:
  explicit HeadsCleaning(InkSelection selection) : selection_(selection) {}

  /// Answers as WIPING_CleanHeads does. To be called once.
  std::optional<int> Execute(CleaningKind kind);

 private:
  enum class Restore { idle, atmospheric, negative, openInlet, done, error };
  /// Where the carriage stands to wipe a head, in counts, and the inks that it prints.
  struct Head {
    std::int32_t position = 0;
    InkSelection inks;
  };

  // The sequence (cleaning.cpp).
  [[nodiscard]] bool Clean(CleaningKind kind);
  [[nodiscard]] bool PurgeAndWipe(CleaningKind kind);
  [[nodiscard]] bool RunRecipe(const CleaningRecipe& recipe);
  [[nodiscard]] bool PurgeByGroups(const CleaningStep& step);
  static void SetAllValvesA(bool open);
  void CountCleaning(CleaningKind kind) const;
  [[nodiscard]] int RecordCleaning(CleaningKind kind, std::int64_t startTime, std::int64_t durationMs) const;
  /// False, and at once, when the cleaning is aborted, its mandate has ended or the automation cycle has
  /// stopped. Called by both threads.
  [[nodiscard]] bool Wait(int ms);

  // The carriage and the wiper (cleaning_moves.cpp).
  [[nodiscard]] bool MoveToCleaningPosition();
  [[nodiscard]] bool PurgeAtCapping();
  [[nodiscard]] bool ShakeCarriage();
  [[nodiscard]] bool WipeHeads();
  [[nodiscard]] bool WipeInOneCommand(const Head& head);
  [[nodiscard]] bool WipeByStroke(const Head& head);
  [[nodiscard]] bool AwaitHeadsLifted();
  void MarkWiped(InkSelection inks);
  [[nodiscard]] bool ReturnFromCleaning() const;

  // The pressure (cleaning_restore.cpp).
  void StartRestore(Restore first);
  /// Waits until the thread has ended, which `abort` has it do at once. True when nothing has cut the restore
  /// short.
  [[nodiscard]] bool FinishRestore(bool abort);
  [[nodiscard]] Restore RestoreThread(Restore first, InkSelection purged);
  [[nodiscard]] bool RestoreAtmospheric(InkSelection purged);
  [[nodiscard]] bool RestoreNegative(InkSelection purged);
  /// A machine that cannot measure the pressure waits for `blindMs`.
  [[nodiscard]] bool AwaitPressure(bool (*isReached)(), int blindMs);
  [[nodiscard]] Restore OpenInlets();
  [[nodiscard]] bool AwaitMeniscusBeforeWiping();

  InkSelection selection_;
  std::int32_t startX_ = 0;
  bool isOfPrint_ = false;  ///< the cleaning comes between two swathes, not in the print's pause

  // Shared with the thread that brings the pressure back.
  std::array<TWFflag, inkChannelLimit> wiped_;  ///< set for an ink that is wiped or takes no part
  plat::Event abort_{plat::Event::Reset::manual};
  plat::Event restoreEnded_{plat::Event::Reset::manual};
  Restore restoreResult_ = Restore::idle;  ///< to be read after the join
  plat::Thread restore_;
};
