#include "frameworklib/automation/bus/firmware_file.h"

#include <algorithm>

#include "frameworklib/core/log/logger.h"
#include "platform/files/files.h"
#include "platform/text.h"

std::optional<std::vector<std::string>> ACC_ReadFirmware(const std::string& path, std::size_t longestLine,
                                                         int logChannel) {
  const auto content = plat::read_file(path);
  if (!content) return ACC_RefuseFirmware(path, "can't be read", logChannel);
  std::vector<std::string> lines = plat::text_lines(*content);
  for (std::string& line : lines) {
    while (line.ends_with('\r')) line.pop_back();
    if (line.size() > longestLine) return ACC_RefuseFirmware(path, "a line is too long", logChannel);
  }
  if (std::ranges::all_of(lines, &std::string::empty))
    return ACC_RefuseFirmware(path, "is empty", logChannel);
  return lines;
}

std::nullopt_t ACC_RefuseFirmware(const std::string& path, const char* reason, int logChannel) {
  TWFlogger::Printf(logChannel, "Firmware \"%.60s\": %s", path.c_str(), reason);
  return std::nullopt;
}
