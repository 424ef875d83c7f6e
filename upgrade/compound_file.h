#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/file_stream.h"

namespace tw::upgradelib::utils {

/// Reads a compound file, which holds named streams as a drive holds files: in chains of sectors, with a
/// table that tells each sector's successor. Only the sectors that are needed are read. Its operations throw
/// std::out_of_range where the file is damaged, also where a chain or the directory goes round in a circle.
/// One thread at a time.
class CompoundFile {
 public:
  explicit CompoundFile(std::string_view path);

  /// A stream of the top level; empty when there is none of that name.
  [[nodiscard]] std::string stream(std::u16string_view name) const;

 private:
  using Sectors = std::vector<std::uint32_t>;

  void find_table(std::string_view header);
  /// The directory's entry; empty when there is none.
  [[nodiscard]] std::string_view entry(std::u16string_view name) const;

  [[nodiscard]] Sectors chain(std::uint32_t first) const;
  /// From what these sectors hold, one after the other.
  [[nodiscard]] std::string read(const Sectors& sectors, std::size_t offset, std::size_t size) const;
  [[nodiscard]] std::string read_short(std::uint32_t first, std::size_t size) const;
  [[nodiscard]] std::string read_file(std::uint64_t offset, std::size_t size) const;

  std::unique_ptr<plat::FileStream> file_;
  std::uint64_t file_size_ = 0;
  std::size_t sector_size_ = 0;
  Sectors table_;        ///< those that hold the table of successors
  Sectors short_table_;  ///< the same for the short sectors, of which small streams consist
  std::string directory_;
};

}  // namespace tw::upgradelib::utils
