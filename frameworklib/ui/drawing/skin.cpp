#include "frameworklib/ui/drawing/skin.h"

#include <QImage>
#include <cstddef>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"
#include "platform/threads/shared.h"

namespace {

constexpr const char* defaultSkin = "Default";

/// The name of the chosen skin, and the pictures that UI_Skin returns.
struct Skins {
  plat::Guarded<std::string> name{defaultSkin};
  plat::Guarded<std::shared_ptr<const TWFskin>> current{std::make_shared<const TWFskin>()};
};
Skins& TheSkins() {
  static Skins skins;
  return skins;
}

/// Loads a picture that the framework draws with. Such pictures lie in the folder "TWF" of a skin. They
/// need no cache, because the TWFskin keeps them.
TWFimage Picture(const std::string& name, bool optional = false) {
  return UI_LoadImage("TWF/" + name, {.cached = false, .optional = optional});
}

/// Loads the pictures whose names begin with `name` and go on with one of the `endings`.
template <std::size_t count>
void LoadEach(std::array<TWFimage, count>& pictures, const std::string& name,
              const std::array<const char*, count>& endings) {
  for (std::size_t i = 0; i < count; ++i) pictures[i] = Picture(name + endings[i]);
}

}  // namespace

std::shared_ptr<const TWFskin> UI_Skin() {
  return TheSkins().current.get();
}

void UI_SelectSkin(std::string_view name) {
  TheSkins().name.set(std::string(name.empty() ? defaultSkin : name));
  UI_ClearImageCache();
}

std::string UI_SkinFolder() {
  return SYS_JoinPath("Skins", TheSkins().name.get());
}

std::string UI_DefaultSkinFolder() {
  return SYS_JoinPath("Skins", defaultSkin);
}

std::vector<std::string> UI_SkinRoots() {
  std::vector<std::string> roots = {""};
  // On the panel computer, which WriteFilter_EmbeddedEdition recognises, the framework's data lie in the
  // program's own folder, which is the working folder. On any other computer they have a folder of their own.
  if (TheApp && !WriteFilter_EmbeddedEdition()) roots.push_back(TheApp->dataFolder);
  return roots;
}

void UI_LoadSkinImages() {
  auto skin = std::make_shared<TWFskin>();
  // A picture "BackGround" outside the folder "TWF" replaces the framework's background.
  skin->background = UI_LoadImage("BackGround", {.cached = false, .optional = true});
  if (!skin->background) skin->background = Picture("BackGround");
  skin->keyboardGround = Picture("Keyboard_ground", true);
  if (!skin->keyboardGround) skin->keyboardGround = skin->background;

  skin->popupGround = Picture("Popup_ground");
  skin->popupFrame = Picture("Popup_frame");
  skin->scrollContainer = Picture("Scrollbar_container");
  skin->scrollUp = Picture("Scrollbar_up");
  skin->scrollDown = Picture("Scrollbar_down");
  skin->scrollLeft = Picture("Scrollbar_left");
  skin->scrollRight = Picture("Scrollbar_right");
  skin->scrollHandleH = Picture("Scrollbar_handle_h");
  skin->scrollHandle = Picture("Scrollbar_handle");
  // The marks are small signs in the corners of buttons. Each mark is loaded as it is, and a second time as a
  // white shape for dark faces.
  constexpr std::array markColours = {"", "#00FFFFFF"};
  LoadEach(skin->markLock, "Button_lock", markColours);
  LoadEach(skin->markMenu, "Button_menu", markColours);
  LoadEach(skin->markClock, "Button_clock", markColours);
  skin->buttonsOn = {Picture("Button_on_disabled", true), Picture("Button_on", true)};
  if (const TWFimage accent = Picture("Accent", true)) {
    const QRgb colour = accent->pixel(0, 0);
    skin->accent = UI_RGB(qRed(colour), qGreen(colour), qBlue(colour));
  }

  for (std::size_t i = 0; i < 2; ++i) {
    const std::string number = std::to_string(i + 1);
    // One picture for each TWFlook. The second and third look share a picture.
    LoadEach<5>(skin->buttons[i], "Button" + number,
                {"_disabled", "_enabled", "_enabled", "_pressed", "_hilight"});
    LoadEach<2>(skin->inputFields[i], "InputField" + number, {"_disabled", "_enabled"});
    LoadEach<2>(skin->rects[i], "Rect" + number, {"_empty", "_filled"});
  }
  for (std::size_t i = 0; i < 3; ++i) {
    LoadEach<2>(skin->bevels[i], "Bevel" + std::to_string(i + 1), {"_empty", "_filled"});
  }

  // The lamps of one kind are the same picture in six colours: unlit, green, red, yellow, blue and grey. The
  // unlit lamp is dark and partly transparent, and the grey lamp is bright, so that nobody takes one for the
  // other. The last colour below is white, but UI_LoadImage makes a light grey of it.
  constexpr std::array<const char*, TWFskin::ledColours> barColours = {"#90606060", "#FF00FF00", "#FFFF0000",
                                                                       "#FFFFFF00", "#FF0000FF", "#FFFFFFFF"};
  LoadEach(skin->barLeds, "Button_led", barColours);
  LoadEach(skin->verticalLeds, "Button_vled", barColours);
  constexpr std::array<const char*, TWFskin::ledColours> roundColours = {
      "#A0505050", "#FF00EE00", "#FFFF0000", "#FFFFFF00", "#FF0000FF", "#FFFFFFFF"};
  for (std::size_t i = 0; i < roundColours.size(); ++i) {
    skin->roundLeds[i] = {Picture(std::string("Led_Round[17,17]") + roundColours[i]),
                          Picture(std::string("Led_Round[13,13]") + roundColours[i])};
  }

  TheSkins().current.set(std::move(skin));
}
