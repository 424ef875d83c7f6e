#pragma once

#include <array>
#include <functional>
#include <string_view>
#include <type_traits>

// What the machine's data files have in common. Any thread but the automation cycle.

enum DataError : int {
  errorInvalidData = 202,
  errorCannotSave = 211,
};
void ERR_RegisterDataErrors();

/// The last bytes of each record whose layout is this program's own.
using RecordMark = std::array<char, 4>;
inline constexpr RecordMark recordMark = {'E', 'F', 'W', '1'};

/// The bytes of a structure that has the layout of a file's record.
template <class Stored>
[[nodiscard]] std::string_view BytesOf(const Stored& record) {
  static_assert(std::is_trivially_copyable_v<Stored>);
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

/// Runs `read` under LockDataFiles, if the file exists. When it answers false the file is damaged or another
/// program's, and is renamed to "NAME.old"; should that fail, nothing is saved under its name.
void LoadDataFile(std::string_view path, const std::function<bool()>& read);

/// Runs `write` under LockDataFiles and commits the file. A failure raises errorCannotSave, and for this file
/// not again until it was saved.
bool SaveDataFile(std::string_view path, const std::function<bool()>& write);
