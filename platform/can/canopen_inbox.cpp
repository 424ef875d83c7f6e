#include "platform/can/canopen_inbox.h"

#include <atomic>
#include <thread>

#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

namespace plat::canopen {

namespace {

/// The queue of process data has room for what arrives in about half a second when a bus of 1 Mbit/s is full.
constexpr std::size_t pdo_capacity = 4096;
/// The other queues have room for two items from every node.
constexpr std::size_t other_capacity = 256;

constexpr Queue queues[] = {Queue::pdos, Queue::emergencies, Queue::events, Queue::syncs};

/// The bit that stands for a queue in a set of queues.
constexpr unsigned bit_of(Queue queue) {
  return 1u << static_cast<unsigned>(queue);
}

template <class T>
std::optional<T> pop(Guarded<Ring<T>>& ring) {
  return ring.with([](Ring<T>& items) { return items.pop(); });
}

}  // namespace

/// The callback thread's work, and what other threads tell it.
class Inbox::Caller {
 public:
  void listen(Listener listener) {
    listener_.set(std::make_shared<const Listener>(std::move(listener)));
    wake_.set();
  }

  /// Notes that a queue has got something, and wakes the callback thread.
  void announce(Queue queue) {
    filled_ |= bit_of(queue);
    wake_.set();
  }

  /// Runs on the callback thread until close() is called.
  void run() {
    thread_ = std::this_thread::get_id();
    while (wake_.wait() && !closed_) {
      const auto listener = listener_.get();
      // Without a listener `filled_` stays as it is, so that the first listener learns what has arrived.
      if (!listener) continue;
      const unsigned filled = filled_.exchange(0);
      for (const Queue queue : queues) {
        if ((filled & bit_of(queue)) != 0 && !closed_) (*listener)(queue);
      }
    }
    // This frees what the listener holds. close() waits for that, unless the listener itself has called it.
    listener_.set(nullptr);
    // By this id close() finds out whether the listener itself has called it. The id is cleared, because the
    // system may give it to a new thread.
    thread_ = std::thread::id();
    ended_.set();
  }

  /// Does what Inbox::close() promises.
  bool close() {
    closed_ = true;
    wake_.set();
    return thread_.load() != std::this_thread::get_id() && ended_.wait();
  }

 private:
  Guarded<std::shared_ptr<const Listener>> listener_;
  std::atomic<unsigned> filled_ = 0;  ///< a bit for each queue that the listener still has to be told of
  std::atomic<bool> closed_ = false;
  std::atomic<std::thread::id> thread_;  ///< the callback thread while it runs
  Event wake_;
  Event ended_{Event::Reset::manual};  ///< set when the callback thread has done its last step
};

Inbox::Inbox()
    : pdos_(Ring<Pdo>(pdo_capacity)),
      emergencies_(Ring<Emergency>(other_capacity)),
      events_(Ring<BusEvent>(other_capacity)),
      syncs_(Ring<Sync>(other_capacity)),
      caller_(std::make_shared<Caller>()) {
  // The thread calls the listener, and the listener may destroy the master and this inbox with it. The thread
  // cannot join itself then, so it is detached. close() waits for the thread's last step instead.
  Thread::start_detached("CANopen calls", Priority::time_critical, [caller = caller_] { caller->run(); });
}

Inbox::~Inbox() {
  close();
}

bool Inbox::close() {
  return caller_->close();
}

void Inbox::listen(Listener listener) {
  caller_->listen(std::move(listener));
}

std::optional<Pdo> Inbox::next_pdo() {
  return pop(pdos_);
}

std::optional<Emergency> Inbox::next_emergency() {
  return pop(emergencies_);
}

/// Returns the oldest event. When there is none, the function makes an event for a queue that was full and
/// has lost items, if there is such a queue.
std::optional<BusEvent> Inbox::next_event() {
  if (const auto event = pop(events_)) return event;
  for (const Queue queue : queues) {
    if ((overrun_.fetch_and(~bit_of(queue)) & bit_of(queue)) == 0) continue;
    return BusEvent{BusEvent::Kind::queue_overrun, static_cast<std::uint8_t>(queue)};
  }
  return std::nullopt;
}

std::optional<Sync> Inbox::next_sync() {
  return pop(syncs_);
}

template <class T>
void Inbox::put(Queue queue, Guarded<Ring<T>>& ring, const T& item) {
  // An item that finds the queue full is lost. next_event() tells of the loss, so the listener has to be
  // called for the events, too.
  if (!ring.with([&](Ring<T>& items) { return items.push(item); })) {
    overrun_.fetch_or(bit_of(queue));
    caller_->announce(Queue::events);
  }
  caller_->announce(queue);  // a full queue, too, so that the listener empties it
}

void Inbox::put(const Pdo& pdo) {
  put(Queue::pdos, pdos_, pdo);
}

void Inbox::put(const Emergency& emergency) {
  put(Queue::emergencies, emergencies_, emergency);
}

void Inbox::put(const BusEvent& event) {
  put(Queue::events, events_, event);
}

void Inbox::put(const Sync& sync) {
  put(Queue::syncs, syncs_, sync);
}

void Inbox::clear() {
  const auto empty = [](auto& items) { items.clear(); };
  pdos_.with(empty);
  emergencies_.with(empty);
  events_.with(empty);
  syncs_.with(empty);
  overrun_ = 0;
}

}  // namespace plat::canopen
