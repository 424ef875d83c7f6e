// An installer package holds a database. The package is a compound file: it holds several named streams, as a
// disk holds files. Each table of the database is a stream with all cells of the first column, then all cells
// of the second one, and so on. A cell with a text holds only the text's number. The texts themselves are
// kept in one pool for all tables.
#include <algorithm>
#include <stdexcept>
#include <vector>

#include "corelib/io/byte_view.h"
#include "platform/text.h"
#include "upgrade/compound_file.h"
#include "upgrade/versions.h"

namespace tw::upgradelib::utils {

namespace {

/// Returns the name of the stream that holds a table of the database. The stream's name begins with a
/// character that marks it as a table. Then each character stands for two letters of the table's name: it is
/// 0x3800 + 64 * second + first, where each letter counts as its place in `letters`. When the number of
/// letters is odd, the last one gets a character of its own, which is 0x4800 + last.
std::u16string stream_name(std::string_view table) {
  constexpr std::string_view letters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz._";
  constexpr char16_t table_mark = 0x4840, two_letters = 0x3800, one_letter = 0x4800;
  std::u16string name = {table_mark};
  for (std::size_t i = 0; i < table.size(); i += 2) {
    const std::size_t without_first =
        i + 1 < table.size() ? two_letters + (letters.find(table[i + 1]) << 6) : one_letter;
    name.push_back(static_cast<char16_t>(without_first + letters.find(table[i])));
  }
  return name;
}

/// The database of an installer package. The constructor and the other functions throw std::out_of_range when
/// the package is missing or damaged.
class Package {
 public:
  explicit Package(const std::string& path) : file_(path) { read_pool(); }
  Package(Package&&) = delete;  // `pool_` points into `texts_`, which would move too

  /// Returns the cells of a table of which all columns hold texts. The cells of the first column come first,
  /// then those of the second one, and so on. Each cell is a number for text().
  [[nodiscard]] std::vector<std::uint32_t> cells(std::string_view table, std::size_t columns) const {
    const std::string bytes = stream(table);
    if (bytes.size() % (columns * cell_size_) != 0) throw std::out_of_range("a torn row");
    std::vector<std::uint32_t> numbers;
    for (std::size_t at = 0; at < bytes.size(); at += cell_size_) {
      numbers.push_back(io::number_at(bytes, at, cell_size_));
    }
    return numbers;
  }

  /// Returns the text with this number in the pool.
  [[nodiscard]] std::string text(std::uint32_t number) const { return plat::utf8_from_any(pool_.at(number)); }

  /// True when the database has this table. The names of all tables stand in the table "_Tables".
  [[nodiscard]] bool has_table(std::string_view table) const {
    return std::ranges::any_of(cells("_Tables", 1), [&](std::uint32_t name) { return text(name) == table; });
  }

 private:
  /// Returns the content of a table's stream. A table without rows has no stream, and the result is then
  /// empty.
  [[nodiscard]] std::string stream(std::string_view table) const { return file_.stream(stream_name(table)); }

  /// Fills `pool_` with all texts. The stream "_StringData" holds the texts, one directly after the other.
  /// The stream "_StringPool" begins with four bytes for the code page, and then tells for each text its size
  /// and how often it is used, in two bytes each.
  void read_pool() {
    const std::string sizes = stream("_StringPool");
    texts_ = stream("_StringData");
    // This flag beside the code page says that a text's number takes three bytes in a cell, and not two.
    constexpr std::uint32_t wide_cells = 0x8000'0000;
    cell_size_ = io::number_at(sizes, 0, 4) & wide_cells ? 3 : 2;

    std::size_t offset = 0;
    for (std::size_t at = 4; at < sizes.size(); at += 4) {
      std::size_t size = io::number_at(sizes, at, 2);
      // Two bytes are too few for the size of a long text. Such a text has the size 0 although it is used,
      // and the next four bytes hold its real size.
      if (size == 0 && io::number_at(sizes, at + 2, 2) != 0) {
        at += 4;
        size = io::number_at(sizes, at, 4);
      }
      pool_.push_back(io::bytes_at(texts_, offset, size));
      offset += size;
    }
  }

  const CompoundFile file_;
  std::string texts_;
  /// The texts by their numbers, as parts of `texts_`. The number 0 stands for an empty cell.
  std::vector<std::string_view> pool_ = {""};
  std::size_t cell_size_ = 2;  ///< in bytes
};

/// Calls `step` and returns its result. When `step` finds the package missing or damaged, throws
/// std::runtime_error with the text `message`.
auto or_throw(const std::string& message, const auto& step) {
  try {
    return step();
  } catch (const std::out_of_range&) {
    throw std::runtime_error(message);
  }
}

}  // namespace

std::string get_msi_property(const std::string& path, const std::string& property) {
  const Package package = or_throw("Failed to open MSI database: " + path, [&] { return Package(path); });

  // The message shows the query by which the property would be found on Windows. Here no query is run: the
  // property's name is only compared with other texts, so a quotation mark in it does no harm.
  const std::string no_table =
      "Failed to open MSI view for query: SELECT `Value` FROM `Property` WHERE `Property`='" + property + "'";
  if (!or_throw(no_table, [&] { return package.has_table("Property"); })) throw std::runtime_error(no_table);
  const auto cells = or_throw("Failed to execute MSI view.", [&] { return package.cells("Property", 2); });

  return or_throw("Failed to retrieve string from MSI record.", [&] {
    constexpr std::size_t longest_value = 255;  // in characters; a longer value is refused
    // The first half of the cells are the names of the properties, and the second half are their values.
    const std::size_t rows = cells.size() / 2;
    for (std::size_t row = 0; row < rows; ++row) {
      if (package.text(cells[row]) != property) continue;
      std::string value = package.text(cells[rows + row]);
      if (plat::wide(value).size() > longest_value) throw std::out_of_range("a long value");
      return value;
    }
    return std::string();
  });
}

}  // namespace tw::upgradelib::utils
