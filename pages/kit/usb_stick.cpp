/*
 * Probes drive letters for a stick and builds the paths by which its files are reached. The object
 * holds only the letter, so it doesn't notice when the stick is pulled.
 */
#include "pages/kit/usb_stick.h"

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/core/system.h"

std::optional<UsbStick> UsbStick::Find() {
  for (char letter = 'D'; letter <= 'J'; ++letter) {
    // An empty name gives the root of the drive, such as "D:/".
    if (const UsbStick stick(letter); plat::folder_exists(stick.Path(""))) return stick;
  }
  return std::nullopt;
}

std::string UsbStick::PlainName(std::string name) {
  constexpr std::string_view forbidden = "/\\|<>*?:";
  // Each character is replaced singly, so the length stays: "..a?b" becomes "__a_b".
  std::ranges::replace_if(
      name, [&](char c) { return forbidden.find(c) != forbidden.npos; }, '_');
  // A dot at the beginning would hide the file.
  for (auto c = name.begin(); c != name.end() && *c == '.'; ++c) *c = '_';
  return name;
}

std::string UsbStick::Path(std::string_view name) const {
  return fmt::format("{}:/{}", letter_, name);
}

std::vector<std::string> UsbStick::List(std::initializer_list<std::string_view> patterns) const {
  constexpr std::size_t mostNames = 32;
  std::vector<std::string> names;
  for (const std::string_view pattern : patterns) {
    for (const SYS_FileEntry& file : SYS_ListFiles(Path(pattern))) {
      // The limit counts the names of all patterns together, and a file matching two patterns is
      // listed twice.
      if (names.size() < mostNames) names.push_back(file.name);
    }
  }
  return names;
}
