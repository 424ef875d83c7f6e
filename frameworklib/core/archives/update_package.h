#pragma once

#include <cstdint>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"

/// Reads an update package, which brings the files of another program, such as that of a dryer. The package
/// is one file. It holds compressed files, which are its members, and a directory of them. Its last bytes,
/// the trailer, mark it as a package. Only one thread at a time may use an object of this class.
class TWFupdatePackage {
 public:
  /// Opens a package and reads its directory. Returns false when the file is missing or is no sound package.
  [[nodiscard]] bool Open(std::string_view path);
  void Close();

  /// Sets the folder to which all files of the package belong. Without such a folder each file belongs to the
  /// path that the package names.
  void SetTargetFolder(std::string_view folder);
  /// Returns the package's version, with one byte for each of its four parts and the first part in the
  /// highest byte. 0 when the package tells no version.
  [[nodiscard]] std::uint32_t GetVersion() const;
  /// Returns true when a file is missing that the package expects to be installed already.
  [[nodiscard]] bool HasMissingFiles() const;
  /// Writes all members to their places. With `commit` they are also committed through the write filter, so
  /// that they last on a protected disk. Returns false when a member was not written or not committed. A
  /// member outside the folders of the host setting `install_folders` is never written.
  [[nodiscard]] bool ExtractFiles(bool commit);
  /// Writes one member to `path`. This function does not look at the setting `install_folders`: ExtractFiles
  /// does so before it calls this function. `index` is the member's place in the directory, counted from 0.
  [[nodiscard]] bool ExtractEntry(int index, std::string_view path);

 private:
  /// An entry of the directory: a member, or a file that the package expects to be installed.
  struct Entry {
    int kind = 0;                 ///< kindExpected, kindMember, or a kind that this program ignores
    std::int32_t dataOffset = 0;  ///< where the member's compressed data begin in the package
    std::int32_t packedSize = 0;  ///< the size of the compressed data, in bytes
    std::string path;
  };

  /// Returns the path to which the entry's file belongs.
  [[nodiscard]] std::string TargetPath(const Entry& entry) const;
  /// Expands a member and hands its content to `write`, piece by piece. When the package is at fault for a
  /// failure, `problem` tells what is wrong. When `write` has failed, `problem` stays as it is.
  [[nodiscard]] bool Inflate(const Entry& entry, const plat::WritePiece& write, std::string& problem);

  std::ifstream file_;
  std::string version_;  ///< the text of the trailer that tells the version
  std::vector<Entry> directory_;
  std::string targetFolder_;  ///< see SetTargetFolder; empty when no folder was set
};
