#pragma once

#include <cstddef>
#include <memory>
#include <vector>

/// A long list of records that is cheap to copy. Its copies share the records in memory: a copy costs only
/// one pointer for each block of 512 records. A change in one copy does not show in the others. So the owner
/// of a list can hand out copies, whose readers need no lock. Only one thread at a time may use the same
/// copy.
template <class T>
class Snapshot {
 public:
  using Record = std::shared_ptr<const T>;

  Snapshot() = default;
  explicit Snapshot(const std::vector<Record>& records) {
    // Each round makes one block. The last block gets what is left.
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

  /// Replaces the record at `index`. When `index` equals size(), adds the record at the end of the list.
  void Put(std::size_t index, Record record) {
    // When all blocks are full, the new record begins another block.
    if (index == blocks_.size() * blockSize) blocks_.push_back(std::make_shared<const Block>());
    // Other copies of the list may share the block. So a copy of the block is changed, and takes its place.
    auto block = std::make_shared<Block>(*blocks_[index / blockSize]);
    if (index % blockSize == block->size()) block->emplace_back();
    (*block)[index % blockSize] = std::move(record);
    blocks_[index / blockSize] = std::move(block);
  }

 private:
  using Block = std::vector<Record>;
  static constexpr std::size_t blockSize = 512;

  std::vector<std::shared_ptr<const Block>> blocks_;  ///< all but the last hold `blockSize` records
};
