#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "frameworklib/ui/drawing/image.h"

/// Compresses pictures for those who watch the panel from elsewhere. One thread at a time.
class TWFjpegWriter {
 public:
  TWFjpegWriter();

  /// The bytes are valid until the next call. Empty for no picture. Quality: 1 to 100.
  [[nodiscard]] std::string_view Compress(const TWFimage& picture, int quality);

 private:
  std::unique_ptr<void, int (*)(void*)> compressor_;
  std::vector<unsigned char> buffer_;
};
