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
  /// Of the cell "l" and that number.
  void AddLine(int line, std::string_view json);
  /// The whole response.
  void Write(TWFhttpresource& page, std::string_view object, std::string_view array) const;

 private:
  std::vector<std::string> elements_;
};

/// A label beside the empty cell "l" and that number, which is `width` pixels wide.
void UI_WriteMonitorRow(TWFhttpresource& page, std::string_view label, int width, int line);
