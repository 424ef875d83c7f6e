#include "upgrade/compound_file.h"

#include <algorithm>
#include <stdexcept>

#include "corelib/io/byte_view.h"
#include "platform/files/files.h"

namespace tw::upgradelib::utils {

namespace {

using io::number_at;

constexpr std::string_view magic = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1";

/// The header takes the room of one sector, and ends with the first part of the list of the table's sectors.
constexpr std::size_t header_size = 512;
constexpr std::size_t sector_bits_at = 30, table_size_at = 44, directory_at = 48, short_table_at = 60,
                      next_list_at = 68, list_at = 76;

/// Of the directory. The first entry is the root; its stream holds all short sectors.
constexpr std::size_t entry_size = 128;
constexpr std::size_t name_size_at = 64, left_at = 68, right_at = 72, child_at = 76, first_at = 116,
                      size_at = 120;

constexpr std::size_t link_size = 4;
constexpr std::uint32_t end_of_chain = 0xFFFF'FFFE, none = 0xFFFF'FFFF;

constexpr std::size_t short_sector_size = 64, longest_short_stream = 4095;

void require(bool is_sound, const char* damage) {
  if (!is_sound) throw std::out_of_range(damage);
}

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
  const std::uint32_t sector_bits = number_at(header, sector_bits_at, 2);
  require(header.starts_with(magic) && (sector_bits == 9 || sector_bits == 12), "no compound file");
  sector_size_ = std::size_t{1} << sector_bits;

  find_table(header);
  short_table_ = chain(number_at(header, short_table_at, link_size));
  const Sectors directory = chain(number_at(header, directory_at, link_size));
  directory_ = read(directory, 0, directory.size() * sector_size_);
}

void CompoundFile::find_table(std::string_view header) {
  const std::size_t count = number_at(header, table_size_at, 4);
  require(count <= file_size_ / sector_size_, "a table larger than the file");
  // Each further part of the list is a sector that ends with the number of the next.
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
  // The entries of one level are a binary tree. All of it is searched, so its order does not matter.
  std::vector<std::uint32_t> ahead = {number_at(directory_, child_at, link_size)};
  for (std::size_t seen = 0; !ahead.empty();) {
    const std::uint32_t number = ahead.back();
    ahead.pop_back();
    if (number == none) continue;
    require(++seen <= directory_.size() / entry_size, "a directory without end");
    const std::string_view one = io::bytes_at(directory_, number * entry_size, entry_size);
    if (has_name(one, name)) return one;
    ahead.insert(ahead.end(), {number_at(one, left_at, link_size), number_at(one, right_at, link_size)});
  }
  return {};
}

CompoundFile::Sectors CompoundFile::chain(std::uint32_t first) const {
  Sectors sectors;
  for (std::uint32_t sector = first; sector != end_of_chain && sector != none;) {
    require(sectors.size() < file_size_ / sector_size_, "a chain without end");
    sectors.push_back(sector);
    sector = number_at(read(table_, sector * link_size, link_size), 0, link_size);
  }
  return sectors;
}

std::string CompoundFile::read(const Sectors& sectors, std::size_t offset, std::size_t size) const {
  std::string bytes;
  while (bytes.size() < size) {
    const std::size_t at = offset + bytes.size(), inside = at % sector_size_;
    const std::uint64_t begin = (sectors.at(at / sector_size_) + std::uint64_t{1}) * sector_size_;
    bytes += read_file(begin + inside, std::min(size - bytes.size(), sector_size_ - inside));
  }
  return bytes;
}

std::string CompoundFile::read_short(std::uint32_t first, std::size_t size) const {
  const Sectors all_short = chain(number_at(directory_, first_at, link_size));
  std::string bytes;
  for (std::uint32_t sector = first; bytes.size() < size;) {
    bytes += read(all_short, sector * short_sector_size, std::min(size - bytes.size(), short_sector_size));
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
