#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/file_stream.h"

namespace tw::upgradelib::utils {

/// Reads a compound file, the format of installer packages (.msi). Such a file holds several named streams,
/// as a disk holds files. It is divided into sectors of equal size. A stream is a chain of sectors, and a
/// table in the file tells for each sector which one comes next. Only the sectors that are needed are read.
///
/// The constructor and stream() throw std::out_of_range when the file is missing or damaged, also when a
/// chain of ordinary sectors or the directory of streams leads in a circle. One thread at a time may use an
/// object.
class CompoundFile {
 public:
  /// Opens the file, finds its tables and reads the directory of its streams. There are two tables, one for
  /// the ordinary sectors and one for the short sectors, in which small streams are kept.
  explicit CompoundFile(std::string_view path);

  /// Returns the content of a stream, or an empty text when there is no stream of that name. Finds only the
  /// streams of the directory's top level.
  [[nodiscard]] std::string stream(std::u16string_view name) const;

 private:
  /// The numbers of sectors, in the order in which their contents belong together.
  using Sectors = std::vector<std::uint32_t>;

  /// Fills `table_` with the numbers of the sectors that hold the file's table. The table tells for each
  /// sector of the file which one comes next in its chain. `header` is the beginning of the file.
  void find_table(std::string_view header);
  /// Returns the directory's entry for the stream of that name, or an empty text when there is none.
  [[nodiscard]] std::string_view entry(std::u16string_view name) const;

  /// Returns the sectors of the chain that begins with the sector `first`.
  [[nodiscard]] Sectors chain(std::uint32_t first) const;
  /// Joins the contents of the sectors, and returns `size` bytes of that from `offset` on.
  [[nodiscard]] std::string read(const Sectors& sectors, std::size_t offset, std::size_t size) const;
  /// Returns the first `size` bytes of a small stream, which is a chain of short sectors. `first` is the
  /// number of the first short sector.
  [[nodiscard]] std::string read_short(std::uint32_t first, std::size_t size) const;
  /// Returns `size` bytes of the file itself from `offset` on.
  [[nodiscard]] std::string read_file(std::uint64_t offset, std::size_t size) const;

  std::unique_ptr<plat::FileStream> file_;
  std::uint64_t file_size_ = 0;  ///< in bytes
  std::size_t sector_size_ = 0;  ///< in bytes
  Sectors table_;  ///< the sectors that hold the table, which tells for each sector which one comes next
  Sectors short_table_;    ///< the sectors that hold the table for the short sectors
  std::string directory_;  ///< the entries of all streams, one after the other
};

}  // namespace tw::upgradelib::utils
