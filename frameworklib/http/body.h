#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <utility>

#include "frameworklib/http/room.h"

/// The body of one request, with its share of the memory that all bodies together may take. Any thread.
class TWFhttpBody {
  TWFhttpRoom::Share share_;  ///< first, so that it goes last

 public:
  explicit TWFhttpBody(TWFhttpRoom::Share share) : share_(std::move(share)) {}
  /// Makes room for `size` bytes that will be held `copies` times. Null when other bodies leave too little.
  [[nodiscard]] static std::unique_ptr<TWFhttpBody> Make(std::size_t size, std::size_t copies, bool hasLogin);

  std::string bytes;
};
