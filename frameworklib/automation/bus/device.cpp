#include "frameworklib/automation/bus/device.h"

#include <algorithm>
#include <bit>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"

namespace {

/// COB ids of the process-data objects 1 to 8, without the node id, where the driver gives none.
constexpr std::array<int, ACC_DEV::maxPdos> defaultRxCobIds = {0x180, 0x280, 0x380, 0x480};
constexpr std::array<int, ACC_DEV::maxPdos> defaultTxCobIds = {0x200, 0x300, 0x400, 0x500};

/// The longest object whose fields can be reversed.
constexpr std::size_t longestObject = 128;

/// Reverses the bytes of each field. Turns device order into host order and back.
void ReverseFields(std::span<std::uint8_t> data, std::string_view pattern) {
  for (const char field : pattern) {
    if (field != '1' && field != '2' && field != '4') continue;
    const std::size_t size = field - '0';
    if (size > data.size()) return;
    std::ranges::reverse(data.first(size));
    data = data.subspan(size);
  }
}

}  // namespace

std::optional<std::uint64_t> ACC_TXPDO::TakeChange() {
  const std::uint64_t now = (*data & mask) | set;
  if (!due && now == lastSent) return std::nullopt;
  due = false;
  lastSent = now;
  return now;
}

bool ACC_RXQUEUE::Put(const Entry& entry) {
  const std::uint32_t bit = 1u << entry.pdo;
  const std::uint32_t late = late_.load(std::memory_order_acquire);
  const std::uint32_t written = written_.load(std::memory_order_relaxed);
  // An object whose newest value waits outside must not overtake it through the queue.
  if ((late & bit) == 0 && written - read_.load(std::memory_order_acquire) < size) {
    entries_[written % size] = entry;
    written_.store(written + 1, std::memory_order_release);
    return true;
  }
  lateValues_[entry.pdo] = entry.value;
  std::uint32_t now = late;
  while (!late_.compare_exchange_weak(now, (now + lateChange) | bit, std::memory_order_release)) {
  }
  return late % lateChange != 0;
}

std::optional<ACC_RXQUEUE::Entry> ACC_RXQUEUE::Take(std::uint32_t taken) {
  // Looked at first: what waits outside is newer than all that was in the queue then.
  std::uint32_t late = late_.load(std::memory_order_acquire);
  const std::uint32_t read = read_.load(std::memory_order_relaxed);
  if (read != written_.load(std::memory_order_acquire)) {
    const Entry entry = entries_[read % size];
    if ((taken & 1u << entry.pdo) != 0) return std::nullopt;
    read_.store(read + 1, std::memory_order_release);
    return entry;
  }
  const std::uint32_t waiting = late % lateChange & ~taken;
  if (waiting == 0) return std::nullopt;
  const auto pdo = static_cast<std::uint8_t>(std::countr_zero(waiting));
  const Entry entry{pdo, lateValues_[pdo]};
  // The object has to wait outside until its value was read. It goes on waiting when another came meanwhile.
  late_.compare_exchange_strong(late, late & ~(1u << pdo), std::memory_order_acq_rel);
  return entry;
}

ACC_DEV::ACC_DEV() = default;
ACC_DEV::~ACC_DEV() = default;

bool ACC_DEV::ReleaseNode() {
  connected = false;
  return true;
}

void ACC_DEV::AddRxPDO(std::uint64_t* data, int cobId, std::uint8_t flags) {
  if (rxCount == maxPdos) {
    TWFlogger::Printf(TheBus.LogChannel(), "%s: no room for another received PDO", name.c_str());
    return;
  }
  ACC_RXPDO& pdo = rxPdos[rxCount];
  pdo.cobId = cobId != 0 ? cobId : defaultRxCobIds[rxCount];
  pdo.flags = flags;
  pdo.data = data != nullptr ? data : &pdo.value;
  ++rxCount;
}

void ACC_DEV::AddTxPDO(std::uint64_t* data, int cobId) {
  if (txCount == maxPdos) {
    TWFlogger::Printf(TheBus.LogChannel(), "%s: no room for another transmitted PDO", name.c_str());
    return;
  }
  ACC_TXPDO& pdo = txPdos[txCount];
  pdo.cobId = cobId != 0 ? cobId : defaultTxCobIds[txCount];
  pdo.data = data != nullptr ? data : &pdo.value;
  ++txCount;
}

bool ACC_DEV::ConfigurePDOs(std::span<const PdoCommunication> communication,
                            std::span<const PdoMapping> mapping) {
  constexpr std::uint32_t switchedOff = 0x80000000;
  bool ok = true;
  const auto write = [&](int index, int subIndex, int length, std::uint64_t value) {
    ok &= WriteSdoValue(index, subIndex, length, value);
  };

  for (const PdoCommunication& row : communication) {
    const bool sentByNode = row.kind == PdoCommunication::nodeTransmits;
    const int index = (sentByNode ? 0x1800 : 0x1400) + row.number - 1;
    if (row.cobId == 0) {
      write(index, 1, 4, switchedOff | node);
      continue;
    }
    std::uint8_t entries = 0;
    if (sentByNode) ReadSdo(index, 0, std::span(&entries, 1));
    if (row.cobId > 0) write(index, 1, 4, row.cobId + node);
    if (row.transmissionType >= 0) write(index, 2, 1, row.transmissionType);
    if (entries > 2 && row.inhibitTime >= 0) write(index, 3, 2, row.inhibitTime);
    if (entries >= 5 && row.eventTime >= 0) write(index, 5, 2, row.eventTime);
  }

  for (const PdoMapping& row : mapping) {
    const int index = (row.kind == PdoCommunication::nodeTransmits ? 0x1A00 : 0x1600) + row.number - 1;
    write(index, 0, 1, 0);
    int count = 0;
    for (const std::uint32_t entry : row.entries) write(index, ++count, 4, entry);
    write(index, 0, 1, count);
  }
  return ok;
}

bool ACC_DEV::IsReachable() const {
  if (connected) return true;
  // Who still holds a device of a former start gets no answer, but that is no fault of the bus.
  if (onBus_) TheBus.SetError(ACC_BUS::kindNone, 426, 0, node);
  return false;
}

int ACC_DEV::ReadSdo(int index, int subIndex, std::span<std::uint8_t> buffer, std::string_view pattern) {
  if (!online) return static_cast<int>(buffer.size());
  if (!IsReachable()) return 0;
  const std::int64_t begin = plat::ticks();
  const int length = ReadSDO(index, subIndex, buffer, true);
  TheBus.counters.sdoReads.fetch_add(1);
  TheBus.counters.sdoReadBytes.fetch_add(static_cast<std::uint32_t>(buffer.size()));
  TheBus.counters.sdoReadTime.fetch_add(plat::ticks() - begin);
  if (length > 0) ReverseFields(buffer, pattern);
  return length;
}

bool ACC_DEV::WriteSdo(int index, int subIndex, std::span<const std::uint8_t> data,
                       std::string_view pattern) {
  if (!online) return true;
  if (!IsReachable()) return false;
  std::array<std::uint8_t, longestObject> converted;
  if (!pattern.empty()) {
    if (data.size() > converted.size()) {
      TWFlogger::Printf(TheBus.LogChannel(), "%s: object 0x%04X:%d is too long", name.c_str(), index,
                        subIndex);
      return false;
    }
    std::ranges::copy(data, converted.begin());
    const std::span fields = std::span(converted).first(data.size());
    ReverseFields(fields, pattern);
    data = fields;
  }
  const std::int64_t begin = plat::ticks();
  const bool written = SendSDO(index, subIndex, data);
  TheBus.counters.sdoWrites.fetch_add(1);
  TheBus.counters.sdoWriteBytes.fetch_add(static_cast<std::uint32_t>(data.size()));
  TheBus.counters.sdoWriteTime.fetch_add(plat::ticks() - begin);
  return written;
}

bool ACC_DEV::WriteSdoValue(int index, int subIndex, int length, std::uint64_t value,
                            std::string_view pattern) {
  const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof value>>(value);
  return WriteSdo(index, subIndex, std::span(bytes).first(std::clamp<std::size_t>(length, 1, sizeof value)),
                  pattern);
}

bool ACC_DEV::SendSdoList(std::span<const SdoWrite> list) {
  bool ok = true;
  for (const SdoWrite& row : list) {
    if (!row.skip) ok &= WriteSdoValue(row.index, row.subIndex, row.length, row.value, row.pattern);
  }
  return ok;
}

int ACC_DEV::FindFirmwareFile(std::string* path) const {
  return TheApp->FindUpdatePackage(firmwareName, "mhx", path);
}

void ACC_DEV::SetInitError(int result) {
  static constexpr struct {
    TWFinitResult result;
    int code;
  } errors[] = {
      {initNoConfiguration, 431}, {initDeviceConfigurationInvalid, 432},
      {initFirmwareInvalid, 429}, {initConfigurationDataInvalid, 433},
      {initUpgradeFailed, 430},   {initFailed, 428},
      {initDeviceMismatch, 435},
  };
  if (result == initRestartBus) TheBus.SetError(ACC_BUS::kindNone, 400, 0, node);
  TWFdrv* const owner = driver;
  if (owner == nullptr) return;
  for (const auto& error : errors) {
    if (error.result == result) owner->RaiseError(error.code, 0, 0, 0, {});
  }
}

void ACC_DEV::TakeInputs() {
  rxChanged = 0;
  while (const auto entry = rxQueue.Take(rxChanged)) {
    if (entry->pdo >= rxCount) continue;
    rxPdos[entry->pdo].latest = entry->value;
    rxChanged |= 1u << entry->pdo;
  }
  for (int i = 0; i < rxCount; ++i) {
    ACC_RXPDO& pdo = rxPdos[i];
    const std::uint32_t bit = 1u << i;
    const std::uint64_t latest = pdo.latest, mask = pdo.mask, set = pdo.set;
    const bool forced = mask != ~std::uint64_t{0} || set != 0;
    const std::uint64_t value = (latest & mask) | set;
    const bool isNewest = (pdo.flags & ACC_RXPDO::latestValue) != 0 && *pdo.data != value;
    // When the force ends, the device's own value comes back.
    if ((rxChanged & bit) == 0 && !isNewest && !forced && !pdo.forced && online) continue;
    pdo.forced = forced;
    *pdo.data = value;
    rxChanged |= bit;
  }
}

std::optional<std::uint64_t> ACC_DEV::TakeOutput(int index) {
  const auto value = txPdos[index].TakeChange();
  if (!value) return std::nullopt;
  txMessages.fetch_add(1);
  TheBus.counters.txMessages.fetch_add(1);
  if (logTx) {
    TWFlogger::Printf(logChannel, "TxPDO%d=0x%016llX", index + 1, static_cast<unsigned long long>(*value));
  }
  return value;
}

void ACC_DEV::DropOutputs() {
  for (int i = 0; i < txCount; ++i) {
    if (TakeOutput(i)) TheBus.counters.offlineOutputs.fetch_add(1);
  }
}

void ACC_DEV::LeaveBus() {
  onBus_ = false;
  connected = false;
}

void ACC_DEV::LeaveDriver() {
  driver = nullptr;
  for (ACC_RXPDO& pdo : rxPdos) pdo.data = &pdo.value;
  for (ACC_TXPDO& pdo : txPdos) pdo.data = &pdo.value;
}
