#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "pages/kit/operator_page.h"

/// Rows of text on striped lines, with the scroll bar ID_SCROLL. The page calls Declare and Draw in its own,
/// and Show whenever the rows have changed and on the command ID_SCROLL. Only the rows in sight are asked
/// for, so a list may be of any length. GUI thread.
class ScrollingList {
 public:
  struct Layout {
    int lines;                  ///< so many rows are in sight
    ControlRun ids = ID_LIST1;  ///< of the lines
    std::uint32_t style;
    double x, width;      ///< of the lines, in cells
    int top, lineHeight;  ///< pixels; the header ID_LIST0, if the page declares one, belongs on line -1
    PagePlace scrollBar;
    TWFrect ground;  ///< the sunken field behind it all
  };

  enum class Shade { even, odd, title };
  struct Row {
    std::string text = {};  ///< '|' parts its columns
    std::vector<TWFwidget::Column> columns = {};
    std::optional<Shade> shade = {};  ///< none: that of its line
  };

  ScrollingList(OperatorPage& page, const Layout& layout) : page_(page), layout_(layout) {}

  void Declare(PageBuilder& builder) const;
  /// The page's background, and the list's ground on it.
  void Draw(TWFwndApi& window) const;
  /// `rowAt` is told which row is wanted, and on which line it will stand. Lines without a row are emptied.
  void Show(int rowCount, const std::function<Row(int row, int line)>& rowAt) const;

  // For the header, and for controls that the page puts beside the lines.
  [[nodiscard]] PagePlace PlaceOnLine(int line, double x, double width) const;
  [[nodiscard]] static Shade Stripe(int number) { return number % 2 == 0 ? Shade::even : Shade::odd; }
  static void SetShade(TWFwidget& widget, Shade shade);
  void ShowHeader(const Row& header) const;

 private:
  OperatorPage& page_;
  const Layout layout_;
};
