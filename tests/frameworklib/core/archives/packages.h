#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/core/binary_content.h"

struct Member {
  int kind;
  std::string path;
  std::string packed;
  int missing = 0;  ///< bytes that the directory promises beyond the file's end
};

/// A package with one byte in front, the directory, then the members' data.
inline std::string package(const std::vector<Member>& members, std::string_view version = "7.84.11") {
  std::string directory;
  std::string data;
  const std::size_t data_begin = 1 + 516 * members.size();
  for (const Member& member : members) {
    directory += field(std::string(1, static_cast<char>(member.kind)), 4) +
                 number(data_begin + data.size(), 4) + number(member.packed.size() + member.missing, 4) +
                 number(0, 4) + field(member.path, 500);
    data += member.packed;
  }
  return "x" + directory + data + field("PKGINST", 72) + field(version, 44) + number(1, 4) + number(0, 4) +
         number(members.size(), 2) + number(0, 2);
}
