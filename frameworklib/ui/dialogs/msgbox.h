#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/window/modal.h"

/// A message, question or error over the blurred screen, with up to eight buttons. Its answer is the index of
/// the pressed button. GUI thread.
class TWFmsgbox : public TWFmodal {
 public:
  static constexpr int firstButton = 10000;  ///< the id of the first button; those of the others follow

  enum class Kind { confirm, error, info };
  /// All texts but `detail` are translated.
  struct Content {
    std::string_view text = {};
    std::string_view detail = {};  ///< one line below the text
    std::vector<std::string> buttons = {};
    std::vector<std::string> icons = {};  ///< of the buttons; may be empty
    TWFimage picture = {};                ///< laid over the middle, moved by dx, dy
    int dx = 0, dy = 0;
  };

  TWFmsgbox(Kind kind, const Content& content);

  /// Closes the box. The command is the id of a button, or an answer from outside.
  void OnCommand(const TWFcommand& command) override;

 private:
  /// What the box is laid out in: the panel, or the middle of a large one.
  struct Area {
    int left, top, width, height;
    int cellWidth, cellHeight;
  };
  [[nodiscard]] static Area LayoutArea();

  void DrawMessage(const std::string& text, std::uint32_t font, int x, int y, int height);
  void CreateButtons(const Area& area, const Content& content);
};
