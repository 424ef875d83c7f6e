#pragma once

#include <fmt/format.h>

#include <stdexcept>
#include <string>

#include "frameworklib/automation/driver/driver.h"
#include "simulation/bus/node.h"

/// The objects that were written into a node since the last call, as "2011:8/1=10 2011:9/1=10": index,
/// sub-index, bytes and value.
inline std::string Written(sim::Node& node) {
  std::string text;
  for (const sim::Node::Write& write : node.take_writes()) {
    text += fmt::format("{}{:X}:{}/{}={}", text.empty() ? "" : " ", write.index, write.sub_index, write.size,
                        write.value);
  }
  return text;
}

/// What the monitors show for the first field of that name. Throws when there is none.
inline std::int64_t IoValue(const TWFdrv& driver, std::string_view name) {
  for (const TWFioList::Row& row : driver.GetIoList().rows) {
    if (row.kind == TWFioList::Row::field && row.name == name) return driver.GetIoValue(row);
  }
  throw std::out_of_range(std::string(name));
}
