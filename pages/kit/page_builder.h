#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/controls/style.h"
#include "frameworklib/ui/window/wnd_api.h"
#include "model/codes/status_codes.h"
#include "pages/kit/control_ids.h"

class TWFpage;

/// Where a control stands and how large it is, in cells of the panel's grid. The place counts from the grid's
/// top left corner. A control with the width or height 0 is as large as its text or picture.
struct PagePlace {
  double x = 0, y = 0, width = 0, height = 0;
};
/// A place beside the control that was declared before. As `x` this is the right edge of that control, and as
/// `y` its lower edge. After a frame both lead to the frame's own top left corner.
inline constexpr double afterLast = -1;
/// Returns a number of pixels as a member of PagePlace takes it. The result contains a mark that tells pixels
/// from cells, so two results must not be added up. Add pixels inside the brackets, as in `Pixels(top + 5)`.
[[nodiscard]] constexpr double Pixels(int pixels) {
  return TWFwndApi::InPixels(pixels);
}
/// Returns the place that lies `pixels` pixels below the place `y`, as the member `y` of PagePlace takes it.
/// The argument `y` is in cells.
[[nodiscard]] double PixelsBelow(double y, int pixels);

/// What a control shows: a caption, a picture, or both. A PageFace does not copy the texts, so it must not
/// outlive them.
struct PageFace {
  constexpr PageFace(const char* caption) : caption(caption) {}
  PageFace(const std::string& caption) : caption(caption) {}
  constexpr PageFace(std::string_view caption, std::string_view icon = {}) : caption(caption), icon(icon) {}

  std::string_view caption, icon = {};
};
/// Returns the face of a control that shows only the picture with this name.
[[nodiscard]] constexpr PageFace Icon(std::string_view name) {
  return {"", name};
}

/// The colour of a control's lamp, to be added to the control's style. The lamp is lit while the control's
/// state is not 0.
enum PageLamp : std::uint32_t { lampGreen = 1, lampRed, lampYellow, lampBlue, lampGrey };

/// Declares the controls of a page, one control with each call. A plain `if` or `for` around the call makes a
/// control depend on a condition, or makes several that are alike:
///
///   page.Embed("MenuParms", ID_INKSUPPLYPARMS);
///   page.Label("Ink\ninlet", UI_CENTER, {1, y, 0.8, 0.55});
///   for (int c = 0; c < colours; ++c) {
///     page.Add(ID_INK1_INTERC_VALVE[c], "Vi", valve, {1.8 + 0.75 * c, y, 0.75, 0.55})
///         .ShowsStatus(ForInk(StatusCode::inkValveA, c));
///   }
///
/// Where two controls overlap, a touch goes to the control that was declared first, unless the other has the
/// style UI_LINKED. GUI thread.
class PageBuilder {
 public:
  /// A control that shows a status of the machine.
  struct Status {
    int id;
    StatusCode code;
  };

  /// The control that has just been declared.
  struct Added {
    /// Makes the control show this status of the machine, which OperatorPage::ShowStatus keeps up to date.
    void ShowsStatus(StatusCode code) const { statuses.push_back({id, code}); }

    int id;
    std::vector<Status>& statuses;
  };

  /// Adds the controls to `target`, and to `statuses` those that show a status of the machine.
  PageBuilder(TWFpage& target, std::vector<Status>& statuses) : target_(target), statuses_(statuses) {}

  /// Declares a control. The name by which layout files find the control gets the id at its end: "ID_HOME
  /// (26)".
  Added Add(ControlId id, PageFace face, std::uint32_t style, PagePlace place);
  /// Does the same as Add, but leaves the id out of the name by which layout files find the control:
  /// "ID_HOME". A page calls this for a control that layout files know by such a name.
  Added AddWithPlainName(ControlId id, PageFace face, std::uint32_t style, PagePlace place);
  /// Declares one control for each caption, side by side. Their ids follow each other from `first` on, and
  /// their names are numbered: "ID_BIDIR1", "ID_BIDIR1+1". `place` is that of the first control. Its width
  /// has to be in cells, because it is also the distance between two controls.
  void AddRow(ControlId first, const std::vector<std::string>& captions, std::uint32_t style,
              PagePlace place);
  /// Declares a text. The first text of a page gets the first id of the run ID_TEXT1, the next text the
  /// second id, and so on. The page must not give these ids to other controls.
  Added Label(PageFace text, std::uint32_t style, PagePlace place);
  /// Draws a frame with a title around the place. The frame has no id.
  void Frame(std::string_view title, PagePlace place, std::uint32_t style = 0);

  /// Adds the buttons of a menu, which is a page of its own, to this page. The button `selectedId` is shown
  /// selected.
  void Embed(std::string_view menu, int selectedId);
  /// Adds the controls of another page to this page, and leaves the selected button as it is.
  void Embed(std::string_view page);

 private:
  TWFpage& target_;
  std::vector<Status>& statuses_;
  int labels_ = 0;  ///< how many texts Label has declared
};
