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

/// The links to peer programs that follow one object: a shared variable, a parameter, or a widget of the main
/// panel. Only the exchange adds and removes subscribers. Any thread may queue a change, also the automation
/// cycle, because queueing never waits for a link.
class TWFsubscriberList {
 public:
  static constexpr int capacity = 8;  ///< the most subscribers of one object

  /// Adds the link of a peer program that wants to follow the object. `handle` is the number by which the
  /// peer knows the object. Returns false when the list is full.
  bool AddSubscriber(std::shared_ptr<TWFlinkQueue> link, std::uint64_t handle);
  /// Removes one subscription of this link. A link that follows the object twice needs a second call.
  void RemoveSubscriber(const TWFlinkQueue* link);

  // These queue the object's present value to all subscribers. Without `force` the message tells a change,
  // and goes only to links that are ready. A link is ready once its client has asked for all its objects.
  //
  // With `force` the message brings a new subscriber up to date, so it also goes to links that are not ready
  // yet. The other subscribers get the value once more. A link whose queue is half full does not take the
  // message, because the other half is kept for changes.
  //
  // QueueFlag is for a widget: true tells the subscribers that the widget was pressed, and false that it was
  // released. A link that is not ready yet never learns of it.
  void QueueValue(const TWFshvar& variable, bool force);
  void QueueParmText(const TWFparm& parm, bool force);
  void QueueFlag(bool flag);

  /// Returns true when nobody follows the object.
  [[nodiscard]] bool IsEmpty() const { return count_ == 0; }
  // These queue the object's present value to one link if that link has missed a change, because the link was
  // not ready or its queue had no room. They return false when the queue still has no room. To be called by
  // the link's receiving thread.
  [[nodiscard]] bool QueueMissedValue(const TWFshvar& variable, const TWFlinkQueue* link);
  [[nodiscard]] bool QueueMissedParmText(const TWFparm& parm, const TWFlinkQueue* link);

 private:
  /// One place of the list.
  struct Entry {
    std::shared_ptr<TWFlinkQueue> link;  ///< null when the place is free
    std::uint64_t handle = 0;            ///< the number by which the peer knows the object
    bool missed = false;                 ///< the link has not got the latest change
  };

  /// Calls `send` for each subscriber. `send` queues a message, and returns false when the link has not taken
  /// the message. The subscriber is then noted as one that has missed a change.
  template <class Send>
  void QueueToAll(Send send);
  /// Calls `send` for the subscriptions of this link that have missed a change. Returns false when one of
  /// them still has not got the value.
  template <class Send>
  [[nodiscard]] bool QueueMissed(const TWFlinkQueue* link, Send send);
  /// Reads the parameter's present text into `parmText_`, unless another thread has already put a newer text
  /// there. The parameter is asked for its text before the list's lock is taken, because the parameter may
  /// take a lock of its own for that.
  void ReadParmText(const TWFparm& parm);

  plat::Mutex mutex_;
  std::array<Entry, capacity> entries_;
  plat::Shared<int> count_ = 0;  ///< the number of subscribers, which IsEmpty reads without the lock

  // Only the list of a parameter uses the following members. Threads that change the parameter at the same
  // time draw numbers, so that an older text does not replace a newer one.
  std::string parmText_;                  ///< the latest text, encoded as it goes over the wire
  std::uint64_t parmTextTurn_ = 0;        ///< the number that belongs to `parmText_`
  std::atomic<std::uint64_t> turns_ = 0;  ///< the number that was drawn last
};
