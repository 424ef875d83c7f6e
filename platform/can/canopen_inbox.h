#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "platform/can/canopen.h"
#include "platform/can/ring.h"
#include "platform/threads/shared.h"

namespace plat::canopen {

/// What the master has received, in four queues, and the thread that tells a listener of it. Any thread may
/// call, also the listener; putting and taking take no memory.
class Inbox {
 public:
  Inbox();
  ~Inbox();
  Inbox(const Inbox&) = delete;
  Inbox& operator=(const Inbox&) = delete;

  /// Called on the callback thread for a queue that has got something since the last call for it. It may
  /// wait, transfer objects, and close or destroy the master.
  using Listener = std::function<void(Queue queue)>;
  void listen(Listener listener);

  [[nodiscard]] std::optional<Pdo> next_pdo();
  [[nodiscard]] std::optional<Emergency> next_emergency();
  [[nodiscard]] std::optional<BusEvent> next_event();
  [[nodiscard]] std::optional<Sync> next_sync();

  // For the master.

  /// What finds its queue full is lost. An event tells of that, and is never lost itself.
  void put(const Pdo& pdo);
  void put(const Emergency& emergency);
  void put(const BusEvent& event);
  void put(const Sync& sync);
  void clear();

  /// No call of the listener begins afterwards, and a running one is waited for. False when the listener
  /// itself is the caller, as it cannot wait for its own end.
  bool close();

 private:
  class Caller;

  template <class T>
  void put(Queue queue, Guarded<Ring<T>>& ring, const T& item);

  Guarded<Ring<Pdo>> pdos_;
  Guarded<Ring<Emergency>> emergencies_;
  Guarded<Ring<BusEvent>> events_;
  Guarded<Ring<Sync>> syncs_;
  Shared<unsigned> overrun_;  ///< a bit for each queue
  /// Shared with its thread, which outlives this object when the listener destroys it.
  const std::shared_ptr<Caller> caller_;
};

}  // namespace plat::canopen
