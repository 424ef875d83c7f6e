// Hands on to the devices what the CANopen library has received. All functions here run on a thread of the
// library.

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/canopen/xat_device.h"
#include "platform/can/canopen.h"

namespace {

using plat::canopen::BusEvent;

/// The values of CopEventArgs::kind. They say what an event is about: a node, the link to the bus, process
/// data to a node (tx) or from a node (rx), or a queue of the library that was full.
enum EventKind { nodeEvent = 1, linkEvent = 2, txPdoEvent = 3, rxPdoEvent = 4, overrunEvent = 5 };

/// Reports a failure of the CANopen interface as a bus error. `sub1` and `sub2` are the error's details.
void Report(ACC_ERRORCODE error, int sub1, int sub2 = 0) {
  TheBus.SetError(ACC_BUS::kindCanopen, error, sub1, sub2);
}

/// Called when a read of one of the library's queues has returned no item. `result` is the result of that
/// read. Any result but "queue empty" is a failure, and is reported as `error`.
void EndOfQueue(int result, ACC_ERRORCODE error) {
  if (result != static_cast<int>(plat::canopen::Status::queue_empty)) Report(error, result);
}

/// Notes that a node has booted, for which ResetCommunication may be waiting, or reports that a node is lost.
void TakeNodeEvent(ACC_DEV& device, int detail) {
  if (detail == BusEvent::boot_up) device.bootupSeen = true;
  if (detail != BusEvent::guarding_failed && detail != BusEvent::heartbeat_failed) return;
  // The error is reported before `connected` becomes false. Otherwise another thread that uses the node could
  // first report that the node is not connected, and the operator would see that error first.
  Report(detail == BusEvent::guarding_failed ? accNodeGuardingFailed : accHeartbeatFailed, 0, device.node);
  device.connected = false;
}

/// Acts on an event that the library has reported. An event that tells of a fault becomes a bus error.
/// `detail` says more about the event, such as what has happened to the node. `node` is 0 when the event is
/// about no single node.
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
      // Both errors of a full queue, this one and accInternalQueueOverrun, have the node as their first
      // detail. Here `detail` says which queue of the library was full.
      return Report(accQueueOverrun, node, detail);
  }
}

}  // namespace

void ACC_DEV_XAT::OnPdo(std::uint16_t board) {
  COPLIB_TARGET from(board);
  while (true) {
    // The library can also write the length of the data and an extra byte, which are not needed here.
    std::uint8_t number = 0, size = 0, extra = 0;
    std::uint64_t value = 0;
    const CopPdoArgs pdo{.pdo = &number, .byteOut = &size, .dataOut = &value, .extraOut = &extra};
    // The call also writes the number of the node that has sent the data, into `from.id`.
    const int result = COPLIB_ReadPDO(&from.board, &from.node, &pdo);
    // Any result but 0 means that the queue is empty or that the read has failed.
    if (result != 0) return EndOfQueue(result, accPdoReadFailed);
    // `Trace::changes` means that a value is logged only if it differs from the last logged value of the same
    // object.
    if (ACC_DEV* const device = TheBus.Node(from.id)) device->ReceivePDO(number, value, Trace::changes);
  }
}

void ACC_DEV_XAT::OnEmergency(std::uint16_t board) {
  COPLIB_TARGET from(board);
  while (true) {
    Emergency raised;
    const CopEmcyArgs record{&raised.code, &raised.errorRegister, raised.data.data()};
    // The call also writes the number of the node that has sent the message, into `from.id`.
    const int result = COPLIB_GetEmergencyObj(&from.board, &from.node, &record);
    // Any result but 0 means that the queue is empty or that the read has failed.
    if (result != 0) return EndOfQueue(result, accEmergencyReadFailed);
    ACC_DEV* const device = TheBus.Node(from.id);
    if (device == nullptr) continue;
    // The code 0 tells that the node's fault is over, which is not logged. Drivers can look at the last
    // message in `device->emergency`.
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
      // The queue is empty, or the read has failed. While the bus is being shut down, nobody needs its events
      // any more, so a failed read is no error then.
      if (!stopping_) EndOfQueue(result, accEventReadFailed);
      return;
    }
    TakeEvent(kind, detail, nodeId);
  }
}

/// Only empties the library's queue of sync messages, because a full queue would become an error. The program
/// does nothing with the messages.
void ACC_DEV_XAT::OnSync(std::uint16_t board) {
  COPLIB_TARGET from(board);
  const CopSyncArgs sync;
  int result = 0;
  while (result == 0) result = COPLIB_CheckSync(&from.board, &sync);
  EndOfQueue(result, accSyncReadFailed);
}
