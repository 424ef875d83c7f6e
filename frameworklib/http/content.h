#pragma once

#include <optional>
#include <string>
#include <string_view>

/// The files of the web pages: those of the folder "Http" in the working folder, else among the framework's
/// data. Any thread may call.

/// The content of a file of which a page is made; empty when there is none. The name is the page's, never the
/// client's.
[[nodiscard]] std::string HTTP_LoadContent(std::string_view name);

struct TWFstaticFile {
  std::string shownName;            ///< for the log: in the last folder where it was looked for
  std::string_view contentType;     ///< empty when the extension is not known
  std::optional<std::string> path;  ///< none when it is missing or lies outside the two folders
};
/// For the server: the file that a client asks for. Its path counts up to the last '?'.
[[nodiscard]] TWFstaticFile HTTP_FindStaticFile(std::string_view path);
