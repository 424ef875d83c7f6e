#include "frameworklib/core/languages.h"

#include <algorithm>
#include <utility>

#include "platform/files/files.h"
#include "platform/text.h"

namespace {

// Colours that tell what LookUp has found in a text. The lowest byte is red, then come green and blue.
constexpr std::uint32_t allKeysFound = 0x010101;  // near black, as 0 means the usual colour
constexpr std::uint32_t keyMissing = 0x0000FF;    // red
constexpr std::uint32_t noKeys = 0x0064A0;        // orange

/// Either of these characters ends a field of "Languages.csv".
constexpr std::string_view separators = ",;";

/// Returns the fields of a line of "Languages.csv". The file has no quotes, so a field can't contain a
/// separator.
std::vector<std::string_view> Fields(std::string_view line) {
  std::vector<std::string_view> fields;
  for (;;) {
    const std::size_t end = line.find_first_of(separators);
    fields.push_back(line.substr(0, end));
    if (end == std::string_view::npos) return fields;
    line.remove_prefix(end + 1);
  }
}

/// Returns the names of the languages from a line of "Languages.csv". Each of the file's first two lines
/// holds such names. Empty fields are passed over.
std::vector<std::string_view> Names(std::string_view line) {
  std::vector<std::string_view> names = Fields(line);
  std::erase(names, std::string_view());
  return names;
}

/// Returns the text with a line break for each '|'.
std::string WithLineBreaks(std::string text) {
  std::ranges::replace(text, '|', '\n');
  return text;
}

}  // namespace

void TWFlanguages::LoadLanguages() {
  languageNames.clear();
  entries_.clear();
  current_ = 0;

  const std::string content = plat::read_file("Languages.csv").value_or("");
  std::string_view table = content;
  if (table.starts_with("\xEF\xBB\xBF")) table.remove_prefix(3);  // the mark of a UTF-8 file
  std::vector<std::string> lines = plat::text_lines(table);
  for (std::string& line : lines) line = plat::utf8_from_any(line);
  // The first two lines hold the names of the languages, and may be missing.
  lines.resize(std::max<std::size_t>(lines.size(), 2));

  // The first line has the names in English, the second has each name in its own language.
  const std::vector<std::string_view> names = Names(lines[0]);
  const std::vector<std::string_view> nativeNames = Names(lines[1]);
  if (names.empty()) return;
  // The names are the first entries of the table. They are the same in every language, such as "Italiano -
  // Italian", so that each operator finds his own. The first language is English, which needs no second name.
  for (std::size_t i = 0; i < names.size(); ++i) {
    const std::string name(names[i]);
    std::string shown(i < nativeNames.size() ? nativeNames[i] : names[i]);
    if (i > 0) shown += " - " + name;
    languageNames.push_back("<" + name + ">");
    entries_.push_back({name, std::vector(names.size(), shown)});
  }

  // Each further line is one text in all languages. The text in the first language is also its key.
  for (std::size_t line = 2; line < lines.size(); ++line) {
    const std::vector<std::string_view> fields = Fields(lines[line]);
    const std::string_view key = fields[0];
    // What follows '#' belongs only to the key. It tells two keys apart that have the same text.
    const std::string_view first = key.substr(0, key.find('#'));
    TWFtranslation entry{std::string(key), {}};
    for (std::size_t i = 0; i < names.size(); ++i) {
      // When the line has no text for a language, the operator gets the text in the first language.
      const bool hasOwn = i > 0 && i < fields.size() && !fields[i].empty();
      entry.texts.push_back(WithLineBreaks(std::string(hasOwn ? fields[i] : first)));
    }
    entries_.push_back(std::move(entry));
  }
  // Find needs the entries sorted by key. When several have the same key, Find takes the first of them.
  std::ranges::stable_sort(entries_, {}, &TWFtranslation::key);
}

void TWFlanguages::SetLanguage(int index) {
  const int last = static_cast<int>(languageNames.size()) - 1;
  current_ = std::max(0, std::min(index, last));
}

const TWFlanguages::TWFtranslation* TWFlanguages::Find(std::string_view key) const {
  const auto found = std::ranges::lower_bound(entries_, key, {}, &TWFtranslation::key);
  return found != entries_.end() && found->key == key ? &*found : nullptr;
}

TWFtranslated TWFlanguages::Translate(std::string_view text) const {
  TWFtranslated translated = LookUp(text);
  if (!checkLocalization) translated.colour = 0;
  return translated;
}

bool TWFlanguages::IsTranslated(std::string_view text) const {
  return text.empty() || LookUp(text).colour == allKeysFound;
}

TWFtranslated TWFlanguages::LookUp(std::string_view text) const {
  if (text.find('<') == std::string_view::npos) return {plat::utf8_from_any(text), noKeys};

  std::string translated;
  std::uint32_t colour = allKeysFound;
  std::string_view rest = text;
  for (;;) {
    // Takes over the text up to the next key. A '|' in this text stays, because it can also separate the
    // columns of a caption.
    const std::size_t open = rest.find('<');
    translated += plat::utf8_from_any(rest.substr(0, open));
    if (open == std::string_view::npos) return {std::move(translated), colour};

    rest.remove_prefix(open + 1);
    const std::size_t close = rest.find('>');
    // When a key has no closing bracket, the whole text is shown as it is.
    if (close == std::string_view::npos) return {plat::utf8_from_any(text), keyMissing};

    const std::string_view key = rest.substr(0, close);
    rest.remove_prefix(close + 1);
    if (const TWFtranslation* entry = Find(key)) {
      translated += entry->texts[static_cast<std::size_t>(Language())];
    } else {
      // The key is shown as its own text. As in the texts of the table, '|' is a line break there.
      translated += WithLineBreaks(plat::utf8_from_any(key));
      colour = keyMissing;
    }
  }
}

std::string TWFlanguages::StripBrackets(std::string_view text) {
  std::string plain(text);
  std::erase_if(plain, [](char c) { return c == '<' || c == '>'; });
  return plain;
}
