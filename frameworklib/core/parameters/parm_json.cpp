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

/// Returns a number as it stands behind the colon of a JSON member, with a blank in front. With `isNegated`,
/// the number gets the opposite sign, as the parameter shows it. A '-' that is added takes the place of the
/// blank.
std::string Signed(const std::string& number, bool isNegated) {
  if (!isNegated) return ' ' + number;
  return number.starts_with('-') ? ' ' + number.substr(1) : '-' + number;
}

/// Returns the number without its decimals, as text.
std::string Whole(double value) {
  return fmt::format("{}", plat::clamp_to_integer<std::int64_t>(value));
}

std::string Joined(const std::vector<std::string>& items, std::string_view separator) {
  return fmt::format("{}", fmt::join(items, separator));
}

}  // namespace

std::vector<std::string> TWFparm::JsonItems(bool ownDecimals) const {
  std::vector<std::string> items;
  // Every `value` begins with a blank, or with the '-' that the function Signed writes in its place.
  const auto add = [&](std::string_view name, const std::string& value) {
    items.push_back(fmt::format("\"{}\":{}", name, value));
  };
  const Details details = details_.get();
  // The value is given as the operator sees it, with the parameter's offset (see SetOffset). The limits and
  // the default are given as the parameter holds them, without the offset.
  const double value = GetDouble() + offset_;

  if (IsText()) {
    add("value", ' ' + Quoted(Format(forFile)));
    add("type", " \"string\"");
    add("default", ' ' + Quoted(details.defaultText));
  } else if (details.choices) {
    const std::string* const chosen = ChoiceAt(details.choices, value);
    const std::string* const chosenDefault = ChoiceAt(details.choices, default_);
    // No parameter of the program has both choices and an offset, so `value` is the index of the choice. A
    // value that is the index of no choice is given as an empty text, and such a default as a number.
    add("value", ' ' + Quoted(chosen ? *chosen : ""));
    add("type", " \"enum\"");
    add("default", ' ' + (chosenDefault ? Quoted(*chosenDefault) : Whole(default_)));
  } else if (type_ == uint8 || type_ == uint16 || type_ == uint32) {
    const auto unsignedText = [](double number) { return ' ' + Whole(std::max(number, 0.0)); };
    add("value", unsignedText(value));
    add("type", " \"int\"");
    // Equal limits mean that the number has none. An unsigned number has a "min" even then.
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
  // A real value gets six decimals here, as in its file, however many it has on display.
  std::vector<std::string> items = JsonItems(/*ownDecimals=*/false);
  const std::string name = Quoted(name_);
  // Here the member "id" holds the name, too, because the web page of the parameters takes it from there when
  // it sets a parameter. Only ToJsonValue gives the numeric id.
  items.insert(items.begin(), {"\"group\": " + Quoted(name_.substr(0, name_.find('.'))),
                               "\"paramKey\": " + name, "\"id\": " + name});
  return "{\r\n" + Joined(items, ",\r\n") + "\r\n}";
}

std::string TWFparm::ToJsonValue(std::string_view key) const {
  std::vector<std::string> items = JsonItems(/*ownDecimals=*/true);
  items.insert(items.begin(), {fmt::format("\"id\": \"{}\"", id_), "\"paramKey\": " + Quoted(name_),
                               "\"group\": " + Quoted(name_.substr(0, name_.find('.')))});
  return Quoted(key) + ":{" + Joined(items, ",") + '}';
}
