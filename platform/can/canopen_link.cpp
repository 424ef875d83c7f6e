#include "platform/can/canopen_link.h"

#include <utility>

#include "platform/threads/real_timer.h"

namespace plat::canopen {

namespace {

using std::chrono::milliseconds;

/// Capacities in frames. The link's own queue has room for four process data objects for every node. The
/// port's transmit queue is short. So it is soon full when the bus takes no frames, and write_port() notices.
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
  if (!port_) return Status::not_started;  // close() has given the port up
  port_->size_queues(port_receive_size, port_transmit_size);
  if (!port_->set_bit_rate(bits_per_second) || !port_->start()) return Status::interface_error;
  // A sender repeats its message until somebody acknowledges it. So old messages may arrive as soon as the
  // port is started, such as the boot-up messages of nodes. They are out of date, and are dropped.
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
    // The time is taken before the port is read. So an answer that has arrived by `now` is handed over before
    // on_tick() looks for overdue answers.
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
        // Nothing is lost, because the sender repeats the frame.
        break;
      case CanResult::unacknowledged:
        miss_acknowledge();
        break;
      case CanResult::bus_off:
      case CanResult::error:
        go_down(result);
        return false;
      case CanResult::empty:
      case CanResult::full:  // only a write has this result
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
      // Not every interface reports a missing acknowledge. With some, the port just stays full. So a full
      // port counts as a sign that acknowledges are missing.
      miss_acknowledge();
      return false;
    }
    // When the port has failed or has left the bus, the frame is dropped.
    if (result != CanResult::done) go_down(result);
    // A port that was full can take a frame again only after somebody has acknowledged an earlier frame.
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
  // A silence is a span of time in which acknowledges are missing. When the last missing acknowledge is
  // longer ago than the limit, a new silence begins.
  if (!silence_ || now - silence_->last > limit) silence_ = {now, now};
  silence_->last = now;
  if (now - silence_->first >= limit && !std::exchange(silence_->reported, true)) {
    owner_.on_fault(BusEvent::unacknowledged);
  }
}

}  // namespace plat::canopen
