#include "drivers/drives/drive_dictionary.h"

#include <algorithm>

#include "platform/text.h"

bool DriveDictionary::IsOutdated() {
  if (file.empty()) return false;
  const std::string wanted = BaseName(), stored = ReadName();
  if (wanted == stored) return false;
  driver_.Log(logAlways, "%s send dict (%s!=%s)", kind_.device, wanted.c_str(),
              plat::utf8_from_any(stored).c_str());
  return true;
}

int DriveDictionary::Download() {
  const int result = driver_.DownloadDictionary(file, kind_.download);
  if (result == initReady) WriteName();
  return result;
}

std::string DriveDictionary::BaseName() const {
  const std::size_t slash = file.find('/');
  if (slash == std::string::npos) return {};
  const std::string_view name = plat::cut(std::string_view(file).substr(slash + 1), kind_.nameLength);
  return std::string(name.substr(0, name.find('.')));
}

std::string DriveDictionary::ReadName() {
  std::string name;
  for (const DeviceObject& object : kind_.nameObjects) {
    // The first character of each part lies in its highest byte. A part that cannot be read counts as 0,
    // which ends the name.
    const std::int64_t word = driver_.ReadNumber(object).value_or(0);
    for (int byte = object.length - 1; byte >= 0; --byte) name += static_cast<char>(word >> 8 * byte);
  }
  return name.substr(0, std::min(name.find('\0'), kind_.nameLength));
}

void DriveDictionary::WriteName() {
  const std::string name = BaseName();
  std::size_t next = 0;
  for (const DeviceObject& object : kind_.nameObjects) {
    std::int64_t word = 0;
    // The first character goes into the highest byte. The bytes behind the end of the name become 0, so that
    // nothing of a longer, older name stays behind.
    for (int byte = 0; byte < object.length; ++byte, ++next) {
      word = word << 8 | (next < name.size() ? static_cast<std::uint8_t>(name[next]) : 0);
    }
    driver_.Write(object, word);
  }
}
