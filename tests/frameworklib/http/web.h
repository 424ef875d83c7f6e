#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/http/resource.h"
#include "frameworklib/http/server.h"
#include "platform/network/socket.h"
#include "support/host/temporary_folder.h"

/// A page that does what the test says.
class Page : public TWFhttpresource {
 public:
  using Handler = std::function<TWFhttpResult(Page&, const TWFhttpRequest&)>;

  Page(std::string_view patterns, int level, int table, Handler handler) : handler_(std::move(handler)) {
    Register(patterns, level, table);
  }
  bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return false; }
  using TWFhttpresource::Unprocessable;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override { return handler_(*this, request); }

 private:
  Handler handler_;
};

/// A page that answers with these bytes.
inline Page::Handler Says(std::string text) {
  return [text = std::move(text)](Page& page, const TWFhttpRequest&) {
    page.SetContent(text);
    return TWFhttpResult::done;
  };
}

/// One connection to a server of this computer, seen byte by byte.
class Client {
 public:
  explicit Client(std::unique_ptr<plat::TcpSocket> socket) : socket_(std::move(socket)) {
    socket_->set_receive_timeout(60'000);
  }
  explicit Client(int port) : Client(std::make_unique<plat::TcpSocket>()) {
    EXPECT_EQ(socket_->connect({.address = 0x7f000001, .port = port}, 60'000), 0);
  }

  void Send(std::string_view text) { static_cast<void>(socket_->send(std::as_bytes(std::span(text)))); }

  /// Up to and including `end`; less when the connection ends before.
  std::string ReadTo(std::string_view end) {
    while (arrived_.find(end) == std::string::npos && Receive()) {
    }
    const std::size_t found = arrived_.find(end);
    return Take(found == std::string::npos ? arrived_.size() : found + end.size());
  }
  std::string Read(std::size_t size) {
    while (arrived_.size() < size && Receive()) {
    }
    return Take(std::min(size, arrived_.size()));
  }
  /// Header and body, whose length the header tells.
  std::string ReadReply() {
    const std::string header = ReadTo("\r\n\r\n");
    constexpr std::string_view field = "Content-Length: ";
    const std::size_t length = header.find(field);
    if (length == std::string::npos) return header;
    return header + Read(std::stoul(header.substr(length + field.size())));
  }
  std::string Ask(std::string_view request) {
    Send(request);
    return ReadReply();
  }
  std::string Get(std::string_view path, std::string_view fields = {}) {
    return Ask("GET " + std::string(path) + " HTTP/1.1\r\n" + std::string(fields) + "\r\n");
  }
  /// True when the server has ended the connection and nothing more came.
  bool HasEnded() { return arrived_.empty() && !Receive(); }

  void Close() { socket_->close(); }

 private:
  bool Receive() {
    char buffer[65536];
    const auto result = socket_->receive(std::as_writable_bytes(std::span(buffer)));
    EXPECT_NE(result.kind, plat::Transfer::timed_out);
    arrived_.append(buffer, result.size);
    return result.kind == plat::Transfer::data;
  }
  std::string Take(std::size_t size) {
    std::string taken = arrived_.substr(0, size);
    arrived_.erase(0, size);
    return taken;
  }

  std::unique_ptr<plat::TcpSocket> socket_;
  std::string arrived_;
};

/// A running server whose working folder is empty. Pages are to be made before a test's first connection.
class Web : public testing::Test {
 protected:
  void SetUp() override {
    app.dataFolder = "data";
    app.xmlAuthDisabled = 1;  // as the parameter's default is
    ASSERT_TRUE(StartWebServer("/", 0));
  }
  void TearDown() override { StopWebServer(); }

  Client Connect() { return Client(WebServerPort()); }

  TemporaryFolder folder;
  TWFapp app;
};

/// How many wrong passwords the log tells of.
inline int Denials() {
  const TWFlogger& log = TWFlogger::Instance();
  int count = 0;
  TWFlogLine line;
  for (std::uint32_t i = 0; i < log.LineCount(); ++i)
    count +=
        log.ReadLine(i, line) && std::string_view(line.text).find("access denied") != std::string_view::npos;
  return count;
}

inline std::string StatusLine(const std::string& reply) {
  return reply.substr(0, reply.find('\r'));
}
inline std::string BodyOf(const std::string& reply) {
  const std::size_t end = reply.find("\r\n\r\n");
  return end == std::string::npos ? "" : reply.substr(end + 4);
}
