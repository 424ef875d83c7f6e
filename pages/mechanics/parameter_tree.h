#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string_view>

#include "pages/kit/operator_page.h"

/// Declares a tree of one level, line by line from the top: groups, and under the open one its parameters.
/// What has no room on the page is left out.
class ParameterTree {
 public:
  /// A parameter's field, or a button in its place.
  struct Cell {
    /// Without a prompt the keyboard has the line's label as its title.
    consteval Cell(const char* parameter, const char* prompt = nullptr)
        : id(ParmId(parameter)), caption(prompt) {}
    constexpr Cell(ControlId action, const char* caption, std::uint32_t lamp = 0)
        : id(action), caption(caption), buttonLamp(lamp) {}

    int id;
    const char* caption;
    std::optional<std::uint32_t> buttonLamp;  ///< none for a field
  };

  /// Groups count from 0, in the order in which they are declared.
  ParameterTree(PageBuilder& page, std::optional<int> openGroup) : page_(page), openGroup_(openGroup) {}

  /// A group that opens and closes. True when it is open: its lines are to follow.
  [[nodiscard]] bool Group(const char* title, std::optional<Cell> enable = std::nullopt);
  /// A group that is only its title and that field.
  void Option(const char* title, Cell enable);
  /// One to three cells. `level`: that the fields need.
  void Line(const char* label, int level, std::initializer_list<Cell> cells, std::string_view unit = {});

 private:
  static constexpr int lineLimit = 20;
  static constexpr double lineHeight = 0.5;

  void Title(const char* title, std::optional<Cell> enable);

  PageBuilder& page_;
  const std::optional<int> openGroup_;
  int group_ = 0, line_ = 0;
};
