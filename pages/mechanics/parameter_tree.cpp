#include "pages/mechanics/parameter_tree.h"

#include "frameworklib/core/accounts.h"

namespace {

// The places of labels and fields, and their sizes, in cells of the panel's grid.
constexpr double labelX = 2, fieldX = 4.5, fieldsWidth = 1.5, textHeight = 0.55;
constexpr std::uint32_t field = UI_EDIT | UI_SMALL | UI_ALTERNATE_SKIN;
constexpr std::uint32_t button = UI_BUTTON | UI_LEFT | UI_FONT_TINY | UI_ALTERNATE_SKIN | UI_HOLD_TO_SET |
                                 UI_HOLD_TO_CLEAR | UI_LEVEL(levelAdministrator);

}  // namespace

bool ParameterTree::Group(const char* title, std::optional<Cell> enable) {
  // Title raises `group_` and `line_`, so both are used here before Title is called. Without room for its
  // title the group stays closed, because there is no room for its lines either.
  const bool hasRoom = line_ < lineLimit, isOpen = hasRoom && group_ == openGroup_;
  if (hasRoom) {
    page_.Add(ID_TREE1[group_], Icon(isOpen ? "Tree_Open" : "Tree_Closed"), UI_LABEL,
              {1.75, lineHeight * line_ + 0.1});
  }
  Title(title, enable);
  return isOpen;
}

void ParameterTree::Option(const char* title, Cell enable) {
  Title(title, enable);
}

void ParameterTree::Title(const char* title, std::optional<Cell> enable) {
  const int group = group_++, line = line_++;
  if (line >= lineLimit) return;
  const double y = lineHeight * line;
  page_.Add(ID_TITLE1[group], title, UI_LEFT | UI_FONT_MEDIUM, {labelX, y, enable ? 2.0 : 4.0, textHeight});
  if (enable) {
    // In layout files the name of this field is "id", with the field's id behind it.
    page_.Add({enable->id, "id"}, "", field | UI_LEVEL(levelTWAdministrator),
              {fieldX, y, fieldsWidth, lineHeight});
  }
}

void ParameterTree::Line(const char* label, int level, std::initializer_list<Cell> cells,
                         std::string_view unit) {
  // Layout files find the cells of a line by these names. They find the label by the name
  // "ID_TEXT1+(l_count-l_start)", which is only a text and is never calculated.
  constexpr std::string_view names[] = {"id1", "id2", "id3"};
  const int line = line_++;
  if (line >= lineLimit) return;

  // The cells share the same width, however many there are.
  const double y = lineHeight * line, width = fieldsWidth / static_cast<double>(cells.size());
  page_.Add(ID_TEXT1.Named("ID_TEXT1+(l_count-l_start)")[line], label, UI_RIGHT | UI_FONT_SMALL,
            {labelX, y, 2.48, textHeight});
  for (int i = 0; const Cell& cell : cells) {
    const ControlId id{cell.id, names[i]};
    const double x = fieldX + width * i;
    if (cell.buttonLamp) {
      // A button begins 7 pixels below the upper edge of the line. In the first cell, where all buttons stand
      // so far, it is 23 pixels high. In each further cell it would be one pixel less high.
      page_.Add(id, cell.caption, button | *cell.buttonLamp, {x, PixelsBelow(y, 7), width, Pixels(23 - i)});
    } else {
      page_.Add(id, cell.caption ? cell.caption : label, field | UI_RIGHT | UI_FONT_NONE | UI_LEVEL(level),
                {x, y, width, lineHeight});
    }
    ++i;
  }
  if (!unit.empty())
    page_.Add(ID_UNIT1[line], unit, UI_LEFT | UI_FONT_SMALL, {fieldX + fieldsWidth, y, 0.75, textHeight});
}
