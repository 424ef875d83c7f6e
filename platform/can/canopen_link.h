#pragma once

#include <memory>
#include <optional>

#include "platform/can/canopen.h"
#include "platform/can/port.h"
#include "platform/can/ring.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"

namespace plat::canopen {

/// The master's port and the one thread that reads and writes it. Senders only queue their frames: the
/// automation cycle so pays for one wake-up however many it has, and an interface with room for ten frames
/// takes a burst all the same.
///
/// A disturbed frame is no fault of the link, as its sender repeats it. A missing acknowledge becomes one
/// when it lasts.
class Link {
 public:
  /// Called on the link's thread.
  class Owner {
   public:
    virtual void on_frame(const CanFrame& frame) = 0;
    /// Called once for as long as the fault lasts; for lost frames each time.
    virtual void on_fault(BusEvent::OfLink fault) = 0;
    /// Called every few milliseconds. The frames that had arrived by `now` have been handed over.
    virtual void on_tick(Clock::time_point now) = 0;

   protected:
    ~Owner() = default;
  };

  Link(std::unique_ptr<CanPort> port, Owner& owner);
  ~Link();

  // One thread at a time.

  /// To be called while the link is stopped.
  [[nodiscard]] Status start(int bits_per_second);
  /// What is queued is still sent, if the bus takes it soon.
  void stop();
  /// Stops for good, and gives the port up.
  void close();

  // Any thread.

  [[nodiscard]] Status send(const CanFrame& frame);
  /// Ok, not_started or link_down.
  [[nodiscard]] Status status() const { return status_; }
  void set_acknowledge_limit(std::chrono::milliseconds limit) { acknowledge_limit_ = limit; }

 private:
  void serve();
  /// False when the port failed.
  bool read_port();
  /// False when frames are left.
  bool write_port();
  void go_down(CanResult why);
  void miss_acknowledge();

  struct Silence {
    Clock::time_point first, last;  ///< reports of a missing acknowledge
    bool reported = false;
  };

  std::unique_ptr<CanPort> port_;
  Owner& owner_;
  Guarded<Ring<CanFrame>> queue_;
  Shared<Status> status_ = Status::not_started;
  Shared<std::chrono::milliseconds> acknowledge_limit_ = std::chrono::milliseconds(1000);
  // For the link's thread alone.
  std::optional<CanFrame> offered_;  ///< out of the queue, but not yet taken by the port
  std::optional<Silence> silence_;

  Event queued_;
  Event end_;
  Thread thread_;
};

}  // namespace plat::canopen
