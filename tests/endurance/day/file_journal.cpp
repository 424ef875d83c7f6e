/*
 * Notes file changes before they happen, and later judges by those notes whether a folder holds
 * old or new contents. Three wrappers, bound to linker names, pass their change to one helper,
 * which writes the entry, calls the hook, does the real write and adds a mark. Another process
 * then replays the entries on the earlier contents and compares the result with the files it
 * finds. The entry is flushed before the real write begins, so after a kill the journal still
 * holds the bytes that were meant.
 */
#include "endurance/day/file_journal.h"

#include <fmt/format.h>

#include <cstdint>
#include <fstream>
#include <mutex>
#include <sstream>

#include "platform/files/files.h"

namespace fs = std::filesystem;

namespace {

// An entry is the line "PLACE SIZE PATH", the bytes, and once they are written a mark.
constexpr std::int64_t wholeFile = -1, atTheEnd = -2;  ///< other places are offsets
constexpr char writtenMark = '+', failedMark = '-';

std::mutex mutex;  ///< one change at a time, as in the program, which locks the folder
std::ofstream journalFile;
std::function<void()> hook;

bool IsDataFile(const fs::path& path) {
  return *path.begin() != "Logs" && path.filename() != ".new-content";
}

bool Noted(std::string_view path, std::int64_t place, std::string_view bytes,
           const std::function<bool()>& write) {
  const std::scoped_lock lock(mutex);
  if (!journalFile.is_open()) return write();
  // The path is made relative to the working directory, which therefore has to be the data folder
  // if Judge is to meet the same keys as in ReadDataFiles.
  journalFile << place << ' ' << bytes.size() << ' ' << fs::proximate(plat::host_path(path)).string() << '\n'
              << bytes << std::flush;
  // It runs with the mutex held, so a hook that changed a file through a wrapper would lock up.
  hook();
  const bool isWritten = write();
  journalFile << (isWritten ? writtenMark : failedMark) << std::flush;
  return isWritten;
}

// Bytes past the end lengthen the content: 4 bytes at offset 8 of a 10-byte file make it 12 long.
void Apply(std::string& content, std::int64_t place, const std::string& bytes) {
  if (place == wholeFile) content.clear();
  const std::size_t offset = place < 0 ? content.size() : place;
  content.resize(std::max(content.size(), offset + bytes.size()));
  content.replace(offset, bytes.size(), bytes);
}

}  // namespace

// The three by the names that the linker knows: see CMakeLists.txt.
bool RealReplaceFile(std::string_view, std::string_view) asm("__real_" REPLACE_FILE);
bool RealAppendRecord(std::string_view, std::string_view) asm("__real_" APPEND_RECORD);
bool RealWriteRecord(std::string_view, std::uint64_t, std::string_view) asm("__real_" WRITE_RECORD);
bool ReplaceFile(std::string_view, std::string_view) asm("__wrap_" REPLACE_FILE);
bool AppendRecord(std::string_view, std::string_view) asm("__wrap_" APPEND_RECORD);
bool WriteRecord(std::string_view, std::uint64_t, std::string_view) asm("__wrap_" WRITE_RECORD);

bool ReplaceFile(std::string_view path, std::string_view content) {
  return Noted(path, wholeFile, content, [&] { return RealReplaceFile(path, content); });
}

bool AppendRecord(std::string_view path, std::string_view record) {
  return Noted(path, atTheEnd, record, [&] { return RealAppendRecord(path, record); });
}

bool WriteRecord(std::string_view path, std::uint64_t index, std::string_view record) {
  // Record 2 of 64 bytes lies at offset 128: the size of this record is taken for that of the ones
  // before it.
  return Noted(path, static_cast<std::int64_t>(index * record.size()), record,
               [&] { return RealWriteRecord(path, index, record); });
}

namespace journal {

void Keep(const fs::path& file, std::function<void()> beforeChange) {
  const std::scoped_lock lock(mutex);
  journalFile.open(file, std::ios::binary);
  hook = std::move(beforeChange);
}

DataFiles ReadDataFiles(const fs::path& folder) {
  DataFiles files;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    const fs::path path = entry.path().lexically_relative(folder);
    if (!entry.is_regular_file() || !IsDataFile(path)) continue;
    std::ostringstream content;
    content << std::ifstream(entry.path(), std::ios::binary).rdbuf();
    files[path] = std::move(content).str();
  }
  return files;
}

Verdict Judge(const fs::path& file, DataFiles before, const DataFiles& after) {
  Verdict verdict;
  DataFiles expected = std::move(before);
  std::ifstream entries(file, std::ios::binary);
  std::int64_t place = 0;
  std::size_t size = 0;
  for (std::string path; entries >> place >> size >> std::ws && std::getline(entries, path);) {
    std::string bytes(size, '\0');
    // An entry cut within its bytes means that the real write had not begun, so nothing is
    // expected of it.
    if (!entries.read(bytes.data(), std::ssize(bytes))) break;
    // The mark is taken as a character of its own, or the next number would be read with it as its
    // sign.
    const int mark = entries.get();
    if (!IsDataFile(path)) continue;
    ++verdict.changes;
    if (mark == writtenMark) {
      Apply(expected[path], place, bytes);
    } else if (mark == failedMark) {
      verdict.faults.push_back(path + " could not be written");
    } else if (verdict.unfinished = path; after.contains(path)) {
      // Without a mark the change is tried on a copy. Only if the file matches that copy does the
      // expected content move on; otherwise the comparison below demands the old one.
      std::string fresh = expected.contains(path) ? expected[path] : "";
      Apply(fresh, place, bytes);
      verdict.isNew = after.at(path) == fresh;
      if (verdict.isNew) expected[path] = fresh;
      // A new file of records begins without any.
      if (place != wholeFile) expected.try_emplace(path);
    }
  }

  for (const auto& [path, content] : expected) {
    if (!after.contains(path)) verdict.faults.push_back(path + " is gone");
  }
  for (const auto& [path, content] : after) {
    if (!expected.contains(path) || expected[path] != content) {
      verdict.faults.push_back(fmt::format("{} ({} bytes) is neither old nor new", path, content.size()));
    }
  }
  return verdict;
}

}  // namespace journal
