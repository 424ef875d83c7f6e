#pragma once

#include <QObject>
#include <cstdint>
#include <functional>
#include <map>

/// The timers of one window, by numbers that it chooses. They follow the program's clock and stand still
/// while the GUI thread waits (see UI_Wait). Missed ticks merge into one. GUI thread.
class TWFtimers : public QObject {
 public:
  explicit TWFtimers(std::function<void(int id)> onTick) : onTick_(std::move(onTick)) {}

  void Start(int id, int periodMs);
  void Stop(int id);
  [[nodiscard]] bool IsRunning(int id) const { return timers_.contains(id); }

 protected:
  void timerEvent(QTimerEvent* event) override;

 private:
  struct Timer {
    std::int64_t period = 0, due = 0;  ///< as plat::ticks() counts
  };

  void Arm();

  std::function<void(int id)> onTick_;
  std::map<int, Timer> timers_;
  int alarm_ = 0;  ///< Qt's timer for the first that is due
};
