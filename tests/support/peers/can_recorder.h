#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/can/port.h"

/// A frame as bus monitors show it: identifier, '#', and the data or "R" for a remote frame.
[[nodiscard]] std::string CanText(const plat::CanFrame& frame);
[[nodiscard]] plat::CanFrame ParseCanFrame(const std::string& text);

/// Hears all that goes over the CAN bus of the setting `can` while it lives, and acknowledges it as every
/// participant does. For one thread.
class CanRecorder {
 public:
  CanRecorder();

  /// All so far, in their order on the bus.
  [[nodiscard]] const std::vector<plat::CanFrame>& Frames();
  [[nodiscard]] std::vector<std::string> Texts();

 private:
  std::unique_ptr<plat::CanPort> port_;
  std::vector<plat::CanFrame> frames_;
};

/// What tshark's CANopen decoder makes of the frames as a pcap file, a line for each: the identifier, its
/// summary, and where there are any the object, data and codes that it found. The test fails for a frame that
/// it calls malformed or has a remark on.
[[nodiscard]] std::vector<std::string> DecodeAsCanopen(const std::vector<plat::CanFrame>& frames);
