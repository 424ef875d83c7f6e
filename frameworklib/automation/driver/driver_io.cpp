// The named I/O of a driver.

#include <algorithm>
#include <cstdlib>

#include "frameworklib/automation/driver/driver.h"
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

std::vector<TWFio> TWFdrv::IoTable() const {
  return ioTable_.get();
}

std::optional<TWFdrv::IoPlace> TWFdrv::FindIo(std::string_view name, IoDirection direction) const {
  return ioTable_.with([&](const std::vector<TWFio>& table) -> std::optional<IoPlace> {
    IoPlace place;
    for (const TWFio& row : table) {
      if (row.code > TWFio::txPdo) {
        place = {true, row.code - TWFio::txPdo - 1, 0, 0};
      } else if (row.code > TWFio::rxPdo) {
        place = {false, row.code - TWFio::rxPdo - 1, 0, 0};
      } else if (row.code != TWFio::title && row.code != TWFio::end) {
        const bool fits =
            direction == IoDirection::any || place.transmitted == (direction == IoDirection::transmitted);
        place.code = row.code;
        if (fits && plat::equal_ignoring_case(row.name, name)) return place;
        place.offset += std::abs(row.code);
      }
    }
    return std::nullopt;
  });
}

std::uint32_t TWFdrv::GetIoAddress(std::string_view name, IoDirection direction) const {
  if (device == nullptr) return 0;
  const auto place = FindIo(name, direction);
  if (!place) return 0;
  const auto field = [](int value, int bits, int shift) {
    return (static_cast<std::uint32_t>(value) & ((1u << bits) - 1)) << shift;
  };
  return field(place->transmitted, 1, 0) | field(device->line, 3, 1) | field(device->node, 6, 4) |
         field(place->pdo, 4, 10) | field(place->offset, 7, 14) | field(place->code, 6, 21);
}

void TWFdrv::SetIoOption(std::string_view name, std::uint32_t value) {
  if (device == nullptr) return;
  const auto place = FindIo(name, IoDirection::any);
  const int pdo = place ? place->pdo : 0;
  if (pdo < ACC_DEV::maxPdos) device->rxPdos[pdo].option = value;
}
