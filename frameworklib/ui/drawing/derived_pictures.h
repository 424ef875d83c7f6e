#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <mutex>
#include <utility>

#include "frameworklib/ui/drawing/image.h"

/// Keeps pictures that take long to make out of others (frames stretched to a size, blurred shadows), by what
/// they were made of. Controls are drawn again and again in the same few sizes. Any thread.
class TWFderivedPictures {
 public:
  using Key = std::array<std::int64_t, 5>;

  /// The picture of that key, or what `make` returns for it.
  template <class Make>
  [[nodiscard]] TWFimage Get(const Key& key, Make&& make) {
    if (TWFimage kept = Find(key)) return kept;
    // Two threads may make the same picture at once; no lock is held meanwhile.
    return Keep(key, std::forward<Make>(make)());
  }

 private:
  static constexpr std::int64_t limit = 32 << 20;  ///< bytes; beyond them all pictures are dropped

  TWFimage Find(const Key& key);
  TWFimage Keep(const Key& key, QImage picture);

  std::mutex lock_;
  std::map<Key, TWFimage> pictures_;
  std::int64_t size_ = 0;
};
