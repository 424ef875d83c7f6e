#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "frameworklib/core/socket.h"

/// Reads lines and bodies from a connection, a request or reply after the other. What arrives too early waits
/// here. Used by the connection's thread.
class TWFhttpReader {
 public:
  /// `stallTimeoutMs`: how long the peer may send nothing in the middle of a message. `keepsCopy`: keeps each
  /// message as it came in, to be passed on.
  TWFhttpReader(TWFsocket& socket, int stallTimeoutMs, bool keepsCopy = false)
      : socket_(socket), stallTimeoutMs_(stallTimeoutMs), keepsCopy_(keepsCopy) {}

  void BeginMessage();
  /// As BeginMessage, but the peer may take any time before it begins to send.
  void AwaitMessage();

  /// Reads a line without its end, which is LF or CR LF. False when the peer stalled or has gone, or when the
  /// lines of this message become too long.
  [[nodiscard]] bool ReadLine(std::string& line);
  /// Returns the next bytes, at most `most`. They stay until the next call. Empty when the peer stalled or
  /// has gone.
  [[nodiscard]] std::string_view ReadSome(std::uint64_t most);
  /// Puts so many bytes into `target`. False when fewer came.
  [[nodiscard]] bool ReadBody(std::string& target, std::size_t size);

  /// Whether the last read failed because the peer keeps the connection but sends nothing.
  [[nodiscard]] bool HasStalled() const { return hasStalled_; }

  /// Since when, in ticks, the connection has been waiting for a message to begin; none at any other time.
  /// Any thread.
  [[nodiscard]] std::optional<std::int64_t> IdleSince() const;

  [[nodiscard]] bool KeepsCopy() const { return keepsCopy_; }
  [[nodiscard]] const std::string& Copy() const { return copy_; }
  /// Drops what the last connection has sent, so that a new one can be read.
  void Restart();

 private:
  static constexpr std::int64_t notIdle = -1;

  [[nodiscard]] bool Fill();
  std::string_view Take(std::size_t size);

  TWFsocket& socket_;
  const int stallTimeoutMs_;
  const bool keepsCopy_;
  std::string copy_;
  char buffer_[8192];
  std::size_t begin_ = 0, end_ = 0;  ///< of what is in the buffer
  std::size_t lineBytes_ = 0;        ///< of this message
  bool mayIdle_ = false;
  bool hasStalled_ = false;
  std::atomic<std::int64_t> idleSince_ = notIdle;
};
