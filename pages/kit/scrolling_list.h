#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "pages/kit/operator_page.h"

/// A list of texts on striped lines, with the scroll bar ID_SCROLL beside them. The page that has the list
/// calls the list's Declare in its own Declare, and the list's Draw in its own Draw. It calls Show whenever
/// the rows have changed, and when the scroll bar gives the command ID_SCROLL. Show asks the page only for
/// the visible rows, so a list may be of any length. GUI thread.
class ScrollingList {
 public:
  struct Layout {
    int lines;                  ///< the number of visible rows
    ControlRun ids = ID_LIST1;  ///< the controls that show the lines
    std::uint32_t style;        ///< the style of these controls
    double x, width;            ///< the left edge and the width of the lines, in cells of the panel's grid
    /// The upper edge of the first line and the height of each line, in pixels. A page can declare the
    /// control ID_LIST0 as a header of the list. The header belongs on the line -1.
    int top, lineHeight;
    PagePlace scrollBar;
    TWFrect ground;  ///< the framed field behind the lines, in pixels
  };

  /// The colour behind a line. In a list the lines `even` and `odd` take turns.
  enum class Shade { even, odd, title };
  /// What a line of the list shows.
  struct Row {
    std::string text = {};                        ///< '|' separates the columns
    std::vector<TWFwidget::Column> columns = {};  ///< their widths and alignments; empty for a single text
    std::optional<Shade> shade = {};              ///< empty: the shade of the line on which the row stands
  };

  ScrollingList(OperatorPage& page, const Layout& layout) : page_(page), layout_(layout) {}

  /// Declares the controls of the lines and the scroll bar.
  void Declare(PageBuilder& builder) const;
  /// Draws the page's background, and on it the field behind the lines.
  void Draw(TWFwndApi& window) const;
  /// Brings the visible lines up to date for a list of `rowCount` rows. `rowAt` returns the row with the
  /// number `row`, and is also told on which line that row will stand. Both count from 0. Lines without a row
  /// are emptied.
  void Show(int rowCount, const std::function<Row(int row, int line)>& rowAt) const;

  // The next four functions are also for the list's header, and for controls that the page puts beside the
  // lines.
  /// Returns the place of a control on a line. `x` and `width` are in cells of the panel's grid.
  [[nodiscard]] PagePlace PlaceOnLine(int line, double x, double width) const;
  /// Returns the shade of the line or row with this number.
  [[nodiscard]] static Shade Stripe(int number) { return number % 2 == 0 ? Shade::even : Shade::odd; }
  /// Fills the ground behind the control with the colour of this shade.
  static void SetShade(TWFwidget& widget, Shade shade);
  /// Shows the header in the control ID_LIST0, which the page has to declare itself.
  void ShowHeader(const Row& header) const;

 private:
  OperatorPage& page_;
  const Layout layout_;
};
