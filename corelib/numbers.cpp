#include "corelib/numbers.h"

#include <fmt/format.h>

#include <boost/algorithm/string/trim.hpp>
#include <boost/lexical_cast/try_lexical_convert.hpp>

#include "corelib/utils.h"

namespace tw::utils {

template <class T>
T to_number(std::string_view text) {
  T value{};
  return !text.empty() && boost::conversion::try_lexical_convert(text.data(), text.size(), value) ? value
                                                                                                  : T{};
}

template std::int16_t to_number(std::string_view);
template std::uint16_t to_number(std::string_view);
template std::int32_t to_number(std::string_view);
template std::uint32_t to_number(std::string_view);
template std::int64_t to_number(std::string_view);
template float to_number(std::string_view);
template double to_number(std::string_view);

template <>
bool to_number(std::string_view text) {
  return text == "true";
}

std::string to_string(float value) {
  return fmt::format("{:.9g}", value);
}

std::string to_string(double value) {
  return fmt::format("{:.17g}", value);
}

NumberSet parse_number_set(std::string_view text) {
  StringVector items;
  split(text, items, ",");
  NumberSet numbers;
  for (const std::string& item : items) numbers.insert(to_uint32(boost::algorithm::trim_copy(item)));
  return numbers;
}

std::string join_numbers(const NumberSet& numbers) {
  return fmt::to_string(fmt::join(numbers, ","));
}

}  // namespace tw::utils
