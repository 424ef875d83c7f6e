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

constexpr std::size_t longestText = 63;  ///< the most bytes that a text parameter holds

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

/// Returns the number with which a text begins; none when it begins with anything else. A number that a
/// double can't hold becomes infinite. The decimals always follow a point, whatever the language settings of
/// the process.
std::optional<double> LeadingNumber(std::string_view text) {
  text = plat::trimmed_front(text);
  // The '+' is taken away, because std::from_chars does not accept it. But it stays in front of a '-', so
  // that "+-5" counts as no number, and not as -5.
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  double number = 0;
  const std::errc error = std::from_chars(text.data(), text.data() + text.size(), number).ec;
  if (error == std::errc::invalid_argument) return std::nullopt;
  return error == std::errc() ? number : std::numeric_limits<double>::infinity();
}

/// Returns the index of the choice with exactly that text.
std::optional<std::size_t> IndexOf(const TWFchoices& choices, std::string_view text) {
  if (!choices) return std::nullopt;
  const auto found = std::ranges::find(*choices, text);
  if (found == choices->end()) return std::nullopt;
  return found - choices->begin();
}

/// Returns the text without the excluded characters.
std::string Without(std::string_view excluded, std::string_view text) {
  const std::wstring characters = plat::wide(excluded);
  std::wstring kept = plat::wide(text);
  std::erase_if(kept, [&](wchar_t c) { return characters.find(c) != characters.npos; });
  return plat::utf8(kept);
}

/// Returns an address "a.b.c.d" without leading zeros, because other programs take a number with leading
/// zeros for an octal one. None when the text is no address, or an address whose first number is 0.
std::optional<std::string> PlainAddress(std::string_view text) {
  std::array<int, 4> bytes{};
  const char* at = text.data();
  const char* const end = text.data() + text.size();
  for (int& byte : bytes) {
    // A point stands before each part but the first.
    if (&byte != bytes.data() && (at == end || *at++ != '.')) return std::nullopt;
    if (at == end || !IsDigit(*at)) return std::nullopt;
    const auto [next, error] = std::from_chars(at, end, byte);
    if (error != std::errc() || byte > 255) return std::nullopt;
    at = next;
  }
  // No computer has an address whose first number is 0.
  if (at != end || bytes[0] == 0) return std::nullopt;
  return fmt::format("{}.{}.{}.{}", bytes[0], bytes[1], bytes[2], bytes[3]);
}

/// Returns the six digits of a time HHMMSS or a date DDMMYY. Digits that are missing at the end become zeros,
/// because the operator may still be typing. Also takes the separators with which files and peers write a
/// time or date, such as "9:05:00", "12.30" and "26/12/2025". In a text without separators, whatever follows
/// the sixth character is left out. None for any other text.
std::optional<std::string> SixDigits(std::string_view text) {
  constexpr std::string_view separators = ":/.";
  std::string digits;
  if (text.find_first_of(separators) == text.npos) {
    digits = text.substr(0, 6);
  } else {
    // The digits of all fields are joined. A field with a single digit gets a 0 in front, so "9:05" gives
    // "0905".
    while (!text.empty()) {
      std::string_view field = text.substr(0, text.find_first_of(separators));
      text.remove_prefix(std::min(field.size() + 1, text.size()));
      // The third field may be a year with four digits, such as 2025. Its century is left out.
      if (digits.size() == 4 && field.size() == 4 && field.starts_with("20")) field.remove_prefix(2);
      if (field.size() == 1) digits += '0';
      digits += field;
      // An empty field is refused, and so are a field of three digits and a text with more than six.
      if (field.empty() || digits.size() % 2 != 0 || digits.size() > 6) return std::nullopt;
    }
  }
  if (!std::ranges::all_of(digits, IsDigit)) return std::nullopt;
  digits.resize(6, '0');
  return digits;
}

/// Returns the seconds since midnight for a time. For a date returns the seconds from 1970 to the local
/// midnight at which the day begins, and 0 for the date 000000, which means "no date". None for a time or
/// date that does not exist, and for a date before 2008.
std::optional<double> SecondsOf(TWFparm::Type type, const std::string& sixDigits) {
  const auto field = [&](int i) { return (sixDigits[2 * i] - '0') * 10 + sixDigits[2 * i + 1] - '0'; };
  const int hourOrDay = field(0), minuteOrMonth = field(1), secondOrYear = field(2);
  if (type == TWFparm::timeOfDay) {
    if (hourOrDay > 23 || minuteOrMonth > 59 || secondOrYear > 59) return std::nullopt;
    return hourOrDay * 3600 + minuteOrMonth * 60 + secondOrYear;
  }
  if (sixDigits == "000000") return 0;
  // The check knows no year, so it accepts 29 February in every year. In a year without that day the date
  // stands for 1 March.
  const std::chrono::month_day day{std::chrono::month(minuteOrMonth), std::chrono::day(hourOrDay)};
  // A date holds only the last two digits of its year: from 08 for 2008 to 99 for 2099.
  constexpr int firstYear = 8;
  if (!day.ok() || secondOrYear < firstYear) return std::nullopt;
  return plat::seconds_of({.year = 2000 + secondOrYear, .month = minuteOrMonth, .day = hourOrDay},
                          plat::Zone::local);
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
  if (!IsValid()) return false;  // only the object Null is not valid, and setting it does nothing
  Reading reading = details_.with([&](const Details& details) {
    return IsText() ? ReadText(text, strictChoices, source, details)
                    : ReadNumber(text, strictChoices, source, details);
  });
  if (source == Source::file && editing_) {
    // The file is loaded while the operator edits the parameter, for example after a restore. His edit stays
    // as it is. But the program works with the loaded value at once, so that value goes into the program's
    // variable. It also goes into `saved_` and `savedText`, to which CancelEdit goes back.
    if (!reading.accepted) return false;
    const bool isWholeNumber = type_ < real32;
    // WriteBound sets the variable to the number or the text, whichever it holds. It returns the number that
    // the parameter has to keep.
    const double loaded = WriteBound(isWholeNumber ? std::trunc(reading.value) : reading.value, reading.text);
    details_.with([&](Details& details) {
      saved_ = IsText() ? ValueOfText(reading.text, details.choices) : loaded;
      details.savedText = reading.text;
    });
    return true;
  }
  // An open edit shows what was typed so far, even when it is refused.
  if (reading.accepted || editing_) {
    if (IsText()) {
      PutText(std::move(reading.text));
    } else {
      // The sign is 0, unless the text begins with '-' or '+' and holds no number yet.
      PutNumber(reading.value, reading.sign);
    }
  }
  return reading.accepted;
}

TWFparm::Reading TWFparm::ReadNumber(std::string_view text, bool strictChoices, Source source,
                                     const Details& details) const {
  const bool isStored = source == Source::file;
  // If the parameter has choices, a text that equals one of them stands for that choice. But a text from a
  // file is not compared with the choices when it begins with a number. That number is the index of a choice,
  // and is read below.
  if (details.choices && !(isStored && LeadingNumber(text))) {
    if (const auto index = IndexOf(details.choices, text)) return {true, static_cast<double>(*index), {}, 0};
    // The text equals no choice, so it is read below as the index of a choice. But with `strictChoices` it is
    // refused, unless it is a single digit. A refused text gives -1, which is the index of no choice, so an
    // open edit shows an empty text.
    if (strictChoices && !(text.size() == 1 && IsDigit(text[0]))) return {false, -1, {}, 0};
  }

  // A format such as "-%.0lf" shows 780 as "-780". So a '-' that is typed there belongs to the format, and
  // "-780" stands for 780. In a file "-780" always stands for -780.
  const bool isNegated = !isStored && details.format.Negates() && text.starts_with('-');
  std::optional<double> number = LeadingNumber(isNegated ? text.substr(1) : text);
  // A tick box of a web page sets its parameter to "on" or "off".
  if (text == "off") number = 0;
  if (text == "on") number = 1;
  // A typed text may hold no number yet, and counts as 0 then. A file must hold a number.
  if (isStored && !number) return {};

  // The text holds the value with the offset (see SetOffset), but the parameter keeps the value without it.
  const double value = number.value_or(0) - offset_;
  if (!std::isfinite(value)) return {};
  // A lone sign is remembered, because the value 0 cannot show it.
  const int sign = number ? 0 : text.starts_with('-') ? -1 : text.starts_with('+') ? 1 : 0;
  return {Accepts(value, source, details.choices), value, {}, static_cast<std::int8_t>(sign)};
}

bool TWFparm::Accepts(double value, Source source, const TWFchoices& choices) const {
  // With choices, the number has to be the index of one of them.
  if (choices && !ChoiceAt(choices, value)) return false;
  // Equal limits mean that there are none.
  const bool isInRange = min_ == max_ || (value >= min_ && value <= max_);
  // Apart from that, a typed number only has to lie within the limits. If the bound variable cannot hold the
  // number, the parameter later takes the number that the variable then holds.
  if (source == Source::typed) return isInRange;
  // A file holds what the program itself has stored, and that can lie outside the limits. It may be the index
  // of a choice, because no limits apply when a choice is set by its text. It may also be a default that
  // means "not set", or a measured value, for which `anyStoredValue_` is set. But the number is refused when
  // the bound variable cannot hold it, which FitsBound tells.
  return (isInRange || choices || value == default_ || anyStoredValue_) && FitsBound(value);
}

TWFparm::Reading TWFparm::ReadText(std::string_view text, bool strictChoices, Source source,
                                   const Details& details) const {
  const bool isChoice = IndexOf(details.choices, text).has_value();
  // With `strictChoices`, only a choice or a single digit is accepted. In a number parameter the digit is the
  // index of a choice. A text parameter has the same rule, but here the digit becomes the text itself.
  if (details.choices && !isChoice && strictChoices && !(text.size() == 1 && IsDigit(text[0]))) return {};

  std::string clean = CleanText(text);
  switch (type_) {
    case address: {
      // An address that was never set stands in its file as an empty text.
      if (clean.empty() && source == Source::file) return {true, 0, {}, 0};
      // A refused text is returned too, because an open edit shows what was typed so far.
      const auto plain = PlainAddress(clean);
      return {plain.has_value(), 0, plain.value_or(clean), 0};
    }
    case timeOfDay:
    case date: {
      // An empty text clears the time or date.
      if (clean.empty()) return {true, 0, {}, 0};
      // A text that gives no six digits is dropped, and an open edit goes on showing the text from before.
      const auto digits = SixDigits(clean);
      if (!digits) return {false, 0, details.text, 0};
      return {SecondsOf(type_, *digits).has_value(), 0, *digits, 0};
    }
    default:
      // A choice is taken as it is, even with characters that cannot be typed.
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
    if (*whole == 0) return "";  // 0 means "no date"
    // Only a date that can be typed has a text. Its year lies between 2008 and 2099, and SecondsOf returns
    // nothing for an earlier one.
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
    // What the program has written into the bound variable comes first. `written` is empty while an edit is
    // open. A file then gets the text from before the edit, and the display what was typed so far.
    const std::string shown =
        written.value_or(editing_ && form == forFile ? details.savedText : details.text);
    if (type_ != timeOfDay && type_ != date) return form == forFile ? shown : details.format.Show(shown);
    // Times and dates are kept as six digits, and get their separators here.
    const std::string digits = SixDigits(shown).value_or("000000");
    const char separator = type_ == date ? '/' : ':';
    return digits.substr(0, 2) + separator + digits.substr(2, 2) + separator + digits.substr(4);
  });
}

std::string TWFparm::FormatValue(Form form) const {
  // What the program has written into the bound variable comes first. But while an edit is open,
  // BoundNumberOtherThan returns nothing. A file then gets the value from before the edit, and the display
  // what was typed so far.
  const double own = form == forFile ? GetDouble() : GetRawDouble();
  // The parameter keeps its value without the offset (see SetOffset), so the offset is added below. But a
  // choice is looked up by the value without the offset.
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
    // The operator has typed only a sign so far. It is shown with a 0, which the next digit replaces.
    if (sign_ != 0) return sign_ < 0 ? "-0" : "+0";
    return details.format.Show(value + offset_);
  });
}

std::string TWFparm::FormatNumber(double number) const {
  return details_.with([&](const Details& details) { return details.format.Show(number + offset_); });
}

std::string TWFparm::Excluded(const Details& details) const {
  // Letters are not listed for an address, time, date or number, because RejectsChar refuses them there in
  // any case. In a number, signs are refused only when its limits allow nothing below 0. Equal limits mean
  // that there are none.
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
    default:  // a whole number, in which a point is refused as well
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
      return 15;  // "255.255.255.255"
    case timeOfDay:
    case date:
      return 6;  // "HHMMSS" or "DDMMYY"
    default:
      return 20;  // any number, whatever its limits
  }
}

bool TWFparm::digitsOnly() const {
  return type_ != text;
}

bool TWFparm::PollChange() {
  if (editing_) return false;
  LoadBound();  // takes over what the program has written into the bound variable
  // The text for a file also shows a change that is rounded away on display.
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
