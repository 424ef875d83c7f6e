#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "frameworklib/core/socket.h"

/// Reads lines and bodies from a connection, message after message. A message is a request or a reply. When
/// more bytes arrive than were asked for, they stay in a buffer here until the next read. Only the
/// connection's own thread may use the reader, except for IdleSince.
class TWFhttpReader {
 public:
  /// `stallTimeoutMs` is the number of milliseconds that the peer may send nothing in the middle of a
  /// message. With `keepsCopy` the reader keeps a copy of each message as it has arrived, so that the message
  /// can be passed on.
  TWFhttpReader(TWFsocket& socket, int stallTimeoutMs, bool keepsCopy = false)
      : socket_(socket), stallTimeoutMs_(stallTimeoutMs), keepsCopy_(keepsCopy) {}

  /// Prepares for a new message: drops the copy of the last message, and counts the length of the lines anew.
  /// To be called before the first read of each message.
  void BeginMessage();
  /// Does the same as BeginMessage, but lets the peer take any time before it begins to send the message.
  void AwaitMessage();

  /// Reads the next line into `line`, without the line break (LF or CR LF). Returns false when the peer has
  /// stalled or has gone, or when all lines of this message together become too long.
  [[nodiscard]] bool ReadLine(std::string& line);
  /// Returns the next bytes of the message, from one byte up to `most`. The returned view is valid until the
  /// next read. Returns an empty view when the peer has stalled or has gone.
  [[nodiscard]] std::string_view ReadSome(std::uint64_t most);
  /// Reads exactly `size` bytes into `target`. Returns false when the peer has sent fewer.
  [[nodiscard]] bool ReadBody(std::string& target, std::size_t size);

  /// Returns true when the last read has failed because the peer sent nothing for too long, although the
  /// connection is still open.
  [[nodiscard]] bool HasStalled() const { return hasStalled_; }

  /// Returns the time, in ticks, since which the connection has been waiting for a message to begin. Returns
  /// nothing while no such wait is under way. Any thread may call.
  [[nodiscard]] std::optional<std::int64_t> IdleSince() const;

  [[nodiscard]] bool KeepsCopy() const { return keepsCopy_; }
  /// Returns the present message as far as it was read. Empty when the reader keeps no copy.
  [[nodiscard]] const std::string& Copy() const { return copy_; }
  /// Drops what has arrived over the last connection, so that a new connection can be read.
  void Restart();

 private:
  /// The value of `idleSince_` while the connection does not wait for a message to begin.
  static constexpr std::int64_t notIdle = -1;

  /// Waits for data and fills the buffer anew. After AwaitMessage the wait for the first bytes has no limit.
  /// All other waits end after the stall time-out. Returns false when no data has come.
  [[nodiscard]] bool Fill();
  /// Returns the next `size` bytes of the buffer, which have to be there, and removes them from it.
  std::string_view Take(std::size_t size);

  TWFsocket& socket_;
  const int stallTimeoutMs_;
  const bool keepsCopy_;
  std::string copy_;
  char buffer_[8192];
  /// The part of the buffer that has arrived but was not read yet.
  std::size_t begin_ = 0, end_ = 0;
  std::size_t lineBytes_ = 0;  ///< length of all lines of this message so far
  bool mayIdle_ = false;       ///< the peer may take any time, as the message has not begun yet
  bool hasStalled_ = false;
  std::atomic<std::int64_t> idleSince_ = notIdle;
};
