#include "model/records/record_reader.h"

#include <algorithm>

namespace {

constexpr std::size_t recordsPerBlock = 512;

}  // namespace

RecordReader::RecordReader(std::string_view path, std::size_t recordSize)
    : file_(plat::FileStream::open(path, "rb")), recordSize_(recordSize) {
  if (!file_) return;
  const std::int64_t size = file_->seek(0, plat::FileStream::Origin::end) ? file_->tell() : -1;
  if (size < 0) {
    // A file whose size is not known counts as one that could not be opened.
    file_.reset();
    return;
  }
  bytes_ = static_cast<std::size_t>(size);
}

RecordReader RecordReader::Of(std::string_view content, std::size_t recordSize) {
  RecordReader reader(recordSize);
  reader.content_ = content;
  reader.bytes_ = content.size();
  return reader;
}

std::string_view RecordReader::Read(std::size_t index) {
  if (index >= Count()) return {};
  // A reader that was made by `Of` has the whole content in memory, and reads no file.
  if (content_) return content_->substr(index * recordSize_, recordSize_);
  const std::size_t number = index / recordsPerBlock;
  // The block of this record is read, unless it is still there from the last call.
  if (number != blockNumber_) {
    const std::size_t first = number * recordsPerBlock;
    block_.resize(std::min(recordsPerBlock, Count() - first) * recordSize_);
    const bool found =
        file_->seek(static_cast<std::int64_t>(first * recordSize_), plat::FileStream::Origin::begin);
    // After an error of the disk the block holds only the bytes that could be read.
    block_.resize(found ? file_->read(block_.data(), block_.size()) : 0);
    blockNumber_ = number;
  }
  const std::size_t offset = index % recordsPerBlock * recordSize_;
  if (offset + recordSize_ > block_.size()) return {};
  return std::string_view(block_).substr(offset, recordSize_);
}
