// Device dictionaries: text files of objects that a driver writes into its device, or reads out of it.
// A line is "0x6060,  0, 1,06": index, sub-index, length, and the bytes as the device has them.

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>

#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/write_filter.h"
#include "platform/files.h"
#include "platform/text.h"

namespace {

constexpr std::size_t maxTables = 8;
constexpr std::size_t longestObject = 128;
constexpr std::size_t longestDumpedObject = 16;

struct Object {
  int index = 0, subIndex = 0;
  std::vector<std::uint8_t> data;
};

/// Takes a number, with blanks before it, off the beginning of `text`.
[[nodiscard]] bool TakeNumber(std::string_view& text, int base, int most, int& value) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
  if (error != std::errc() || value < 0 || value > most) return false;
  text.remove_prefix(end - text.data());
  return true;
}

[[nodiscard]] bool Take(std::string_view& text, std::string_view beginning) {
  if (!text.starts_with(beginning)) return false;
  text.remove_prefix(beginning.size());
  return true;
}

/// None for a line that is not whole.
[[nodiscard]] std::optional<Object> ParseObject(std::string_view line) {
  Object object;
  int length = 0;
  if (!Take(line, "0x") || !TakeNumber(line, 16, 0xFFFF, object.index) || !Take(line, ",") ||
      !TakeNumber(line, 10, 0xFF, object.subIndex) || !Take(line, ",") ||
      !TakeNumber(line, 10, longestObject, length)) {
    return std::nullopt;
  }
  for (int i = 0; i < length; ++i) {
    int byte = 0;
    if (!Take(line, ",") || !TakeNumber(line, 16, 0xFF, byte)) return std::nullopt;
    object.data.push_back(static_cast<std::uint8_t>(byte));
  }
  // Only a comment may follow, with or without tabs before it.
  if (!line.empty() && std::string_view("\t /").find(line.front()) == std::string_view::npos) {
    return std::nullopt;
  }
  return object;
}

[[nodiscard]] bool IsBlankOrComment(std::string_view line) {
  return line.find_first_not_of(" \t") == std::string_view::npos || line.front() == '/' ||
         line.front() == '#';
}

[[nodiscard]] std::string DumpLine(const TWFsdoName& row, std::span<const std::uint8_t> data) {
  std::string line = fmt::format("0x{:4X}, {:2}, {}", row.index, row.subIndex, data.size());
  for (const std::uint8_t byte : data) line += fmt::format(",{:02X}", byte);
  line.append(std::max(0, (27 - 3 * static_cast<int>(data.size())) / 8), '\t');

  const auto number = [&]<class T>(T value) {
    std::memcpy(&value, data.data(), sizeof value);
    return fmt::format("// {} = {}\n", row.description, value);
  };
  switch (data.size()) {
    case 0:
      return line + "// Read Error!\n";
    case 1:
      return line + number(std::uint8_t{});
    case 2:
      return line + number(std::int16_t{});
    case 4:
      return line + number(std::int32_t{});
    default:
      return line + fmt::format("// {}\n", row.description);
  }
}

}  // namespace

void TWFdrv::AddSdoTable(const TWFsdoName* rows, std::size_t count, std::string_view name) {
  if (sdoTables_.size() < maxTables) sdoTables_.push_back({std::span(rows, count), std::string(name)});
}

bool TWFdrv::WriteSdo(int index, int subIndex, int length, std::uint32_t value, std::string_view pattern) {
  const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof value>>(value);
  return WriteSdoBuffer(index, subIndex, std::span(bytes).first(std::clamp(length, 1, 4)), pattern);
}

bool TWFdrv::WriteSdoBuffer(int index, int subIndex, std::span<const std::uint8_t> data,
                            std::string_view pattern) {
  constexpr int writeFailed = 414, invalidParameter = 434;
  if (device == nullptr) return false;
  if (device->WriteSdo(index, subIndex, data, pattern)) return true;
  if (!device->connected) return false;
  for (const SdoTable& table : sdoTables_) {
    for (const TWFsdoName& row : table.rows) {
      if (row.index != index || row.subIndex != subIndex) continue;
      TheBus.DropError(writeFailed, device->node);
      RaiseError(invalidParameter, index, subIndex, 0, row.description);
      return false;
    }
  }
  return false;
}

int TWFdrv::DownloadDictionary(const std::string& path, bool compare, bool* changed) {
  if (changed != nullptr) *changed = false;
  const auto content = plat::read_file(path);
  if (!content) return initNoConfiguration;
  if (device == nullptr) return initConfigurationDataInvalid;

  for (const std::string& line : plat::text_lines(*content)) {
    if (IsBlankOrComment(line)) continue;
    const auto object = ParseObject(line);
    if (!object) {
      TWFlogger::Printf(logChannel, "%s: bad line \"%.40s\"", path.c_str(), line.c_str());
      return initConfigurationDataInvalid;
    }
    // Without data it stands for an object that could not be read when the file was made.
    if (object->data.empty()) continue;
    if (compare) {
      std::vector<std::uint8_t> present(object->data.size());
      if (device->ReadSdo(object->index, object->subIndex, present) <= 0) return initConfigurationDataInvalid;
      if (present == object->data) continue;
      if (changed != nullptr) *changed = true;
    }
    if (!WriteSdoBuffer(object->index, object->subIndex, object->data)) return initConfigurationDataInvalid;
  }
  return initReady;
}

void TWFdrv::DumpDictionaries() {
  if (device == nullptr) return;
  // Others answer every question without reading anything.
  const bool hasObjects = device->online && device->busType != busSoftPlc;
  for (std::size_t i = 0; i < sdoTables_.size();) {
    // Neighbouring tables of one name share a file.
    const std::string& name = sdoTables_[i].name;
    std::string content;
    for (; i < sdoTables_.size() && sdoTables_[i].name == name; ++i) {
      for (const TWFsdoName& row : sdoTables_[i].rows) {
        std::array<std::uint8_t, longestDumpedObject> data{};
        const int length = hasObjects ? device->ReadSdo(row.index, row.subIndex, data) : 0;
        content += DumpLine(row, std::span(data).first(std::clamp<std::size_t>(length, 0, data.size())));
      }
    }
    const std::string file = name_ + "." + name;
    if (!WriteFilter_ReplaceFile(file, content)) {
      TWFlogger::Printf(logChannel, "%s could not be written", file.c_str());
      return;
    }
  }
}
