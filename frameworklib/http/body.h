#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <utility>

#include "frameworklib/http/room.h"

/// The body of one request. All bodies together may take only a certain amount of memory, and this object
/// holds its share of that amount until it is destroyed. Any thread may use it.
class TWFhttpBody {
  /// Declared before the bytes, so that the share is given back only after their memory is free.
  TWFhttpRoom::Share share_;

 public:
  explicit TWFhttpBody(TWFhttpRoom::Share share) : share_(std::move(share)) {}
  /// Returns an empty body for `size` bytes. Its share is `copies` times as large, because the program will
  /// hold so many copies of these bytes at the same time. Returns null when other bodies leave too little
  /// memory. `hasLogin` tells whether the client has logged in, because half of the memory is kept for such
  /// clients.
  [[nodiscard]] static std::unique_ptr<TWFhttpBody> Make(std::size_t size, std::size_t copies, bool hasLogin);

  /// The body as the client has sent it.
  std::string bytes;
};
