#include "corelib/io/json_manager.h"

// Without this macro, the headers of the JSON reader cause a warning about themselves.
#define BOOST_BIND_GLOBAL_PLACEHOLDERS
#include <boost/property_tree/json_parser.hpp>
#include <sstream>
#include <stdexcept>
#include <type_traits>

#include "corelib/io/paths.h"
#include "platform/files/files.h"
#include "platform/text.h"

namespace tw::io {

namespace {

/// Returns the result of an operation that has failed for `reason`, which becomes part of the message.
template <class T>
JsonResult<T> failure(std::string_view reason) {
  return {.error = 1, .message = "Error: " + std::string(reason)};
}

/// Throws std::runtime_error with the message of the result when the operation has failed.
void throw_on_failure(const JsonResult<bool>& result) {
  if (result.error != 0) throw std::runtime_error(result.message);
}

/// Returns the tree as lines of JSON text. Each line holds one value, or an opening or closing bracket.
/// Throws when the tree cannot be written as JSON.
std::vector<std::string> json_lines(const JsonManager::Tree& tree) {
  std::ostringstream text;
  boost::property_tree::write_json(text, tree);
  return plat::text_lines(text.str());
}

/// Returns true when brackets are nested more than 100 levels deep in the JSON text. Such a text must not be
/// read, because reading and freeing a tree takes some of the thread's stack for each level.
bool is_nested_too_deeply(std::string_view json) {
  constexpr int most_levels = 100;
  int level = 0;
  bool is_in_text = false;
  for (std::size_t at = 0; at < json.size() && level <= most_levels; ++at) {
    switch (json[at]) {
      case '"':
        is_in_text = !is_in_text;
        break;
      case '\\':
        ++at;  // a quotation mark behind a backslash does not end the text
        break;
      case '{':
      case '[':
        if (!is_in_text) ++level;
        break;
      case '}':
      case ']':
        if (!is_in_text) --level;
        break;
    }
  }
  return level > most_levels;
}

bool is_digits(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
}

/// Returns true for a value that JSON can hold without quotation marks: true, false, null, or a number
/// without sign and exponent.
bool needs_no_quotes(std::string_view value) {
  if (value == "true" || value == "false" || value == "null") return true;
  const std::size_t point = value.find('.');
  const std::string_view whole = value.substr(0, point);
  if (!is_digits(whole) || (whole.size() > 1 && whole.front() == '0')) return false;
  return point == std::string_view::npos || is_digits(value.substr(point + 1));
}

/// Removes the quotation marks of the value in a line of json_lines(), if the value needs none. The value is
/// the last text in its line, and only a comma can follow it.
void unquote_value(std::string& line) {
  const std::size_t closing = line.find_last_not_of(',');
  if (line[closing] != '"') return;
  const std::size_t opening = line.rfind('"', closing - 1);
  // A quotation mark inside a value is written as \". When `opening` is the place of such a mark, the value
  // holds more than a word or number, so it keeps its quotation marks.
  const bool is_escaped = line[opening - 1] == '\\';
  if (is_escaped || !needs_no_quotes(line.substr(opening + 1, closing - opening - 1))) return;
  line.erase(closing, 1).erase(opening, 1);
}

}  // namespace

JsonManager::JsonManager(const Tree& defaults, const std::string& path)
    : tree_(defaults), path_(plat::utf8_from_any(path)) {
  throw_on_failure(io::exists(path_) ? load() : save());
}

JsonManager::JsonManager(const std::string& path) : path_(plat::utf8_from_any(path)) {
  throw_on_failure(load());
}

template <class T>
JsonGetResult<T> JsonManager::get(const std::string& key) const {
  constexpr bool is_text = std::is_same_v<T, std::string>;
  JsonGetResult<T> result;
  try {
    const Tree& node = tree_.get_child(key);
    if constexpr (is_text) {
      result.value = node.data();
    } else {
      for (const auto& [name, child] : node) result.value.push_back(child.data());
    }
  } catch (const boost::property_tree::ptree_error& error) {
    const std::string what = is_text ? "value" : "values";
    result.failed = 1;
    result.message = "Error while getting " + what + " for key '" + key + "': " + error.what();
  }
  return result;
}

template JsonGetResult<std::string> JsonManager::get(const std::string&) const;
template JsonGetResult<std::vector<std::string>> JsonManager::get(const std::string&) const;

JsonResult<bool> JsonManager::load() {
  const auto content = plat::read_file(path_);
  if (!content) return failure<bool>("Unable to open the file for reading");
  try {
    const std::string json = plat::utf8_from_any(*content);
    tree_.clear();
    if (is_nested_too_deeply(json)) return failure<bool>("Nested too deeply");
    std::istringstream text(json);
    boost::property_tree::read_json(text, tree_);
  } catch (const std::exception& error) {
    return failure<bool>(error.what());
  }
  return {.value = true};
}

JsonResult<bool> JsonManager::save() const {
  std::string content;
  try {
    // On disk lines end with CR LF, as in a File that is opened with `as_text`.
    for (const std::string& line : json_lines(tree_)) content += line + "\r\n";
  } catch (const std::exception& error) {
    return failure<bool>(error.what());
  }
  if (!plat::replace_file(path_, content)) return failure<bool>("Unable to open the file for writing");
  return {.value = true};
}

JsonResult<std::string> JsonManager::to_string() const {
  JsonResult<std::string> result;
  try {
    for (std::string& line : json_lines(tree_)) {
      unquote_value(line);
      result.value += line + '\n';
    }
  } catch (const boost::property_tree::json_parser_error&) {
    return failure<std::string>("Unable to convert the file to string");
  }
  return result;
}

}  // namespace tw::io
