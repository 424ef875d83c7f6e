#pragma once

#include <string>
#include <string_view>
#include <vector>

class TWFhttpresource;

/// What a monitor's page asks for twice a second: the new text of each cell, by the cell's id.
class TWFwebCells {
 public:
  /// `json`: fit to stand between the quotes of a JSON text.
  void Add(std::string_view id, std::string_view json);
  /// Adds the text of the cell whose id is "l" and `line`.
  void AddLine(int line, std::string_view json);
  /// The whole response.
  void Write(TWFhttpresource& page, std::string_view object, std::string_view array) const;

 private:
  std::vector<std::string> elements_;
};

/// Writes a row with a label and an empty cell, `width` pixels wide, whose id is "l" and `line`.
void UI_WriteMonitorRow(TWFhttpresource& page, std::string_view label, int width, int line);
