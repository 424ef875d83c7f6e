#pragma once

#include <memory>
#include <optional>

#include "platform/can/canopen.h"
#include "platform/can/port.h"
#include "platform/can/ring.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"

namespace plat::canopen {

/// Connects the master to the bus: one thread reads and writes the master's CAN port. Senders only queue
/// their frames for this thread. So no sender waits for the bus, and a burst of frames can be longer than the
/// queue of the CAN interface.
///
/// A disturbed frame is not reported as a fault, because its sender repeats the frame. A missing acknowledge
/// is reported only when it lasts.
class Link {
 public:
  /// The master, as far as the link knows it. The link's thread calls these functions.
  class Owner {
   public:
    /// Takes a frame that has arrived.
    virtual void on_frame(const CanFrame& frame) = 0;
    /// Takes a fault of the link. A fault that lasts is reported once. Lost frames are reported each time.
    virtual void on_fault(BusEvent::OfLink fault) = 0;
    /// Called every few milliseconds. What had arrived by `now` is handed over first, so that an answer in
    /// time is not taken for a late one.
    virtual void on_tick(Clock::time_point now) = 0;

   protected:
    ~Owner() = default;
  };

  Link(std::unique_ptr<CanPort> port, Owner& owner);
  ~Link();

  // Only one thread at a time may call these functions.

  /// Starts the port and the link's thread. To be called while the link is stopped.
  [[nodiscard]] Status start(int bits_per_second);
  /// Leaves the bus. Frames that are still queued are sent first, if the bus takes them within a tenth of a
  /// second.
  void stop();
  /// Stops the link for good, and gives the port up.
  void close();

  // Any thread may call these functions.

  /// Queues a frame for sending. Returns transmit_queue_full when there is no room, and status() when the
  /// link is not up.
  [[nodiscard]] Status send(const CanFrame& frame);
  /// Returns `ok`, `not_started` or `link_down`.
  [[nodiscard]] Status status() const { return status_; }
  /// Sets how long acknowledges may be missing before the owner is told of that; 1 s unless set.
  void set_acknowledge_limit(std::chrono::milliseconds limit) { acknowledge_limit_ = limit; }

 private:
  /// Runs on the link's thread until stop() is called.
  void serve();
  /// Hands to the owner what has arrived at the port. Returns false when the port has failed or has left the
  /// bus.
  bool read_port();
  /// Gives the frames in `queue_` to the port. Returns false when the port has no room for all of them.
  bool write_port();
  /// Notes that the link is down, and tells the owner of that once.
  void go_down(CanResult why);
  /// To be called each time an acknowledge seems to be missing. When this has gone on for
  /// `acknowledge_limit_`, the owner is told once.
  void miss_acknowledge();

  /// A span of time in which acknowledges are missing.
  struct Silence {
    Clock::time_point first, last;  ///< when miss_acknowledge() was called first and last
    bool reported = false;
  };

  std::unique_ptr<CanPort> port_;
  Owner& owner_;
  Guarded<Ring<CanFrame>> queue_;
  Shared<Status> status_ = Status::not_started;
  Shared<std::chrono::milliseconds> acknowledge_limit_ = std::chrono::milliseconds(1000);
  // While the link's thread runs, only this thread uses these members.
  std::optional<CanFrame> offered_;  ///< taken out of `queue_`, but not yet taken by the port
  std::optional<Silence> silence_;   ///< none while no acknowledge is missing

  Event queued_;  ///< set when a frame was queued
  Event end_;     ///< tells the link's thread to end
  Thread thread_;
};

}  // namespace plat::canopen
