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
  return device_->HasRoomFor(index_, subIndex_, length_) && device_->IsReachable();
}

std::size_t ACC_DEV_SDO::Carried(std::size_t size) const {
  return std::min({size, length_, pattern_.empty() ? size : ACC_PatternLength(pattern_)});
}

bool ACC_DEV_SDO::Read(std::span<std::uint8_t> destination) const {
  if (device_ == nullptr) return false;
  if (!device_->online) return true;
  if (!CanTransfer()) return false;
  std::array<std::uint8_t, ACC_DEV::longestObject> buffer{};
  if (device_->ReadSdo(index_, subIndex_, std::span(buffer).first(length_), pattern_) <= 0) return false;
  if (destination.empty()) destination = variable_;
  std::copy_n(buffer.begin(), Carried(destination.size()), destination.begin());
  return true;
}

bool ACC_DEV_SDO::Write(std::span<const std::uint8_t> source) const {
  if (device_ == nullptr) return false;
  if (!device_->online) return true;
  if (!CanTransfer()) return false;
  if (source.empty()) source = variable_;
  std::array<std::uint8_t, ACC_DEV::longestObject> buffer{};
  // The bytes of the object that the source does not fill are sent as 0.
  std::copy_n(source.begin(), Carried(source.size()), buffer.begin());
  return device_->WriteSdo(index_, subIndex_, std::span(buffer).first(length_), pattern_);
}
