#include "frameworklib/ui/drawing/derived_pictures.h"

#include <QImage>

TWFimage TWFderivedPictures::Find(const Key& key) {
  const std::scoped_lock lock(lock_);
  const auto found = pictures_.find(key);
  return found == pictures_.end() ? nullptr : found->second;
}

TWFimage TWFderivedPictures::Keep(const Key& key, QImage picture) {
  const std::scoped_lock lock(lock_);
  if (size_ > limit) {
    pictures_.clear();
    size_ = 0;
  }
  size_ += picture.sizeInBytes();
  return pictures_[key] = std::make_shared<const QImage>(std::move(picture));
}
