#pragma once

#include <algorithm>
#include <string_view>

namespace plat {

/// Returns the text without the blanks and tabs at its beginning.
[[nodiscard]] constexpr std::string_view trimmed_front(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
}

/// Returns the text without the blanks and tabs at its beginning and end.
[[nodiscard]] constexpr std::string_view trimmed(std::string_view text) {
  // When there are only blanks, the search returns npos. Then npos + 1 is 0, and the result is empty.
  return trimmed_front(text.substr(0, text.find_last_not_of(" \t") + 1));
}

}  // namespace plat
