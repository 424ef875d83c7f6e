// An installer package is a compound file. Each table of its database is a stream, stored column by column,
// in which a text is its number in a pool that all tables share.
#include <algorithm>
#include <stdexcept>
#include <vector>

#include "corelib/io/byte_view.h"
#include "platform/text.h"
#include "upgrade/compound_file.h"
#include "upgrade/versions.h"

namespace tw::upgradelib::utils {

namespace {

/// The name of a table's stream: a mark, then the name's letters at six bits each, two to a character.
std::u16string stream_name(std::string_view table) {
  constexpr std::string_view letters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz._";
  constexpr char16_t table_mark = 0x4840, two_letters = 0x3800, one_letter = 0x4800;
  std::u16string name = {table_mark};
  for (std::size_t i = 0; i < table.size(); i += 2) {
    const std::size_t rest =
        i + 1 < table.size() ? two_letters + (letters.find(table[i + 1]) << 6) : one_letter;
    name.push_back(static_cast<char16_t>(rest + letters.find(table[i])));
  }
  return name;
}

/// Its operations throw std::out_of_range where the package is damaged.
class Package {
 public:
  explicit Package(const std::string& path) : file_(path) { read_pool(); }
  Package(Package&&) = delete;

  /// The cells of a table of texts, column by column, as numbers for text().
  [[nodiscard]] std::vector<std::uint32_t> cells(std::string_view table, std::size_t columns) const {
    const std::string bytes = stream(table);
    if (bytes.size() % (columns * cell_size_) != 0) throw std::out_of_range("a torn row");
    std::vector<std::uint32_t> numbers;
    for (std::size_t at = 0; at < bytes.size(); at += cell_size_) {
      numbers.push_back(io::number_at(bytes, at, cell_size_));
    }
    return numbers;
  }

  [[nodiscard]] std::string text(std::uint32_t number) const { return plat::utf8_from_any(pool_.at(number)); }

  [[nodiscard]] bool has_table(std::string_view table) const {
    return std::ranges::any_of(cells("_Tables", 1), [&](std::uint32_t name) { return text(name) == table; });
  }

 private:
  /// Empty when there is none, as for a table without rows.
  [[nodiscard]] std::string stream(std::string_view table) const { return file_.stream(stream_name(table)); }

  /// One stream holds the texts end to end. Another holds the code page, and then for each text its size and
  /// how often it is used.
  void read_pool() {
    const std::string sizes = stream("_StringPool");
    texts_ = stream("_StringData");
    constexpr std::uint32_t wide_cells = 0x8000'0000;
    cell_size_ = io::number_at(sizes, 0, 4) & wide_cells ? 3 : 2;

    std::size_t offset = 0;
    for (std::size_t at = 4; at < sizes.size(); at += 4) {
      std::size_t size = io::number_at(sizes, at, 2);
      // A text that is used and has no size is a long one, whose size takes the whole next entry.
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
  std::vector<std::string_view> pool_ = {""};  ///< into `texts_`; number 0 is the empty cell
  std::size_t cell_size_ = 2;
};

/// What `step` gives; where it meets damage, throws `message`.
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

  // The query is only the message's wording. Names are compared below, so no name can mean anything else.
  const std::string no_table =
      "Failed to open MSI view for query: SELECT `Value` FROM `Property` WHERE `Property`='" + property + "'";
  if (!or_throw(no_table, [&] { return package.has_table("Property"); })) throw std::runtime_error(no_table);
  const auto cells = or_throw("Failed to execute MSI view.", [&] { return package.cells("Property", 2); });

  return or_throw("Failed to retrieve string from MSI record.", [&] {
    constexpr std::size_t longest_value = 255;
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
