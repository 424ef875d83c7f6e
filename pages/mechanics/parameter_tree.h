#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string_view>

#include "pages/kit/operator_page.h"

/// Declares a page's tree of parameters, line by line from the top down. The tree consists of groups, and
/// each group has a title. One group can be open: then its parameters stand below its title, one or more in
/// each line. Lines that have no room on the page are left out.
class ParameterTree {
 public:
  /// A part of a line: the field of a parameter, or a button.
  struct Cell {
    /// Makes the field of a parameter. `prompt` is the title of the keyboard that opens for the field.
    /// Without a prompt the title is the label of the line.
    consteval Cell(const char* parameter, const char* prompt = nullptr)
        : id(ParmId(parameter)), caption(prompt) {}
    /// Makes a button that gives the command `action`. `lamp` is the colour of the lamp in the button, or 0
    /// for a button without a lamp.
    constexpr Cell(ControlId action, const char* caption, std::uint32_t lamp = 0)
        : id(action), caption(caption), buttonLamp(lamp) {}

    int id;
    /// The text on a button. For a field this is the title of its keyboard, or null when the keyboard takes
    /// the label of the line.
    const char* caption;
    std::optional<std::uint32_t> buttonLamp;  ///< the colour of the button's lamp; empty for a field
  };

  /// `openGroup` is the number of the open group. The groups count from 0, in the order in which they are
  /// added.
  ParameterTree(PageBuilder& page, std::optional<int> openGroup) : page_(page), openGroup_(openGroup) {}

  /// Adds a group that the operator can open and close. `enable` is a field beside the title, which tells
  /// whether the machine has the unit that the group is about. Returns true when the group is open. The
  /// caller then has to add the lines of the group.
  [[nodiscard]] bool Group(const char* title, std::optional<Cell> enable = std::nullopt);
  /// Adds a group without lines, which can't be opened: only a title and the field beside it.
  void Option(const char* title, Cell enable);
  /// Adds a line with one to three cells to the open group. `level` is the access level that the operator
  /// needs to change the fields. `unit` is the unit of measure, which stands behind the cells.
  void Line(const char* label, int level, std::initializer_list<Cell> cells, std::string_view unit = {});

 private:
  static constexpr int lineLimit = 20;       ///< the number of lines that have room on the page
  static constexpr double lineHeight = 0.5;  ///< in cells of the panel's grid

  /// Declares the title of the next group, with its field `enable` if there is one.
  void Title(const char* title, std::optional<Cell> enable);

  PageBuilder& page_;
  const std::optional<int> openGroup_;
  int group_ = 0, line_ = 0;  ///< the numbers of the next group and of the next line
};
