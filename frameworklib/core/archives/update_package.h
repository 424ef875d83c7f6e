#pragma once

#include <cstdint>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"

/// Reads an update package: one file with a directory of members, each compressed, and a trailer that marks
/// it. Used by one thread at a time.
class TWFupdatePackage {
 public:
  [[nodiscard]] bool Open(std::string_view path);
  void Close();

  /// Members are written to that folder instead of to the paths that the package names.
  void SetTargetFolder(std::string_view folder);
  /// The package's version as a dotted number.
  [[nodiscard]] std::uint32_t GetVersion() const;
  /// Whether one of the files that the package expects at its target does not exist.
  [[nodiscard]] bool HasMissingFiles() const;
  /// Writes all members whose targets lie below a folder of the host setting `install_folders`; `commit`:
  /// also through the write filter. False when one lies elsewhere or could not be written.
  [[nodiscard]] bool ExtractFiles(bool commit);
  /// Writes one member to a path of the caller's own choice.
  [[nodiscard]] bool ExtractEntry(int index, std::string_view path);

 private:
  struct Entry {
    int kind = 0;
    std::int32_t dataOffset = 0;
    std::int32_t packedSize = 0;
    std::string path;
  };

  [[nodiscard]] std::string TargetPath(const Entry& entry) const;
  /// Expands a member piece by piece. `problem` tells what is wrong with the package, if the failure is not
  /// that of `write`.
  [[nodiscard]] bool Inflate(const Entry& entry, const plat::WritePiece& write, std::string& problem);

  std::ifstream file_;
  std::string version_;
  std::vector<Entry> directory_;
  std::string targetFolder_;
};
