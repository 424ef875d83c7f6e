#pragma once

#include <cstdint>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"

/// Reads an update package. That is one file with a directory of members, each of them a compressed file, and
/// with a trailer by which it is known as a package. Only one thread at a time may use an object of this
/// class.
class TWFupdatePackage {
 public:
  /// Opens a package and reads its directory. Returns false when the file is missing or is no sound package.
  [[nodiscard]] bool Open(std::string_view path);
  void Close();

  /// Has all members written to that folder. Without such a folder they go to the paths that the package
  /// names.
  void SetTargetFolder(std::string_view folder);
  /// Returns the package's version, with one byte for each of its four parts and the first part in the
  /// highest byte. 0 when the package tells none.
  [[nodiscard]] std::uint32_t GetVersion() const;
  /// Returns true when a file is missing that the package expects to be installed already.
  [[nodiscard]] bool HasMissingFiles() const;
  /// Writes all members. `commit`: also commits them through the write filter, so that they last on a
  /// protected disk. Returns false when a member could not be written. That includes each member whose path
  /// is not below a folder of the host setting `install_folders`.
  [[nodiscard]] bool ExtractFiles(bool commit);
  /// Writes one member to any path. `index` is the member's place in the directory.
  [[nodiscard]] bool ExtractEntry(int index, std::string_view path);

 private:
  /// An entry of the directory: a member, or a file that the package expects to be installed.
  struct Entry {
    int kind = 0;                 ///< see update_package.cpp
    std::int32_t dataOffset = 0;  ///< where the member's compressed data begin in the package
    std::int32_t packedSize = 0;  ///< of these data, in bytes
    std::string path;
  };

  /// Returns the path to which the entry's file belongs.
  [[nodiscard]] std::string TargetPath(const Entry& entry) const;
  /// Expands a member and hands its content to `write`, piece by piece. When the package is at fault for a
  /// failure, `problem` tells what is wrong. When `write` has failed, `problem` stays as it is.
  [[nodiscard]] bool Inflate(const Entry& entry, const plat::WritePiece& write, std::string& problem);

  std::ifstream file_;
  std::string version_;  ///< as the trailer holds it
  std::vector<Entry> directory_;
  std::string targetFolder_;  ///< empty: each file has the path that the package names
};
