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

/// The changes that wait to be sent over one link to a peer program. Link and subscriber lists share this
/// object, so a change may also be queued when the link has just ended. Any thread may queue a change, also
/// the automation cycle, because queueing takes no memory and never waits for the socket.
class TWFlinkQueue {
 public:
  static constexpr std::uint32_t slotCount = 128;
  /// While this many messages or more wait, the queue takes no message with `force` (see SendValue).
  static constexpr std::uint32_t slotsForForced = slotCount / 2;

  /// A message as it goes over the wire.
  struct Message {
    /// There is room for the longest message that is queued: a header of 24 bytes with the 100 bytes of a
    /// parameter's text.
    std::array<std::byte, 124> bytes{};
    std::uint32_t length = 0;
  };

  // Each of these functions queues a message about the object that the peer knows by `handle`. It returns
  // false when the queue does not take the message.
  //
  // Messages without `force` tell changes, and are only taken once the link is ready. Messages with `force`
  // bring the peer up to date, and are also taken before the link is ready. They can wait, so a queue that is
  // half full does not take them: otherwise they could push changes out.
  bool SendValue(const TWFshvar& variable, std::uint64_t handle, bool force);
  /// Queues the text of a parameter. `text` is already encoded as it goes over the wire. `force` means the
  /// same as for SendValue.
  bool SendParmText(std::string_view text, std::uint64_t handle, bool force);
  /// Queues the press of a widget, or its release when `flag` is false. Like any change, this is only taken
  /// once the link is ready.
  bool SendFlag(bool flag, std::uint64_t handle);

  // The following functions are for the link's own threads.
  /// Marks the link as ready, because all objects have been asked for. From now on the queue takes messages
  /// without `force`.
  void SetReady() { ready_ = true; }
  [[nodiscard]] bool IsReady() const { return ready_; }
  /// Waits for the oldest message and takes it out of the queue. Returns false when the link has ended.
  [[nodiscard]] bool Take(Message& message);
  /// Waits until the queue takes messages with `force`, or the link has ended. Returns false when neither has
  /// happened after `ms` milliseconds.
  [[nodiscard]] bool AwaitRoom(int ms);
  /// Returns true when the queue was full and has lost messages. A jam begins with the first lost message and
  /// lasts until the queue is empty. Each jam is told only once.
  [[nodiscard]] bool TakeOverrun() { return overrun_.exchange(false); }
  /// Ends the link's use of the queue. From now on messages are neither kept nor handed out, and whoever
  /// waits in Take or AwaitRoom goes on.
  void End();

 private:
  /// Puts a message at the end of the queue. `fill` writes the message. Returns false when the queue does not
  /// take the message (see SendValue).
  template <class Fill>
  bool Enqueue(bool force, Fill fill);

  plat::Mutex mutex_;
  std::array<Message, slotCount> slots_;
  std::uint32_t oldest_ = 0;  ///< the slot of the oldest message
  std::uint32_t count_ = 0;   ///< the messages that wait
  bool jammed_ = false;       ///< messages were lost since the queue was last empty
  bool ended_ = false;
  plat::Event changed_;  ///< set when a message is queued, and when the link ends
  plat::Event hasRoom_;  ///< set when the queue takes messages with `force` again, and when the link ends
  plat::Shared<bool> ready_ = false;
  plat::Shared<bool> overrun_ = false;  ///< messages were lost, and TakeOverrun has not told it yet
};
