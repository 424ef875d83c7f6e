#include "frameworklib/automation/softplc/plc_device.h"

#include <algorithm>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/softplc/plc.h"
#include "frameworklib/core/log/logger.h"

std::shared_ptr<ACC_DEV_PLC> ACC_DEV_PLC::Create(const std::shared_ptr<PLC>& board, int entry) {
  auto device = std::make_shared<ACC_DEV_PLC>(board, entry);
  return board->AddDevice(device) ? device : nullptr;
}

ACC_DEV_PLC::ACC_DEV_PLC(std::shared_ptr<PLC> board, int entry)
    : board_(std::move(board)), module_(board_->Devices().size()) {
  busType = busSoftPlc;
  gateway = board_->Number();
  node = entry;
}

bool ACC_DEV_PLC::TransmitPDOs() {
  // The values are only copied into shared memory, and no message is sent. TakeOutput would count and log
  // each of them as a message, so it is not used here.
  for (std::size_t i = 0; i < commandPlace.size / PLC::pdoSize; ++i) {
    if (const auto value = txPdos[i].TakeChange())
      board_->WriteCommand(commandPlace.offset + i * PLC::pdoSize, *value);
  }
  return true;
}

void ACC_DEV_PLC::ReceivePDOs() {
  for (std::size_t i = 0; i < statusPlace.size / PLC::pdoSize; ++i) {
    // An object without the flag `latestValue` gets no values here, because shared memory holds only the
    // newest value and not each of them.
    if ((rxPdos[i].flags & ACC_RXPDO::latestValue) == 0) continue;
    const std::uint64_t value = board_->ReadStatus(statusPlace.offset + i * PLC::pdoSize);
    if (rxPdos[i].latest.exchange(value) == value) continue;
    TheBus.counters.plcInputs.fetch_add(1);
    TheBus.pdoEvent.set();
  }
  if (!logRx) return;
  // The log gets the first five objects, whether the device has so many or not.
  const auto latest = [this](int i) { return static_cast<unsigned long long>(rxPdos[i].latest); };
  TWFlogger::Printf(logChannel, "RxPDO= 0x%016llX 0x%016llX 0x%016llX 0x%016llX 0x%016llX", latest(0),
                    latest(1), latest(2), latest(3), latest(4));
}

void ACC_DEV_PLC::SetConfig(std::vector<std::uint8_t> block) {
  board_->SetConfig(module_, std::move(block));
}

/// Copies the configuration blocks of all devices on the board into shared memory. The outputs themselves are
/// written by TransmitPDOs.
void ACC_DEV_PLC::CommitOutputs() {
  board_->WriteConfig();
}

int ACC_DEV_PLC::ReadSDO(int, int, std::span<std::uint8_t> buffer, Failure) {
  std::ranges::fill(buffer, 0);
  return 1;  // anything above 0 means success
}
