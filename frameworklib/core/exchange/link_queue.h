#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "frameworklib/core/exchange/link_wire.h"
#include "platform/threads/mutex.h"
#include "platform/threads/shared.h"
#include "platform/threads/wait.h"

class TWFshvar;

/// The changes that wait to be sent over one link to a peer program. Shared by the link and by the subscriber
/// lists, so that queueing a change never meets a link that is gone. Any thread may queue, the automation
/// cycle included: that allocates nothing and never waits for the socket.
class TWFlinkQueue {
 public:
  static constexpr std::uint32_t slotCount = 128;
  static constexpr std::uint32_t slotsForForced = slotCount / 2;

  /// One queued message as it goes over the wire.
  struct Message {
    std::array<std::byte, 124> bytes{};
    std::uint32_t length = 0;
  };

  // Each queues one message about the object that the peer knows by `handle`. False when nothing was queued,
  // as the link is not ready. A message with `force` does not need a ready link, but a queue that is less
  // than half full: a value that nobody has changed can wait, and must not push out a change.
  bool SendValue(const TWFshvar& variable, std::uint64_t handle, bool force);
  /// `text`: as it goes over the wire.
  bool SendParmText(std::string_view text, std::uint64_t handle, bool force);
  bool SendFlag(bool flag, std::uint64_t handle);

  // For the link's own threads.
  /// From now on messages pass without force.
  void SetReady() { ready_ = true; }
  [[nodiscard]] bool IsReady() const { return ready_; }
  /// Waits for the oldest message and takes it. False once the link has ended.
  [[nodiscard]] bool Take(Message& message);
  /// Waits until a forced message finds room, or the link has ended. False after `ms` milliseconds.
  [[nodiscard]] bool AwaitRoom(int ms);
  /// True once for each time that the queue filled up and messages were lost.
  [[nodiscard]] bool TakeOverrun() { return overrun_.exchange(false); }
  /// Nothing is queued or taken any more.
  void End();

 private:
  /// `fill` writes the message under the lock: of two threads that queue the same object, the later one reads
  /// the newer value.
  template <class Fill>
  bool Enqueue(bool force, Fill fill);

  plat::Mutex mutex_;
  std::array<Message, slotCount> slots_;
  std::uint32_t oldest_ = 0;
  std::uint32_t count_ = 0;
  bool full_ = false;  ///< messages were lost since the queue was last empty
  bool ended_ = false;
  plat::Event changed_;
  plat::Event hasRoom_;
  plat::Shared<bool> ready_ = false;
  plat::Shared<bool> overrun_ = false;
};
