#include "upgrade/compound_file.h"

#include <algorithm>
#include <stdexcept>

#include "corelib/io/byte_view.h"
#include "platform/files/files.h"

namespace tw::upgradelib::utils {

namespace {

using io::number_at;

/// The first bytes of every compound file.
constexpr std::string_view magic = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1";

/// The header's size in bytes. The header has the space of one sector to itself, even when sectors are
/// larger.
constexpr std::size_t header_size = 512;
/// The places of the header's numbers, in bytes from its beginning.
constexpr std::size_t sector_bits_at = 30,  // the size of a sector, as a power of two
    table_size_at = 44,                     // how many sectors hold the table
    directory_at = 48,                      // the first sector of the directory
    short_table_at = 60,                    // the first sector of the table for the short sectors
    next_list_at = 68,                      // the sector in which the list at `list_at` goes on
    list_at = 76;                           // the list of the table's sectors, up to the end of the header

/// The size of an entry of the directory, in bytes. The first entry is the root, whose stream holds all short
/// sectors.
constexpr std::size_t entry_size = 128;
/// The places of an entry's numbers, in bytes from its beginning. The entry begins with its name.
constexpr std::size_t name_size_at = 64,  // in bytes, with the zero at the name's end
    left_at = 68, right_at = 72,          // the next two entries in the tree of the same level
    child_at = 76,                        // the top entry of the tree of the level below
    first_at = 116,                       // the first sector of the stream
    size_at = 120;                        // the size of the stream, in bytes

/// The size of a sector's or entry's number in the file, in bytes.
constexpr std::size_t link_size = 4;
/// The values that stand in place of a sector's or entry's number when no further sector or entry follows.
constexpr std::uint32_t end_of_chain = 0xFFFF'FFFE, none = 0xFFFF'FFFF;

/// The size of a short sector, and that of the longest stream that consists of short sectors, both in bytes.
constexpr std::size_t short_sector_size = 64, longest_short_stream = 4095;

/// Throws std::out_of_range when the file is not sound. `damage` is the exception's text.
void require(bool is_sound, const char* damage) {
  if (!is_sound) throw std::out_of_range(damage);
}

/// True when the directory's entry has exactly this name. In the entry each letter of its name takes two
/// bytes, and a zero of two bytes follows the last letter.
bool has_name(std::string_view entry, std::u16string_view name) {
  if (number_at(entry, name_size_at, 2) != 2 * (name.size() + 1)) return false;
  std::size_t at = 0;
  return std::ranges::all_of(name, [&](char16_t letter) { return number_at(entry, 2 * at++, 2) == letter; });
}

}  // namespace

CompoundFile::CompoundFile(std::string_view path)
    : file_(plat::FileStream::open(path, "rb")),
      file_size_(plat::file_status(path).value_or(plat::FileEntry()).size) {
  require(file_ != nullptr, "no file");
  const std::string header = read_file(0, header_size);
  // The header holds the size of a sector as a power of two: 9 for 512 bytes, or 12 for 4096 bytes.
  const std::uint32_t sector_bits = number_at(header, sector_bits_at, 2);
  require(header.starts_with(magic) && (sector_bits == 9 || sector_bits == 12), "no compound file");
  sector_size_ = std::size_t{1} << sector_bits;

  // chain() needs the table, so the table comes first.
  find_table(header);
  short_table_ = chain(number_at(header, short_table_at, link_size));
  const Sectors directory = chain(number_at(header, directory_at, link_size));
  directory_ = read(directory, 0, directory.size() * sector_size_);
}

void CompoundFile::find_table(std::string_view header) {
  const std::size_t count = number_at(header, table_size_at, 4);  // of the table's sectors
  require(count <= file_size_ / sector_size_, "a table larger than the file");
  // The list of the table's sectors begins in the header. Each further part of the list fills a sector, and
  // ends with the number of the sector that holds the next part. In the header this number stands elsewhere,
  // so it is appended here.
  std::string part = std::string(header.substr(list_at)).append(header.substr(next_list_at, link_size));
  for (std::size_t at = 0; table_.size() < count; at += link_size) {
    if (at + link_size == part.size()) {
      part = read({number_at(part, at, link_size)}, 0, sector_size_);
      at = 0;
    }
    table_.push_back(number_at(part, at, link_size));
  }
}

std::string CompoundFile::stream(std::u16string_view name) const {
  const std::string_view found = entry(name);
  if (found.empty()) return {};
  const std::uint32_t first = number_at(found, first_at, link_size);
  const std::size_t size = number_at(found, size_at, 4);
  return size <= longest_short_stream ? read_short(first, size) : read(chain(first), 0, size);
}

std::string_view CompoundFile::entry(std::u16string_view name) const {
  // The entries of one level form a binary tree. The root, which is the directory's first entry, tells where
  // the tree of the top level begins. All entries of this tree are looked at, so it does not matter in which
  // order the tree is sorted. `ahead` holds the numbers of the entries that are still to be looked at.
  std::vector<std::uint32_t> ahead = {number_at(directory_, child_at, link_size)};
  for (std::size_t seen = 0; !ahead.empty();) {
    const std::uint32_t number = ahead.back();
    ahead.pop_back();
    if (number == none) continue;
    // When more entries were seen than the directory has, the tree leads in a circle.
    require(++seen <= directory_.size() / entry_size, "a directory without end");
    const std::string_view one = io::bytes_at(directory_, number * entry_size, entry_size);
    if (has_name(one, name)) return one;
    ahead.insert(ahead.end(), {number_at(one, left_at, link_size), number_at(one, right_at, link_size)});
  }
  return {};
}

CompoundFile::Sectors CompoundFile::chain(std::uint32_t first) const {
  Sectors sectors;
  // Both `end_of_chain` and `none` say that no further sector follows.
  for (std::uint32_t sector = first; sector != end_of_chain && sector != none;) {
    // When the chain has more sectors than the file, it leads in a circle.
    require(sectors.size() < file_size_ / sector_size_, "a chain without end");
    sectors.push_back(sector);
    // The table has one number for each sector of the file: that of the next sector in its chain.
    sector = number_at(read(table_, sector * link_size, link_size), 0, link_size);
  }
  return sectors;
}

std::string CompoundFile::read(const Sectors& sectors, std::size_t offset, std::size_t size) const {
  std::string bytes;
  while (bytes.size() < size) {
    const std::size_t at = offset + bytes.size(), inside = at % sector_size_;
    // Sector 0 begins after the header, which has the space of one sector.
    const std::uint64_t begin = (sectors.at(at / sector_size_) + std::uint64_t{1}) * sector_size_;
    bytes += read_file(begin + inside, std::min(size - bytes.size(), sector_size_ - inside));
  }
  return bytes;
}

std::string CompoundFile::read_short(std::uint32_t first, std::size_t size) const {
  // The stream of the root, the directory's first entry, holds all short sectors.
  const Sectors all_short = chain(number_at(directory_, first_at, link_size));
  std::string bytes;
  for (std::uint32_t sector = first; bytes.size() < size;) {
    bytes += read(all_short, sector * short_sector_size, std::min(size - bytes.size(), short_sector_size));
    // The table of the short sectors tells for each of them which one comes next.
    sector = number_at(read(short_table_, sector * link_size, link_size), 0, link_size);
  }
  return bytes;
}

std::string CompoundFile::read_file(std::uint64_t offset, std::size_t size) const {
  std::string bytes(size, '\0');
  require(file_->seek(static_cast<std::int64_t>(offset), plat::FileStream::Origin::begin) &&
              file_->read(bytes.data(), size) == size,
          "the file ends early");
  return bytes;
}

}  // namespace tw::upgradelib::utils
