#include "frameworklib/automation/bus/object_handle.h"

#include <algorithm>
#include <array>
#include <utility>

ACC_DEV_SDO ACC_DEV_SDO::CreateRead(ACC_DEVptr device, int index, int subIndex, int length,
                                    std::span<std::uint8_t> variable) {
  ACC_DEV_SDO handle;
  handle.Init(std::move(device), index, subIndex, length, variable);
  return handle;
}

ACC_DEV_SDO ACC_DEV_SDO::CreateWrite(ACC_DEVptr device, int index, int subIndex, int length,
                                     std::span<std::uint8_t> variable) {
  return CreateRead(std::move(device), index, subIndex, length, variable);
}

void ACC_DEV_SDO::Init(ACC_DEVptr device, int index, int subIndex, int length,
                       std::span<std::uint8_t> variable) {
  device_ = std::move(device);
  index_ = index;
  subIndex_ = subIndex;
  length_ = static_cast<std::size_t>(length);
  variable_ = variable;
  pattern_.clear();
}

bool ACC_DEV_SDO::CanTransfer() const {
  return device_->CanTransfer(index_, subIndex_, length_) && device_->IsReachable();
}

std::size_t ACC_DEV_SDO::Carried(std::size_t size) const {
  return std::min({size, length_, pattern_.empty() ? size : ACC_PatternLength(pattern_)});
}

bool ACC_DEV_SDO::Read(std::span<std::uint8_t> destination) const {
  if (device_ == nullptr) return false;
  if (!device_->online) return true;  // without a bus there is nothing to read, which is no failure
  if (!CanTransfer()) return false;   // not connected, or the object is too long for `buffer`
  std::array<std::uint8_t, ACC_DEV::longestObject> buffer{};
  // A pattern is set for a device that sends the highest byte of a number first. It lists the lengths of the
  // object's fields, from the first byte on. ReadSdo then reverses the bytes of each field.
  if (device_->ReadSdo(index_, subIndex_, std::span(buffer).first(length_), pattern_) <= 0) return false;
  if (destination.empty()) destination = variable_;
  // Only as many bytes are copied as both the object and the destination have. If there is a pattern, only
  // the bytes of its fields are copied, which are the first bytes of the object.
  std::copy_n(buffer.begin(), Carried(destination.size()), destination.begin());
  return true;
}

bool ACC_DEV_SDO::Write(std::span<const std::uint8_t> source) const {
  if (device_ == nullptr) return false;
  if (!device_->online) return true;  // without a bus there is nothing to write to, which is no failure
  if (!CanTransfer()) return false;   // not connected, or the object is too long for `buffer`
  if (source.empty()) source = variable_;
  std::array<std::uint8_t, ACC_DEV::longestObject> buffer{};
  // A pattern is set for a device that takes the highest byte of a number first. It lists the lengths of the
  // object's fields, from the first byte on. Only the bytes of these fields are then copied, and WriteSdo
  // reverses the bytes of each field. Bytes of the object that are not copied are sent as 0.
  std::copy_n(source.begin(), Carried(source.size()), buffer.begin());
  return device_->WriteSdo(index_, subIndex_, std::span(buffer).first(length_), pattern_);
}
