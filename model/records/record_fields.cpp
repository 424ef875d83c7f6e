#include "model/records/record_fields.h"

#include <algorithm>
#include <bit>

#include "platform/text.h"

// Numbers are copied between memory and file as they are, and the files are little-endian.
static_assert(std::endian::native == std::endian::little);

void FieldWriter::Text(std::string_view text, std::size_t size) {
  // The last byte of the field stays zero, and ends the text.
  plat::any_from_utf8(text, size - 1).copy(&bytes_.at(at_), size - 1);
  at_ += size;
}

std::string FieldWriter::MarkedBytes() const {
  return bytes_.substr(0, bytes_.size() - recordMark.size()).append(recordMark);
}

void FieldReader::Text(std::string& text, std::size_t size) {
  const std::string_view field = Take(size).substr(0, size - 1);
  text = plat::utf8_from_any(field.substr(0, field.find('\0')));
}

std::string_view FieldReader::Take(std::size_t size) {
  const std::string_view field = bytes_.substr(std::min(at_, bytes_.size()), size);
  at_ += size;
  return field;
}
