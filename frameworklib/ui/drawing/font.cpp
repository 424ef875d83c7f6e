#include "frameworklib/ui/drawing/font.h"

#include <QFont>
#include <QFontDatabase>
#include <QFontMetrics>
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>
#include <set>
#include <string>
#include <utility>

#include "frameworklib/core/system.h"
#include "frameworklib/ui/controls/style.h"
#include "frameworklib/ui/drawing/skin.h"
#include "platform/files.h"
#include "platform/shared.h"
#include "platform/text.h"

namespace {

/// By the number in a style's font bits.
constexpr std::array<std::string_view, 8> fontKeys = {"DEFAULT", "TINY", "SMALL", "MEDIUM",
                                                      "BIG",     "HUGE", "BOOT",  "NONE"};
using StyleFonts = std::array<TWFfont, fontKeys.size()>;

plat::Guarded<StyleFonts>& TheFonts() {
  static plat::Guarded<StyleFonts> fonts;
  return fonts;
}

/// Makes the faces of the skin's own font files known to this program.
void RegisterFontFiles() {
  static std::set<std::string> registered;
  for (const std::string& root : UI_SkinRoots()) {
    const std::string folder = SYS_JoinPath(root, SYS_JoinPath(UI_SkinFolder(), "Fonts"));
    if (!plat::folder_exists(folder)) continue;
    for (const plat::FileEntry& file : plat::list_files(SYS_JoinPath(folder, "*"))) {
      const std::string path = plat::host_path(SYS_JoinPath(folder, file.name)).string();
      if (registered.insert(path).second) QFontDatabase::addApplicationFont(QString::fromStdString(path));
    }
    return;
  }
}

std::vector<std::string> ReadFontTable() {
  for (const std::string& root : UI_SkinRoots()) {
    const std::string path = SYS_JoinPath(root, SYS_JoinPath(UI_SkinFolder(), "Fonts.txt"));
    if (const auto content = plat::read_file(path)) return plat::text_lines(*content);
  }
  return {};
}

}  // namespace

TWFfont UI_MakeFont(std::string_view face, int cellHeight, bool bold) {
  constexpr int usualHeight = 16;
  if (cellHeight <= 0) cellHeight = usualHeight;
  QFont font(QString::fromUtf8(face.data(), static_cast<qsizetype>(face.size())));
  font.setBold(bold);
  constexpr int highest = 500;
  int size = std::min(cellHeight, highest);
  do font.setPixelSize(size);
  while (QFontMetrics(font).height() > cellHeight && --size > 0);
  return std::make_shared<const QFont>(std::move(font));
}

TWFfont UI_StyleFont(std::uint32_t style) {
  const std::size_t number = (style & UI_FONT_MASK) / UI_FONT_TINY;
  return TheFonts().with([&](const StyleFonts& fonts) { return fonts[number]; });
}

void UI_LoadFonts() {
  RegisterFontFiles();
  // Lines "KEY,FACE,CELL HEIGHT". A font that the table does not name stays.
  for (const std::string& line : ReadFontTable()) {
    const std::size_t faceAt = line.find(',') + 1;
    const std::size_t heightAt = line.find(',', faceAt) + 1;
    if (faceAt == 0 || heightAt == 0) continue;
    const auto key = std::ranges::find(fontKeys, std::string_view(line).substr(0, faceAt - 1));
    if (key == fontKeys.end()) continue;
    const std::string face = line.substr(faceAt, heightAt - 1 - faceAt);
    const TWFfont font = UI_MakeFont(face, std::atoi(line.c_str() + heightAt));
    TheFonts().with([&](StyleFonts& fonts) { fonts[key - fontKeys.begin()] = font; });
  }
}
