// The layouts of pages: the changed places and styles of their controls, and the files that keep them. A
// page's layout stands in `overrides_`, with an entry for each control that it changes.
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>

#include "frameworklib/core/system.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/core/write_filter.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "platform/blanks.h"
#include "platform/files/files.h"

namespace {

/// A name that layout files use for a part of a control's style, such as its font. A style has this name when
/// its bits `mask` have the value `value`. Layout files list the names in the order of this table.
struct Flag {
  std::string_view name;
  std::uint32_t value, mask;
};
constexpr Flag flags[] = {
    {"UI_FONT_DEFAULT", UI_FONT_DEFAULT, UI_FONT_MASK},
    {"UI_FONT_TINY", UI_FONT_TINY, UI_FONT_MASK},
    {"UI_FONT_SMALL", UI_FONT_SMALL, UI_FONT_MASK},
    {"UI_FONT_MEDIUM", UI_FONT_MEDIUM, UI_FONT_MASK},
    {"UI_FONT_BIG", UI_FONT_BIG, UI_FONT_MASK},
    {"UI_FONT_HUGE", UI_FONT_HUGE, UI_FONT_MASK},
    {"UI_FONT_BOOT", UI_FONT_BOOT, UI_FONT_MASK},
    {"UI_FONT_NONE", UI_FONT_NONE, UI_FONT_MASK},
    {"UI_BOTTOMLEFT", UI_BOTTOMLEFT, UI_ALIGN_MASK},
    {"UI_BOTTOMCENTER", UI_BOTTOMCENTER, UI_ALIGN_MASK},
    {"UI_BOTTOMRIGHT", UI_BOTTOMRIGHT, UI_ALIGN_MASK},
    {"UI_LEFT", UI_LEFT, UI_ALIGN_MASK},
    {"UI_CENTER", UI_CENTER, UI_ALIGN_MASK},
    {"UI_RIGHT", UI_RIGHT, UI_ALIGN_MASK},
    {"UI_TOPLEFT", UI_TOPLEFT, UI_ALIGN_MASK},
    {"UI_TOPCENTER", UI_TOPCENTER, UI_ALIGN_MASK},
    {"UI_TOPRIGHT", UI_TOPRIGHT, UI_ALIGN_MASK},
    {"UI_LEFT_ELLIPSIS", UI_LEFT_ELLIPSIS, UI_ALIGN_MASK},
    {"UI_LEFT_FIT", UI_LEFT_FIT, UI_ALIGN_MASK},
    {"UI_ALTERNATE_SKIN", UI_ALTERNATE_SKIN, UI_ALTERNATE_SKIN},
    {"UI_SMALL", UI_SMALL, UI_SMALL},
    {"UI_SHADOW", UI_SHADOW, UI_SHADOW},
    {"UI_FILLED", UI_FILLED, UI_FILLED},
    {"UI_BLINK", UI_BLINK, UI_BLINK},
    {"UI_ICON_LEFT", UI_ICON_LEFT, UI_ICON_LEFT},
    {"UI_ICON_RIGHT", UI_ICON_RIGHT, UI_ICON_RIGHT},
    {"UI_LED_ROUND", UI_LED_ROUND, UI_LED_ROUND},
};

/// Returns all style bits that have a name in layout files.
constexpr std::uint32_t NamedBits() {
  std::uint32_t bits = 0;
  for (const Flag& flag : flags) bits |= flag.mask;
  return bits;
}

/// Returns the names of a style's parts, separated by '|'.
std::string FlagNames(std::uint32_t style) {
  std::string names;
  for (const Flag& flag : flags) {
    // A part of a style, such as the font, can have several bits. All of them must fit the name.
    if ((style & flag.mask) != flag.value) continue;
    if (!names.empty()) names += '|';
    names += flag.name;
  }
  return names;
}

/// Returns the style that these names describe. Unknown names are ignored.
std::uint32_t FlagsOf(std::string_view names) {
  // With a '|' at both ends only whole names are found, and not "UI_LEFT" within "UI_LEFT_FIT".
  const std::string wrapped = fmt::format("|{}|", names);
  std::uint32_t style = 0;
  for (const Flag& flag : flags) {
    if (wrapped.find(fmt::format("|{}|", flag.name)) != std::string::npos) style |= flag.value;
  }
  return style;
}

/// Cuts the last word off the line, and returns that word.
std::string_view TakeLastWord(std::string_view& line) {
  constexpr std::string_view blanks = " \t\r";
  const std::size_t end = line.find_last_not_of(blanks);
  line = end == std::string_view::npos ? std::string_view() : line.substr(0, end + 1);
  const std::size_t before = line.find_last_of(blanks);
  const std::string_view word = before == std::string_view::npos ? line : line.substr(before + 1);
  line.remove_suffix(word.size());
  return word;
}

/// Returns false for a size larger than the panel. The face of a control is a picture of the control's size,
/// so a layout file with a size of thousands of cells would cost minutes and gigabytes.
bool FitsPanel(int gridWidth, int gridHeight) {
  // The layout editor makes no negative sizes, but a damaged file can hold them.
  const auto [width, height] = ThePanel->ComputeSize(gridWidth, gridHeight);
  return std::abs(width) <= ThePanel->Design().width && std::abs(height) <= ThePanel->Design().height;
}

}  // namespace

std::string UI_StyleName(std::uint32_t style, std::uint32_t mask) {
  const auto* const flag = std::ranges::find_if(
      flags, [&](const Flag& one) { return one.mask == mask && one.value == (style & mask); });
  return std::string(flag == std::end(flags) ? "" : flag->name);
}

std::string TWFpage::LayoutPath() const {
  return SYS_JoinPath(UI_SkinFolder(), "Layout/" + name_ + ".pld");
}

void TWFpage::LoadLayout() {
  if (!plat::file_exists(LayoutPath())) return;
  const TWFtextFile file(LayoutPath());
  std::vector<Override> read;
  // The first line tells how many lines follow. It is skipped, because the end of the file tells this too.
  for (std::size_t i = 1; i < file.lines.size(); ++i) {
    std::string_view rest = file.lines[i];
    // A line is "NAME X Y WIDTH HEIGHT STYLE". It is read from the end, because the name may hold blanks.
    Override one;
    one.style = FlagsOf(TakeLastWord(rest));
    bool complete = true;
    for (int* const number : {&one.height, &one.width, &one.y, &one.x}) {
      const std::string_view word = TakeLastWord(rest);
      // The numbers are 16-bit values. A line with any other number is left out.
      std::int16_t value = 0;
      const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
      complete = complete && error == std::errc() && end == word.data() + word.size();
      *number = value;
    }
    one.name = plat::trimmed(rest);
    if (complete && !one.name.empty()) read.push_back(std::move(one));
  }
  if (!read.empty()) overrides_ = std::move(read);
}

bool TWFpage::SaveLayout() const {
  std::string text = fmt::format("{}\n", overrides_.size());
  for (const Override& one : overrides_) {
    text += fmt::format("{} {} {} {} {} {}\n", one.name, one.x, one.y, one.width, one.height,
                        FlagNames(one.style));
  }
  return plat::make_folder(SYS_JoinPath(UI_SkinFolder(), "Layout")) &&
         WriteFilter_ReplaceFile(LayoutPath(), text);
}

std::string TWFpage::NameInLayout(int id) {
  const std::string& name = ThePanel->Widget(id).name;
  TWFpage* const page = ThePanel->GetCurrentPage();
  // Frames around groups have the id 0. They are not in the layout, so their names don't count.
  const auto hasIt = [&](const TWFcontrol& control) { return control.id != 0 && control.name == name; };
  const bool isShared = page && std::ranges::count_if(page->Controls(), hasIt) > 1;
  return isShared ? WithId(name, id) : name;
}

void TWFpage::ApplyLayout(std::vector<TWFcontrol>& table) {
  // Only the bits of a style that have names come from the layout. All others, such as the kind of the
  // control and its access level, stay as declared. So whoever gives a name to one more bit changes what
  // existing layout files mean: they lack the new name, and would clear that bit in all their controls. The
  // assertion fails then, as a warning.
  constexpr std::uint32_t named = NamedBits();
  static_assert(~named == 0xCCFC5C07);
  for (Override& one : overrides_) {
    const auto control = std::ranges::find_if(table, [&](const TWFcontrol& candidate) {
      if (candidate.id == 0) return false;  // a frame around a group, which is no widget
      if (one.id != 0) return candidate.id == one.id;
      // The file may call the control by its name alone, or by its name with the id at the end.
      return candidate.name == one.name || WithId(candidate.name, candidate.id) == one.name;
    });
    // The entry has no effect when its control is not in the table, or would be larger than the panel.
    if (control == table.end() || !FitsPanel(one.width, one.height)) continue;
    // From now on the entry finds its control by the id, even if the control's name changes.
    one.id = control->id;
    control->x = one.x;
    control->y = one.y;
    control->width = one.width;
    control->height = one.height;
    control->style = (control->style & ~named) | (one.style & named);
  }
}

void TWFpage::SetLayoutOverride(int id, int x, int y, int width, int height, std::uint32_t style) {
  auto found = std::ranges::find(overrides_, id, &Override::id);
  if (found == overrides_.end()) found = overrides_.insert(found, Override{});
  *found = {id, NameInLayout(id), x, y, width, height, style};
  // Several entries of a layout file may have the same name. ApplyLayout has then given all of them the id of
  // the first control with that name. Only the new entry may stay.
  const auto isOldEntry = [id](const Override& one) { return one.id == id; };
  overrides_.erase(std::remove_if(std::next(found), overrides_.end(), isOldEntry), overrides_.end());
}

void TWFpage::RemoveLayoutOverride(int id) {
  std::erase_if(overrides_, [id](const Override& one) { return one.id == id; });
}

bool TWFpage::HasLayoutOverride(int id) const {
  return std::ranges::count(overrides_, id, &Override::id) != 0;
}
