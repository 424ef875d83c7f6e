#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "frameworklib/core/binary_content.h"
#include "frameworklib/core/utilities.h"

/// An account with the password "secret", in the form that stored files rely on.
inline std::string AccountRecord(std::string_view name, int level, std::uint32_t stamp = 0) {
  const std::string salt = "\1\2\3\4\5\6\7\10";
  const std::string hash = "\145\136\307\351\140\232\322\075\170\176\375\165\037\055\255\077";
  return field(name, 32) + salt + hash + number(stamp, 4) + field("", 2) + number(24, 1) + number(level, 1);
}

/// "admins.dat" as the maker distributes it.
inline std::string AdminsFile(std::uint32_t stamp, char passwordLength = 24) {
  std::string records = AccountRecord("Service", 3, stamp) + AccountRecord("Developer", 4);
  records[62] = records[64 + 62] = passwordLength;
  return records.substr(0, 28) + number(CRC32_Compute(records.substr(32)), 4) + records.substr(32);
}
