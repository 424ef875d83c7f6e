#pragma once

#include <QBasicTimer>
#include <QObject>
#include <cstdint>
#include <functional>

/// Drops the presses that were made while a long command kept the GUI thread busy, because the operator meant
/// them for what the screen showed then. A dropped press may still stop a running motion: TWFpanel::OnWait is
/// offered each of them. Releases are never dropped. GUI thread.
class TWFpressFilter : public QObject {
 public:
  /// Runs `command`. If it has taken 100 ms or more, the presses that were made meanwhile are dropped, unless
  /// `keepsPresses` then returns true.
  void RunCommand(const std::function<void()>& command, const std::function<bool()>& keepsPresses);
  /// True when a command is running and has already taken 100 ms. Of commands inside one another the
  /// innermost counts.
  [[nodiscard]] bool IsHeldUp() const;
  /// Drops the presses that are still waiting to be handed out, if IsHeldUp.
  void DropIfHeldUp();

  /// True when a press of the panel's own pointer is to be dropped if it is handed out now.
  [[nodiscard]] bool Drops() const { return roundsLeft_ > 0; }
  /// True when a press of a remote view is to be dropped. `pressed` is the time at which it was posted, in
  /// ms.
  [[nodiscard]] bool IsStale(std::int64_t pressed) const { return pressed < staleBefore_; }

 protected:
  /// Counts the rounds of the event loop.
  void timerEvent(QTimerEvent* event) override;

 private:
  std::int64_t commandStart_ = 0;  ///< when the innermost command began, in ms; 0 while none runs
  std::int64_t staleBefore_ = 0;   ///< when presses were dropped last, in ms
  int roundsLeft_ = 0;             ///< the number of rounds of the event loop that still drop presses
  QBasicTimer roundTimer_;         ///< ticks once in each round of the event loop
};
