#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

class TWFhttpresource;

/// One path pattern of a resource.
struct TWFhttpEntry {
  std::string text;
  bool isPrefix = false;  ///< else the whole path, without its query, must be the text
  TWFhttpresource* resource = nullptr;
};

[[nodiscard]] bool MatchResource(std::string_view path, const TWFhttpEntry& entry);

/// The two tables in which the server looks for a resource, in order. They change only while no server runs.
[[nodiscard]] std::array<std::vector<TWFhttpEntry>, 2>& HTTP_ResourceTables();
