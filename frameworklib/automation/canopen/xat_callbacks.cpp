// What the CANopen library has received, on its way to the devices. All of it runs on the library's thread.

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/canopen/xat_device.h"
#include "platform/can/canopen.h"

namespace {

using plat::canopen::BusEvent;

enum EventKind { nodeEvent = 1, linkEvent = 2, txPdoEvent = 3, rxPdoEvent = 4, overrunEvent = 5 };

void Report(ACC_ERRORCODE error, int sub1, int sub2 = 0) {
  TheBus.SetError(ACC_BUS::kindCanopen, error, sub1, sub2);
}

/// `result`: of the read that found nothing more.
void EndOfQueue(int result, ACC_ERRORCODE error) {
  if (result != static_cast<int>(plat::canopen::Status::queue_empty)) Report(error, result);
}

void TakeNodeEvent(ACC_DEV& device, int detail) {
  if (detail == BusEvent::boot_up) device.bootupSeen = true;
  if (detail != BusEvent::guarding_failed && detail != BusEvent::heartbeat_failed) return;
  // The error first: an access that finds the node gone would else report only that.
  Report(detail == BusEvent::guarding_failed ? accNodeGuardingFailed : accHeartbeatFailed, 0, device.node);
  device.connected = false;
}

void TakeEvent(int kind, int detail, int node) {
  switch (kind) {
    case nodeEvent:
      if (ACC_DEV* const device = TheBus.Node(node)) TakeNodeEvent(*device, detail);
      return;
    case linkEvent:
      return Report(accDataLinkFailed, detail, node);
    case txPdoEvent:
      return Report(accTxPdoEvent, detail, node);
    case rxPdoEvent:
      return Report(accRxPdoEvent, detail, node);
    case overrunEvent:
      return Report(accQueueOverrun, node, detail);
  }
}

}  // namespace

void ACC_DEV_XAT::OnPdo(std::uint16_t board) {
  COPLIB_TARGET from(board);
  while (true) {
    std::uint8_t number = 0, size = 0, extra = 0;
    std::uint64_t value = 0;
    const CopPdoArgs pdo{.pdo = &number, .byteOut = &size, .dataOut = &value, .extraOut = &extra};
    const int result = COPLIB_ReadPDO(&from.board, &from.node, &pdo);
    if (result != 0) return EndOfQueue(result, accPdoReadFailed);
    if (ACC_DEV* const device = TheBus.Node(from.id)) device->ReceivePDO(number, value, Trace::changes);
  }
}

void ACC_DEV_XAT::OnEmergency(std::uint16_t board) {
  COPLIB_TARGET from(board);
  while (true) {
    Emergency raised;
    const CopEmcyArgs record{&raised.code, &raised.errorRegister, raised.data.data()};
    const int result = COPLIB_GetEmergencyObj(&from.board, &from.node, &record);
    if (result != 0) return EndOfQueue(result, accEmergencyReadFailed);
    ACC_DEV* const device = TheBus.Node(from.id);
    if (device == nullptr) continue;
    if (raised.code != 0) device->LogEmergency(raised);
    device->emergency.set(raised);
  }
}

void ACC_DEV_XAT::OnEvent(std::uint16_t board) {
  COPLIB_TARGET from(board);
  while (true) {
    std::uint8_t kind = 0, detail = 0, nodeId = 0, extra = 0;
    const CopEventArgs event{&kind, &detail, &nodeId, &extra};
    if (const int result = COPLIB_GetEvent(&from.board, &event); result != 0) {
      if (!stopping_) EndOfQueue(result, accEventReadFailed);
      return;
    }
    TakeEvent(kind, detail, nodeId);
  }
}

void ACC_DEV_XAT::OnSync(std::uint16_t board) {
  COPLIB_TARGET from(board);
  const CopSyncArgs sync;
  int result = 0;
  while (result == 0) result = COPLIB_CheckSync(&from.board, &sync);
  EndOfQueue(result, accSyncReadFailed);
}
