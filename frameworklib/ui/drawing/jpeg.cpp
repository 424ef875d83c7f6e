#include "frameworklib/ui/drawing/jpeg.h"

#include <turbojpeg.h>

#include <QImage>
#include <new>

TWFjpegWriter::TWFjpegWriter() : compressor_(tjInitCompress(), tjDestroy) {
  if (!compressor_) throw std::bad_alloc();
}

std::string_view TWFjpegWriter::Compress(const TWFimage& picture, int quality) {
  if (!picture || picture->isNull()) return {};
  const int width = picture->width();
  const int height = picture->height();
  constexpr int sampling = TJSAMP_444;  // each pixel keeps a colour of its own
  unsigned long size = tjBufSize(width, height, sampling);
  // The buffer is large enough for any picture of this size. So the library need not take memory of its own.
  if (buffer_.size() < size) buffer_.resize(size);

  unsigned char* target = buffer_.data();
  const int result =
      tjCompress2(compressor_.get(), picture->constBits(), width, static_cast<int>(picture->bytesPerLine()),
                  height, TJPF_BGRX, &target, &size, sampling, quality, TJFLAG_FASTDCT | TJFLAG_NOREALLOC);
  if (result != 0) return {};
  return {reinterpret_cast<const char*>(target), size};
}
