#pragma once

#include <boost/property_tree/ptree.hpp>
#include <string>

namespace tw::io {

/// The result of an operation on a whole JSON document.
template <class T>
struct JsonResult {
  int error = 0;  ///< 1 on failure
  T value = {};
  std::string message = {};  ///< empty on success
};

/// The result of a search for one key in a JSON document.
template <class T>
struct JsonGetResult {
  int failed = 0;  ///< 1 on failure
  T value = {};
  std::string message = {};  ///< empty on success
};

/// A JSON document in memory that belongs to one file. All its values are kept as text. Only one thread at a
/// time may use it.
class JsonManager {
 public:
  using Tree = boost::property_tree::ptree;

  /// Makes a document without a file, so load() and save() fail.
  explicit JsonManager(const Tree& defaults) : tree_(defaults) {}
  /// Loads the document from the file. When the file does not exist, it is created with the defaults. A file
  /// that exists replaces all defaults, even those of keys that it lacks. Throws std::runtime_error when the
  /// file cannot be read or created.
  JsonManager(const Tree& defaults, const std::string& path);
  /// Loads the document from the file. Throws std::runtime_error when the file cannot be read.
  explicit JsonManager(const std::string& path);
  /// Does not save the document.
  virtual ~JsonManager() = default;

  [[nodiscard]] Tree& root() { return tree_; }
  [[nodiscard]] const Tree& root() const { return tree_; }
  /// Returns what the document holds for a key such as "section.name". T is std::string for a single value,
  /// or std::vector<std::string> for the elements of a list.
  template <class T>
  [[nodiscard]] JsonGetResult<T> get(const std::string& key) const;

  /// Reads the document from its file. When the file cannot be opened, the document stays as it is. When the
  /// file holds no valid JSON, the document is empty afterwards.
  [[nodiscard]] JsonResult<bool> load();
  /// Writes the document to its file. The file is replaced as a whole or, after a failure, not at all. Every
  /// value is written in quotation marks, even a number, because the document keeps all values as text.
  [[nodiscard]] JsonResult<bool> save() const;
  /// Returns the document as JSON text. The document keeps all values as text, so this function recognises
  /// true, false, null and numbers by their text, and writes them without quotation marks. A number with a
  /// sign or an exponent is not recognised. In the file that save() writes, all values have quotation marks.
  [[nodiscard]] JsonResult<std::string> to_string() const;

 private:
  Tree tree_;
  std::string path_;
};

}  // namespace tw::io
