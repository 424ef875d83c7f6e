#include "corelib/io/version_resource.h"

#include <fmt/format.h>

#include <algorithm>
#include <initializer_list>

#include "corelib/io/byte_view.h"
#include "platform/files/file_stream.h"
#include "platform/text.h"

namespace tw::io {

namespace {

using namespace std::string_view_literals;

/// Finds resources in a file of the Portable Executable format. Throws std::out_of_range where it is damaged.
class ProgramFile {
 public:
  explicit ProgramFile(plat::FileStream& file) : file_(file) {}

  /// The first resource of a type, in its first language.
  std::optional<std::string> resource(std::uint32_t type, std::size_t longest) {
    if (!read_headers()) return std::nullopt;
    // Three levels of directories: types, names, languages.
    std::optional<std::uint32_t> place = entry(0, type);
    if (place) place = entry(*place);
    if (place) place = entry(*place);
    if (!place) return std::nullopt;
    const std::string leaf = read_loaded(resources_ + *place, 8);
    return read_loaded(number_at(leaf, 0, 4), std::min<std::size_t>(number_at(leaf, 4, 4), longest));
  }

 private:
  static constexpr std::size_t section_size = 40;

  /// False for a file of another format, and for one without resources.
  bool read_headers() {
    char magic[2];
    if (file_.read(magic, 2) != 2 || std::string_view(magic, 2) != "MZ") return false;
    constexpr std::size_t header_pointer = 0x3C, header_size = 24;
    const std::uint64_t start = number_at(read(header_pointer, 4), 0, 4);
    const std::string header = read(start, header_size);
    if (!header.starts_with("PE\0\0"sv)) return false;

    const std::string options = read(start + header_size, number_at(header, 20, 2));
    sections_ = read(start + header_size + options.size(), number_at(header, 6, 2) * section_size);

    constexpr std::uint32_t magic_64_bits = 0x20B, resource_table = 2;
    const std::size_t tables = number_at(options, 0, 2) == magic_64_bits ? 112 : 96;
    if (number_at(options, tables - 4, 4) <= resource_table) return false;
    resources_ = number_at(options, tables + 8 * resource_table, 4);
    return resources_ != 0;
  }

  /// Where the directory's entry of that number leads; without a number, its first. Places count from the
  /// beginning of the resources.
  std::optional<std::uint32_t> entry(std::uint32_t directory, std::optional<std::uint32_t> number = {}) {
    constexpr std::size_t header_size = 16, entry_size = 8;
    constexpr std::uint32_t is_directory = 0x8000'0000;
    const std::string header = read_loaded(resources_ + directory, header_size);
    const std::size_t count = number_at(header, 12, 2) + number_at(header, 14, 2);
    const std::string entries = read_loaded(resources_ + directory + header_size, count * entry_size);
    for (std::size_t at = 0; at < entries.size(); at += entry_size) {
      if (!number || number_at(entries, at, 4) == *number)
        return number_at(entries, at + 4, 4) & ~is_directory;
    }
    return std::nullopt;
  }

  /// By the address that the bytes have when the program is loaded.
  std::string read_loaded(std::uint64_t address, std::size_t size) {
    for (std::size_t at = 0; at < sections_.size(); at += section_size) {
      const std::uint64_t begin = number_at(sections_, at + 12, 4);
      const std::uint64_t end = begin + number_at(sections_, at + 16, 4);
      if (address >= begin && address + size <= end) {
        return read(number_at(sections_, at + 20, 4) + address - begin, size);
      }
    }
    throw std::out_of_range("an address in no section");
  }

  std::string read(std::uint64_t offset, std::size_t size) {
    std::string bytes(size, '\0');
    const bool placed = file_.seek(static_cast<std::int64_t>(offset), plat::FileStream::Origin::begin);
    if (!placed || file_.read(bytes.data(), size) != size) throw std::out_of_range("the file ends early");
    return bytes;
  }

  plat::FileStream& file_;
  std::string sections_;
  std::uint64_t resources_ = 0;
};

/// The resource is a tree of blocks. Each has its size, its value's size, a type and a key, and then, each
/// from a multiple of four bytes, its value and its children.
struct Block {
  std::size_t size;
  std::size_t value_size;
  std::string key;
  std::string_view content;  ///< value and children
};

std::size_t aligned(std::size_t size) {
  return (size + 3) / 4 * 4;
}

std::string_view after_aligned(std::string_view bytes, std::size_t size) {
  return bytes.substr(std::min(aligned(size), bytes.size()));
}

/// The UTF-16 text that the bytes begin with, without its end.
std::string_view first_text(std::string_view bytes) {
  std::size_t size = 0;
  while (size + 2 <= bytes.size() && number_at(bytes, size, 2) != 0) size += 2;
  return bytes.substr(0, size);
}

std::optional<Block> first_block(std::string_view bytes) {
  constexpr std::size_t header_size = 6;
  const std::size_t size = bytes.size() < header_size ? 0 : number_at(bytes, 0, 2);
  if (size < header_size || size > bytes.size()) return std::nullopt;
  const std::string_view block = bytes.substr(0, size);
  const std::string_view key = first_text(block.substr(header_size));
  return Block{size, number_at(block, 2, 2), plat::utf8_from_utf16le(key),
               after_aligned(block, header_size + key.size() + 2)};
}

std::optional<Block> child_of(const Block& parent, std::string_view key) {
  std::string_view children = after_aligned(parent.content, parent.value_size);
  while (auto child = first_block(children)) {
    if (plat::equal_ignoring_case(child->key, key)) return child;
    children = after_aligned(children, child->size);
  }
  return std::nullopt;
}

}  // namespace

VersionResource::VersionResource(std::string_view path) {
  const auto file = plat::FileStream::open(path, "rb");
  if (!file) return;
  try {
    constexpr std::uint32_t version_type = 16;
    constexpr std::size_t largest_block = 0xFFFF;
    const auto found = ProgramFile(*file).resource(version_type, largest_block);
    state_ = found ? State::read : State::absent;
    bytes_ = found.value_or("");
  } catch (const std::out_of_range&) {
    state_ = State::damaged;
  }
}

std::optional<std::string> VersionResource::file_version() const {
  const auto root = first_block(bytes_);
  // A signature, the record's own version, and the file's as two numbers of 32 bits.
  const std::string_view record = root ? root->content.substr(0, root->value_size) : "";
  constexpr std::uint32_t signature = 0xFEEF04BD;
  if (record.size() < 16 || number_at(record, 0, 4) != signature) return std::nullopt;
  return fmt::format("{}.{}.{}.{}", number_at(record, 10, 2), number_at(record, 8, 2),
                     number_at(record, 14, 2), number_at(record, 12, 2));
}

std::optional<std::string> VersionResource::text(std::string_view language, std::string_view name) const {
  auto block = first_block(bytes_);
  for (const std::string_view key : {"StringFileInfo"sv, language, name}) {
    if (block) block = child_of(*block, key);
  }
  if (!block) return std::nullopt;
  // Not by the value's size, which some tools give in bytes and others in characters.
  return plat::utf8_from_utf16le(first_text(block->content));
}

}  // namespace tw::io
