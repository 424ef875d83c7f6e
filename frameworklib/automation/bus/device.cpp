#include "frameworklib/automation/bus/device.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"

namespace {

/// The default identifiers on the CAN bus, without the node's number, of the process-data objects 1 to 8. The
/// objects 5 to 8 have no default.
constexpr std::array<int, ACC_DEV::maxPdos> defaultRxCobIds = {0x180, 0x280, 0x380, 0x480};
constexpr std::array<int, ACC_DEV::maxPdos> defaultTxCobIds = {0x200, 0x300, 0x400, 0x500};

/// Returns the length in bytes of a field, given its digit in a pattern. Returns 0 for a character that is no
/// such digit.
[[nodiscard]] std::size_t FieldSize(char field) {
  return field == '1' || field == '2' || field == '4' ? field - '0' : 0;
}

/// Reverses the bytes of each field. So the highest byte of a number comes last instead of first, or the
/// other way round. `pattern` has a digit for each field, with the field's length in bytes: "442" stands for
/// two fields of 4 bytes and one of 2.
void ReverseFields(std::span<std::uint8_t> data, std::string_view pattern) {
  for (const char field : pattern) {
    const std::size_t size = FieldSize(field);
    if (size > data.size()) return;
    std::ranges::reverse(data.first(size));
    data = data.subspan(size);
  }
}

/// Turns a field that is counted through all objects into the same field, counted within its own object.
[[nodiscard]] ACC_FIELD WithinItsObject(ACC_FIELD field) {
  return {field.offset % ACC_FIELD::imageBits, field.width, field.isSigned};
}

void LogReceived(int channel, int number, std::uint64_t value) {
  TWFlogger::Printf(channel, "RxPDO%d=0x%016llX", number, static_cast<unsigned long long>(value));
}

}  // namespace

std::size_t ACC_PatternLength(std::string_view pattern) {
  std::size_t length = 0;
  for (const char field : pattern) length += FieldSize(field);
  return length;
}

ACC_DEV::ACC_DEV() = default;
ACC_DEV::~ACC_DEV() = default;

bool ACC_DEV::ReleaseNode() {
  connected = false;
  return true;
}

void ACC_DEV::AddRxPDO(ACC_IMAGE* data, int cobId, std::uint8_t flags) {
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

void ACC_DEV::AddTxPDO(ACC_IMAGE* data, int cobId) {
  if (txCount == maxPdos) {
    TWFlogger::Printf(TheBus.LogChannel(), "%s: no room for another transmitted PDO", name.c_str());
    return;
  }
  ACC_TXPDO& pdo = txPdos[txCount];
  pdo.cobId = cobId != 0 ? cobId : defaultTxCobIds[txCount];
  pdo.data = data != nullptr ? data : &pdo.value;
  ++txCount;
}

std::int64_t ACC_DEV::GetInput(ACC_FIELD field) const {
  const int index = field.offset / ACC_FIELD::imageBits;
  return field.offset >= 0 && index < rxCount ? rxPdos[index].data->Get(WithinItsObject(field)) : 0;
}

void ACC_DEV::SetOutput(ACC_FIELD field, std::int64_t value) {
  const int index = field.offset / ACC_FIELD::imageBits;
  if (field.offset >= 0 && index < txCount) txPdos[index].data->Set(WithinItsObject(field), value);
}

bool ACC_DEV::IsReachable() const {
  if (connected) return true;
  // A driver of a former start may still hold the device. It gets no answer, but that is no fault of the bus.
  if (onBus_) TheBus.SetError(ACC_BUS::kindNone, accNodeNotConnected, 0, node);
  return false;
}

bool ACC_DEV::CanTransfer(int index, int subIndex, std::size_t length) const {
  if (length <= longestObject) return true;
  TWFlogger::Printf(TheBus.LogChannel(), "%s: object 0x%04X:%d is too long", name.c_str(), index, subIndex);
  return false;
}

int ACC_DEV::ReadSdo(int index, int subIndex, std::span<std::uint8_t> buffer, std::string_view pattern) {
  // Without a bus a read succeeds and leaves the buffer as it is.
  if (!online) return static_cast<int>(buffer.size());
  const std::int64_t begin = plat::ticks();
  // Failure::reported asks for a bus error when the read fails.
  const int length = ReadSDO(index, subIndex, buffer, Failure::reported);
  // A read counts with the whole length of the buffer, even if it has failed.
  TheBus.counters.sdoReads.fetch_add(1);
  TheBus.counters.sdoReadBytes.fetch_add(static_cast<std::uint32_t>(buffer.size()));
  TheBus.counters.sdoReadTime.fetch_add(plat::ticks() - begin);
  // A pattern means that the device sends the highest byte of each field first.
  if (length > 0) ReverseFields(buffer, pattern);
  return length;
}

bool ACC_DEV::WriteSdo(int index, int subIndex, std::span<const std::uint8_t> data,
                       std::string_view pattern) {
  // Without a bus a write succeeds and does nothing.
  if (!online) return true;
  // A pattern means that the device expects the highest byte of each field first. The caller's bytes stay as
  // they are, so the fields are reversed in a copy. CanTransfer tells whether the copy has room for them.
  std::array<std::uint8_t, longestObject> converted;
  if (!pattern.empty()) {
    if (!CanTransfer(index, subIndex, data.size())) return false;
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

void ACC_DEV::ReceivePDO(int number, std::uint64_t value, Trace trace) {
  if (number < 1 || number > rxCount) return;
  ACC_RXPDO& pdo = rxPdos[number - 1];
  if ((pdo.flags & ACC_RXPDO::latestValue) != 0) {
    // Only the newest value counts for this object, so it needs no place in the queue.
    pdo.latest = value;
  } else if (!rxQueue.Put({static_cast<std::uint8_t>(number - 1), value})) {
    // The queue is full. Put returns false only for the first value that finds no room, so the trouble is
    // reported once and not for each value. Nothing in the queue is lost. Of the values without room, the
    // newest of each object is kept.
    ReportFullQueue(number);
  }
  NoteArrival(number, value, trace);
}

void ACC_DEV::NoteArrival(int number, std::uint64_t value, Trace trace) {
  ACC_RXPDO& pdo = rxPdos[number - 1];
  // A watch logs how quickly certain values of the object follow each other.
  if (pdo.isWatched) Watch(number, value);
  // With Trace::changes a value is logged only if it differs from the last one that was logged.
  if (logRx && (trace == Trace::all || value != pdo.lastLogged)) {
    LogReceived(logChannel, number, value);
    pdo.lastLogged = value;
  }
  rxMessages.fetch_add(1);
  TheBus.counters.rxMessages.fetch_add(1);
  TheBus.pdoEvent.set();
}

void ACC_DEV::LogEmergency(const Emergency& raised) const {
  const auto& data = raised.data;
  TWFlogger::Printf(logChannel, "EMCY: value=0x%04X, register=%d, err_data=%02X,%02X,%02X,%02X,%02X",
                    raised.code, raised.errorRegister, data[0], data[1], data[2], data[3], data[4]);
}

void ACC_DEV::ReportFullQueue(int number) {
  // The error shows one number for the node. A line of a gateway has the nodes 0 to 63, so it takes 64 such
  // numbers. Each gateway has 198, which leaves only 6 for line 3. An address can name that line, but no
  // driver has a device there. On the computer's own CAN bus gateway and line are 0, so the error shows the
  // node's own number.
  constexpr int numbersPerGateway = 198, numbersPerLine = 64;
  constexpr std::uint32_t loggedEntries = 8;  // the newest ones
  for (std::uint32_t i = 0; i < loggedEntries; ++i) {
    const ACC_RXQUEUE::Entry entry = rxQueue.Newest(i);
    LogReceived(logChannel, entry.pdo + 1, entry.value);
  }
  const int shown = gateway * numbersPerGateway + line * numbersPerLine + node;
  TheBus.SetError(ACC_BUS::KindOf(busType), accInternalQueueOverrun, shown, number);
}

void ACC_DEV::Watch(int number, std::uint64_t value) {
  constexpr std::int64_t usPerSecond = 1'000'000;
  ACC_RXPDO& pdo = rxPdos[number - 1];
  const ACC_PDOWATCH watch = pdo.watch.get();
  // Shifts the value down, so that the watched bits come first.
  const ACC_FIELD shifted{watch.shift, ACC_FIELD::imageBits - watch.shift};
  const auto watched = static_cast<std::int64_t>(static_cast<std::uint64_t>(shifted.Of(value)) & watch.mask);
  if (watched <= watch.lower || watched >= watch.upper) return;
  // The watched bits lie between the two bounds, which makes the value a hit. `us` is the time since the last
  // hit, in microseconds. The hit is logged if this time is longer than `minimumInterval` and shorter than a
  // second.
  const std::int64_t now = plat::ticks();
  const std::int64_t us = (now - std::exchange(pdo.lastHit, now)) / (plat::ticks_per_second / usPerSecond);
  if (us <= watch.minimumInterval || us >= usPerSecond) return;
  TWFlogger::Printf(logChannel, "++++++++++++++++++++++++++++ PDO%d, delta=%d, val=%lld", number,
                    static_cast<int>(us), static_cast<long long>(watched));
}

void ACC_DEV::TakeInputs() {
  rxChanged = 0;
  // One value of each object is taken in a cycle, so that the driver sees every value. `rxChanged` tells Take
  // which objects already have theirs. The second value of an object ends the loop, and waits in the queue
  // with all that came after it.
  while (const auto entry = rxQueue.Take(rxChanged)) {
    if (entry->pdo >= rxCount) continue;
    rxPdos[entry->pdo].latest = entry->value;
    rxChanged |= 1u << entry->pdo;
  }
  for (int i = 0; i < rxCount; ++i) {
    ACC_RXPDO& pdo = rxPdos[i];
    const std::uint32_t bit = 1u << i;
    // The monitors can force bits of the value: to 0 by a 0 in `mask`, and to 1 by a 1 in `set`.
    const std::uint64_t latest = pdo.latest, mask = pdo.mask, set = pdo.set;
    const bool forced = mask != ~std::uint64_t{0} || set != 0;
    const std::uint64_t value = (latest & mask) | set;
    // The values of an object with the flag `latestValue` don't pass through the queue. Such an object has a
    // new value when the image still holds another one.
    const bool hasNewerValue = (pdo.flags & ACC_RXPDO::latestValue) != 0 && pdo.data->Load() != value;
    // An image without new data is left alone, with three exceptions. While bits are forced, the image is
    // written in every cycle. When they are no longer forced, it is written once more, so that the device's
    // own value comes back. A device that is not online has no bus that would tell of new values, so its
    // values are copied in every cycle.
    const bool keepsValue = (rxChanged & bit) == 0 && !hasNewerValue && !forced && !pdo.forced && online;
    if (keepsValue) continue;
    pdo.forced = forced;
    pdo.data->Store(value);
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
