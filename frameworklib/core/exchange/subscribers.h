#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/threads/mutex.h"
#include "platform/threads/shared.h"

class TWFlinkQueue;
class TWFparm;
class TWFshvar;

/// The peer programs that subscribed to one object: a shared variable, a parameter or a widget of the main
/// panel. Only the exchange adds and removes subscribers; any thread queues changes, the automation cycle
/// included, which costs no allocation and no waiting for a link.
class TWFsubscriberList {
 public:
  static constexpr int capacity = 8;

  /// `handle` is what the peer calls the object. False when the list is full.
  bool AddSubscriber(std::shared_ptr<TWFlinkQueue> link, std::uint64_t handle);
  /// Takes out one subscription of that link.
  void RemoveSubscriber(const TWFlinkQueue* link);

  /// `force`: also to links that are not ready yet, but to none that is short of room.
  void QueueValue(const TWFshvar& variable, bool force);
  void QueueParmText(const TWFparm& parm, bool force);
  void QueueFlag(bool flag);

  [[nodiscard]] bool IsEmpty() const { return count_ == 0; }
  // Queue what a link has missed, because it was not ready or had no room. False while there still is no room
  // for it. Called by the link's own thread.
  [[nodiscard]] bool QueueMissedValue(const TWFshvar& variable, const TWFlinkQueue* link);
  [[nodiscard]] bool QueueMissedParmText(const TWFparm& parm, const TWFlinkQueue* link);

 private:
  struct Entry {
    std::shared_ptr<TWFlinkQueue> link;  ///< null: free
    std::uint64_t handle = 0;
    bool missed = false;
  };

  /// Queues by `send`, which answers whether the entry's link took the message.
  template <class Send>
  void QueueToAll(Send send);
  template <class Send>
  [[nodiscard]] bool QueueMissed(const TWFlinkQueue* link, Send send);
  /// Brings parmText_ up to date, without calling the parameter under the lock.
  void ReadParmText(const TWFparm& parm);

  plat::Mutex mutex_;
  std::array<Entry, capacity> entries_;
  plat::Shared<int> count_ = 0;

  // Used only in the list of a parameter.
  std::string parmText_;  ///< the latest that was read, as it goes over the wire
  std::uint64_t parmTextTurn_ = 0;
  std::atomic<std::uint64_t> turns_ = 0;
};
