#include "platform/files/growing_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <tuple>
#include <utility>

#include "platform/files/files.h"

namespace plat {

std::unique_ptr<GrowingFile> GrowingFile::create(std::string_view path) {
  return open(path, O_EXCL);
}

std::unique_ptr<GrowingFile> GrowingFile::open(std::string_view path) {
  return open(path, 0);
}

std::unique_ptr<GrowingFile> GrowingFile::open(std::string_view path, int flags) {
  Descriptor file(::open(host_path(path).c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | flags, 0666));
  const off_t end = file ? ::lseek(file.get(), 0, SEEK_END) : -1;
  if (end < 0) return nullptr;
  return std::unique_ptr<GrowingFile>(new GrowingFile(std::move(file), end));
}

bool GrowingFile::append(std::string_view text) {
  // The text is written at `size_`, and not simply at the end of the file. A crash may have stopped a thread
  // in this function after it had written its text, but before it counted the text in `size_`. The thread
  // that reports the crash then writes this text again, over the first one, so it does not appear twice.
  const std::int64_t begin = size_;
  std::int64_t end = begin;
  while (!text.empty()) {
    const ssize_t written = ::pwrite(file_.get(), text.data(), text.size(), end);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) {
      std::ignore = ::ftruncate(file_.get(), begin);  // a part of the text may be in the file
      return false;
    }
    end += written;
    text.remove_prefix(static_cast<std::size_t>(written));
  }
  size_ = end;
  return true;
}

}  // namespace plat
