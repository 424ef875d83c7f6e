#include "frameworklib/ui/drawing/font.h"

#include <QFont>
#include <QFontDatabase>
#include <QFontMetrics>
#include <QStringList>
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>
#include <map>
#include <string>
#include <utility>

#include "corelib/utils.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"
#include "frameworklib/ui/controls/style.h"
#include "frameworklib/ui/drawing/skin.h"
#include "platform/files/files.h"
#include "platform/text.h"
#include "platform/threads/shared.h"

namespace {

/// The names of the controls' fonts in the skin's table "Fonts.txt". The place of a name in this list is the
/// number that the style of a control has in its font bits.
constexpr std::array<std::string_view, 8> fontKeys = {"DEFAULT", "TINY", "SMALL", "MEDIUM",
                                                      "BIG",     "HUGE", "BOOT",  "NONE"};
using StyleFonts = std::array<TWFfont, fontKeys.size()>;

/// The fonts that UI_StyleFont returns. A font that no table has named yet is null.
plat::Guarded<StyleFonts>& TheFonts() {
  static plat::Guarded<StyleFonts> fonts;
  return fonts;
}

/// Returns the paths of all files in the folder.
std::vector<std::string> FilesOf(const std::string& folder) {
  std::vector<std::string> paths;
  for (const plat::FileEntry& file : plat::list_files(SYS_JoinPath(folder, "*"))) {
    paths.push_back(SYS_JoinPath(folder, file.name));
  }
  return paths;
}

/// Makes the fonts in these files known to Qt, and returns the names of their families. GUI thread.
QStringList RegisterFontFiles(std::span<const std::string> files) {
  // Qt's numbers of the files that it knows already, by path. So no file is read twice.
  static std::map<std::string, int> registered;
  QStringList families;
  for (const std::string& file : files) {
    const auto [entry, isNew] = registered.try_emplace(plat::host_path(file).string());
    if (isNew) entry->second = QFontDatabase::addApplicationFont(QString::fromStdString(entry->first));
    families += QFontDatabase::applicationFontFamilies(entry->second);
  }
  return families;
}

/// Returns the lines of the chosen skin's table "Fonts.txt", or no lines when the skin has none.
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
  QFont font(QString::fromUtf8(face));
  font.setBold(bold);
  // The loop below tries one size after the other. This limit, in pixels, keeps it short.
  constexpr int largestSize = 500;
  // Qt is told the font's nominal size (its em). The lines of most fonts are higher than that, so smaller
  // sizes are tried until the lines fit.
  int size = std::min(cellHeight, largestSize);
  do font.setPixelSize(size);
  while (QFontMetrics(font).height() > cellHeight && --size > 0);
  return std::make_shared<const QFont>(std::move(font));
}

TWFfont UI_StyleFont(std::uint32_t style) {
  const std::size_t number = (style & UI_FONT_MASK) / UI_FONT_TINY;
  return TheFonts().with([&](const StyleFonts& fonts) { return fonts[number]; });
}

TWFfont UI_CreateSkinFont(std::string_view family, int size, std::string_view style,
                          std::span<const std::string> files) {
  const QString name = QString::fromUtf8(family);
  QFont font(RegisterFontFiles(files).contains(name, Qt::CaseInsensitive) ? name : "sans-serif");
  font.setPixelSize(std::max(size, 1));
  font.setBold(style == "Bold");
  return std::make_shared<const QFont>(std::move(font));
}

std::vector<std::string> UI_SkinFontFiles() {
  for (const std::string& root : UI_SkinRoots()) {
    const std::string folder = SYS_JoinPath(root, SYS_JoinPath(UI_SkinFolder(), "Fonts"));
    if (plat::folder_exists(folder)) return FilesOf(folder);
  }
  return {};
}

void UI_LoadFonts() {
  // The font files are registered before "Fonts.txt" is read, because UI_MakeFont finds their fonts only when
  // Qt knows the files. On the panel computer the program works in its own folder, whose folder "Fonts" can
  // hold further fonts.
  const bool isPanelComputer = WriteFilter_EmbeddedEdition();
  if (isPanelComputer) RegisterFontFiles(FilesOf("Fonts"));
  RegisterFontFiles(UI_SkinFontFiles());
  // Each line of the skin's table "Fonts.txt" names a font for controls, its face, and the height of a line
  // of text in pixels, as in "SMALL,RobotoMedium,17". Fonts that the table does not name stay as they are.
  for (const std::string& line : ReadFontTable()) {
    tw::utils::StringVector fields;
    if (tw::utils::split(line, fields, ",") < 3) continue;
    const auto key = std::ranges::find(fontKeys, fields[0]);
    if (key == fontKeys.end()) continue;
    const TWFfont font = UI_MakeFont(fields[1], std::atoi(fields[2].c_str()));
    TheFonts().with([&](StyleFonts& fonts) { fonts[key - fontKeys.begin()] = font; });
  }
}
