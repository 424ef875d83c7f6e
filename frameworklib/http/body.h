#pragma once

#include <cstddef>
#include <memory>
#include <string>

/// The body of one request, with its share of the memory that all bodies together may take. Any thread.
class TWFhttpBody {
 public:
  /// Makes room for `size` bytes, which will be held so many times. Null when other bodies leave too little.
  /// Half of the room is kept for clients with a login, and a small body always finds some.
  [[nodiscard]] static std::unique_ptr<TWFhttpBody> Make(std::size_t size, std::size_t copies, bool hasLogin);
  ~TWFhttpBody();
  TWFhttpBody(const TWFhttpBody&) = delete;
  TWFhttpBody& operator=(const TWFhttpBody&) = delete;

  std::string bytes;

 private:
  TWFhttpBody() = default;

  std::size_t share_ = 0;
};
