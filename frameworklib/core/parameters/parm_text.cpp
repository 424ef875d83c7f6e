#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <cmath>
#include <limits>
#include <utility>

#include "frameworklib/core/parameters/parm.h"
#include "platform/blanks.h"
#include "platform/clock.h"
#include "platform/text.h"

namespace {

constexpr std::size_t longestText = 63;

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

/// The number at the start of a text, in the C locale whatever the process's; infinite when it is too large.
std::optional<double> LeadingNumber(std::string_view text) {
  text = plat::trimmed_front(text);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  double number = 0;
  const std::errc error = std::from_chars(text.data(), text.data() + text.size(), number).ec;
  if (error == std::errc::invalid_argument) return std::nullopt;
  return error == std::errc() ? number : std::numeric_limits<double>::infinity();
}

std::optional<std::size_t> IndexOf(const TWFchoices& choices, std::string_view text) {
  if (!choices) return std::nullopt;
  const auto found = std::ranges::find(*choices, text);
  if (found == choices->end()) return std::nullopt;
  return found - choices->begin();
}

std::string Without(std::string_view excluded, std::string_view text) {
  const std::wstring characters = plat::wide(excluded);
  std::wstring kept = plat::wide(text);
  std::erase_if(kept, [&](wchar_t c) { return characters.find(c) != characters.npos; });
  return plat::utf8(kept);
}

/// An address "a.b.c.d" in its plain form, without leading zeros that other programs read as octal.
std::optional<std::string> PlainAddress(std::string_view text) {
  std::array<int, 4> bytes{};
  const char* at = text.data();
  const char* const end = text.data() + text.size();
  for (int& byte : bytes) {
    if (&byte != bytes.data() && (at == end || *at++ != '.')) return std::nullopt;
    if (at == end || !IsDigit(*at)) return std::nullopt;
    const auto [next, error] = std::from_chars(at, end, byte);
    if (error != std::errc() || byte > 255) return std::nullopt;
    at = next;
  }
  if (at != end || bytes[0] == 0) return std::nullopt;
  return fmt::format("{}.{}.{}.{}", bytes[0], bytes[1], bytes[2], bytes[3]);
}

/// The six digits of a time HHMMSS or a date DDMMYY, filled up with zeros while it is being typed. Takes
/// separators too ("9:05:00", "12.30", "26/12/2025"), with which files and peers hold them.
std::optional<std::string> SixDigits(std::string_view text) {
  constexpr std::string_view separators = ":/.";
  std::string digits;
  if (text.find_first_of(separators) == text.npos) {
    digits = text.substr(0, 6);
  } else {
    while (!text.empty()) {
      std::string_view field = text.substr(0, text.find_first_of(separators));
      text.remove_prefix(std::min(field.size() + 1, text.size()));
      if (digits.size() == 4 && field.size() == 4 && field.starts_with("20")) field.remove_prefix(2);
      if (field.size() == 1) digits += '0';
      digits += field;
      if (field.empty() || digits.size() % 2 != 0 || digits.size() > 6) return std::nullopt;
    }
  }
  if (!std::ranges::all_of(digits, IsDigit)) return std::nullopt;
  digits.resize(6, '0');
  return digits;
}

/// Seconds since midnight, or since 1970 at the local midnight that a date begins with. No date is 0.
std::optional<double> SecondsOf(TWFparm::Type type, const std::string& sixDigits) {
  const auto field = [&](int i) { return (sixDigits[2 * i] - '0') * 10 + sixDigits[2 * i + 1] - '0'; };
  const int first = field(0), second = field(1), third = field(2);
  if (type == TWFparm::timeOfDay) {
    if (first > 23 || second > 59 || third > 59) return std::nullopt;
    return first * 3600 + second * 60 + third;
  }
  if (sixDigits == "000000") return 0;
  // 29 February is taken in every year. In a common year it stands for 1 March.
  const std::chrono::month_day day{std::chrono::month(second), std::chrono::day(first)};
  if (!day.ok() || third < 8) return std::nullopt;
  return plat::seconds_of({.year = 2000 + third, .month = second, .day = first}, plat::Zone::local);
}

}  // namespace

std::string TWFparm::CleanText(std::string_view text) {
  std::string clean = plat::utf8_from_any(text);
  std::erase_if(clean, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
  return std::string(plat::cut(clean, longestText));
}

bool TWFparm::SetText(std::string_view text, TWFtextOptions options) {
  if (!Read(text, options.strictChoices, Source::typed)) return false;
  Changed(options.notify);
  return true;
}

bool TWFparm::SetFromText(std::string_view text) {
  return SetText(text);
}

void TWFparm::SetSavedText(std::string_view text) {
  SetText(text, {.notify = false});
  details_.with([&](Details& details) {
    details.savedText = details.text;
    saved_ = value_;
  });
}

bool TWFparm::Read(std::string_view text, bool strictChoices, Source source) {
  if (!IsValid()) return false;
  Reading reading = details_.with([&](const Details& details) {
    return IsText() ? ReadText(text, strictChoices, source, details)
                    : ReadNumber(text, strictChoices, source, details);
  });
  if (source == Source::file && editing_) {
    // What a restore brings is the value that counts, and the one that a cancelled edit goes back to.
    if (!reading.accepted) return false;
    const double held = WriteBound(type_ < real32 ? std::trunc(reading.value) : reading.value, reading.text);
    details_.with([&](Details& details) {
      saved_ = IsText() ? ValueOfText(reading.text, details.choices) : held;
      details.savedText = reading.text;
    });
    return true;
  }
  // An edit shows what was typed so far, right or wrong.
  if (reading.accepted || editing_) {
    if (IsText()) {
      PutText(std::move(reading.text));
    } else {
      PutNumber(reading.value, reading.sign);
    }
  }
  return reading.accepted;
}

TWFparm::Reading TWFparm::ReadNumber(std::string_view text, bool strictChoices, Source source,
                                     const Details& details) const {
  // A file holds the index of a choice, and the number as it is where the display negates it.
  const bool isStored = source == Source::file;
  if (details.choices && !(isStored && LeadingNumber(text))) {
    if (const auto index = IndexOf(details.choices, text)) return {true, static_cast<double>(*index), {}, 0};
    if (strictChoices && !(text.size() == 1 && IsDigit(text[0]))) return {false, -1, {}, 0};
  }

  const bool isNegated = !isStored && details.format.Negates() && text.starts_with('-');
  std::optional<double> number = LeadingNumber(isNegated ? text.substr(1) : text);
  if (text == "off") number = 0;
  if (text == "on") number = 1;
  if (isStored && !number) return {};

  const double value = number.value_or(0) - offset_;
  if (!std::isfinite(value)) return {};
  const int sign = number ? 0 : text.starts_with('-') ? -1 : text.starts_with('+') ? 1 : 0;
  return {Accepts(value, source, details.choices), value, {}, static_cast<std::int8_t>(sign)};
}

bool TWFparm::Accepts(double value, Source source, const TWFchoices& choices) const {
  if (choices && !ChoiceAt(choices, value)) return false;
  const bool isInRange = min_ == max_ || (value >= min_ && value <= max_);
  if (source == Source::typed) return isInRange;
  // What the program itself stores comes back: any choice, a default that says "not set", a measurement.
  return (isInRange || choices || value == default_ || anyStoredValue_) && FitsBound(value);
}

TWFparm::Reading TWFparm::ReadText(std::string_view text, bool strictChoices, Source source,
                                   const Details& details) const {
  const bool isChoice = IndexOf(details.choices, text).has_value();
  if (details.choices && !isChoice && strictChoices && !(text.size() == 1 && IsDigit(text[0]))) return {};

  std::string clean = CleanText(text);
  switch (type_) {
    case address: {
      // An address that was never set is stored as an empty text.
      if (clean.empty() && source == Source::file) return {true, 0, {}, 0};
      const auto plain = PlainAddress(clean);
      return {plain.has_value(), 0, plain.value_or(clean), 0};
    }
    case timeOfDay:
    case date: {
      if (clean.empty()) return {true, 0, {}, 0};
      const auto digits = SixDigits(clean);
      if (!digits) return {false, 0, details.text, 0};
      return {SecondsOf(type_, *digits).has_value(), 0, *digits, 0};
    }
    default:
      return {true, 0, isChoice ? clean : Without(details.excluded, clean), 0};
  }
}

double TWFparm::ValueOfText(const std::string& text, const TWFchoices& choices) const {
  if (choices) {
    const auto index = IndexOf(choices, text);
    return index ? static_cast<double>(*index) : -1;
  }
  if (type_ != timeOfDay && type_ != date) return 0;
  const auto digits = SixDigits(text);
  return digits ? SecondsOf(type_, *digits).value_or(0) : 0;
}

const std::string* TWFparm::ChoiceAt(const TWFchoices& choices, double value) {
  const auto index = plat::to_integer<std::size_t>(value);
  return choices && index && *index < choices->size() ? &(*choices)[*index] : nullptr;
}

std::optional<std::string> TWFparm::TextOfValue(double value) const {
  if (const TWFchoices list = choices()) {
    const std::string* const choice = ChoiceAt(list, value);
    return choice ? std::optional(*choice) : std::nullopt;
  }
  const auto whole = plat::to_integer<std::int64_t>(value);
  if (!whole || *whole < 0) return std::nullopt;
  if (type_ == timeOfDay && *whole < 24 * 3600) {
    return fmt::format("{:02}{:02}{:02}", *whole / 3600, *whole / 60 % 60, *whole % 60);
  }
  if (type_ == date) {
    if (*whole == 0) return "";
    const plat::Calendar day = plat::calendar(*whole, plat::Zone::local);
    const auto digits = fmt::format("{:02}{:02}{:02}", day.day, day.month, day.year % 100);
    if (day.year / 100 == 20 && SecondsOf(date, digits)) return digits;
  }
  return std::nullopt;
}

std::string TWFparm::Format(Form form) const {
  return IsText() ? FormatText(form) : FormatValue(form);
}

std::string TWFparm::FormatText(Form form) const {
  const auto written = BoundTextOtherThan(GetText());
  return details_.with([&](const Details& details) {
    const std::string shown =
        written.value_or(editing_ && form == forFile ? details.savedText : details.text);
    if (type_ != timeOfDay && type_ != date) return form == forFile ? shown : details.format.Show(shown);
    const std::string digits = SixDigits(shown).value_or("000000");
    const char separator = type_ == date ? '/' : ':';
    return digits.substr(0, 2) + separator + digits.substr(2, 2) + separator + digits.substr(4);
  });
}

std::string TWFparm::FormatValue(Form form) const {
  const double own = form == forFile ? GetDouble() : GetRawDouble();
  const double value = BoundNumberOtherThan(own).value_or(own);
  if (form == forFile) {
    return type_ < real32 ? fmt::format("{}", plat::clamp_to_integer<std::int64_t>(value + offset_))
                          : fmt::format("{:f}", value + offset_);
  }
  return details_.with([&](const Details& details) -> std::string {
    if (details.choices) {
      const std::string* const choice = ChoiceAt(details.choices, value);
      return choice ? *choice : "";
    }
    if (sign_ != 0) return sign_ < 0 ? "-0" : "+0";
    return details.format.Show(value + offset_);
  });
}

std::string TWFparm::FormatNumber(double number) const {
  return details_.with([&](const Details& details) { return details.format.Show(number); });
}

std::string TWFparm::Excluded(const Details& details) const {
  const bool isNeverNegative = max_ > min_ && min_ >= 0;
  switch (type_) {
    case text:
      return details.excluded;
    case address:
      return "+-";
    case timeOfDay:
    case date:
      return "+-.";
    case real32:
    case real64:
      return isNeverNegative ? "+-" : "";
    default:
      return isNeverNegative ? ".+-" : ".";
  }
}

bool TWFparm::RejectsChar(wchar_t c) const {
  if (digitsOnly() && std::wstring_view(L"0123456789+-.").find(c) == std::wstring_view::npos) return true;
  return details_.with(
      [&](const Details& details) { return plat::wide(Excluded(details)).find(c) != std::wstring::npos; });
}

int TWFparm::maxLength() const {
  switch (type_) {
    case text:
      return longestText;
    case address:
      return 15;
    case timeOfDay:
    case date:
      return 6;
    default:
      return 20;
  }
}

bool TWFparm::digitsOnly() const {
  return type_ != text;
}

bool TWFparm::PollChange() {
  if (editing_) return false;
  LoadBound();
  const std::string shown = Format(forFile);
  return details_.with([&](Details& details) {
    const bool isSame = details.polledText == shown && details.polledChoices == details.choices;
    details.polledText = shown;
    details.polledChoices = details.choices;
    return !isSame;
  });
}

bool TWFparm::ChoicesChanged() const {
  return details_.with([](const Details& details) { return details.polledChoices != details.choices; });
}
