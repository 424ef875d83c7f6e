#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/drawing/dc.h"

/// The looks of a button's face. The numbers are places in TWFskin::buttons. While a button's long
/// command runs, its face flashes between `pressed` and `highlight`. No control takes the look `enabled2`,
/// which shows the same picture as `enabled`.
enum class TWFlook { disabled = 0, enabled = 1, enabled2 = 2, pressed = 3, highlight = 4 };

/// The pictures of a skin that the framework itself draws with. UI_Skin returns the current ones. Whoever
/// draws may keep them while the operator changes the skin.
struct TWFskin {
  static constexpr int ledColours = 6;

  /// The colour of captions and icons on a light ground while their control is on. It is taken from the
  /// picture "Accent", if there is one.
  TWFcolour accent = UI_RGB(0, 0, 255);
  TWFimage background;
  /// What covers the page behind a list of choices, and the frame around such a list.
  TWFimage popupGround, popupFrame;
  /// The parts of scroll bars: the ground, the arrows at the ends, and the signs on the handles of horizontal
  /// and of vertical scroll bars.
  TWFimage scrollContainer, scrollUp, scrollDown, scrollLeft, scrollRight, scrollHandleH, scrollHandle;
  TWFimage keyboardGround;  ///< what lies behind the keys of the keyboard
  /// The faces of buttons: [usual, second set][TWFlook].
  std::array<std::array<TWFimage, 5>, 2> buttons;
  /// The faces of buttons that are on: [disabled, enabled].
  std::array<TWFimage, 2> buttonsOn;
  /// A small sign in the corner of a button: [for a light face, for a dark face].
  using Mark = std::array<TWFimage, 2>;
  /// The signs of buttons that need a higher access level, that open a list, and that have to be held.
  Mark markLock, markMenu, markClock;
  /// The horizontal and the vertical lamps in buttons, by colour: unlit, green, red, yellow, blue, grey.
  std::array<TWFimage, ledColours> barLeds, verticalLeds;
  /// The round lamps: [colour][17 pixels, 13 pixels].
  std::array<std::array<TWFimage, 2>, ledColours> roundLeds;
  /// The frames of input fields: [usual, second set][disabled, enabled].
  std::array<std::array<TWFimage, 2>, 2> inputFields;
  /// The frames around groups of controls: [usual, second][empty, filled].
  std::array<std::array<TWFimage, 2>, 2> rects;
  /// The sunken areas that TWFdc::DrawSkinImage draws: [bevel][empty, filled].
  std::array<std::array<TWFimage, 2>, 3> bevels;
};

/// Returns the pictures of the current skin. Until the first skin is loaded all of them are null, which draws
/// nothing. Any thread.
[[nodiscard]] std::shared_ptr<const TWFskin> UI_Skin();

/// Chooses the skin with that name, or "Default" for an empty name, and forgets the cached pictures. From now
/// on pictures, fonts and layouts are looked for in the folder "Skins/NAME", and missing pictures also in
/// "Skins/Default". What is loaded already stays until UI_LoadSkinImages and UI_LoadFonts are called.
void UI_SelectSkin(std::string_view name);
/// Return the folders of the chosen skin and of the default skin. Both paths are relative to the folders that
/// UI_SkinRoots returns.
[[nodiscard]] std::string UI_SkinFolder();
[[nodiscard]] std::string UI_DefaultSkinFolder();
/// Returns the folders in which the skins' folders are looked for, in this order: the working folder, which
/// is the empty path, and then the framework's data folder. On the panel computer all skins lie in the
/// working folder.
[[nodiscard]] std::vector<std::string> UI_SkinRoots();

/// Loads the pictures of the chosen skin, which UI_Skin returns from then on. GUI thread.
void UI_LoadSkinImages();
/// Loads the fonts that the chosen skin names for the texts of controls. UI_StyleFont returns these fonts
/// from then on. GUI thread.
void UI_LoadFonts();
