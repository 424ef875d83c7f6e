#include "frameworklib/automation/gateway/gateway_device.h"

#include <string>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/automation/gateway/gateway_firmware.h"
#include "frameworklib/core/log/logger.h"

ACC_DEV_IOB::ACC_DEV_IOB(std::shared_ptr<IOB204_GATEWAY> link, int canLine, int nodeId)
    : link_(std::move(link)) {
  busType = busGateway;
  gateway = link_->Number();
  line = canLine;
  node = nodeId;
  link_->UseLine(line);
}

bool ACC_DEV_IOB::TransmitPDOs() {
  for (int i = 0; i < txCount; ++i) {
    if (const auto value = TakeOutput(i)) link_->AddPdo(line, node, i + 1, *value);
  }
  return true;
}

bool ACC_DEV_IOB::SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) {
  // `online` is false when the program runs without buses ("-debug_auto"). The driver is to run all the same,
  // so each write succeeds. With buses, the node has to be connected, which IsReachable finds out.
  if (!online) return true;
  if (!IsReachable()) return false;
  if (link_->WriteSdo(line, node, index, subIndex, data)) return true;
  TWFlogger::Printf(link_->LogChannel(), "SendSDO failed: node=%d id=0x%X subid=%d", node, index, subIndex);
  TheBus.SetError(ACC_BUS::kindGateway, accSdoWriteFailed, /*sub1=*/0, /*sub2=*/node);
  return false;
}

int ACC_DEV_IOB::ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) {
  // When the program runs without buses, each read counts as successful, with 1 byte read. The buffer stays
  // as it is.
  if (!online) return 1;
  if (!IsReachable()) return 0;
  if (const int length = link_->ReadSdo(line, node, index, subIndex, buffer); length != 0) return length;
  TWFlogger::Printf(link_->LogChannel(), "ReadSDO failed: node=%d id=0x%X subid=%d len=%d", node, index,
                    subIndex, static_cast<int>(buffer.size()));
  if (failure == Failure::reported)
    TheBus.SetError(ACC_BUS::kindGateway, accSdoReadFailed, /*sub1=*/0, /*sub2=*/node);
  return 0;
}

bool ACC_DEV_IOB::PrepareFirmwareUpdate() {
  // The package is checked first. Once the gateway has restarted to wait for firmware, it would be too late
  // to find the package unusable.
  std::string path;
  if (FindFirmwareFile(&path) == 0 || !IOB204_FIRMWARE::Load(path, link_->LogChannel())) return false;
  return link_->PrepareFirmwareUpdate();
}

ACC_DEV::Update ACC_DEV_IOB::UpdateFirmware(const std::string& path) {
  // Before the firmware of a node is sent, the gateway's bootloader gets 30 s to start. PrepareFirmwareUpdate
  // has already waited for the first 15 s.
  constexpr int bootloaderMs = 15'000;
  const auto firmware = IOB204_FIRMWARE::Load(path, link_->LogChannel());
  if (!firmware || TheBus.stopRequest.wait(bootloaderMs)) return Update::failed;
  return link_->UpdateFirmware(name, *firmware, IOB204_GATEWAY::Target::node, line, node);
}
