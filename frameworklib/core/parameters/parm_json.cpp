#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/core/parameters/parm.h"

namespace {

/// Returns the text as a JSON string, in quotes.
std::string Quoted(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (static_cast<unsigned char>(c) < ' ') {
      quoted += fmt::format("\\u{:04x}", static_cast<int>(c));
      continue;
    }
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

/// Returns a number as it stands behind the colon. In these JSON texts a blank follows the colon, and the '-'
/// of a negative number takes the place of this blank. `isNegated`: the parameter shows its numbers with the
/// opposite sign.
std::string Signed(const std::string& number, bool isNegated) {
  if (!isNegated) return ' ' + number;
  return number.starts_with('-') ? ' ' + number.substr(1) : '-' + number;
}

/// Returns the whole part of the number.
std::string Whole(double value) {
  return fmt::format("{}", plat::clamp_to_integer<std::int64_t>(value));
}

std::string Joined(const std::vector<std::string>& items, std::string_view separator) {
  return fmt::format("{}", fmt::join(items, separator));
}

}  // namespace

std::vector<std::string> TWFparm::JsonItems(bool ownDecimals) const {
  std::vector<std::string> items;
  const auto add = [&](std::string_view name, const std::string& value) {
    items.push_back(fmt::format("\"{}\":{}", name, value));
  };
  const Details details = details_.get();
  const double value = GetDouble() + offset_;

  if (IsText()) {
    add("value", ' ' + Quoted(Format(forFile)));
    add("type", " \"string\"");
    add("default", ' ' + Quoted(details.defaultText));
  } else if (details.choices) {
    const std::string* const chosen = ChoiceAt(details.choices, value);
    const std::string* const chosenDefault = ChoiceAt(details.choices, default_);
    // The value may be the index of no choice. Then the text is empty; a default is given as a number
    // instead.
    add("value", ' ' + Quoted(chosen ? *chosen : ""));
    add("type", " \"enum\"");
    add("default", ' ' + (chosenDefault ? Quoted(*chosenDefault) : Whole(default_)));
  } else if (type_ == uint8 || type_ == uint16 || type_ == uint32) {
    const auto unsignedText = [](double number) { return ' ' + Whole(std::max(number, 0.0)); };
    add("value", unsignedText(value));
    add("type", " \"int\"");
    // An unsigned number has a "min" even when it has no limits.
    add("min", unsignedText(min_));
    if (min_ != max_) add("max", unsignedText(max_));
    add("default", unsignedText(default_));
  } else {
    const bool isReal = type_ >= real32;
    const bool isNegated = details.format.Negates();
    const auto signedText = [&](double number) {
      return Signed(isReal ? fmt::format("{:f}", number) : Whole(number), isNegated);
    };
    add("value", isReal && ownDecimals ? Signed(details.format.Number(value), isNegated) : signedText(value));
    add("type", isReal ? " \"real\"" : " \"int\"");
    if (min_ != max_) {
      // With the opposite sign, the lowest value becomes the highest.
      add("min", signedText(isNegated ? max_ : min_));
      add("max", signedText(isNegated ? min_ : max_));
    }
    add("default", signedText(default_));
  }

  if (details.choices) {
    std::vector<std::string> quoted;
    std::ranges::transform(*details.choices, std::back_inserter(quoted), Quoted);
    add("accepted_values", " [" + Joined(quoted, ",") + ']');
  }
  return items;
}

std::string TWFparm::ToJson() const {
  std::vector<std::string> items = JsonItems(false);
  const std::string name = Quoted(name_);
  items.insert(items.begin(), {"\"group\": " + Quoted(name_.substr(0, name_.find('.'))),
                               "\"paramKey\": " + name, "\"id\": " + name});
  return "{\r\n" + Joined(items, ",\r\n") + "\r\n}";
}

std::string TWFparm::ToJsonValue(std::string_view key) const {
  std::vector<std::string> items = JsonItems(true);
  items.insert(items.begin(), {fmt::format("\"id\": \"{}\"", id_), "\"paramKey\": " + Quoted(name_),
                               "\"group\": " + Quoted(name_.substr(0, name_.find('.')))});
  return Quoted(key) + ":{" + Joined(items, ",") + '}';
}
