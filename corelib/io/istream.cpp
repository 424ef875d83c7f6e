#include "corelib/io/istream.h"

namespace tw::io {

std::uint32_t IStream::peek(void* destination, std::uint32_t count) {
  const std::int64_t position = tell();
  count = read(destination, count);
  if (count > 0) seek(position, from_begin);
  return count;
}

std::uint32_t IStream::poke(const void* source, std::uint32_t count) {
  const std::int64_t position = tell();
  count = write(source, count);
  if (count > 0) seek(position, from_begin);
  return count;
}

bool IStream::readLine(std::string& line) {
  line.clear();
  for (char c; read(&c, 1) == 1; line += c) {
    if (c == '\n') return true;
  }
  return !line.empty();
}

}  // namespace tw::io
