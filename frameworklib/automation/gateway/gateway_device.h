#pragma once

#include <memory>

#include "frameworklib/automation/bus/device.h"

class IOB204_GATEWAY;

/// A CAN node behind an IOB204 gateway. All access to the node goes through the link to the gateway.
class ACC_DEV_IOB : public ACC_DEV {
 public:
  ACC_DEV_IOB(std::shared_ptr<IOB204_GATEWAY> link, int canLine, int nodeId);

  bool TransmitPDOs() override;
  bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) override;
  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override;
  /// Has nothing to do, because the gateway reports the node's process data by itself.
  bool RequestPDO(int) override { return true; }
  bool PrepareFirmwareUpdate() override;
  Update UpdateFirmware(const std::string& path) override;

 private:
  const std::shared_ptr<IOB204_GATEWAY> link_;
};
