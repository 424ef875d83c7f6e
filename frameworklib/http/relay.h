#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "frameworklib/core/socket.h"
#include "frameworklib/http/reader.h"

/// Says which requests are passed on to another web server, and where that server is.
struct TWFhttpForward {
  /// The beginning of the paths that are passed on. "*" stands for all paths but this server's own, which
  /// begin with the prefix that TWFhttp was made with.
  std::string prefix;
  std::string host;  ///< address of the other server
  int port = 0;

  /// Returns true when a request for `path` is passed on. `ownPrefix` is this server's own prefix.
  [[nodiscard]] bool Matches(std::string_view path, std::string_view ownPrefix) const;
};

/// Passes the requests of one connection on to another web server, and passes the replies back. The
/// connection to the other server stays open for the next request. Only the thread of the client's connection
/// may use this object, except for Interrupt.
class TWFhttpRelay {
 public:
  /// How a request has ended.
  enum class Outcome {
    answered,     ///< the client has the whole reply
    unreachable,  ///< the other server has not answered, and the client has got nothing yet
    /// The client's connection has to end, because only its end can tell the client that no more of the reply
    /// follows.
    broken,
  };

  /// Sends the request to the other server, and passes the reply to the client. `request` is the whole
  /// request as it came in. With `isHead` the reply has no body, although its header may tell the length of
  /// one.
  [[nodiscard]] Outcome Pass(const TWFhttpForward& rule, std::string_view request, bool isHead,
                             TWFsocket& client);

  /// Ends a call of Pass that is under way, and makes all later calls fail. Any thread may call.
  void Interrupt();

 private:
  /// Milliseconds that the other server may send nothing before the relay gives up. That is enough for an
  /// answer that takes two minutes, such as an archive of all logs.
  static constexpr int answerTimeoutMs = 150'000;

  /// The header of a reply, and what it says about the end of the body.
  struct Header {
    std::string text;                 ///< all lines, as they are passed to the client
    std::uint64_t contentLength = 0;  ///< in bytes
    bool hasLength = false;           ///< the header tells the length
    bool isChunked = false;           ///< the body comes in pieces that tell their own length
    bool hasBody = true;
    bool isInterim = false;  ///< this reply only says that the other server is at work; another one follows
  };

  /// Connects to the other server, unless there is a connection already. Returns false when that fails. An
  /// open connection always leads to the right server, because the client's connection keeps the one rule
  /// that it began with.
  [[nodiscard]] bool Connect(const TWFhttpForward& rule);
  /// Sends the request to the other server and reads the header of the reply. Returns false when no reply
  /// comes.
  [[nodiscard]] bool Ask(const TWFhttpForward& rule, std::string_view request, Header& header);
  /// Reads the header of the next reply. Returns false when it has not arrived whole.
  [[nodiscard]] bool ReadHeader(Header& header);
  /// Passes the body of a reply to the client. Returns false when the client's connection has to end.
  [[nodiscard]] bool PassBody(const Header& header, TWFsocket& client);
  /// Passes the next `count` bytes of a reply to the client. Returns false when that was not possible for all
  /// of them.
  [[nodiscard]] bool PassBytes(std::uint64_t count, TWFsocket& client);
  /// Passes the client a body that comes in chunks, each of which tells its own length. Returns false when
  /// the body was not passed whole.
  [[nodiscard]] bool PassChunks(TWFsocket& client);

  TWFsocket upstream_;  ///< the connection to the other server
  TWFhttpReader reader_{upstream_, answerTimeoutMs};
};
