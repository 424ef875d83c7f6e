// The table that names a driver's process data.

#include <algorithm>
#include <cstdlib>

#include "frameworklib/automation/bus/io_address.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/app.h"
#include "platform/text.h"

void TWFdrv::SetIoTable(std::vector<TWFio> rows) {
  ioTable_.set(std::move(rows));
}

void TWFdrv::AddIoTable(const std::vector<TWFio>& rows) {
  ioTable_.with([&](std::vector<TWFio>& table) { table.insert(table.end(), rows.begin(), rows.end()); });
}

void TWFdrv::RenameIo(std::string_view name, std::string_view displayName) {
  if (displayName.empty()) return;
  ioTable_.with([&](std::vector<TWFio>& table) {
    const auto row = std::ranges::find(table, name, &TWFio::name);
    if (row != table.end()) row->name = displayName;
  });
}

TWFioList TWFdrv::GetIoList() const {
  using Row = TWFioList::Row;
  constexpr ACC_FIELD whole{0, ACC_FIELD::imageBits};  // all bits of a process-data object
  TWFioList list;
  if (device == nullptr) return list;
  // The process-data object in which the next fields lie, and the bit of it where the next field begins.
  bool transmitted = false;
  int number = 1, offset = 0;
  // A title begins a new group of rows, and `list.groups` is the number of the present group. `shownRows`
  // counts the group's rows that are in the list. `entry` counts all rows of the group, also bits without a
  // name, and is 1 for the title. The web page that shows the process data names its cells by group and
  // `entry`.
  int shownRows = 0, entry = 0;
  const auto add = [&](Row::Kind kind, const std::string& name, ACC_FIELD bits) {
    list.rows.push_back({kind, name, transmitted, number, bits, list.groups, entry});
    list.longestGroup = std::max(list.longestGroup, ++shownRows);
  };
  // A row is a title, begins a process-data object, is empty, or names the next bits of the object.
  for (const TWFio& row : ioTable_.get()) {
    ++entry;
    if (row.code == TWFio::title) {
      entry = 1;
      ++list.groups;
      shownRows = 0;
      add(Row::title, row.name, {0, 0});
    } else if (row.code > TWFio::rxPdo) {
      // The row begins a process-data object. The objects that are sent to the device have higher codes than
      // those that are received from it.
      transmitted = row.code > TWFio::txPdo;
      number = row.code - (transmitted ? TWFio::txPdo : TWFio::rxPdo);
      offset = 0;
      add(Row::pdo, row.name, whole);
    } else if (row.code != TWFio::end) {  // `end` stands for an empty row, and more rows can follow
      // Any other code is the field's number of bits, and is negative for a number with a sign.
      const ACC_FIELD bits{offset, std::abs(row.code), row.code < 0};
      if (!row.name.empty()) add(Row::field, row.name, bits);
      offset += bits.width;
    }
  }
  return list;
}

std::int64_t TWFdrv::GetIoValue(const TWFioList::Row& row) const {
  if (device == nullptr || row.number < 1 || row.number > ACC_DEV::maxPdos) return 0;
  const int index = row.number - 1;
  return row.bits.Of(row.transmitted ? device->txPdos[index].lastSent.load()
                                     : device->rxPdos[index].data->Load());
}

std::optional<TWFioList::Row> TWFdrv::FindIo(std::string_view name, IoDirection direction) const {
  for (const TWFioList::Row& row : GetIoList().rows) {
    const bool fits =
        direction == IoDirection::any || row.transmitted == (direction == IoDirection::transmitted);
    if (row.kind == TWFioList::Row::field && fits && plat::equal_ignoring_case(row.name, name)) return row;
  }
  return std::nullopt;
}

std::uint32_t TWFdrv::GetIoAddress(std::string_view name, IoDirection direction) const {
  const auto row = FindIo(name, direction);
  if (!row) return 0;
  // In the address a negative size stands for a number with a sign, and process-data objects count from 0.
  const int size = row->bits.isSigned ? -row->bits.width : row->bits.width;
  return ACC_IOADDRESS{row->transmitted, device->line, device->node, row->number - 1, row->bits.offset, size}
      .Packed();
}

void TWFdrv::SetIoOption(std::string_view name, std::uint32_t value) {
  if (device == nullptr) return;
  const auto row = FindIo(name, IoDirection::any);
  // An unknown name stands for the first object, as the declaration says.
  const int number = row ? row->number : 1;
  if (number <= ACC_DEV::maxPdos) device->rxPdos[number - 1].reportIntervalMs = value;
}

void TWFdrv::SetPdoWatch(int number, const ACC_PDOWATCH& watch) {
  if (device == nullptr || number < 1 || number > ACC_DEV::maxPdos) return;
  ACC_RXPDO& pdo = device->rxPdos[number - 1];
  pdo.watch.set(watch);
  pdo.isWatched = true;
}

void TWFdrv::SimulatePDO(IoDirection direction, int number, std::uint64_t value) {
  if (!TheApp->debugAutomation || device == nullptr || number < 1 || number > ACC_DEV::maxPdos) return;
  if (direction == IoDirection::received) device->rxPdos[number - 1].latest = value;
  if (direction == IoDirection::transmitted) device->txPdos[number - 1].lastSent = value;
}
