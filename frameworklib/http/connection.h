#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "frameworklib/core/socket.h"
#include "frameworklib/http/reader.h"
#include "frameworklib/http/relay.h"
#include "frameworklib/http/request.h"
#include "frameworklib/http/resource.h"
#include "platform/clock.h"
#include "platform/threads/shared.h"

/// The web server. One object is the listener. Each connection is a copy of the listener, and has a thread of
/// its own.
class TWFhttp : public TWFsocket {
 public:
  /// `prefix` is the beginning of all paths that this server answers. In this program it is "/".
  explicit TWFhttp(std::string_view prefix) : prefix_(prefix) {}
  ~TWFhttp() override { Close(); }

  /// Makes the server pass requests that match the rule on to another web server. Connections that are
  /// already open keep the rule that they began with.
  void SetForward(TWFhttpForward rule) { forward_.set(std::move(rule)); }

  void Interrupt() override;

 protected:
  [[nodiscard]] std::unique_ptr<TWFsocket> Clone() const override;
  /// Reads the requests that come over this connection and answers them, one after the other, until the
  /// connection has to end. Runs on the connection's own thread.
  void Session() override;
  void SessionEnd() override;
  void RunAlways() override;
  [[nodiscard]] std::optional<Use> CurrentUse() const override;

 private:
  /// Milliseconds after which a connection is ended because its client neither takes the reply nor goes on
  /// with its request.
  static constexpr int stallTimeoutMs = 30'000;

  TWFhttp(const TWFhttp& listener);

  // The next functions answer a request, or send the answer. They return false when the connection has to
  // end.

  /// Passes the request on to another web server, and the reply back to the client. `request` is the whole
  /// request as it came in.
  [[nodiscard]] bool Forward(const TWFhttpForward& rule, std::string_view request);
  /// Answers a request that no other web server answers.
  [[nodiscard]] bool Answer(const TWFhttpRequest& request);
  /// Answers with the first resource that is registered for the path and does not decline the request.
  /// Without such a resource the answer is a file. Returns false when the connection has to end.
  [[nodiscard]] bool AnswerFromResources(const TWFhttpRequest& request);
  /// Sends what a resource has answered, or the status that says why there is no answer. Sends nothing
  /// when the resource has given up because the client has gone or the server is being closed. Returns false
  /// when the connection has to end.
  [[nodiscard]] bool SendReplyOf(const TWFhttpReply& reply, const TWFhttpRequest& request);
  /// Answers a browser that asks whether a page of another site may send requests here.
  [[nodiscard]] bool SendPreflight(const TWFhttpRequest& request);
  /// Answers a request for the event stream "/sse". From then on the thread "event stream" sends events to
  /// the browser at the other end of this connection.
  [[nodiscard]] bool Subscribe(const TWFhttpRequest& request);

  // Each of the next functions sends a reply, and returns false when that has failed. `lines` are further
  // lines of the header, each with its line break.

  /// Sends a reply with the status 200 and this body.
  [[nodiscard]] bool SendReply(std::string_view body, std::string_view lines);
  /// Sends a file that the browser saves under `name`.
  [[nodiscard]] bool SendAttachment(const std::string& path, std::string_view name);
  /// Sends a reply with the status 200 and the content of a file, or the status 404 when the file is missing.
  /// Returns false when the sending has failed, or when the file has become shorter meanwhile. `shownName` is
  /// the file's name for the log, which tells of a missing file. `lines` are further lines of the header.
  [[nodiscard]] bool SendContentOf(const std::string& path, const std::string& shownName,
                                   std::string_view lines);
  /// Sends the file that a client has asked for by its path.
  [[nodiscard]] bool SendFile(std::string_view path);
  /// Sends a reply with a status such as "404 Not Found". `html` is the message that the browser shows.
  [[nodiscard]] bool SendStatus(std::string_view status, std::string_view html, std::string_view lines = {});
  /// Sends the status 401, and makes the browser ask its user for name and password. A request of a foreign
  /// page (see origin.h) gets the status 403 instead.
  [[nodiscard]] bool SendUnauthorised(const TWFhttpRequest& request);
  /// Sends the status 401, but does not make the browser ask for a name and password. This is the answer for
  /// a resource that returns TWFhttpResult::refused. At present no resource of the program returns that.
  [[nodiscard]] bool SendRefusal();
  /// Sends the status 403. Foreign pages get it in place of a 401, because after any 401 a browser forgets
  /// the login that it keeps for this server.
  [[nodiscard]] bool SendForbidden();
  [[nodiscard]] bool SendNotFound();
  /// Sends the status 404, and names the missing file in the log.
  [[nodiscard]] bool SendMissing(const std::string& name);
  /// Sends header and body. Leaves out the body when the client has asked for the header only.
  [[nodiscard]] bool Send(std::string_view header, std::string_view body);

  const std::string prefix_;
  /// Says which requests another web server answers. Nothing when this server answers all of them.
  plat::Guarded<std::optional<TWFhttpForward>> forward_;
  /// Keeps a copy of each request only if some requests are passed on to another web server.
  TWFhttpReader reader_{*this, stallTimeoutMs, /*keepsCopy=*/forward_.get().has_value()};
  TWFhttpRelay relay_;
  plat::Shared<std::int64_t> busySince_ = plat::ticks();  ///< when the header of the last request arrived
  plat::Shared<bool> hasLogin_ = false;  ///< the last request came with a valid login of this server
  /// The connection is one of the first that follow the event stream (see mostKeptSubscribers). So it is
  /// never ended to make room for others, although its client sends nothing.
  plat::Shared<bool> keepsItsPlace_ = false;
  bool isHead_ = false;  ///< the present request is a HEAD, so its reply has no body
};
