#include "model/records/head_history.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "frameworklib/core/data_files.h"
#include "model/inks.h"
#include "model/records/data_file.h"
#include "model/records/record_fields.h"
#include "model/records/record_reader.h"
#include "model/words/head_state.h"
#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/text.h"

namespace {

constexpr const char* headsFile = "heads.dat";
constexpr std::size_t recordSize = 496, inkTextSize = 32;  // bytes

plat::Guarded<std::shared_ptr<const HeadHistory>> history(std::make_shared<const HeadHistory>());
bool loaded = false;  ///< LoadHeads was called; used only under LockDataFiles

/// Reads or writes the fields of a record in their order. `fields` is a FieldReader or a FieldWriter.
void HeadFields(auto&& fields, auto& head) {
  fields.Number(head.serial);
  fields.Number(head.installed);
  fields.Number(head.lastSeen);
  fields.Text(head.inkText, inkTextSize);
  fields.Text(head.serialText, 16);
  fields.Skip(1);  // this byte of the record is not used
  fields.Number(head.positions);
}

/// Returns the history that the file holds, or nothing when the file is missing, damaged or from another
/// program. In a sound file each record ends with this program's mark.
std::optional<HeadHistory> ReadHistory(RecordReader file) {
  if (!file.IsOpen() || file.IsTorn()) return std::nullopt;
  HeadHistory read;
  for (std::size_t i = 0; i < file.Count(); ++i) {
    if (!IsMarked(file.Read(i))) return std::nullopt;
    HeadFields(FieldReader(file.Read(i)), read.records.emplace_back());
  }
  return read;
}

/// Replaces the file by the present history. Returns true on success.
bool WriteHistory() {
  const auto heads = GetHeadHistory();
  std::string bytes;
  for (const HeadHistoryRecord& head : heads->records) {
    FieldWriter fields(recordSize);
    HeadFields(fields, head);
    bytes += fields.MarkedBytes();
  }
  return plat::replace_file(headsFile, bytes);
}

/// Returns the bit of a place in HeadHistoryRecord::positions, or 0 for a place that no carriage has.
std::uint64_t PositionBit(int channel, int row) {
  if (channel < 0 || channel >= inkChannelLimit || row < 0 || row >= headRowLimit) return 0;
  return std::uint64_t{1} << (channel * headRowLimit + row);
}

/// Returns what `inkText` holds for the ink of a channel: the waveform's name, '#' and the colour code. A
/// name that is too long is cut, so that the colour code always fits.
std::string InkTextOf(int channel) {
  const std::string colour = fmt::format("#{}", InkChannelColour[channel].load());
  std::string name(plat::cut(InkChannelWaveform[channel].get(), inkTextSize - 1 - colour.size()));
  std::ranges::replace(name, '#', '_');  // the first '#' of the text has to be that of the colour
  return name + colour;
}

/// Returns the record of the head with this serial number. A head without a record gets a new one, with `now`
/// (s since 1970) as the time when the head was installed. All heads that have not told their serial number
/// share the record with the number 0.
HeadHistoryRecord& RecordOf(HeadHistory& heads, std::int32_t serial, std::int32_t now) {
  const auto known = std::ranges::find(heads.records, serial, &HeadHistoryRecord::serial);
  if (known != heads.records.end()) return *known;
  HeadHistoryRecord& head = heads.records.emplace_back();
  head.serial = serial;
  head.installed = now;
  if (serial != 0) head.serialText = fmt::format("{:04}-{:04}", serial / 10000, serial % 10000);
  return head;
}

}  // namespace

std::string HeadHistoryRecord::InkName() const {
  return inkText.substr(0, inkText.find('#'));
}

int HeadHistoryRecord::InkColourCode() const {
  const std::size_t mark = inkText.find('#');
  int code = 0;
  if (mark != inkText.npos) std::from_chars(inkText.data() + mark + 1, inkText.data() + inkText.size(), code);
  return KnownInkColour(code);
}

const HeadHistoryRecord* HeadHistory::At(int channel, int row) const {
  const auto head = std::ranges::find_if(records, [&](const HeadHistoryRecord& one) {
    return (one.positions & PositionBit(channel, row)) != 0;
  });
  return head != records.end() ? &*head : nullptr;
}

std::vector<const HeadHistoryRecord*> HeadHistory::Replaced(int channels, int rows) const {
  std::uint64_t listed = 0;
  for (int channel = 0; channel < channels; ++channel) {
    for (int row = 0; row < rows; ++row) listed |= PositionBit(channel, row);
  }
  std::vector<const HeadHistoryRecord*> replaced;
  for (const HeadHistoryRecord& head : records) {
    if (head.serial != 0 && (head.positions & listed) == 0) replaced.push_back(&head);
  }
  return replaced;
}

void LoadHeads() {
  const auto lock = LockDataFiles();
  std::optional<HeadHistory> read;
  LoadDataFile(headsFile, [&] { return (read = ReadHistory({headsFile, recordSize})).has_value(); });
  history.set(std::make_shared<const HeadHistory>(read.value_or(HeadHistory())));
  loaded = true;
}

bool IsHeadsFile(std::string_view content) {
  return ReadHistory(RecordReader::Of(content, recordSize)).has_value();
}

std::shared_ptr<const HeadHistory> GetHeadHistory() {
  return history.get();
}

void EnterHeads(std::span<const FoundHead> heads) {
  const auto now = static_cast<std::int32_t>(plat::now().seconds);
  auto lock = LockDataFiles();
  // The history is saved as a whole below. If the older heads were not loaded before that, the file would
  // lose them. LoadHeads takes the lock once more, which the same thread may do.
  if (!loaded) LoadHeads();
  HeadHistory next = *GetHeadHistory();
  // First all heads are taken out of their places. For a head that was not found this time, `lastSeen` then
  // keeps the present time as that of its removal.
  for (HeadHistoryRecord& head : next.records) {
    if (head.positions != 0) head.lastSeen = now;
    head.positions = 0;
  }
  for (const FoundHead& found : heads) {
    const std::uint64_t position = PositionBit(found.channel, found.row);
    if (position == 0) continue;  // no carriage has this place
    HeadHistoryRecord& head = RecordOf(next, found.serial, now);
    // A head that several colours share is found in several places, one for each colour. It gets the ink of
    // the first of them. The record with the serial number 0 has no ink, because it stands for several heads.
    if (head.positions == 0 && head.serial != 0) head.inkText = InkTextOf(found.channel);
    head.positions |= position;
    head.lastSeen = now;
  }
  history.set(std::make_shared<const HeadHistory>(std::move(next)));
  // SaveDataFile takes the lock itself while it writes. The lock is given up here, because a failed save
  // raises an error, and no lock should be held while other parts of the program answer an error.
  lock.unlock();
  SaveDataFile(headsFile, WriteHistory);
}
