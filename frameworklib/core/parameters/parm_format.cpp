#include "frameworklib/core/parameters/parm_format.h"

#include <fmt/printf.h>

#include <algorithm>

#include "platform/text.h"

namespace {

constexpr std::size_t longestText = 63;  ///< the most bytes that a parameter shows

/// Returns how many digits the text begins with.
std::size_t CountDigits(std::string_view text) {
  return std::min(text.find_first_not_of("0123456789"), text.size());
}

}  // namespace

TWFparmFormat::TWFparmFormat(std::string_view format, Argument argument, std::string_view plain)
    : argument_(argument), source_(format) {
  if (!format.empty() && Split(format)) return;
  source_ = plain;
  Split(plain);
}

bool TWFparmFormat::Split(std::string_view format) {
  before_.clear();
  conversion_.clear();
  after_.clear();
  while (!format.empty()) {
    // The text to which a plain character belongs: the one before the conversion, or the one after it.
    std::string& side = conversion_.empty() ? before_ : after_;
    if (format[0] != '%') {
      side += format[0];
      format.remove_prefix(1);
      continue;
    }
    if (format.starts_with("%%")) {
      side += '%';
      format.remove_prefix(2);
      continue;
    }
    // A second conversion is refused, because there is only one value to show.
    if (!conversion_.empty()) return false;

    // A conversion consists of '%', flags, width, precision and letter, as in "%+6.2f". `widthAt` and
    // `precisionAt` are the places where those parts begin, and `end` moves on to the letter.
    const std::size_t widthAt = std::min(format.find_first_not_of("-+ #0", 1), format.size());
    std::size_t end = widthAt + CountDigits(format.substr(widthAt));
    const std::size_t precisionAt = end;
    if (format.substr(end).starts_with('.')) end += 1 + CountDigits(format.substr(end + 1));
    // A width or precision of more than two digits is refused, because it asks for a text that is longer than
    // any that a parameter shows. The precision has one character more, its point.
    if (precisionAt - widthAt > 2 || end - precisionAt > 3) return false;
    conversion_ = format.substr(0, end);
    // The function Number returns the number alone. It uses the same conversion without flags and width.
    bareConversion_ = '%' + conversion_.substr(precisionAt);

    const bool isNumber = argument_ == Argument::number;
    // The 'l' of "%lf" has no meaning, and the conversion is kept without it.
    if (isNumber && format.substr(end).starts_with('l')) ++end;
    // The number is always a double, so a conversion for whole numbers, such as "%d", is refused.
    const std::string_view letters = isNumber ? "fFeEgG" : "s";
    if (end == format.size() || letters.find(format[end]) == letters.npos) return false;
    conversion_ += format[end];
    bareConversion_ += format[end];
    format.remove_prefix(end + 1);
  }
  return true;
}

std::string TWFparmFormat::Number(double number) const {
  // A format without a conversion for a number, such as "mm", does not tell how many decimals to show. In
  // that case there are two.
  if (argument_ != Argument::number || conversion_.empty()) return fmt::format("{:.2f}", number);
  return fmt::sprintf(bareConversion_, number);
}

std::string TWFparmFormat::Show(double number) const {
  const bool takesNumber = argument_ == Argument::number && !conversion_.empty();
  std::string shown = before_ + (takesNumber ? fmt::sprintf(conversion_, number) : "") + after_;
  // The '-' in front of the number and the sign of a negative number cancel each other out.
  if (Negates() && shown.starts_with("--")) shown.erase(0, 2);
  return std::string(plat::cut(shown, longestText));
}

std::string TWFparmFormat::Show(const std::string& text) const {
  const bool takesText = argument_ == Argument::text && !conversion_.empty();
  const std::string shown = before_ + (takesText ? fmt::sprintf(conversion_, text) : "") + after_;
  return std::string(plat::cut(shown, longestText));
}
