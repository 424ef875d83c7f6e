#pragma once

#include <boost/property_tree/ptree.hpp>
#include <string>

namespace tw::io {

template <class T>
struct JsonResult {
  int error = 0;  ///< 1 on failure
  T value = {};
  std::string message = {};  ///< empty on success
};

template <class T>
struct JsonGetResult {
  int failed = 0;  ///< 1 on failure
  T value = {};
  std::string message = {};  ///< empty on success
};

/// A JSON document in memory, bound to one file. Every value in it is a text. One thread at a time.
class JsonManager {
 public:
  using Tree = boost::property_tree::ptree;

  /// Bound to no file.
  explicit JsonManager(const Tree& defaults) : tree_(defaults) {}
  /// Loads the file, whose content takes the place of all defaults; creates it with them when there is none.
  /// This constructor and the next throw std::runtime_error with the message of what failed.
  JsonManager(const Tree& defaults, const std::string& path);
  explicit JsonManager(const std::string& path);
  /// Does not save.
  virtual ~JsonManager() = default;

  [[nodiscard]] Tree& root() { return tree_; }
  [[nodiscard]] const Tree& root() const { return tree_; }
  /// By a key such as "section.name". T is std::string for the node's own text, or a vector of them for the
  /// texts of its children.
  template <class T>
  [[nodiscard]] JsonGetResult<T> get(const std::string& key) const;

  /// A file that does not open leaves the tree as it is; one that is no JSON leaves it empty.
  [[nodiscard]] JsonResult<bool> load();
  /// Replaces the file whole, or not at all. Every value is written in quotes.
  [[nodiscard]] JsonResult<bool> save() const;
  /// Here true, false, null and numbers without sign or exponent stand without quotes.
  [[nodiscard]] JsonResult<std::string> to_string() const;

 private:
  Tree tree_;
  std::string path_;
};

}  // namespace tw::io
