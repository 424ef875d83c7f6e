#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/core/accounts.h"

class TWFhttpBody;
class TWFhttpReader;
class TWFsocket;

/// One request, as the server read it from a connection. Belongs to the connection's thread, which uses the
/// same object for all its requests.
class TWFhttpRequest {
 public:
  struct Argument {
    std::string name;  ///< as sent
    std::string value;
  };

  std::string method;   ///< as sent; empty, like the path, for an empty request line
  std::string path;     ///< the request target as sent, query included
  std::string host;     ///< "name:port", as the client calls this server
  std::string origin;   ///< all that follows "Origin:", the blank included
  std::string referer;  ///< the address of the page that led here
  bool isCors = false;
  bool isFromOtherOrigin = false;  ///< by the browser's word in "Sec-Fetch-Site"

  std::string userName;         ///< of the account whose credentials came along
  int accessLevel = levelNone;  ///< 0 without valid credentials

  /// The arguments of the query, then those of a posted form. The first of a name counts.
  std::vector<Argument> arguments;

  [[nodiscard]] bool HasArgument(std::string_view name) const { return Find(name) != nullptr; }
  /// The number at the beginning of the value; 0 when there is none.
  [[nodiscard]] int GetInt(std::string_view name, int defaultValue) const;
  [[nodiscard]] double GetDouble(std::string_view name, double defaultValue) const;
  /// `stripQuotes`: of a value that begins with a double quote, only what stands between the first two
  /// quotes.
  [[nodiscard]] std::string GetString(std::string_view name, std::string_view defaultValue = {},
                                      bool stripQuotes = false) const;

  /// The body of a POST; empty for all other methods.
  [[nodiscard]] const std::string& GetBody() const;
  /// The first part of a multipart body, with the 6 bytes that follow it. Empty when there is none.
  [[nodiscard]] std::string_view GetPart() const;

  [[nodiscard]] bool IsMethod(std::string_view name) const;

  /// True once the server is being closed, which waits for this request. Whoever takes long breaks off.
  [[nodiscard]] bool IsCalledOff() const;

  // For the server.

  const TWFsocket* client = nullptr;  ///< null for a request of the program itself
  [[nodiscard]] bool HasClientGone() const;

  /// Lets go of the last request and reads the next; false when the connection ended or is of no more use.
  /// `onHeader`: called before the body, which may take long. Ends the connection by returning false.
  [[nodiscard]] bool Read(TWFhttpReader& reader, const std::function<bool()>& onHeader = nullptr);
  /// Gives the request the name and level of the account whose credentials came along. To hold up whoever
  /// tries passwords, those of one peer address are checked one after the other, and each wrong one takes
  /// 100 ms. False when the client has gone while others had their turn.
  [[nodiscard]] bool CheckCredentials();
  /// As if no credentials had come along.
  void DropLogin();
  /// Adds the pairs "name=value" of a text, their values decoded. What has no '=' is dropped.
  void ParseArguments(std::string_view text, char separator);

 private:
  struct Header {
    std::uint64_t contentLength = 0;
    bool isForm = false;
    std::string boundary;
  };

  [[nodiscard]] const Argument* Find(std::string_view name) const;
  [[nodiscard]] bool ReadHeader(TWFhttpReader& reader, Header& header);
  [[nodiscard]] bool TakeField(std::string_view name, std::string_view value, Header& header);
  [[nodiscard]] bool ReadBody(TWFhttpReader& reader, const Header& header);
  void FindPart(const std::string& boundary);

  std::optional<std::string> credentials_;   ///< encoded; of the first line that has any
  std::shared_ptr<const TWFhttpBody> body_;  ///< may be null
  std::size_t partBegin_ = 0;
  std::size_t partSize_ = 0;

  /// The latest check of credentials. Comparing a password takes milliseconds, and a browser sends it with
  /// every request.
  struct Check {
    std::string encoded;
    std::uint32_t accountChanges = 0;
    std::string userName;
    int accessLevel = levelNone;
  };
  Check lastCheck_;
};
