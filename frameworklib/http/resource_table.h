#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

class TWFhttpresource;

/// One path, or one beginning of paths, that a resource answers.
struct TWFhttpEntry {
  std::string text;
  bool isPrefix = false;  ///< all paths that begin with `text` match; else only `text` itself, with any query
  TWFhttpresource* resource = nullptr;
};

/// Returns true when the entry's resource answers requests for `path`.
[[nodiscard]] bool MatchResource(std::string_view path, const TWFhttpEntry& entry);

/// Returns the two tables of all registered resources. The server searches table 0 first, and each table from
/// its beginning. The tables have no lock, so they must not change while the server has connections.
[[nodiscard]] std::array<std::vector<TWFhttpEntry>, 2>& HTTP_ResourceTables();
