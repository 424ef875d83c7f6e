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

/// Finds resources in a program file of Windows, which has the Portable Executable format. The functions
/// throw std::out_of_range when the file is damaged. They read the file's numbers by `number_at(bytes,
/// offset, size)`, with offset and size in bytes. In the file the lowest byte of a number comes first.
class ProgramFile {
 public:
  explicit ProgramFile(plat::FileStream& file) : file_(file) {}

  /// Returns the first resource of a type, in the first of its languages. The result is cut off after
  /// `longest` bytes. Returns none when the file has no such resource, or is no program file.
  std::optional<std::string> resource(std::uint32_t type, std::size_t longest) {
    if (!read_headers()) return std::nullopt;
    // The resources are sorted into three levels of directories. The first directory has an entry for each
    // type, the second for each resource of a type, and the third for each of its languages.
    std::optional<std::uint32_t> place = entry(0, type);
    if (place) place = entry(*place);
    if (place) place = entry(*place);
    if (!place) return std::nullopt;
    // The last entry leads to two numbers of 4 bytes: the address of the resource, and then its size.
    // Both this address and `resources_` are places in memory after Windows has loaded the program.
    // read_loaded() finds out where the same bytes lie in the file.
    const std::string leaf = read_loaded(resources_ + *place, 8);
    return read_loaded(number_at(leaf, 0, 4), std::min<std::size_t>(number_at(leaf, 4, 4), longest));
  }

 private:
  /// The size of a section's entry in `sections_`, in bytes.
  static constexpr std::size_t section_size = 40;

  /// Reads where the sections and the resources of the file lie. Returns false when the file has another
  /// format or no resources.
  bool read_headers() {
    char magic[2];
    if (file_.read(magic, 2) != 2 || std::string_view(magic, 2) != "MZ") return false;
    // The file begins with an old header for DOS, which holds the place of the real header.
    constexpr std::size_t header_pointer = 0x3C, header_size = 24;
    const std::uint64_t start = number_at(read(header_pointer, 4), 0, 4);
    const std::string header = read(start, header_size);
    if (!header.starts_with("PE\0\0"sv)) return false;

    // The options and the list of sections follow the header, which tells the size of both.
    constexpr std::size_t section_count_at = 6, options_size_at = 20;
    const std::string options = read(start + header_size, number_at(header, options_size_at, 2));
    sections_ =
        read(start + header_size + options.size(), number_at(header, section_count_at, 2) * section_size);

    // The options end with a list of tables, whose length stands in the 4 bytes before it. Each table has an
    // address and a size. For programs of 64 bits the list begins later than for those of 32 bits.
    constexpr std::uint32_t magic_64_bits = 0x20B, resource_table = 2;
    const std::size_t tables = number_at(options, 0, 2) == magic_64_bits ? 112 : 96;
    if (number_at(options, tables - 4, 4) <= resource_table) return false;
    resources_ = number_at(options, tables + 8 * resource_table, 4);
    return resources_ != 0;
  }

  /// Searches a directory of the resources for the entry with this number, or takes the first entry when no
  /// number is given. Returns the place to which the entry leads: another directory, or the address and size
  /// of one resource. Returns none when there is no such entry. `directory` and the result are places in
  /// bytes from the beginning of the resources.
  std::optional<std::uint32_t> entry(std::uint32_t directory, std::optional<std::uint32_t> number = {}) {
    constexpr std::size_t header_size = 16, entry_size = 8;
    // The highest bit of a place says that another directory lies there.
    constexpr std::uint32_t is_directory = 0x8000'0000;
    const std::string header = read_loaded(resources_ + directory, header_size);
    // Entries with a name and entries with a number are counted apart, but all stand in one list.
    const std::size_t count = number_at(header, 12, 2) + number_at(header, 14, 2);
    const std::string entries = read_loaded(resources_ + directory + header_size, count * entry_size);
    for (std::size_t at = 0; at < entries.size(); at += entry_size) {
      if (!number || number_at(entries, at, 4) == *number)
        return number_at(entries, at + 4, 4) & ~is_directory;
    }
    return std::nullopt;
  }

  /// Returns the bytes that lie at this address when Windows has loaded the program into memory. The section
  /// that they belong to tells where they lie in the file.
  std::string read_loaded(std::uint64_t address, std::size_t size) {
    // An entry of `sections_` holds three numbers of 4 bytes: the section's address from byte 12 of the entry
    // on, its size in the file from byte 16 on, and its place in the file from byte 20 on.
    for (std::size_t at = 0; at < sections_.size(); at += section_size) {
      const std::uint64_t begin = number_at(sections_, at + 12, 4);
      const std::uint64_t end = begin + number_at(sections_, at + 16, 4);
      if (address >= begin && address + size <= end) {
        return read(number_at(sections_, at + 20, 4) + address - begin, size);
      }
    }
    throw std::out_of_range("an address in no section");
  }

  /// Returns the `size` bytes of the file from `offset` on.
  std::string read(std::uint64_t offset, std::size_t size) {
    std::string bytes(size, '\0');
    const bool placed = file_.seek(static_cast<std::int64_t>(offset), plat::FileStream::Origin::begin);
    if (!placed || file_.read(bytes.data(), size) != size) throw std::out_of_range("the file ends early");
    return bytes;
  }

  plat::FileStream& file_;
  /// The file's list of sections, with an entry of `section_size` bytes for each.
  std::string sections_;
  /// The address at which the resources begin when Windows has loaded the program into memory.
  std::uint64_t resources_ = 0;
};

/// A part of the version resource, which is a tree of such blocks. A block has a header with its size, the
/// size of its value and a type. Its key, its value and the blocks below it follow. The value and each
/// further block begin at a multiple of four bytes.
struct Block {
  std::size_t size;        ///< of the whole block, in bytes
  std::size_t value_size;  ///< in bytes, but some tools give the size of a text in characters
  std::string key;
  std::string_view content;  ///< the value and the blocks below
};

/// Returns the size, rounded up to a multiple of four.
std::size_t aligned(std::size_t size) {
  return (size + 3) / 4 * 4;
}

/// Returns the bytes without the first `size` of them and without the gap that follows up to the next
/// multiple of four.
std::string_view after_aligned(std::string_view bytes, std::size_t size) {
  return bytes.substr(std::min(aligned(size), bytes.size()));
}

/// Returns the UTF-16 text with which the bytes begin, without the zero that ends it.
std::string_view first_text(std::string_view bytes) {
  std::size_t size = 0;
  while (size + 2 <= bytes.size() && number_at(bytes, size, 2) != 0) size += 2;
  return bytes.substr(0, size);
}

/// Returns the block with which the bytes begin, or none when they begin with no whole block.
std::optional<Block> first_block(std::string_view bytes) {
  // The header holds the block's size, the size of its value and a type, in 2 bytes each.
  constexpr std::size_t header_size = 6;
  const std::size_t size = bytes.size() < header_size ? 0 : number_at(bytes, 0, 2);
  if (size < header_size || size > bytes.size()) return std::nullopt;
  const std::string_view block = bytes.substr(0, size);
  const std::string_view key = first_text(block.substr(header_size));
  // The key ends with a zero of two bytes.
  return Block{size, number_at(block, 2, 2), plat::utf8_from_utf16le(key),
               after_aligned(block, header_size + key.size() + 2)};
}

/// Returns the block with this key that lies directly below `parent`, or none. Letter case is ignored.
std::optional<Block> child_of(const Block& parent, std::string_view key) {
  // `value_size` is in bytes here. Only a text can have its size in characters, and no blocks lie below a
  // text.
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
  if (!file) return;  // state_ is no_file from the beginning
  try {
    constexpr std::uint32_t version_type = 16;  // the format's number for version resources
    // The resource is one block. A block tells its size in two bytes, so it cannot be longer than this.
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
  // The value is a record that begins with four 4-byte numbers: a signature, the version of the record's
  // layout, and two numbers that hold two parts of the file's version each. In the version the higher half of
  // each of these two comes first, but in the file it lies behind the lower half.
  const std::string_view record = root ? root->content.substr(0, root->value_size) : "";
  constexpr std::uint32_t signature = 0xFEEF04BD;
  if (record.size() < 16 || number_at(record, 0, 4) != signature) return std::nullopt;
  return fmt::format("{}.{}.{}.{}", number_at(record, 10, 2), number_at(record, 8, 2),
                     number_at(record, 14, 2), number_at(record, 12, 2));
}

std::optional<std::string> VersionResource::text(std::string_view language, std::string_view name) const {
  auto block = first_block(bytes_);
  // Each key names a block directly below the one before: first the block of all texts, then the block of one
  // language, and then the text itself.
  for (const std::string_view key : {"StringFileInfo"sv, language, name}) {
    if (block) block = child_of(*block, key);
  }
  if (!block) return std::nullopt;
  // The text is read up to its end, and not by the size of the value, which some tools give in bytes and
  // others in characters.
  return plat::utf8_from_utf16le(first_text(block->content));
}

}  // namespace tw::io
