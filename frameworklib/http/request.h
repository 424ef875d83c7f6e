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

/// One request to the web server. Each connection has one such object, and its thread uses the object for all
/// requests of the connection, one after the other. The program also makes requests of its own, to ask a
/// resource for a text.
class TWFhttpRequest {
 public:
  /// One pair "name=value" of the query or of a form.
  struct Argument {
    std::string name;   ///< as the client has sent it, not decoded
    std::string value;  ///< decoded
  };

  /// The method as the client has sent it, such as "GET". Method and path are empty when the client has sent
  /// an empty line in place of a request.
  std::string method;
  std::string path;  ///< what the client asks for, as sent, with the query
  std::string host;  ///< what the client calls this server, perhaps with the port: "name:port"
  /// The site of the page that has made the browser send the request, such as "http://office:81". This is all
  /// that follows "Origin:", usually with a blank at its beginning. Empty when the browser names no site.
  std::string origin;
  std::string referer;  ///< the address of the page that led here
  bool isCors = false;  ///< the browser has sent "Sec-Fetch-Mode: cors", as it does for scripts
  /// The browser says in "Sec-Fetch-Site" that a page of another origin has caused the request.
  bool isFromOtherOrigin = false;

  std::string userName;  ///< name of the account whose credentials came with the request
  /// What the client may do. Without valid credentials this is `levelNone`, or `levelUser` when the web pages
  /// are open to everybody.
  int accessLevel = levelNone;

  /// The arguments of the query, followed by those of a posted form. When several have the same name, the
  /// functions below use the first.
  std::vector<Argument> arguments;

  [[nodiscard]] bool HasArgument(std::string_view name) const { return Find(name) != nullptr; }

  // The next functions return the value of the argument `name`, or `defaultValue` when there is no such
  // argument.
  /// Returns the whole number with which the value begins, or 0 when the value begins with no number. A
  /// number that is too large becomes the largest possible one.
  [[nodiscard]] int GetInt(std::string_view name, int defaultValue) const;
  /// Returns the number with which the value begins, or 0 when the value begins with no number. Returns
  /// `defaultValue` for a number that is infinite or NaN.
  [[nodiscard]] double GetDouble(std::string_view name, double defaultValue) const;
  /// Returns the value as text. With `stripQuotes`, a value that begins with a double quote is cut down to
  /// the text between its first two quotes.
  [[nodiscard]] std::string GetString(std::string_view name, std::string_view defaultValue = {},
                                      bool stripQuotes = false) const;

  /// Returns the body of a POST. Empty for all other methods.
  [[nodiscard]] const std::string& GetBody() const;
  /// Returns the file that a browser has uploaded in a multipart body. The body is expected to have only this
  /// one part. The returned text has 6 more bytes after the file: a line break, and the beginning of the line
  /// that ends the part. Whoever reads the file has to ignore these bytes. Returns an empty text when the
  /// body has no parts.
  [[nodiscard]] std::string_view GetPart() const;

  /// Returns true when the request has this method. Upper and lower case don't matter.
  [[nodiscard]] bool IsMethod(std::string_view name) const;

  /// Returns true once the server is being closed. The server then waits for this request to end, so a
  /// resource that takes long has to ask this now and then, and break off.
  [[nodiscard]] bool IsCalledOff() const;

  // The functions below are for the server and the event stream.

  /// The connection over which the request has come. Null for a request that the program has made itself.
  const TWFsocket* client = nullptr;
  /// Returns true when the client has closed its end of the connection, so it will hardly read a reply.
  [[nodiscard]] bool HasClientGone() const;

  /// Drops the last request and reads the next one. Returns false when the connection has to end, because it
  /// has failed or because the request can't be accepted. `onHeader` is called between the header and the
  /// body, as the body may take long to arrive. When `onHeader` returns false, the body is not read and this
  /// function returns false as well.
  [[nodiscard]] bool Read(TWFhttpReader& reader, const std::function<bool()>& onHeader = nullptr);
  /// Gives the request the name and level of the account whose credentials came with it. Somebody who tries
  /// out passwords is held up: passwords from the same address are checked one after the other, and each
  /// wrong one takes 100 ms. Returns false when the client has gone, or the server is being closed, while
  /// this request waited for its turn.
  [[nodiscard]] bool CheckCredentials();
  /// Takes name and level away from the request, as if it had come without credentials.
  void DropLogin();
  /// Appends the pairs "name=value" of a text to the arguments, and decodes the values. `separator` stands
  /// between two pairs, and is '&' for the query and for a form. A word without '=' is dropped at the end of
  /// the text. But the text "a&b=2" gives one argument with the name "a&b".
  void ParseArguments(std::string_view text, char separator);

 private:
  /// What the header of the request says about its body.
  struct Header {
    std::uint64_t contentLength = 0;  ///< in bytes
    bool isForm = false;              ///< the body holds arguments, as the query does
    std::string boundary;             ///< the text that separates the parts of a multipart body
  };

  /// Returns the first argument of that name, or null.
  [[nodiscard]] const Argument* Find(std::string_view name) const;
  /// Reads the request line and the header fields. Returns false when they have not arrived whole, or when
  /// the request can't be accepted.
  [[nodiscard]] bool ReadHeader(TWFhttpReader& reader, Header& header);
  /// Takes over what one header field says. Returns false when the server can't accept a body like the one
  /// that the field announces.
  [[nodiscard]] bool TakeField(std::string_view name, std::string_view value, Header& header);
  /// Reads the body, and keeps it if the request is a POST. Returns false when there is no memory for the
  /// body, or when it has not arrived whole.
  [[nodiscard]] bool ReadBody(TWFhttpReader& reader, const Header& header);
  /// Finds out which bytes of the body GetPart returns.
  void FindPart(const std::string& boundary);

  /// Name and password as the client has sent them, in Base64. When several header fields have credentials,
  /// these are the first.
  std::optional<std::string> credentials_;
  std::shared_ptr<const TWFhttpBody> body_;  ///< null when the request has no body, or is no POST
  // The part of the body that GetPart returns: the place of its first byte, and its size in bytes.
  std::size_t partBegin_ = 0;
  std::size_t partSize_ = 0;

  /// The result of the latest check of credentials. A browser sends the password with every request, and to
  /// compare a password takes milliseconds. So the same credentials are checked again only after an account
  /// has changed.
  struct Check {
    std::string encoded;               ///< the credentials as they were sent
    std::uint32_t accountChanges = 0;  ///< the result of TWFaccounts::AccountChanges at the time of the check
    std::string userName;
    int accessLevel = levelNone;
  };
  Check lastCheck_;
};
