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
  constexpr int sampling = TJSAMP_444;
  unsigned long size = tjBufSize(width, height, sampling);
  if (buffer_.size() < size) buffer_.resize(size);

  unsigned char* target = buffer_.data();
  const int result =
      tjCompress2(compressor_.get(), picture->constBits(), width, static_cast<int>(picture->bytesPerLine()),
                  height, TJPF_BGRX, &target, &size, sampling, quality, TJFLAG_FASTDCT | TJFLAG_NOREALLOC);
  if (result != 0) return {};
  return {reinterpret_cast<const char*>(target), size};
}
