#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/window/modal.h"

/// A box with a message, a question or an error over the blurred screen. It has up to eight buttons, and its
/// result is the index of the pressed button. GUI thread.
class TWFmsgbox : public TWFmodal {
 public:
  static constexpr int firstButton = 10000;  ///< the id of the first button; the ids of the others follow

  enum class Kind { confirm, error, info };
  /// What the box shows. All texts but `detail` are translated.
  struct Content {
    std::string_view text = {};
    std::string_view detail = {};  ///< a line below the text, such as the number of an error
    std::vector<std::string> buttons = {};
    std::vector<std::string> icons = {};  ///< a picture's name for each button; may be empty
    TWFimage picture = {};                ///< drawn over the middle of the box; null for none
    int dx = 0, dy = 0;                   ///< move the picture away from the middle, in pixels
  };

  TWFmsgbox(Kind kind, const Content& content);

  /// Closes the box. For the command of a button, the result of the box is the button's index. Other threads
  /// can post any other command to the box, and then the result is the id of that command.
  void OnCommand(const TWFcommand& command) override;

 private:
  /// The part of the panel in which the box is laid out. It is the whole panel, or the middle of a large one.
  /// In pixels.
  struct Area {
    int left, top, width, height;
    int cellWidth, cellHeight;
  };
  /// Returns the part of the panel in which a box is laid out, and the size of the cells there.
  [[nodiscard]] static Area LayoutArea();

  /// Draws the translated message into the background. `font` is the largest font that may be used, and the
  /// message gets the given height at most.
  void DrawMessage(const std::string& text, std::uint32_t font, int x, int y, int height);
  /// Creates the buttons from the right to the left. Buttons that find no place on the screen go into a row
  /// below.
  void CreateButtons(const Area& area, const Content& content);
};
