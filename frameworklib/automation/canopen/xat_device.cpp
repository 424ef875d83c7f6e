#include "frameworklib/automation/canopen/xat_device.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <memory>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/canopen/can_firmware.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"

namespace {

constexpr int lastNode = 127;
constexpr int queueFull = static_cast<int>(plat::canopen::Status::transmit_queue_full);

/// Returns the arguments for the transfer of an object of a node. `abortCode` gets the node's reason when the
/// node refuses.
[[nodiscard]] CopSdoArgs SdoArgs(int index, int subIndex, std::uint32_t& abortCode) {
  return {.channel = 1,  // the only channel that every node has
          .index = static_cast<std::uint16_t>(index),
          .subIndex = static_cast<std::uint8_t>(subIndex),
          .statusOut = &abortCode};
}

}  // namespace

ACC_DEVptr ACC_DEV_XAT::Create(std::string_view address) {
  constexpr std::string_view prefix = "ixxat_can:";
  auto device = std::make_shared<ACC_DEV_XAT>();
  // ACC_BUS would also pass on an address that has the prefix further behind, but no driver has such an
  // address. The device would be on no bus.
  if (!address.starts_with(prefix)) return device;
  device->busType = busCanopen;
  device->node = ACC_NumberAfter(address, prefix).value_or(0);
  return device->node >= 1 && device->node <= lastNode ? device : nullptr;
}

bool ACC_DEV_XAT::Check(int result, ACC_ERRORCODE error, int nodeId) {
  if (result != 0) TheBus.SetError(ACC_BUS::kindCanopen, error, result, nodeId);
  return result == 0;
}

bool ACC_DEV_XAT::TransmitPDOs() {
  constexpr std::chrono::milliseconds pause(10);  // after the library's queue was full
  if (Clock::now() < retryAt_) return false;
  bool ok = true;
  for (int i = 0; i < txCount; ++i) {
    // TakeOutput returns nothing for an output that need not be sent, because it has not changed. Otherwise
    // the value becomes `lastSent`, so the old one is noted for PutBack.
    const std::uint64_t before = txPdos[i].lastSent;
    const auto value = TakeOutput(i);
    if (!value) continue;
    const int result = WritePdo(i + 1, *value);
    if (result == queueFull) {
      // The library's queue is full, because the bus has not taken the earlier messages yet. The value
      // becomes due again, so a later cycle sends it. This call still tries the node's other outputs. Then
      // this node gets no outputs until `retryAt_`, while the other nodes' outputs are still tried.
      txPdos[i].PutBack(before);
      retryAt_ = Clock::now() + pause;
    }
    // After any failure but a full queue the value counts as sent. Such a failure lasts until the next
    // connect, and every connect sends all outputs anew.
    ok &= result == 0;
    if (result == 0) {
      toldWriteFailure_ = false;
    } else if (!toldWriteFailure_) {
      // A full queue is reported too, although a later cycle repeats the write. The automation cycle goes on
      // after this error. SetError returns false when it has dropped the error, because another error was
      // pending. The next failed write is then reported instead.
      toldWriteFailure_ = TheBus.SetError(ACC_BUS::kindCanopen, accPdoWriteFailed, result, node);
    }
  }
  return ok;
}

int ACC_DEV_XAT::WritePdo(int number, std::uint64_t value) const {
  constexpr int retryMs = 3;
  constexpr std::chrono::seconds calm(1);
  const COPLIB_TARGET to = Target();
  auto pdoNumber = static_cast<std::uint8_t>(number);
  const CopPdoArgs pdo{.pdo = &pdoNumber, .data = &value};
  // With generation 6 of the library, a write that finds the queue full is tried again up to three times,
  // each time after a pause of `retryMs`. This is left out if a write to any node has failed in the last
  // second because the queue was full. So a queue that stays full does not delay every automation cycle. With
  // the other generations the write is not repeated here, and the value goes out in a later cycle.
  const bool mayWait = generation_ == 6 && Clock::now() - queueLastFull_ > calm;
  for (int retries = mayWait ? 3 : 0;; --retries) {
    const int result = COPLIB_WritePDO(&to.board, &to.node, &pdo);
    if (result != queueFull) return result;
    if (retries == 0) {
      queueLastFull_ = Clock::now();
      return result;
    }
    plat::sleep_ms(retryMs);
  }
}

// The next four functions send their commands only while the device is connected. A device that is not
// connected may be left from a former start of the machine, and its node's number may belong to another
// device by now.

void ACC_DEV_XAT::StartNode() {
  const COPLIB_TARGET to = Target();
  if (connected) COPLIB_StartNode(&to.board, &to.node);
}

void ACC_DEV_XAT::EnterPreOperational() {
  const COPLIB_TARGET to = Target();
  if (connected) COPLIB_EnterPreOperational(&to.board, &to.node);
}

bool ACC_DEV_XAT::RequestPDO(int number) {
  const COPLIB_TARGET to = Target();
  auto pdoNumber = static_cast<std::uint8_t>(number);
  const CopPdoArgs pdo{.pdo = &pdoNumber};
  if (connected) COPLIB_RequestPDO(&to.board, &to.node, &pdo);
  return true;  // the callers don't use the result
}

bool ACC_DEV_XAT::ReleaseNode() {
  const COPLIB_TARGET to = Target();
  if (online && connected.exchange(false)) COPLIB_DeleteNode(&to.board, &to.node);
  return true;  // the callers don't use the result
}

bool ACC_DEV_XAT::SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) {
  // `online` is false when the program runs without buses. Then there is no node to write to, and that is no
  // failure.
  if (!online) return true;
  // IsReachable reports a node that is not connected, unless the device has left its bus for good.
  if (!IsReachable()) return false;
  const int result = WriteObject(index, subIndex, data);
  if (result != 0) {
    TWFlogger::Printf(TheBus.LogChannel(), "SendSDO: node=%d id=0x%X subid=%d failed", node, index, subIndex);
  }
  return Check(result, accSdoWriteFailed, node);
}

int ACC_DEV_XAT::WriteObject(int index, int subIndex, std::span<const std::uint8_t> data) const {
  const COPLIB_TARGET to = Target();
  std::uint32_t abortCode = 0;  // gets the node's reason for a refusal, which is not used here
  CopSdoArgs sdo = SdoArgs(index, subIndex, abortCode);
  sdo.length = static_cast<std::uint16_t>(data.size());
  sdo.data = data.data();
  // The library takes the length as a number of 16 bits, so longer data can't be sent.
  if (sdo.length != data.size()) return static_cast<int>(plat::canopen::Status::bad_argument);
  return COPLIB_WriteSDO(&to.board, &to.node, &sdo);
}

int ACC_DEV_XAT::ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) {
  // `online` is false when the program runs without buses. Then there is no node to read from, and that is no
  // failure. Any number above 0 means success.
  if (!online) return 1;
  // CanTransfer refuses an object that has no room in `value` below.
  if (!IsReachable() || !CanTransfer(index, subIndex, buffer.size())) return 0;
  const COPLIB_TARGET to = Target();
  // A transfer that breaks off may already have written a part of the value. So the value is read into a
  // buffer of its own, and the caller gets only whole values.
  std::array<std::uint8_t, longestObject> value{};
  std::uint32_t abortCode = 0, length = static_cast<std::uint32_t>(buffer.size());
  CopSdoArgs sdo = SdoArgs(index, subIndex, abortCode);
  sdo.readLength = &length;
  sdo.readData = value.data();
  if (const int result = COPLIB_ReadSDO(&to.board, &to.node, &sdo); result != 0) {
    TWFlogger::Printf(TheBus.LogChannel(), "ReadSDO: node=%d id=0x%X subid=%d failed", node, index, subIndex);
    if (failure == Failure::reported) Check(result, accSdoReadFailed, node);
    return 0;
  }
  // The whole buffer is filled. Its bytes behind a shorter value become 0.
  std::copy_n(value.begin(), buffer.size(), buffer.begin());
  return static_cast<int>(length);
}

bool ACC_DEV_XAT::PrepareFirmwareUpdate() {
  std::string path;
  return FindFirmwareFile(&path) != 0 && VCI3_CanSend(path);
}

ACC_DEV::Update ACC_DEV_XAT::UpdateFirmware(const std::string& path) {
  // The node still runs its firmware, so the firmware has to be asked to start the boot loader (`true`).
  const int result = VCI3_UpdateFirmware(name, node, path, true);
  return result == VCI3_DONE ? Update::done : result == VCI3_REFUSED ? Update::refused : Update::failed;
}
