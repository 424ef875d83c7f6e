#pragma once

#include "heads/head_link.h"
#include "machine/commands/waits.h"
#include "platform/threads/shared.h"
#include "platform/threads/wait.h"

/// The way of one job's swathes to the heads. One thread hands them over, job control takes them pass by
/// pass.
class SwatheFeed {
 public:
  static constexpr int mostAhead = 8;

  // For whoever has started the job.
  /// Waits until the job has room for another swathe, sends it and releases the pass semaphore. False when
  /// the job needs no more.
  bool SendSwathe();
  /// Waits until the job has ended and JobState is 0.
  void AwaitEnd() { ended_.wait(); }

  // For job control.
  /// `isDry`: there are no heads to send to.
  void Open(int swathes, SwatheSize size, bool isDry);
  /// A swathe was printed.
  void MakeRoom() { room_.release(); }
  /// The heads have refused a swathe.
  [[nodiscard]] bool HasFailed() const { return hasFailed_; }
  /// Empties the pass semaphore; nothing is sent afterwards.
  void Close();
  void SignalEnd() { ended_.set(); }

 private:
  plat::Semaphore room_{mostAhead};
  plat::Event closed_{plat::Event::Reset::manual}, ended_{plat::Event::Reset::manual};
  plat::Shared<bool> hasFailed_;

  ExchangeLock sending_;  ///< guards the members that follow
  int unsent_ = 0;
  SwatheSize size_;
  bool isDry_ = false;
};
