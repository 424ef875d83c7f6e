// Device dictionaries: text files with the settings of a device, which a driver writes into the device or
// reads out of it. Each line holds one object of the device: its index, sub-index and length, and its bytes
// in the device's order. The files for devices behind a soft PLC have a form of their own.
//
//   0x6060,  0, 1,06        the usual form
//   0x6060, 0x00, 1,0x06    a soft PLC's form, which may also have one decimal number in place of the bytes

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cctype>
#include <charconv>
#include <functional>

#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/write_filter.h"
#include "platform/blanks.h"
#include "platform/files/files.h"
#include "platform/number.h"
#include "platform/text.h"

namespace {

/// How many tables of names a driver can have. AddSdoTable ignores further ones.
constexpr std::size_t maxTables = 8;
constexpr std::size_t longestDumpedObject = 16;  ///< in bytes
constexpr int mostListedBytes = 15;              ///< the most bytes that a line of a soft PLC's file lists

using Bytes = std::vector<std::uint8_t>;

/// An object, and the bytes that a line of a dictionary gives it.
struct Object {
  int index = 0, subIndex = 0;
  Bytes data;
};

/// Returns the lowest `length` bytes of a number, the lowest first.
[[nodiscard]] Bytes BytesOf(std::int64_t number, std::size_t length) {
  const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof number>>(number);
  return {bytes.begin(), bytes.begin() + std::min(length, bytes.size())};
}

/// Returns the number that 1, 2 or 4 bytes hold, or nothing for other lengths. A single byte has no sign, the
/// others have one.
[[nodiscard]] std::optional<std::int64_t> NumberOf(std::span<const std::uint8_t> data) {
  const int length = static_cast<int>(data.size());
  if (length != 1 && length != 2 && length != 4) return std::nullopt;
  std::uint64_t word = 0;
  for (int i = 0; i < length; ++i) word = ACC_FIELD::Byte(i).With(word, data[i]);
  return ACC_FIELD{.offset = 0, .width = 8 * length, .isSigned = length > 1}.Of(word);
}

// Reading. The functions Take… read something at the beginning of `text`, and remove it from there together
// with the blanks before it. They fail when `text` begins with something else.

[[nodiscard]] bool Take(std::string_view& text, std::string_view beginning) {
  text = plat::trimmed_front(text);
  if (!text.starts_with(beginning)) return false;
  text.remove_prefix(beginning.size());
  return true;
}

template <class T>
[[nodiscard]] bool TakeNumber(std::string_view& text, int base, T& value) {
  text = plat::trimmed_front(text);
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
  text.remove_prefix(end - text.data());
  return error == std::errc();
}

/// Takes a byte of exactly two hexadecimal digits from the beginning of `text`. A single digit is refused,
/// because the line may have been cut off inside its last byte.
[[nodiscard]] bool TakeByte(std::string_view& text, std::uint8_t& byte) {
  constexpr std::size_t size = 2;
  text = plat::trimmed_front(text);
  std::string_view digits = text.substr(0, size);
  if (digits.size() < size || !TakeNumber(digits, 16, byte) || !digits.empty()) return false;
  text.remove_prefix(size);
  return true;
}

/// Takes an object's index, sub-index and length from the beginning of a dictionary's line, such as
/// "0x6060,  0, 1". Returns the object with as many bytes as the length says, which are still 0. Returns
/// nothing when the line is wrong.
[[nodiscard]] std::optional<Object> TakeHead(std::string_view& text) {
  std::uint16_t index = 0;
  std::uint8_t subIndex = 0, length = 0;
  if (!Take(text, "0x") || !TakeNumber(text, 16, index) || !Take(text, ",")) return std::nullopt;
  // The sub-index is decimal, unless "0x" stands before it, as in the files for devices behind a soft PLC.
  const int base = Take(text, "0x") ? 16 : 10;
  if (!TakeNumber(text, base, subIndex) || !Take(text, ",") || !TakeNumber(text, 10, length))
    return std::nullopt;
  if (length > ACC_DEV::longestObject) return std::nullopt;
  return Object{index, subIndex, Bytes(length)};
}

/// Reads as many bytes as `data` has, each behind a comma and `prefix`. What follows the last byte does not
/// matter.
[[nodiscard]] bool ReadBytes(std::string_view text, std::string_view prefix, Bytes& data) {
  return std::ranges::all_of(data, [&](std::uint8_t& byte) {
    return Take(text, ",") && Take(text, prefix) && TakeByte(text, byte);
  });
}

/// Reads an object's value from the part of a line behind the length, where one decimal number stands in
/// place of the bytes. `data` already has the object's length.
[[nodiscard]] bool ReadDecimal(std::string_view text, Bytes& data) {
  std::int64_t number = 0;
  if (data.size() > sizeof number || !Take(text, ",") || !TakeNumber(text, 10, number)) return false;
  // A faulty list of bytes must not pass for a decimal number: "0x06" would give the number 0. So neither a
  // comma nor a letter may follow the number.
  if (!text.empty() && (text.front() == ',' || std::isalpha(static_cast<unsigned char>(text.front()))))
    return false;
  data = BytesOf(number, data.size());
  return true;
}

/// What differs between the two kinds of dictionary when they are read.
struct Form {
  bool (*holdsObject)(std::string_view line);  ///< returns false for a line to pass over, such as a comment
  bool (*readData)(std::string_view text, Bytes& data);  ///< reads an object's value behind its length
};

constexpr Form usualForm = {
    [](std::string_view line) {
      return !plat::trimmed(line).empty() && line.front() != '/' && line.front() != '#';
    },
    [](std::string_view text, Bytes& data) { return ReadBytes(text, "", data); },
};

constexpr Form plcForm = {
    [](std::string_view line) { return line.starts_with('0'); },
    [](std::string_view text, Bytes& data) {
      return (data.size() <= mostListedBytes && ReadBytes(text, "0x", data)) || ReadDecimal(text, data);
    },
};

/// Reads a dictionary file, and hands its objects to `write` until `write` fails. `form` says whether the
/// file has the usual form or that for a soft PLC. Returns a TWFinitResult.
[[nodiscard]] int WriteObjects(const std::string& path, const Form& form, int logChannel,
                               const std::function<bool(const Object&)>& write) {
  const auto content = plat::read_file(path);
  if (!content) return initNoConfiguration;
  for (const std::string& line : plat::text_lines(*content)) {
    if (!form.holdsObject(line)) continue;
    std::string_view text = line;
    auto object = TakeHead(text);
    if (!object || !form.readData(text, object->data)) {
      TWFlogger::Printf(logChannel, "%s: bad line \"%.40s\"", path.c_str(), line.c_str());
      return initConfigurationDataInvalid;
    }
    // A line without data stands for an object that could not be read when the file was made.
    if (!object->data.empty() && !write(*object)) return initConfigurationDataInvalid;
  }
  return initReady;
}

// Dumping

/// An object that a soft PLC's drives hold in another unit than their dictionary. The dictionary's value is
/// the drive's, multiplied by `times` and divided by `over`.
struct ScaledObject {
  int index = 0, subIndex = 0;
  std::size_t length = 0;  ///< in bytes
  double times = 1, over = 1;
};
/// The driver class LXM32 lists these three objects among the motor data.
constexpr ScaledObject scaledObjects[] = {
    {0x305D, 1, 2, 2.5, 1},
    {0x305F, 1, 2, 2.5, 1},
    {0x305D, 24, 4, 1, 2.5},
};

/// Returns true for objects that a soft PLC's dictionary does not contain.
[[nodiscard]] bool IsLeftOutBehindPlc(const TWFsdoName& row) {
  return row.index == 0x3022 && (row.subIndex == 4 || row.subIndex == 5);
}

/// Returns the end of an object's line in a dump: tabs, and a comment that tells a reader what the object is
/// and which `number` its bytes stand for. `length` is the number of bytes, or 0 when the object could not be
/// read. `remark` is a text to put behind the number.
[[nodiscard]] std::string Comment(const TWFsdoName& row, std::size_t length,
                                  std::optional<std::int64_t> number, std::string_view remark = {}) {
  // In the usual form the bytes have 27 columns, three for each byte. Tabs, of eight columns each, fill what
  // the bytes leave free, so there is no tab behind 7 bytes or more. A line in the soft PLC's form gets the
  // same tabs.
  const std::string tabs(std::max(0, (27 - 3 * static_cast<int>(length)) / 8), '\t');
  if (length == 0) return tabs + "// Read Error!\n";
  if (!number) return fmt::format("{}// {}\n", tabs, row.description);
  return fmt::format("{}// {} = {}{}\n", tabs, row.description, *number, remark);
}

/// Returns the object's line for a dictionary of the usual form.
[[nodiscard]] std::string DumpLine(const TWFsdoName& row, const Bytes& data) {
  std::string line = fmt::format("0x{:4X}, {:2}, {}", row.index, row.subIndex, data.size());
  for (const std::uint8_t byte : data) line += fmt::format(",{:02X}", byte);
  return line + Comment(row, data.size(), NumberOf(data));
}

/// Returns the object's line for a soft PLC's dictionary. `data` are the bytes as the drive holds them. The
/// line gets a scaled value for the few objects that have another unit in the dictionary.
[[nodiscard]] std::string PlcDumpLine(const TWFsdoName& row, Bytes data) {
  std::optional<std::int64_t> number = NumberOf(data);
  std::string_view remark;
  for (const ScaledObject& scaled : scaledObjects) {
    if (scaled.index != row.index || scaled.subIndex != row.subIndex || scaled.length != data.size())
      continue;
    // `number` is not empty here, because these objects have 2 or 4 bytes. The conversion to an integer cuts
    // the fraction off, so 0.5 more rounds a positive value. A negative value can come out one too high.
    number =
        plat::clamp_to_integer<std::int32_t>(static_cast<double>(*number) * scaled.times / scaled.over + 0.5);
    data = BytesOf(*number, data.size());
    remark = " (Scaled)";
  }
  std::string line = fmt::format("0x{:04X}, 0x{:02X}, {}", row.index, row.subIndex, data.size());
  for (const std::uint8_t byte : data) line += fmt::format(",0x{:02X}", byte);
  return line + Comment(row, data.size(), number, remark);
}

}  // namespace

void TWFdrv::AddSdoTable(std::span<const TWFsdoName> rows, std::string_view name) {
  if (sdoTables_.size() < maxTables) sdoTables_.push_back({rows, std::string(name)});
}

bool TWFdrv::WriteSdo(int index, int subIndex, int length, std::uint32_t value, std::string_view pattern) {
  const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof value>>(value);
  return WriteSdoBuffer(index, subIndex, std::span(bytes).first(std::clamp(length, 1, 4)), pattern);
}

bool TWFdrv::WriteSdoBuffer(int index, int subIndex, std::span<const std::uint8_t> data,
                            std::string_view pattern) {
  if (device == nullptr) return false;
  if (device->WriteSdo(index, subIndex, data, pattern)) return true;
  // A device that is not connected has not refused the object, so no error names the object.
  if (!device->connected) return false;
  // The bus has noted the failure as its pending error. An error with the object's name tells more, so it
  // takes the place of the pending one.
  for (const SdoTable& table : sdoTables_) {
    for (const TWFsdoName& row : table.rows) {
      if (row.index != index || row.subIndex != subIndex) continue;
      TheBus.DropError(accSdoWriteFailed, device->node);
      RaiseError(accInvalidParameter, index, subIndex, 0, row.description);
      return false;
    }
  }
  return false;
}

int TWFdrv::DownloadDictionary(const std::string& path, Download what, bool* changed) {
  if (changed != nullptr) *changed = false;
  return WriteObjects(path, usualForm, logChannel, [&](const Object& object) {
    if (what == Download::differences) {
      Bytes present(object.data.size());
      if (device == nullptr || device->ReadSdo(object.index, object.subIndex, present) <= 0) return false;
      if (present == object.data) return true;
      if (changed != nullptr) *changed = true;
    }
    return WriteSdoBuffer(object.index, object.subIndex, object.data);
  });
}

int TWFdrv::WriteDictionaryFile(const std::string& path) {
  return WriteObjects(path, plcForm, logChannel, [&](const Object& object) {
    return WriteObject(object.index, object.subIndex, object.data);
  });
}

bool TWFdrv::CompareDictionary(std::span<const TWFsdoValue> list, bool& changed) {
  changed = false;
  for (std::size_t i = 0; i < list.size() && !changed; ++i) {
    const TWFsdoValue& row = list[i];
    const Bytes expected = BytesOf(row.value, row.length);
    Bytes present(expected.size());
    const bool isRead = ReadObject(row.index, row.subIndex, present) > 0;
    // In the log's line, "ValoreLetto" is the value that was read from the device.
    const auto log = [&](const char* finding) {
      TWFlogger::Printf(logChannel,
                        "Driver:%s Compare%s: i=%d,  list[i].id=%X, list[i].subid=%X, list[i].value=%d,    "
                        "ValoreLetto=%d, ok=%c",
                        name_.c_str(), finding, static_cast<int>(i), row.index, row.subIndex, row.value,
                        static_cast<int>(NumberOf(present).value_or(0)), isRead ? 'Y' : 'N');
    };
    if (!isRead) {
      log(" (read error)");
      return false;
    }
    // Above debug level 3 the log has a line for every object.
    if (debugLevel > 3) log("");
    changed = present != expected;
    if (changed) log(" (Mismatch)");
  }
  return true;
}

bool TWFdrv::WriteDictionaryList(std::span<const TWFsdoValue> list, bool& restart) {
  restart = false;
  for (const TWFsdoValue& row : list) {
    if (!WriteObject(row.index, row.subIndex, BytesOf(row.value, row.length))) return false;
    // The row's text begins with '1' when the device has to restart before the value counts.
    const bool needsRestart = *row.text == '1';
    restart |= needsRestart;
  }
  return true;
}

std::string TWFdrv::DumpObject(const TWFsdoName& row) {
  Bytes data(longestDumpedObject);
  // Shortens `data` to the bytes that were read. When nothing was read, the object's line says "Read Error!".
  const auto keep = [&](int length) { data.resize(std::clamp<int>(length, 0, longestDumpedObject)); };
  if (device->busType == busSoftPlc) {
    if (IsLeftOutBehindPlc(row)) return {};
    // ReadSdo would only read zeros here, so the driver has to override ReadObject to read the objects. No
    // driver of this program does that. So each of these lines says "Read Error!".
    keep(ReadObject(row.index, row.subIndex, data));
    return PlcDumpLine(row, data);
  }
  // ReadSdo of a device that is not online claims success without reading anything.
  keep(device->online ? device->ReadSdo(row.index, row.subIndex, data) : 0);
  return DumpLine(row, data);
}

void TWFdrv::DumpDictionaries() {
  if (device == nullptr) return;
  for (std::size_t i = 0; i < sdoTables_.size();) {
    // Neighbouring tables of one name share a file.
    const std::string& name = sdoTables_[i].name;
    std::string content;
    for (; i < sdoTables_.size() && sdoTables_[i].name == name; ++i) {
      for (const TWFsdoName& row : sdoTables_[i].rows) content += DumpObject(row);
    }
    const std::string file = name_ + "." + name;
    if (!WriteFilter_ReplaceFile(file, content)) {
      TWFlogger::Printf(logChannel, "%s could not be written", file.c_str());
      return;
    }
  }
}
