#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "frameworklib/ui/drawing/image.h"

/// Compresses pictures of the panel into JPEG, for browsers that show the panel. One thread at a time.
class TWFjpegWriter {
 public:
  TWFjpegWriter();

  /// Returns the picture as the bytes of a JPEG file, which stay valid until the next call. Returns nothing
  /// when there is no picture, or when it cannot be compressed. `quality` goes from 1 to 100.
  [[nodiscard]] std::string_view Compress(const TWFimage& picture, int quality);

 private:
  /// The compressor of the JPEG library, with the function that frees it.
  std::unique_ptr<void, int (*)(void*)> compressor_;
  std::vector<unsigned char> buffer_;  ///< what Compress has returned last
};
