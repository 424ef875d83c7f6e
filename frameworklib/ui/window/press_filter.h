#pragma once

#include <QBasicTimer>
#include <QObject>
#include <cstdint>
#include <functional>
#include <optional>

#include "frameworklib/core/mandate.h"

/// Drops the presses that were made while a long command kept the GUI thread busy, because the operator meant
/// them for what the screen showed then. A dropped press may still stop a running motion: TWFpanel::OnWait is
/// offered each of them. Releases are never dropped. After a command with a TWFrevocable, presses of controls
/// that count later are not dropped either. GUI thread.
class TWFpressFilter : public QObject {
 public:
  /// Runs `command`. If it has taken 100 ms or more, the presses that were made meanwhile are dropped, unless
  /// `keepsPresses` then returns true. That is usually so when `command` answers a release, because an
  /// operator who lets go of an arrow and presses it again at once means that press.
  void RunCommand(const std::function<void()>& command, const std::function<bool()>& keepsPresses);
  /// Notes that the running command takes touches while it waits. TWFrevocable calls this.
  void NoteTouchesAreTaken() { command_.takesTouches.emplace(); }
  /// True when a command is running and has already taken 100 ms. Of commands inside one another the
  /// innermost counts.
  [[nodiscard]] bool IsHeldUp() const;
  /// Drops the presses that the operator has made but no window has got yet, if the running command has
  /// already taken 100 ms. A modal window calls this when it opens, because the operator had not seen it yet.
  void DropIfHeldUp();

  /// True when a press of the panel's own pointer is to be dropped if it is handed out now.
  [[nodiscard]] bool Drops() const { return roundsLeft_ > 0; }
  /// True when a press of a remote view is to be dropped. `pressed` is the time at which it was posted, in
  /// ms.
  [[nodiscard]] bool IsStale(std::int64_t pressed) const { return pressed < staleBefore_; }
  /// True when the command after which presses are dropped had a TWFrevocable, and no stop has come since
  /// that object was made. A press of a control that counts later (TWFpanel::CountsLater) is then not
  /// dropped: it came after the command had looked at the input for the last time.
  [[nodiscard]] bool TookTouches() const { return tookTouches_ && tookTouches_->Holds(); }

 protected:
  /// Called once in each round of the event loop while presses are dropped. Ends the dropping after two
  /// rounds.
  void timerEvent(QTimerEvent* event) override;

 private:
  struct Command {
    std::int64_t start = 0;  ///< when the command began, in ms; 0 while none runs
    /// Empty for a command that takes no touches. Otherwise the next stop ends this mandate, because a touch
    /// that was made before a stop must not begin a motion after it.
    std::optional<TWFmandate> takesTouches;
  };

  Command command_;  ///< the innermost command
  /// The `takesTouches` of the command after which presses are dropped.
  std::optional<TWFmandate> tookTouches_;
  /// Presses of remote views are dropped when they were posted before this time, in ms.
  std::int64_t staleBefore_ = 0;
  /// The number of rounds of the event loop in which presses of the panel's own pointer are still dropped.
  int roundsLeft_ = 0;
  QBasicTimer roundTimer_;  ///< ticks once in each round of the event loop
};
