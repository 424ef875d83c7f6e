#include "drivers/field_driver.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdarg>
#include <cstdio>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/core/log/logger.h"
#include "platform/text.h"

namespace {

/// The longest name of a driver, in bytes. A longer name is cut.
constexpr std::size_t longestName = 31;

/// Room for one text on its way to the log. The room is longer than a line of the log, so it is the logger
/// that cuts a long text. The logger cuts between two characters, while vsnprintf could cut within one.
using LogText = std::array<char, 2 * TWFlogger::longestMessage>;

/// Returns the row of a driver's table that has this name, or null. Letter case does not count.
template <class Key>
[[nodiscard]] const Key* FindKey(std::span<const Key> keys, std::string_view name) {
  const auto found =
      std::ranges::find_if(keys, [&](const Key& key) { return plat::equal_ignoring_case(key.name, name); });
  return found != keys.end() ? &*found : nullptr;
}

}  // namespace

FieldDriver::FieldDriver(std::string_view name, int id) : TWFdrv(plat::cut(name, longestName), id) {}

FieldDriver::FieldDriver(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions)
    : FieldDriver(name, id) {
  device = TheBus.CreateDevice(Name(), address, *this);
  device->nodeOptions = nodeOptions;
}

void FieldDriver::DescribeIo(std::span<const io::Row> rows) {
  constexpr std::string_view placeholder = "{}";
  std::vector<TWFio> table;
  for (const io::Row& row : rows) {
    // A row without a count is taken as it is: a heading, the beginning of an object, or a single field. A
    // row with a count describes a run of fields, whose names differ only in the number.
    if (row.count == 0) table.push_back({row.code, std::string(row.name)});
    for (int i = 0; i < row.count; ++i) {
      const int number = row.first + i * row.step;
      std::string name(row.name);
      table.push_back(
          {row.code, name.replace(name.find(placeholder), placeholder.size(), std::to_string(number))});
    }
  }
  AddIoTable(table);
}

// Channels

void FieldDriver::OfferChannels(ChannelKind kind, ACC_IMAGE& image, Channels channels) {
  offers_.push_back({kind, &image, channels});
}

std::optional<FieldDriver::Place> FieldDriver::FindChannel(ChannelKind kind, int module, int channel) const {
  // An image holds the eight bytes of one process-data object. A digital channel takes one bit of the image,
  // and an analog channel a word of 16 bits.
  const int width = kind == analogIn || kind == analogOut ? 16 : 1;
  for (const auto& [offered, image, channels] : offers_) {
    if (offered != kind || (channels.module != Channels::anyModule && channels.module != module)) continue;
    if (channel < channels.first || channel - channels.first >= channels.count) continue;
    const ACC_FIELD field{channels.bit + width * (channel - channels.first), width};
    // An offer can name more channels than its image has room for. Those beyond the end don't exist.
    if (field.Fits()) return Place{image, field};
  }
  return std::nullopt;
}

void FieldDriver::BindDigitalIn(int module, int channel, TWFflag& variable) {
  const auto place = FindChannel(digitalIn, module, channel);
  if (!place) return TWFdrv::BindDigitalIn(module, channel, variable);
  AddInputBit(variable, *place->image, place->field.offset);
}

void FieldDriver::BindDigitalOut(int module, int channel, TWFflag& variable) {
  const auto place = FindChannel(digitalOut, module, channel);
  if (!place) return TWFdrv::BindDigitalOut(module, channel, variable);
  AddOutputBit(*place->image, place->field.offset, variable);
}

void FieldDriver::BindAnalogIn(int module, int channel, TWFanalog variable) {
  const auto place = FindChannel(analogIn, module, channel);
  if (!place) return TWFdrv::BindAnalogIn(module, channel, variable);
  AddInputWord(variable, *place->image, place->field);
}

void FieldDriver::BindAnalogOut(int module, int channel, TWFanalog variable) {
  const auto place = FindChannel(analogOut, module, channel);
  if (!place) return TWFdrv::BindAnalogOut(module, channel, variable);
  AddOutputWord(*place->image, place->field, variable);
}

// Settings and questions

std::optional<bool> FieldDriver::Configure(std::span<const ConfigKey> keys, std::string_view name,
                                           TWFvalues values) {
  const ConfigKey* const key = FindKey(keys, name);
  if (key == nullptr) return std::nullopt;
  // `About` adds the setting's name to the values. When a value is missing or wrong, the log can then name
  // the setting.
  return key->act(*this, values.About(key->name, logChannel));
}

bool FieldDriver::ConfigureOrIgnore(std::span<const ConfigKey> keys, std::string_view name,
                                    TWFvalues values) {
  const auto result = Configure(keys, name, values);
  return result ? *result : IgnoreKey(name, values);
}

bool FieldDriver::IgnoreKey(std::string_view name, TWFvalues values) const {
  if (!values.IsOffer())
    Log(logAlways, "%s: there is no setting %s", Name().c_str(), std::string(name).c_str());
  return true;
}

std::optional<bool> FieldDriver::Answer(std::span<const InfoKey> keys, std::string_view name,
                                        TWFvalues arguments, TWFanswer& answer) {
  const InfoKey* const key = FindKey(keys, name);
  if (key == nullptr) return std::nullopt;
  return key->act(*this, arguments.About(key->name, logChannel), answer);
}

bool FieldDriver::HasPlaceFor(const char* what, std::int64_t number, int count) const {
  if (number >= 1 && number <= count) return true;
  Log(logAlways, "%s: no place to set %s %lld", Name().c_str(), what, static_cast<long long>(number));
  return false;
}

// Objects

std::optional<std::int64_t> FieldDriver::ReadNumber(DeviceObject object) {
  std::array<std::uint8_t, sizeof(std::uint64_t)> bytes{};
  if (device->ReadSdo(object.index, object.subIndex, std::span(bytes).first(object.length)) <= 0) {
    return std::nullopt;
  }
  // Takes the number out of the bytes that the object fills, with or without a sign.
  return ACC_FIELD{0, 8 * object.length, object.isSigned}.Of(std::bit_cast<std::uint64_t>(bytes));
}

std::optional<std::string> FieldDriver::ReadText(DeviceObject object) {
  std::vector<std::uint8_t> bytes(object.length);
  if (device->ReadSdo(object.index, object.subIndex, bytes) <= 0) return std::nullopt;
  return plat::utf8_from_any(std::string(bytes.begin(), std::ranges::find(bytes, 0)));
}

bool FieldDriver::Write(DeviceObject object, std::int64_t value) {
  return WriteSdo(object.index, object.subIndex, object.length, object.Bytes(value));
}

bool FieldDriver::Write(KeptObject& kept, std::int64_t value) {
  kept.value = value;
  return Write(kept.object, value);
}

bool FieldDriver::WriteIfChanged(KeptObject& kept, std::int64_t value) {
  // Only the bytes that the object can hold are compared.
  return kept.object.Bytes(value) == kept.object.Bytes(kept.value) || Write(kept, value);
}

// Log

void FieldDriver::Log(LogLevel level, const char* format, ...) const {
  if (!Logs(level)) return;
  // TWFlogger::Printf can't take the list of arguments, so it gets the finished text.
  LogText text;
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text.data(), text.size(), format, arguments);
  va_end(arguments);
  TWFlogger::Printf(logChannel, "%s", text.data());
}

void FieldDriver::LogBits(LogLevel level, std::string_view prefix, std::uint32_t word,
                          std::span<const std::string_view> names, std::string_view suffix) const {
  if (!Logs(level)) return;
  LogText text{};
  std::size_t length = 0;
  // Appends as much of `part` as there is room for. The last byte of the text stays 0, which ends the text.
  const auto append = [&](std::string_view part) {
    length += part.copy(text.data() + length, text.size() - 1 - length);
  };
  append(prefix);
  for (const std::string_view name : names) {
    if ((word & 1) != 0) append(name);
    word >>= 1;
  }
  append(suffix);
  TWFlogger::Printf(logChannel, "%s", text.data());
}

// Requests

void FieldDriver::Refuse(int axis, const Request& request) {
  // One error for each kind of motion, in the order of TWFmotion. The last kind, `own`, stands for all else
  // that a driver does with an axis, such as setting its encoder. It shares the error of a move.
  constexpr TWFdriverError notStarted[] = {errorHomeNotStarted, errorMoveNotStarted, errorTorqueNotStarted,
                                           errorJogNotStarted, errorMoveNotStarted};
  Finish(axis, request.ticket, notStarted[static_cast<int>(request.motion)]);
}
