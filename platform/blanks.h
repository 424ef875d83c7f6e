#pragma once

#include <algorithm>
#include <string_view>

/// Texts without the blanks and tabs around them.
namespace plat {

[[nodiscard]] constexpr std::string_view trimmed_front(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
}

[[nodiscard]] constexpr std::string_view trimmed(std::string_view text) {
  return trimmed_front(text.substr(0, text.find_last_not_of(" \t") + 1));  // npos + 1 is 0
}

}  // namespace plat
