/*
 * Makes a uniquely named folder, enters it, and at the end goes back and deletes it with its
 * content. Relative paths in a test therefore lead into it.
 */
#include "support/host/temporary_folder.h"

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace fs = std::filesystem;

namespace {

fs::path new_folder() {
  std::string name = (fs::temp_directory_path() / "elkfw-XXXXXX").string();
  if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
  // The temporary directory may be a symbolic link; the resolved path equals what current_path()
  // reports.
  return fs::canonical(name);
}

}  // namespace

TemporaryFolder::TemporaryFolder()
    : previous_(fs::current_path()), path_(new_folder()), drive_c_("drive.C", path_.string()) {
  fs::current_path(path_);
}

TemporaryFolder::~TemporaryFolder() {
  // With an error code these calls report failure without throwing, which a destructor must not
  // do.
  std::error_code ignored;
  fs::current_path(previous_, ignored);
  fs::remove_all(path_, ignored);
}

void TemporaryFolder::write(std::string_view name, std::string_view content) const {
  const fs::path file = path_ / name;
  fs::create_directories(file.parent_path());
  std::ofstream(file, std::ios::binary).write(content.data(), static_cast<std::streamsize>(content.size()));
}

std::string TemporaryFolder::read(std::string_view name) const {
  std::ifstream file(path_ / name, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}
