#pragma once

#include <QBasicTimer>
#include <QObject>
#include <cstdint>
#include <functional>

/// Drops the presses that were made while a command held the GUI thread up: they were meant for what the
/// screen showed then. TWFpanel::OnWait is still offered each of them, as it may stop a motion that runs.
/// Releases do not pass through the filter. GUI thread.
class TWFpressFilter : public QObject {
 public:
  /// Runs the command, then DropIfHeldUp unless `keepsPresses`.
  void Time(const std::function<void()>& command, const std::function<bool()>& keepsPresses);
  /// True when the innermost command that runs has already taken 100 ms.
  [[nodiscard]] bool IsHeldUp() const;
  /// Drops the presses that wait now, if IsHeldUp.
  void DropIfHeldUp();

  /// True when a press of the pointer that is handed out now is to be dropped.
  [[nodiscard]] bool Drops() const { return roundsLeft_ > 0; }
  /// True when a posted press is to be dropped. `pressed`: its time in ms.
  [[nodiscard]] bool IsStale(std::int64_t pressed) const { return pressed < countFrom_; }

 protected:
  void timerEvent(QTimerEvent* event) override;

 private:
  std::int64_t commandStart_ = 0;  ///< ms; 0: none runs
  std::int64_t countFrom_ = 0;     ///< ms
  int roundsLeft_ = 0;             ///< rounds of the event loop whose presses are still dropped
  QBasicTimer roundTimer_;
};
