#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "frameworklib/core/socket.h"
#include "frameworklib/http/reader.h"

/// Which requests another web server answers.
struct TWFhttpForward {
  std::string prefix;  ///< of their paths; "*": all that do not begin with this server's own prefix
  std::string host;
  int port = 0;

  [[nodiscard]] bool Matches(std::string_view path, std::string_view ownPrefix) const;
};

/// Passes the requests of one connection on to another web server and its replies back, byte for byte, over a
/// connection that stays open for the next ones. Used by the connection's thread.
class TWFhttpRelay {
 public:
  enum class Outcome {
    answered,
    unreachable,  ///< the client has got nothing yet
    broken,       ///< the client can't tell where the next reply begins
  };

  /// `request`: as it came in. `isHead`: its reply has no body.
  [[nodiscard]] Outcome Pass(const TWFhttpForward& rule, std::string_view request, bool isHead,
                             TWFsocket& client);

  /// Ends a call of Pass. Any thread.
  void Interrupt();

 private:
  /// Packing all its logs takes the other server up to two minutes.
  static constexpr int answerTimeoutMs = 150'000;

  /// What a reply's header says about its end.
  struct Header {
    std::string text;
    std::uint64_t contentLength = 0;
    bool hasLength = false;
    bool isChunked = false;
    bool hasBody = true;
    bool isInterim = false;  ///< the reply proper follows
  };

  [[nodiscard]] bool Connect(const TWFhttpForward& rule);
  [[nodiscard]] bool Ask(const TWFhttpForward& rule, std::string_view request, Header& header);
  [[nodiscard]] bool ReadHeader(Header& header);
  [[nodiscard]] bool PassBody(const Header& header, TWFsocket& client);
  [[nodiscard]] bool PassBytes(std::uint64_t count, TWFsocket& client);
  [[nodiscard]] bool PassChunks(TWFsocket& client);

  TWFsocket upstream_;
  TWFhttpReader reader_{upstream_, answerTimeoutMs};
};
