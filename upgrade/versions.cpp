// The function get_msi_property() is in msi_property.cpp.
#include "upgrade/versions.h"

#include <algorithm>
#include <cstdio>
#include <limits>
#include <stdexcept>

#include "corelib/io/tagged_value.h"
#include "corelib/io/version_resource.h"
#include "platform/text.h"
#include "upgrade/errors.h"
#include "upgrade/utils.h"

namespace tw::upgradelib::utils {

namespace {

using State = io::VersionResource::State;

/// Throws std::runtime_error with the text "Failed to", the step and the error code.
[[noreturn]] void throw_failed_to(const std::string& step, std::uint32_t code) {
  throw std::runtime_error("Failed to " + step + ". Error code: " + std::to_string(code));
}

}  // namespace

Version to_version(const std::string& text) {
  // The numbers are read with 64 bits, so that those above 65535 are noticed. Numbers that the text lacks
  // stay 0. So a text that does not begin with a number gives four zeros, which are `no_version`.
  std::array<unsigned long long, 4> read = {};
  std::sscanf(text.c_str(), "%llu.%llu.%llu.%llu", &read[0], &read[1], &read[2], &read[3]);
  if (std::ranges::max(read) > std::numeric_limits<std::uint16_t>::max()) return no_version;
  Version version;
  std::ranges::copy(read, version.begin());
  return version;
}

std::uint32_t make_version(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) {
  return std::uint32_t{a} << 28 | std::uint32_t{b} << 24 | std::uint32_t{c} << 16 | d;
}

std::uint32_t parse_version(const char* text) {
  const auto [a, b, c, d] = text ? to_version(text) : no_version;
  return make_version(a, b, c, d);
}

std::string find_value_after_tag(const char* path, const char* tag) {
  if (!path || !tag) throw_error("File path or search string is null.");
  if (!io::exists(path)) return {};
  using Failure = io::TaggedValue::Failure;
  const io::TaggedValue value = io::find_tagged_value(path, tag);
  if (value.failure == Failure::cannot_open) throw_error(std::string("Failed to open file: ") + path);
  if (value.failure == Failure::cannot_read) throw_error(std::string("Failed to read file content: ") + path);
  return plat::utf8_from_any(value.text);
}

bool get_file_version(const std::wstring& path, std::wstring& version) {
  const std::string found = file_version_or_empty(to_narrow(path));
  if (!found.empty()) version = to_wide(found);
  return !found.empty();
}

std::string file_version_or_empty(const std::string& path) {
  return io::VersionResource(path).file_version().value_or("");
}

std::wstring get_msi_file_version(const std::wstring& path) {
  const io::VersionResource resource(to_narrow(path));
  if (resource.state() != State::read) {
    throw_failed_to("get MSI file version", resource.state() == State::no_file ? system_code::file_not_found
                                                                               : system_code::file_invalid);
  }
  return to_wide(resource.file_version().value_or(""));
}

std::wstring get_product_version(const std::wstring& path) {
  const io::VersionResource resource(to_narrow(path));
  switch (resource.state()) {
    case State::no_file:
      throw_failed_to("get version info size", system_code::file_not_found);
    case State::absent:
      throw_failed_to("get version info size", system_code::resource_not_found);
    case State::damaged:
      throw_failed_to("get version info", system_code::invalid_data);
    case State::read:
      break;
  }
  // The number stands for U.S. English (0409) in Unicode (04b0).
  const auto version = resource.text("040904b0", "ProductVersion");
  if (!version) throw_failed_to("query product version", system_code::resource_not_found);
  return to_wide(*version);
}

}  // namespace tw::upgradelib::utils
