/*
 * Reads an update package from its end: the trailer gives the version and the place of the
 * directory, which Open loads into memory. ExtractFiles then takes the members one by one through
 * ExtractEntry, where plat::replace_program gets the content from Inflate piece by piece.
 * Extraction moves the read position of the one open file, so it needs a successful Open before
 * it, and two threads must not extract from the same object at once.
 */
#include "frameworklib/core/update_package.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <memory>

#include "frameworklib/core/logger.h"
#include "frameworklib/core/record.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"

namespace {

/// The last bytes of a package.
struct Trailer {
  char magic[8];
  char unused1[64];
  char version[44];
  std::int32_t directory_offset;
  std::int32_t unused2;
  std::int16_t entry_count;
  std::int16_t unused3;
};
// The structs are filled straight from the file, so their layout must match it byte for byte. The
// unused fields keep the others at their offsets.
static_assert(sizeof(Trailer) == 128);

struct DirectoryRecord {
  std::uint8_t kind;
  std::uint8_t unused1[3];
  std::int32_t data_offset;
  std::int32_t packed_size;
  std::int32_t unused2;
  char path[500];
};
static_assert(sizeof(DirectoryRecord) == 516);

/// Kinds of entries; others have no meaning here.
constexpr int kind_expected = 5;
// ExtractFiles writes only entries of this kind, while HasMissingFiles looks only at those of
// `kind_expected`.
constexpr int kind_member = 7;

/// Offsets in a package have 31 bits: a member that grows beyond 4 GiB only fills the disk.
constexpr std::uint64_t largest_member = 1ull << 32;

template <class Record>
bool read_record(std::istream& file, Record& record) {
  return static_cast<bool>(file.read(reinterpret_cast<char*>(&record), sizeof record));
}

}  // namespace

bool TWFupdatePackage::Open(std::string_view path) {
  Close();
  if (!plat::file_exists(path)) return false;
  file_.open(plat::host_path(path), std::ios::binary);
  if (!file_) return false;
  const auto fail = [&](const char* problem) {
    TWFlogger::Printf(0, "%s: %s", std::string(path).c_str(), problem);
    Close();
    return false;
  };

  Trailer trailer;
  // In a file shorter than the trailer this seek fails. The read below then fails too, so one
  // message covers both cases.
  file_.seekg(-static_cast<std::streamoff>(sizeof trailer), std::ios::end);
  if (!read_record(file_, trailer) || field_text(trailer.magic) != "PKGINST" || trailer.entry_count < 0) {
    return fail("invalid update package!");
  }
  version_ = field_text(trailer.version);

  if (!file_.seekg(trailer.directory_offset)) return fail("seek failed!");
  for (int i = 0; i < trailer.entry_count; ++i) {
    DirectoryRecord record;
    if (!read_record(file_, record)) return fail("can't read directory!");
    directory_.push_back({record.kind, record.data_offset, record.packed_size, field_text(record.path)});
  }
  return true;
}

void TWFupdatePackage::Close() {
  file_ = {};
  version_.clear();
  directory_.clear();
}

void TWFupdatePackage::SetTargetFolder(std::string_view folder) {
  target_folder_ = folder;
}

std::uint32_t TWFupdatePackage::GetVersion() const {
  if (version_.size() > 3) return SYS_ParseIpAddress(version_);
  // "71" is version 7.1.
  if (version_.empty() || version_[0] < '0' || version_[0] > '9') return 0;
  int second = 0;
  // Without a further digit from_chars leaves `second` at 0, so "7" is version 7.0, while "712" is
  // 7.12.
  std::from_chars(version_.data() + 1, version_.data() + version_.size(), second);
  return SYS_MakeIpAddress(version_[0] - '0', second, 0, 0);
}

std::string TWFupdatePackage::TargetPath(const Entry& entry) const {
  if (target_folder_.empty()) return entry.path;
  // The bare name, which cannot lead out of the folder.
  return SYS_JoinPath(target_folder_, entry.path.substr(entry.path.find_last_of("/\\") + 1));
}

bool TWFupdatePackage::HasMissingFiles() const {
  return std::ranges::any_of(directory_, [&](const Entry& entry) {
    return entry.kind == kind_expected && !plat::file_status(TargetPath(entry));
  });
}

bool TWFupdatePackage::ExtractFiles(bool commit) {
  bool all_written = true;
  for (std::size_t i = 0; i < directory_.size(); ++i) {
    if (directory_[i].kind != kind_member) continue;
    const std::string path = TargetPath(directory_[i]);
    // A failed member does not end the loop, so the later ones are still written. A file is
    // committed only after its extraction has succeeded.
    const bool written = ExtractEntry(static_cast<int>(i), path) && (!commit || WriteFilter_CommitFile(path));
    all_written = all_written && written;
  }
  return all_written;
}

bool TWFupdatePackage::ExtractEntry(int index, std::string_view path) {
  if (index < 0 || static_cast<std::size_t>(index) >= directory_.size()) return false;
  const Entry& entry = directory_[static_cast<std::size_t>(index)];
  const std::string target(path);
  // The text follows the progress of the work, so that the log names the step that failed. This
  // first one stays if the function below is never called.
  std::string problem = "can't open " + target + " for write";
  const bool written = plat::replace_program(path, [&](const plat::WritePiece& write) {
    problem = target + " write error";
    return Inflate(entry, write, problem);
  });
  if (!written) TWFlogger::Printf(0, "%s", problem.c_str());
  return written;
}

bool TWFupdatePackage::Inflate(const Entry& entry, const plat::WritePiece& write, std::string& problem) {
  const auto fail = [&](const char* why) {
    problem = why;
    return false;
  };
  // An earlier read may have hit the end of the file. Without this call the stream would stay in
  // its failed state, and the seek would fail.
  file_.clear();
  if (!file_.seekg(entry.data_offset)) return fail("can't seek");

  z_stream stream{};
  if (inflateInit(&stream) != Z_OK) return fail("inflate error");
  // Frees zlib's memory on every return from here on, including the early ones.
  const std::unique_ptr<z_stream, decltype(&inflateEnd)> end(&stream, inflateEnd);
  constexpr uInt buffer_size = 64 * 1024;
  const auto input = std::make_unique<std::array<char, buffer_size>>();
  const auto output = std::make_unique<std::array<char, buffer_size>>();

  std::streamsize left = entry.packed_size;
  for (int state = Z_OK; state != Z_STREAM_END;) {
    if (stream.avail_in == 0) {
      // The limit keeps the read inside this member's data: 150000 packed bytes come as 65536,
      // 65536 and 18928.
      if (left > 0) file_.read(input->data(), std::min<std::streamsize>(left, buffer_size));
      if (left <= 0 || file_.gcount() == 0) return fail("can't read");
      left -= file_.gcount();
      stream.next_in = reinterpret_cast<Bytef*>(input->data());
      stream.avail_in = static_cast<uInt>(file_.gcount());
    }
    // Packed input can expand to more than one output buffer. The next turn then empties the rest
    // into the same buffer before new input is read.
    stream.next_out = reinterpret_cast<Bytef*>(output->data());
    stream.avail_out = buffer_size;
    state = inflate(&stream, Z_SYNC_FLUSH);
    if ((state != Z_OK && state != Z_STREAM_END) || stream.total_out > largest_member) {
      return fail("inflate error");
    }
    // `problem` stays as it is here, so the log shows the write error that ExtractEntry has set.
    if (!write({output->data(), buffer_size - stream.avail_out})) return false;
  }
  return true;
}
