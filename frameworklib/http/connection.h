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

/// The listener of the web server, and each of its connections, which is a copy of it with a thread of its
/// own.
class TWFhttp : public TWFsocket {
 public:
  explicit TWFhttp(std::string_view prefix) : prefix_(prefix) {}
  ~TWFhttp() override { Close(); }

  /// Has all connections that begin from now on pass requests on by the rule.
  void SetForward(TWFhttpForward rule) { forward_.set(std::move(rule)); }

  void Interrupt() override;

 protected:
  [[nodiscard]] std::unique_ptr<TWFsocket> Clone() const override;
  void Session() override;
  void SessionEnd() override;
  void RunAlways() override;
  [[nodiscard]] std::optional<Use> CurrentUse() const override;

 private:
  /// How long a client may neither take its reply nor go on with its request.
  static constexpr int stallTimeoutMs = 30'000;

  TWFhttp(const TWFhttp& listener);

  // Each answers the request and returns false when the connection is to end.
  [[nodiscard]] bool Forward(const TWFhttpForward& rule, std::string_view request);
  [[nodiscard]] bool Answer(const TWFhttpRequest& request);
  [[nodiscard]] bool AnswerFromResources(const TWFhttpRequest& request);
  [[nodiscard]] bool SendReplyOf(const TWFhttpReply& reply, const TWFhttpRequest& request);
  [[nodiscard]] bool SendPreflight(const TWFhttpRequest& request);
  [[nodiscard]] bool Subscribe(const TWFhttpRequest& request);

  /// Sends 200 with the body. `lines`: further lines of the header, each with its end.
  [[nodiscard]] bool SendReply(std::string_view body, std::string_view lines);
  [[nodiscard]] bool SendAttachment(const std::string& path, std::string_view name);
  /// As SendReply, with the content of a file; false also when the file became shorter meanwhile.
  /// `shownName`: for the log, should the file be missing.
  [[nodiscard]] bool SendContentOf(const std::string& path, const std::string& shownName,
                                   std::string_view lines);
  [[nodiscard]] bool SendFile(std::string_view path);
  /// `status`: "404 Not Found"; `html`: the message that the browser shows.
  [[nodiscard]] bool SendStatus(std::string_view status, std::string_view html, std::string_view lines = {});
  /// 401, and the browser asks for a login.
  [[nodiscard]] bool SendUnauthorised(const TWFhttpRequest& request);
  /// 401 without asking.
  [[nodiscard]] bool SendRefusal();
  /// 403, for a foreign page: after any 401 a browser forgets the login that it keeps.
  [[nodiscard]] bool SendForbidden();
  [[nodiscard]] bool SendNotFound();
  /// As SendNotFound, and the log names the file.
  [[nodiscard]] bool SendMissing(const std::string& name);
  [[nodiscard]] bool Send(std::string_view header, std::string_view body);

  const std::string prefix_;
  plat::Guarded<std::optional<TWFhttpForward>> forward_;
  TWFhttpReader reader_{*this, stallTimeoutMs, forward_.get().has_value()};
  TWFhttpRelay relay_;
  plat::Shared<std::int64_t> busySince_ = plat::ticks();  ///< of the present request
  plat::Shared<bool> hasLogin_ = false;                   ///< that came with the last request
  plat::Shared<bool> keepsItsPlace_ = false;  ///< it follows the event stream, and so is not idle when silent
  bool isHead_ = false;                       ///< the present request wants no body
};
