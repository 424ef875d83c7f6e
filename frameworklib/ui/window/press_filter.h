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
  /// The innermost command that runs has taken long.
  [[nodiscard]] bool IsHeldUp() const;
  /// Drops the presses that wait now, if that is so.
  void DropIfHeldUp();

  /// For a press of the pointer that is being handed out.
  [[nodiscard]] bool Drops() const { return roundsLeft_ > 0; }
  /// For presses that are posted, by their time in ms.
  [[nodiscard]] bool IsStale(std::int64_t pressed) const { return pressed < countFrom_; }

 protected:
  void timerEvent(QTimerEvent* event) override;

 private:
  std::int64_t commandStart_ = 0;  ///< ms; 0: none runs
  std::int64_t countFrom_ = 0;     ///< ms
  int roundsLeft_ = 0;             ///< of the event loop, without presses
  QBasicTimer roundTimer_;
};
