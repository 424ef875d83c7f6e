#include "frameworklib/http/content.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <utility>

#include "corelib/io/content_types.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/system.h"
#include "frameworklib/http/text.h"
#include "platform/files/files.h"

namespace {

/// Returns the folders that hold the files of the web pages, in the order in which they are searched.
std::array<std::string, 2> Folders() {
  return {"Http", SYS_JoinPath(TheApp->dataFolder, "Http")};
}

/// Returns true for a path without control characters that leads neither out of its folder nor to another
/// drive. Symbolic links are not looked at.
bool IsPlainPath(std::string_view path) {
  const auto isForbidden = [](char c) { return c == '\\' || c == ':' || (c >= 0 && c < ' ') || c == 0x7f; };
  if (std::ranges::any_of(path, isForbidden)) return false;
  for (const auto& part : std::filesystem::path(path)) {
    if (part == "..") return false;
  }
  return true;
}

}  // namespace

TWFstaticFile HTTP_FindStaticFile(std::string_view path) {
  path = path.substr(0, path.rfind('?'));
  TWFstaticFile file;
  file.contentType = tw::io::content_type_of(path.substr(path.rfind('.') + 1));
  for (const std::string& root : Folders()) {
    // A path that a browser asks for begins with a slash, so none is put between folder and path. If neither
    // folder has the file, the log names the place in the second folder.
    file.shownName = root + HTTP_UrlEncodePath(path);
    const std::string name = root + std::string(path);
    // IsPlainPath looks only at the text of the path. `is_below` also follows symbolic links, so that no link
    // can lead out of the folder.
    if (!IsPlainPath(path) || !plat::file_exists(name) || !plat::is_below(name, root)) continue;
    file.path = name;
    break;
  }
  return file;
}

std::string HTTP_LoadContent(std::string_view name) {
  for (const std::string& root : Folders()) {
    if (auto content = plat::read_file(SYS_JoinPath(root, name))) return std::move(*content);
  }
  return {};
}
