#pragma once

#include <string>
#include <string_view>
#include <vector>

class TWFhttpresource;

/// The new texts for the cells of a monitor's web page. The page asks for them twice a second, and finds each
/// cell by its id.
class TWFwebCells {
 public:
  /// Adds the text `json` for a cell. The text must be able to stand between the quotes of a JSON string.
  void Add(std::string_view id, std::string_view json);
  /// Adds the text for the cell that UI_WriteMonitorRow has made for this line.
  void AddLine(int line, std::string_view json);
  /// Writes the whole response: a JSON object with the name `object`, which holds an array with the name
  /// `array` and all texts in it.
  void Write(TWFhttpresource& page, std::string_view object, std::string_view array) const;

 private:
  std::vector<std::string> elements_;
};

/// Writes a table row with a label and an empty cell, `width` pixels wide. The cell's id is "l" with the
/// number of the line behind it.
void UI_WriteMonitorRow(TWFhttpresource& page, std::string_view label, int width, int line);
