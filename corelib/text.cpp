#include "corelib/text.h"

#include <fmt/format.h>

#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/predicate.hpp>

#include "corelib/exception.h"
#include "platform/text.h"

namespace tw::text {

namespace {

/// Returns true for `encoding_ansi` and false for `encoding_utf8`. Throws tw::Exception for any other number.
bool is_ansi(Encoding encoding) {
  if (encoding != encoding_ansi && encoding != encoding_utf8) {
    throw Exception(fmt::format("unsupported encoding '{}'", static_cast<std::uint32_t>(encoding)));
  }
  return encoding == encoding_ansi;
}

}  // namespace

std::wstring ansi_to_wide(std::string_view text) {
  return plat::wide(plat::utf8_from_any(text));
}

std::wstring utf8_to_wide(std::string_view text) {
  return plat::wide(text);
}

std::string wide_to_ansi(std::wstring_view text) {
  return plat::utf8(text);
}

std::string wide_to_utf8(std::wstring_view text) {
  return plat::utf8(text);
}

std::wstring encoded_to_wide(std::string_view text, Encoding encoding) {
  return is_ansi(encoding) ? ansi_to_wide(text) : utf8_to_wide(text);
}

std::string wide_to_encoded(std::wstring_view text, Encoding encoding) {
  return is_ansi(encoding) ? wide_to_ansi(text) : wide_to_utf8(text);
}

std::wstring unicode_to_wide(std::wstring_view text) {
  return std::wstring(text);
}

bool iequals(std::wstring_view a, std::wstring_view b) {
  return boost::algorithm::iequals(a, b);
}

std::wstring to_lower(std::wstring_view text) {
  return boost::algorithm::to_lower_copy(std::wstring(text));
}

std::wstring to_upper(std::wstring_view text) {
  return boost::algorithm::to_upper_copy(std::wstring(text));
}

}  // namespace tw::text
