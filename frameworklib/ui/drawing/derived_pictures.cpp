#include "frameworklib/ui/drawing/derived_pictures.h"

#include <QImage>

TWFimage TWFderivedPictures::Find(const Key& key) {
  const std::scoped_lock lock(lock_);
  const auto found = pictures_.find(key);
  return found == pictures_.end() ? nullptr : found->second;
}

/// Keeps a picture that was just made, so that Get finds it under `key` from now on. Returns the picture.
TWFimage TWFderivedPictures::Keep(const Key& key, QImage picture) {
  const std::scoped_lock lock(lock_);
  // When the kept pictures take too much memory, all of them are dropped. Those that are still needed are
  // made again.
  if (size_ > limit) {
    pictures_.clear();
    size_ = 0;
  }
  size_ += picture.sizeInBytes();
  return pictures_[key] = std::make_shared<const QImage>(std::move(picture));
}
