#pragma once

#include <cstddef>
#include <memory>
#include <vector>

/// A long list whose copies share their records: a copy costs one pointer for each block of 512, and what is
/// changed in one copy does not show in another. So the owner of a list hands out copies, and their readers
/// hold no lock. Each copy belongs to one thread at a time.
template <class T>
class Snapshot {
 public:
  using Record = std::shared_ptr<const T>;

  Snapshot() = default;
  explicit Snapshot(const std::vector<Record>& records) {
    for (auto first = records.begin(); first != records.end();) {
      const auto last = records.end() - first > std::ptrdiff_t{blockSize} ? first + blockSize : records.end();
      blocks_.push_back(std::make_shared<const Block>(first, last));
      first = last;
    }
  }

  [[nodiscard]] bool empty() const { return blocks_.empty(); }
  [[nodiscard]] std::size_t size() const {
    return empty() ? 0 : (blocks_.size() - 1) * blockSize + blocks_.back()->size();
  }
  [[nodiscard]] const T& operator[](std::size_t index) const {
    return *(*blocks_[index / blockSize])[index % blockSize];
  }
  [[nodiscard]] const T& back() const { return *blocks_.back()->back(); }

  /// Replaces a record or, with the index size(), adds one.
  void Put(std::size_t index, Record record) {
    if (index == blocks_.size() * blockSize) blocks_.push_back(std::make_shared<const Block>());
    auto block = std::make_shared<Block>(*blocks_[index / blockSize]);
    if (index % blockSize == block->size()) block->emplace_back();
    (*block)[index % blockSize] = std::move(record);
    blocks_[index / blockSize] = std::move(block);
  }

 private:
  using Block = std::vector<Record>;
  static constexpr std::size_t blockSize = 512;

  std::vector<std::shared_ptr<const Block>> blocks_;
};
