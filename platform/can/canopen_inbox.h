#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "platform/can/canopen.h"
#include "platform/can/ring.h"
#include "platform/threads/shared.h"

namespace plat::canopen {

/// Keeps what the master has received, in four queues, until the program takes it. A thread of the inbox, the
/// callback thread, tells a listener which queues have got something. Any thread may call these functions,
/// also the listener itself. Putting items in and taking them out allocates no memory.
class Inbox {
 public:
  Inbox();
  ~Inbox();
  Inbox(const Inbox&) = delete;
  Inbox& operator=(const Inbox&) = delete;

  /// The function that the callback thread calls when something has come into `queue`. One call can stand for
  /// several items, so the listener has to empty the queue. The listener may wait, transfer objects, and
  /// close or destroy the master.
  using Listener = std::function<void(Queue queue)>;
  /// Sets the listener, which is also told of what has arrived while there was none.
  void listen(Listener listener);

  /// Each of these functions takes the oldest item out of its queue. The result is none when the queue is
  /// empty.
  [[nodiscard]] std::optional<Pdo> next_pdo();
  [[nodiscard]] std::optional<Emergency> next_emergency();
  [[nodiscard]] std::optional<BusEvent> next_event();
  [[nodiscard]] std::optional<Sync> next_sync();

  // These functions are for the master.

  /// Each of these functions adds an item to its queue. An item that finds its queue full is lost.
  /// next_event() then tells of the loss by an event that cannot be lost itself.
  void put(const Pdo& pdo);
  void put(const Emergency& emergency);
  void put(const BusEvent& event);
  void put(const Sync& sync);
  /// Empties all queues.
  void clear();

  /// Ends the calls of the listener for good, and waits until a running call is over. Returns false without
  /// waiting when the listener itself is the caller, because it cannot wait for its own end.
  bool close();

 private:
  class Caller;

  template <class T>
  void put(Queue queue, Guarded<Ring<T>>& ring, const T& item);

  Guarded<Ring<Pdo>> pdos_;
  Guarded<Ring<Emergency>> emergencies_;
  Guarded<Ring<BusEvent>> events_;
  Guarded<Ring<Sync>> syncs_;
  Shared<unsigned> overrun_;  ///< a bit for each queue that has lost items, until next_event() tells of that
  /// The callback thread's own object. The thread shares it, because the listener may destroy the master and
  /// this inbox with it. The thread then outlives the inbox.
  const std::shared_ptr<Caller> caller_;
};

}  // namespace plat::canopen
