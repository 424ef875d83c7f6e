#pragma once

#include <optional>
#include <string>
#include <string_view>

// The files that the web server sends or makes pages of. They lie in the folder "Http" of the working folder.
// A file that is missing there is taken from the folder "Http" among the framework's data. Any thread may
// call these functions.

/// Returns the content of the file `name`, for a page that sends it or includes it. Returns an empty text
/// when there is no such file. `name` is not checked, so it must never come from a client.
[[nodiscard]] std::string HTTP_LoadContent(std::string_view name);

/// A file that a client has asked for.
struct TWFstaticFile {
  std::string shownName;            ///< the name that the log shows when the file is missing
  std::string_view contentType;     ///< empty when the file's extension is not known
  std::optional<std::string> path;  ///< nothing when the file is missing or lies outside the two folders
};
/// Finds the file that a client asks for by `path`. A query is no part of the file's name, so the last '?' of
/// the path and what follows it are left out. A query must not have a '?' of its own, because the text before
/// that '?' would then count as a part of the name. When no such file may be sent, the result's `path` is
/// empty.
[[nodiscard]] TWFstaticFile HTTP_FindStaticFile(std::string_view path);
