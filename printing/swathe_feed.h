#pragma once

#include "heads/head_link.h"
#include "machine/commands/waits.h"
#include "platform/threads/shared.h"
#include "platform/threads/wait.h"

/// Brings the swathes of one job to the heads. The thread of whoever has started the job sends the swathes,
/// while job control prints them, one in each pass. This object lets the sender get only a few swathes ahead.
class SwatheFeed {
 public:
  /// How many swathes the heads can have that are not printed yet.
  static constexpr int mostAhead = 8;

  // These operations are for whoever has started the job.
  /// Sends the next swathe to the heads, and tells job control by ReadySwathes that the swathe can be
  /// printed. First waits until the heads have room for it. Returns false when the job needs no more swathes,
  /// or when the heads have refused this one.
  bool SendSwathe();
  /// Waits until the job has ended and another one can start.
  void AwaitEnd() { ended_.wait(); }

  // These operations are for job control.
  /// Lets the first swathes be sent. The job has `swathes` of them in all, each of this size. With `isDry`
  /// there are no heads, and the swathes are only counted.
  void Open(int swathes, SwatheSize size, bool isDry);
  /// Lets another swathe be sent, because one was printed.
  void MakeRoom() { room_.release(); }
  /// Returns true when the heads have refused a swathe.
  [[nodiscard]] bool HasFailed() const { return hasFailed_; }
  /// Ends the sending, also for a sender that waits for room. Swathes that were not printed are forgotten.
  void Close();
  /// Ends the wait of AwaitEnd.
  void SignalEnd() { ended_.set(); }

 private:
  /// Counts the swathes that the heads have room for: 0 before Open, and `mostAhead` at most.
  plat::Semaphore room_{mostAhead};
  /// Close sets `closed_`, after which no swathe is sent. SignalEnd sets `ended_` when the job is over.
  plat::Event closed_{plat::Event::Reset::manual}, ended_{plat::Event::Reset::manual};
  plat::Shared<bool> hasFailed_;

  ExchangeLock sending_;  ///< held while a swathe is sent; guards the members below
  int unsent_ = 0;        ///< how many swathes of the job are still to be sent
  SwatheSize size_;
  bool isDry_ = false;
};
