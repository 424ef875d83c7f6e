#include "frameworklib/core/archives/update_package.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <memory>
#include <sstream>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/record.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"
#include "platform/settings.h"

namespace {

/// The last bytes of a package. They show that the file is a package, and where its directory begins.
struct Trailer {
  char magic[8];
  char unused1[64];
  char version[44];
  std::int32_t directoryOffset;
  std::int32_t unused2;
  std::int16_t entryCount;
  std::int16_t unused3;
};
static_assert(sizeof(Trailer) == 128);

/// An entry of the directory, as it stands in the package.
struct DirectoryRecord {
  std::uint8_t kind;
  std::uint8_t unused1[3];
  std::int32_t dataOffset;
  std::int32_t packedSize;
  std::int32_t unused2;
  char path[500];
};
static_assert(sizeof(DirectoryRecord) == 516);

/// The kinds of directory entries that have a meaning for this program.
constexpr int kindExpected = 5;  ///< a file that must already be installed
constexpr int kindMember = 7;    ///< a compressed file in the package

/// The most bytes to which a member may expand: 4 GiB. A damaged package must not fill the disk.
constexpr std::uint64_t largestMember = 1ull << 32;

template <class Record>
bool ReadRecord(std::istream& file, Record& record) {
  return static_cast<bool>(file.read(reinterpret_cast<char*>(&record), sizeof record));
}

/// Returns true when the path lies below one of the folders that the host setting `install_folders` allows.
/// The setting separates them by '|'.
bool IsInstallTarget(std::string_view path) {
  std::istringstream folders(plat::setting("install_folders"));
  for (std::string folder; std::getline(folders >> std::ws, folder, '|');) {
    if (plat::is_below(path, folder.substr(0, folder.find_last_not_of(' ') + 1))) return true;
  }
  return false;
}

}  // namespace

bool TWFupdatePackage::Open(std::string_view path) {
  Close();
  if (!plat::file_exists(path)) return false;
  file_.open(plat::host_path(path), std::ios::binary);
  if (!file_) return false;
  // Logs why the file is no sound package, and leaves this object closed.
  const auto fail = [&](const char* problem) {
    TWFlogger::Printf(0, "%s: %s", std::string(path).c_str(), problem);
    Close();
    return false;
  };

  Trailer trailer;
  file_.seekg(-static_cast<std::streamoff>(sizeof trailer), std::ios::end);
  if (!ReadRecord(file_, trailer) || FieldText(trailer.magic) != "PKGINST" || trailer.entryCount < 0) {
    return fail("invalid update package!");
  }
  version_ = FieldText(trailer.version);

  if (!file_.seekg(trailer.directoryOffset)) return fail("seek failed!");
  for (int i = 0; i < trailer.entryCount; ++i) {
    DirectoryRecord record;
    if (!ReadRecord(file_, record)) return fail("can't read directory!");
    directory_.push_back({record.kind, record.dataOffset, record.packedSize, FieldText(record.path)});
  }
  return true;
}

void TWFupdatePackage::Close() {
  file_ = {};
  version_.clear();
  directory_.clear();
}

void TWFupdatePackage::SetTargetFolder(std::string_view folder) {
  targetFolder_ = folder;
}

std::uint32_t TWFupdatePackage::GetVersion() const {
  // A version such as "7.84.0.0" has the form of an IP address, so the function for addresses reads it.
  if (version_.size() > 3) return SYS_ParseIpAddress(version_);
  // A text of up to three characters is the short form: its first digit is the first part, and the rest is
  // the second. So "71" means 7.1. The short form has no dots, and "7.1" would count as 7.0.
  if (version_.empty() || version_[0] < '0' || version_[0] > '9') return 0;
  int second = 0;
  std::from_chars(version_.data() + 1, version_.data() + version_.size(), second);
  return SYS_MakeIpAddress(version_[0] - '0', second, 0, 0);
}

std::string TWFupdatePackage::TargetPath(const Entry& entry) const {
  if (targetFolder_.empty()) return entry.path;
  // Only the last part of the path is used, so that a package cannot write outside the folder.
  return SYS_JoinPath(targetFolder_, entry.path.substr(entry.path.find_last_of("/\\") + 1));
}

bool TWFupdatePackage::HasMissingFiles() const {
  return std::ranges::any_of(directory_, [&](const Entry& entry) {
    return entry.kind == kindExpected && !plat::file_status(TargetPath(entry));
  });
}

bool TWFupdatePackage::ExtractFiles(bool commit) {
  bool allWritten = true;
  for (std::size_t i = 0; i < directory_.size(); ++i) {
    // A member is a file that the package brings. The directory has other entries too, such as those for
    // files that must already be installed.
    if (directory_[i].kind != kindMember) continue;
    const std::string path = TargetPath(directory_[i]);
    const bool isAllowed = IsInstallTarget(path);
    if (!isAllowed) TWFlogger::Printf(0, "outside the install folders, skipped: %s", path.c_str());
    const bool written =
        isAllowed && ExtractEntry(static_cast<int>(i), path) && (!commit || WriteFilter_CommitFile(path));
    allWritten = allWritten && written;
  }
  return allWritten;
}

bool TWFupdatePackage::ExtractEntry(int index, std::string_view path) {
  if (index < 0 || static_cast<std::size_t>(index) >= directory_.size()) return false;
  const Entry& entry = directory_[static_cast<std::size_t>(index)];
  const std::string target(path);
  // `problem` is what the log will tell if the next step fails.
  std::string problem = "can't open " + target + " for write";
  // plat::replace_program takes the content piece by piece. It also gives a file that did not exist
  // before the permission to be run as a program.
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
  // An earlier read may have failed at the end of the file. The stream notes this, and would refuse every
  // seek until the note is cleared.
  file_.clear();
  if (!file_.seekg(entry.dataOffset)) return fail("can't seek");

  z_stream stream{};
  if (inflateInit(&stream) != Z_OK) return fail("inflate error");
  const std::unique_ptr<z_stream, decltype(&inflateEnd)> end(&stream, inflateEnd);
  constexpr uInt bufferSize = 64 * 1024;
  const auto input = std::make_unique<std::array<char, bufferSize>>();
  const auto output = std::make_unique<std::array<char, bufferSize>>();

  // Both buffers hold one piece at a time, so a large member needs no more memory than a small one.
  std::streamsize left = entry.packedSize;  // the compressed bytes that are not read yet
  for (int state = Z_OK; state != Z_STREAM_END;) {
    if (stream.avail_in == 0) {
      // The zlib stream has not ended yet. So it is a failure when no more data can be read.
      if (left > 0) file_.read(input->data(), std::min<std::streamsize>(left, bufferSize));
      if (left <= 0 || file_.gcount() == 0) return fail("can't read");
      left -= file_.gcount();
      stream.next_in = reinterpret_cast<Bytef*>(input->data());
      stream.avail_in = static_cast<uInt>(file_.gcount());
    }
    stream.next_out = reinterpret_cast<Bytef*>(output->data());
    stream.avail_out = bufferSize;
    state = inflate(&stream, Z_SYNC_FLUSH);
    if ((state != Z_OK && state != Z_STREAM_END) || stream.total_out > largestMember) {
      return fail("inflate error");
    }
    // The caller has already put the text for a failed write into `problem`.
    if (!write({output->data(), bufferSize - stream.avail_out})) return false;
  }
  return true;
}
