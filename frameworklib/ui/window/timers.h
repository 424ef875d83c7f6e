#pragma once

#include <QObject>
#include <cstdint>
#include <functional>
#include <map>

/// The timers of one window, each with a number that the window chooses. They follow the program's clock, and
/// stand still while the GUI thread is in UI_Wait. A timer that is late ticks at once, and then once more for
/// all further ticks that it has missed. GUI thread.
class TWFtimers : public QObject {
 public:
  explicit TWFtimers(std::function<void(int id)> onTick) : onTick_(std::move(onTick)) {}

  /// Starts the timer, or starts it anew when it is running. It calls `onTick` every `periodMs` milliseconds
  /// until Stop.
  void Start(int id, int periodMs);
  void Stop(int id);
  [[nodiscard]] bool IsRunning(int id) const { return timers_.contains(id); }

 protected:
  /// Called by Qt when the first timer is due. Calls `onTick` for each timer that is due.
  void timerEvent(QTimerEvent* event) override;

 private:
  /// The time between two ticks, and the moment of the next tick. Both are in counts of plat::ticks().
  struct Timer {
    std::int64_t period = 0, due = 0;
  };

  /// Sets Qt's timer to the moment at which the first of the timers is due.
  void Arm();

  std::function<void(int id)> onTick_;
  std::map<int, Timer> timers_;
  int alarm_ = 0;  ///< the id of the one Qt timer that serves all timers; 0 while none runs
};
