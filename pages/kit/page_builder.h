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

/// In cells of the panel's grid, from its top left corner. A size of 0 is that of the text or picture.
struct PagePlace {
  double x = 0, y = 0, width = 0, height = 0;
};
/// As x: where the control before ends; as y: below it. After a frame: at the frame's own corner.
inline constexpr double afterLast = -1;
/// Any measure of a place in pixels. Add and subtract inside the brackets.
[[nodiscard]] constexpr double Pixels(int pixels) {
  return TWFwndApi::InPixels(pixels);
}
/// As y: so many pixels below the place `y`, which is in cells.
[[nodiscard]] double PixelsBelow(double y, int pixels);

/// What a control shows: a caption, a picture, or both. It only looks at the texts: do not keep it.
struct PageFace {
  constexpr PageFace(const char* caption) : caption(caption) {}
  PageFace(const std::string& caption) : caption(caption) {}
  constexpr PageFace(std::string_view caption, std::string_view icon = {}) : caption(caption), icon(icon) {}

  std::string_view caption, icon = {};
};
[[nodiscard]] constexpr PageFace Icon(std::string_view name) {
  return {"", name};
}

/// In a style: the colour of the control's lamp, which is lit while its state is not 0.
enum PageLamp : std::uint32_t { lampGreen = 1, lampRed, lampYellow, lampBlue, lampGrey };

/// Declares the controls of a page, one call for each; conditions and runs are plain `if` and `for`:
///
///   page.Embed("MenuParms", ID_INKSUPPLYPARMS);
///   page.Label("Ink\ninlet", UI_CENTER, {1, y, 0.8, 0.55});
///   for (int c = 0; c < colours; ++c) {
///     page.Add(ID_INK1_INTERC_VALVE[c], "Vi", valve, {1.8 + 0.75 * c, y, 0.75, 0.55})
///         .Shows(ForInk(StatusCode::inkValveA, c));
///   }
///
/// Where two controls overlap, the one that was declared first gets the touch. GUI thread.
class PageBuilder {
 public:
  struct Status {
    int id;
    StatusCode code;
  };

  /// The control that was just declared.
  struct Added {
    /// Its state is that status of the machine: see OperatorPage::ShowStatus.
    void Shows(StatusCode code) const { statuses.push_back({id, code}); }

    int id;
    std::vector<Status>& statuses;
  };

  /// The controls go to `target`, what they show of the machine to `statuses`.
  PageBuilder(TWFpage& target, std::vector<Status>& statuses) : target_(target), statuses_(statuses) {}

  /// The control's name ends in its id: "ID_HOME (26)".
  Added Add(ControlId id, PageFace face, std::uint32_t style, PagePlace place);
  /// The same with the plain name, as TWFpage::AddControlsCopy gives it.
  Added AddCopy(ControlId id, PageFace face, std::uint32_t style, PagePlace place);
  /// One control for each caption, side by side from `first` on, and numbered in their names: "ID_BIDIR1+2".
  /// The place is in cells.
  void AddRow(ControlId first, const std::vector<std::string>& captions, std::uint32_t style,
              PagePlace place);
  /// A text with the next free id of ID_TEXT1. A page takes these ids either so or by hand.
  Added Label(PageFace text, std::uint32_t style, PagePlace place);
  /// A frame with a title, drawn around the place. It has no id.
  void Frame(std::string_view title, PagePlace place, std::uint32_t style = 0);

  /// Puts a menu's buttons into the page, with one of them selected.
  void Embed(std::string_view menu, int selectedId);
  /// The same for a page that selects nothing.
  void Embed(std::string_view page);

 private:
  TWFpage& target_;
  std::vector<Status>& statuses_;
  int labels_ = 0;
};
