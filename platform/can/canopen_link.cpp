#include "platform/can/canopen_link.h"

#include <utility>

#include "platform/threads/real_timer.h"

namespace plat::canopen {

namespace {

using std::chrono::milliseconds;

/// Capacities in frames. The link's own queue has room for four process data objects for every node. The
/// port's transmit queue is short, so that a full bus is soon noticed.
constexpr std::size_t queue_size = 512, port_receive_size = 4096, port_transmit_size = 64;

constexpr milliseconds tick_period(5);          ///< the time between two calls of Owner::on_tick()
constexpr milliseconds retry_period(1);         ///< how soon a frame is offered to a full port again
constexpr milliseconds last_frames_limit(100);  ///< how long stop() still tries to send queued frames

}  // namespace

Link::Link(std::unique_ptr<CanPort> port, Owner& owner)
    : port_(std::move(port)), owner_(owner), queue_(Ring<CanFrame>(queue_size)) {}

Link::~Link() {
  stop();
}

Status Link::start(int bits_per_second) {
  if (!port_) return Status::not_started;
  port_->size_queues(port_receive_size, port_transmit_size);
  if (!port_->set_bit_rate(bits_per_second) || !port_->start()) return Status::interface_error;
  // Messages that nobody could hear have waited until now, such as the boot-up messages of nodes. They are
  // out of date, so they are dropped.
  CanFrame past;
  for (std::size_t i = 0; i < port_receive_size && has_frame(port_->read(past)); ++i) {
  }
  queue_.with([](auto& frames) { frames.clear(); });
  offered_.reset();
  silence_.reset();
  status_ = Status::ok;
  thread_ = Thread("CANopen", Priority::time_critical, [this] { serve(); });
  return Status::ok;
}

void Link::stop() {
  if (!thread_.joinable()) return;
  end_.set();
  thread_.join();
  status_ = Status::not_started;
  port_->stop();
}

void Link::close() {
  stop();
  port_.reset();
}

Status Link::send(const CanFrame& frame) {
  if (const Status status = status_; status != Status::ok) return status;
  if (!queue_.with([&](auto& frames) { return frames.push(frame); })) return Status::transmit_queue_full;
  queued_.set();
  return Status::ok;
}

void Link::serve() {
  RealTimer tick(tick_period), retry(retry_period);
  auto last_tick = Clock::now();
  while (true) {
    const auto now = Clock::now();
    const bool port_works = read_port();
    // The timer `tick` only wakes the thread. Other items can wake it all the time, so the clock decides when
    // a tick is due.
    if (now - last_tick >= tick_period) {
      last_tick = now;
      owner_.on_tick(now);
    }
    // A full port does not tell when it has room again, so the thread tries again after a while. Otherwise it
    // waits for new frames to send.
    Waitable* const sending = write_port() ? static_cast<Waitable*>(&queued_) : &retry;
    // The thread does not wait for a port that has failed. Such a port may stay ready for ever, and the
    // thread would never sleep. wait_any() returns the index of the item that is ready: 0 is `end_`.
    Waitable* const items[] = {&end_, sending, &tick, port_.get()};
    if (wait_any(std::span(items).first(port_works ? 4 : 3)) == 0) break;
  }
  // The frames that were queued last are still sent, if the port takes them in time.
  RealTimer limit(last_frames_limit);
  while (!write_port() && wait_any({&limit, &retry}) != 0) {
  }
}

bool Link::read_port() {
  CanFrame frame;
  // The number of frames is limited, so that a flood of frames does not keep the thread from everything else.
  for (std::size_t i = 0; i < port_receive_size; ++i) {
    switch (const CanResult result = port_->read(frame)) {
      case CanResult::overrun:
        owner_.on_fault(BusEvent::frames_lost);
        [[fallthrough]];
      case CanResult::done:
        // Whoever has sent a frame can also acknowledge ours.
        silence_.reset();
        owner_.on_frame(frame);
        break;
      case CanResult::disturbed:
        break;
      case CanResult::unacknowledged:
        miss_acknowledge();
        break;
      case CanResult::bus_off:
      case CanResult::error:
        go_down(result);
        return false;
      case CanResult::empty:
      case CanResult::full:
        return true;
    }
  }
  return true;
}

bool Link::write_port() {
  while (true) {
    const bool was_refused = offered_.has_value();
    if (!was_refused) offered_ = queue_.with([](auto& frames) { return frames.pop(); });
    if (!offered_) return true;
    const CanResult result = port_->write(*offered_);
    if (result == CanResult::full) {
      // Not every interface reports a missing acknowledge. Without a report, its queue just stays full.
      miss_acknowledge();
      return false;
    }
    // The frame is dropped when the link is down.
    if (result != CanResult::done) go_down(result);
    // The port has room again, so somebody has acknowledged a frame.
    if (was_refused) silence_.reset();
    offered_.reset();
  }
}

void Link::go_down(CanResult why) {
  if (status_.exchange(Status::link_down) == Status::link_down) return;
  owner_.on_fault(why == CanResult::bus_off ? BusEvent::bus_off : BusEvent::port_failed);
}

void Link::miss_acknowledge() {
  const auto now = Clock::now();
  const milliseconds limit = acknowledge_limit_;
  // When an acknowledge is missing again after a long time without trouble, a new silence begins.
  if (!silence_ || now - silence_->last > limit) silence_ = {now, now};
  silence_->last = now;
  if (now - silence_->first >= limit && !std::exchange(silence_->reported, true)) {
    owner_.on_fault(BusEvent::unacknowledged);
  }
}

}  // namespace plat::canopen
