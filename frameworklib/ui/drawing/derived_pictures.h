#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <mutex>
#include <utility>

#include "frameworklib/ui/drawing/image.h"

/// Keeps pictures that were made out of other pictures and took long to make: stretched frames and blurred
/// shadows. Controls are drawn again and again in the same few sizes, so they need the same pictures each
/// time. Any thread.
class TWFderivedPictures {
 public:
  /// Says how a picture was made, for example in which way, out of which picture and in which size. Whoever
  /// calls Get decides what each of the numbers means.
  using Key = std::array<std::int64_t, 5>;

  /// Returns the picture that is kept under `key`. If there is none, `make` is called, and the picture that
  /// it returns is kept under `key` from then on. No lock is held while `make` works. So two threads may make
  /// the same picture at once, which does no harm.
  template <class Make>
  [[nodiscard]] TWFimage Get(const Key& key, Make&& make) {
    if (TWFimage kept = Find(key)) return kept;
    return Keep(key, std::forward<Make>(make)());
  }

 private:
  /// When the kept pictures take more bytes than this, all of them are dropped before the next one is kept.
  static constexpr std::int64_t limit = 32 << 20;

  /// Returns the picture that is kept under `key`, or null.
  TWFimage Find(const Key& key);
  /// Keeps the picture under `key`, and returns it.
  TWFimage Keep(const Key& key, QImage picture);

  std::mutex lock_;
  std::map<Key, TWFimage> pictures_;
  std::int64_t size_ = 0;  ///< the size of all kept pictures, in bytes
};
