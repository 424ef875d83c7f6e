#pragma once

#include "platform/files/descriptor.h"

/// A TCP port that no other test gets while the object lives. Connections to it are refused until the test
/// listens there.
class ReservedPort {
 public:
  ReservedPort();

  [[nodiscard]] int number() const { return number_; }

 private:
  plat::Descriptor socket_;
  int number_ = 0;
};
