#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/drawing/dc.h"

/// The faces of a button, by look.
enum class TWFlook { disabled = 0, enabled = 1, enabled2 = 2, pressed = 3, highlight = 4 };

/// The pictures that the framework itself draws with. One set per skin; whoever draws takes the current set
/// with UI_Skin and may keep it while the skin changes.
struct TWFskin {
  static constexpr int ledColours = 6;

  TWFcolour accent = UI_RGB(0, 0, 255);  ///< of labels that are on: the colour of the picture "Accent"
  TWFimage background;
  TWFimage popupGround, popupFrame;
  TWFimage scrollContainer, scrollUp, scrollDown, scrollLeft, scrollRight, scrollHandleH, scrollHandle;
  TWFimage keyboardGround;
  std::array<std::array<TWFimage, 5>, 2> buttons;  ///< [normal, alternate][look]
  std::array<TWFimage, 2> buttonsOn;               ///< [disabled, enabled]
  using Mark = std::array<TWFimage, 2>;            ///< [for a light face, for a dark one]
  Mark markLock, markMenu, markClock;
  std::array<TWFimage, ledColours> barLeds, verticalLeds;     ///< colour 0: unlit
  std::array<std::array<TWFimage, 2>, ledColours> roundLeds;  ///< [colour][17 pixels, 13 pixels]
  std::array<std::array<TWFimage, 2>, 2> inputFields;         ///< [normal, alternate][disabled, enabled]
  std::array<std::array<TWFimage, 2>, 2> rects;               ///< [1, 2][empty, filled]
  std::array<std::array<TWFimage, 2>, 3> bevels;              ///< [1, 2, 3][empty, filled]
};

/// The current set; before the first load all its pictures are null, which draws nothing. Any thread.
[[nodiscard]] std::shared_ptr<const TWFskin> UI_Skin();

/// Chooses where pictures, fonts and layouts are looked for: "Skins/NAME", then "Skins/Default".
void UI_SelectSkin(std::string_view name);
[[nodiscard]] std::string UI_SkinFolder();
[[nodiscard]] std::string UI_DefaultSkinFolder();
/// The folders below which the skins' folders are looked for, in this order: the working folder, then the
/// framework's data.
[[nodiscard]] std::vector<std::string> UI_SkinRoots();

/// Loads the pictures, or the fonts, of the chosen skin. GUI thread.
void UI_LoadSkinImages();
void UI_LoadFonts();
