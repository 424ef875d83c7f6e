#include "frameworklib/data/skin/pictures.h"

#include <algorithm>

#include "frameworklib/data/skin/frames.h"
#include "frameworklib/data/skin/scenes.h"
#include "frameworklib/data/skin/shapes.h"

namespace {

using enum ButtonState;

// The functions below are templates, so that each row of the table `pictures` can name one of them together
// with its arguments.

/// A text that can be the argument of a template.
template <std::size_t size>
struct Text {
  constexpr Text(const char (&text)[size]) { std::copy_n(text, size, characters); }
  [[nodiscard]] constexpr std::string_view view() const { return {characters, size - 1}; }
  char characters[size];
};

/// Draws a symbol of the icon font that fills the picture, except for a narrow margin.
template <Text name>
void Symbol(Canvas& canvas) {
  const double inset = canvas.area.height() > 40 ? 3 : 1;
  DrawSymbol(canvas, name.view(), canvas.area.adjusted(inset, inset, -inset, -inset), canvas.colours.ink);
}

/// Draws a symbol that the icon font lacks. `shape` is a function of shapes.h, and `arguments` are its
/// arguments.
template <auto shape, auto... arguments>
void Shape(Canvas& canvas) {
  DrawShape(canvas, shape(arguments...), canvas.colours.ink);
}

/// Draws a small triangle, for scroll bars and lists that can be opened.
template <Direction direction>
void Pointer(Canvas& canvas) {
  DrawShape(canvas, Triangle(canvas.area.center(), canvas.area.width() - 2, direction), canvas.colours.ink);
}

/// Draws a bold arrow, for buttons that move something.
template <Direction direction>
void Move(Canvas& canvas) {
  DrawShape(canvas, BoldArrow(canvas.area.center(), canvas.area.width() - 2, direction), canvas.colours.ink);
}

/// Draws a plus or a minus.
template <bool plus>
void Change(Canvas& canvas) {
  DrawShape(canvas, PlusOrMinus(plus, canvas.area.adjusted(3, 3, -3, -3)), canvas.colours.ink);
}

template <Qt::Orientation lines>
void ScrollGrip(Canvas& canvas) {
  DrawShape(canvas, Grip(canvas.area, lines), canvas.colours.line);
}

template <QRgb Palette::*face, ButtonState state>
void Button(Canvas& canvas) {
  DrawButton(canvas, canvas.colours.*face, state);
}

template <Text name>
void Model(Canvas& canvas) {
  DrawModel(canvas, name.view());
}

/// Covers the picture evenly with a colour that lets the page below it shine through.
template <QRgb colour>
void Veil(Canvas& canvas) {
  canvas.painter.fillRect(canvas.area, QColor::fromRgba(colour));
}

/// Covers the picture evenly with a colour of the skin.
template <QRgb Palette::*colour>
void Plain(Canvas& canvas) {
  canvas.painter.fillRect(canvas.area, QColor::fromRgba(canvas.colours.*colour));
}

/// Returns the ground of the second kind of input fields, which controls with the style UI_ALTERNATE_SKIN
/// have.
QRgb SecondField(const Canvas& canvas) {
  return Mix(canvas.colours.field, canvas.colours.accent, 0.08);
}

void SpeedLimit(Canvas& canvas) {
  // The sign takes the upper 60 pixels, because the program writes the speed limit below it.
  canvas.area.setHeight(60);
  // Shape returns the symbol with its middle at 0, 0, but DrawWarning wants the upper left corner there.
  DrawWarning(canvas, canvas.symbols.Shape("speedometer", {60, 60}).translated(30, 30));
}

/// Draws the sign for discharging the media: a flash above the symbol for electrical earth.
void Discharge(Canvas& canvas) {
  DrawShape(canvas, Earth(), canvas.colours.ink);
  DrawSymbol(canvas, "flash", {5, 0, 18, 18}, canvas.colours.ink);
}

/// Marks those pictures of the table that the program stretches to any size, which are the frames.
constexpr bool stretched = true;

constexpr Picture pictures[] = {
    // Grounds. The veils lie between the page and a box or list that is open over the page.
    {"TWF/BackGround", 800, 600, DrawGround},
    {"TWF/Keyboard_ground", 800, 600, DrawKeyboardGround},
    {"TWF/Error_ground", 800, 600, Veil<0x90300808>},
    {"TWF/Info_ground", 800, 600, Veil<0x80101A24>},
    {"TWF/Confirm_ground", 800, 600, Veil<0x80101A24>},
    {"TWF/Popup_ground", 800, 600, Veil<0x50101A24>},
    {"BackGround-Standby", 800, 600, DrawStandby},
    {"Tab_Separator", 800, 118, DrawTab},

    // Frames
    {"TWF/Button1_disabled", 40, 59, Button<&Palette::face, disabled>, stretched},
    {"TWF/Button1_enabled", 40, 59, Button<&Palette::face, enabled>, stretched},
    {"TWF/Button1_pressed", 40, 59, Button<&Palette::face, pressed>, stretched},
    {"TWF/Button1_hilight", 40, 59, Button<&Palette::face, highlight>, stretched},
    {"TWF/Button2_disabled", 40, 59, Button<&Palette::unitFace, disabled>, stretched},
    {"TWF/Button2_enabled", 40, 59, Button<&Palette::unitFace, enabled>, stretched},
    {"TWF/Button2_pressed", 40, 59, Button<&Palette::unitFace, pressed>, stretched},
    {"TWF/Button2_hilight", 40, 59, Button<&Palette::unitFace, highlight>, stretched},
    {"TWF/Button_on", 40, 59, Button<&Palette::face, on>, stretched},
    {"TWF/Button_on_disabled", 40, 59, Button<&Palette::face, onDisabled>, stretched},
    {"TWF/InputField1_disabled", 40, 28, [](Canvas& c) { DrawField(c, c.colours.field, false); }, stretched},
    {"TWF/InputField1_enabled", 40, 28, [](Canvas& c) { DrawField(c, c.colours.field, true); }, stretched},
    {"TWF/InputField2_disabled", 40, 28, [](Canvas& c) { DrawField(c, SecondField(c), false); }, stretched},
    {"TWF/InputField2_enabled", 40, 28, [](Canvas& c) { DrawField(c, SecondField(c), true); }, stretched},
    {"TWF/Rect1_empty", 60, 60, [](Canvas& c) { DrawGroupFrame(c, 1, transparent); }, stretched},
    {"TWF/Rect1_filled", 60, 60, [](Canvas& c) { DrawGroupFrame(c, 1, 0x60FFFFFF); }, stretched},
    {"TWF/Rect2_empty", 60, 60, [](Canvas& c) { DrawGroupFrame(c, 2, transparent); }, stretched},
    {"TWF/Rect2_filled", 60, 60, [](Canvas& c) { DrawGroupFrame(c, 2, 0x60FFFFFF); }, stretched},
    {"TWF/Bevel1_empty", 60, 60, [](Canvas& c) { DrawSunkenPanel(c, transparent); }, stretched},
    {"TWF/Bevel1_filled", 60, 60, [](Canvas& c) { DrawSunkenPanel(c, c.colours.field); }, stretched},
    {"TWF/Bevel2_empty", 60, 60, [](Canvas& c) { DrawSunkenPanel(c, transparent); }, stretched},
    {"TWF/Bevel2_filled", 60, 60, [](Canvas& c) { DrawSunkenPanel(c, c.colours.panel); }, stretched},
    {"TWF/Bevel3_empty", 60, 60, [](Canvas& c) { DrawSunkenPanel(c, transparent); }, stretched},
    {"TWF/Bevel3_filled", 60, 60, [](Canvas& c) { DrawSunkenPanel(c, c.colours.face); }, stretched},
    {"TWF/Popup_frame", 40, 40, DrawWindow, stretched},
    {"TWF/Floating_ground", 60, 60, DrawWindow, stretched},
    {"TWF/Scrollbar_container", 40, 40, DrawScrollTrough, stretched},

    // Message boxes
    {"TWF/Error_frame", 750, 400, [](Canvas& c) { DrawMessageBox(c, "alert-octagon", danger); }},
    {"TWF/Info_frame", 750, 400, [](Canvas& c) { DrawMessageBox(c, "information", c.colours.accent); }},
    {"TWF/Confirm_frame", 750, 400, [](Canvas& c) { DrawMessageBox(c, "help", c.colours.line); }},

    // Parts of controls
    {"TWF/Accent", 16, 16, Plain<&Palette::accent>},
    {"TWF/Popup_separator", 40, 2, Plain<&Palette::line>},
    {"TWF/Scrollbar_up", 18, 18, Pointer<Direction::up>},
    {"TWF/Scrollbar_down", 18, 18, Pointer<Direction::down>},
    {"TWF/Scrollbar_left", 18, 18, Pointer<Direction::left>},
    {"TWF/Scrollbar_right", 18, 18, Pointer<Direction::right>},
    {"TWF/Scrollbar_handle", 18, 12, ScrollGrip<Qt::Horizontal>},
    {"TWF/Scrollbar_handle_h", 12, 18, ScrollGrip<Qt::Vertical>},
    {"TWF/Button_lock", 14, 16, Symbol<"lock">},
    {"TWF/Button_menu", 14, 10, Pointer<Direction::down>},
    {"TWF/Button_clock", 14, 14, Shape<ClockMark>},
    {"TWF/Keyboard_bks", 44, 28, Symbol<"backspace">},
    {"TWF/Keyboard_enter", 44, 32, Symbol<"keyboard-return">},
    {"TWF/Icon_CloseWnd", 40, 40, Symbol<"close-circle">},
    {"TWF/Icon_OK", 40, 40, Symbol<"check">},
    {"Tree_Open", 18, 18, Pointer<Direction::down>},
    {"Tree_Closed", 18, 18, Pointer<Direction::right>},
    {"Tab_Close", 44, 28, Symbol<"close">},

    // Pictures that the program recolours. The round lamp has two names. The program draws its round lamps
    // with the first picture. A page could name the second one as the icon of a control, but none
    // does.
    {"TWF/Led_Round", 68, 68, DrawRoundLamp},
    {"Led_Round", 68, 68, DrawRoundLamp},
    {"TWF/Button_led", 28, 14, DrawBarLamp},
    {"TWF/Button_vled", 13, 26, DrawBarLamp},
    {"Icon_InkDrop", 60, 84, DrawInkDrop},

    // Start-up page: "RaraVodere" is its ground, and the picture of a model lies on it. By these names
    // model/machine_model.h says which picture belongs to which model.
    {"RaraVodere", 800, 600, DrawNight},
    {"RaraVodere-VX3", 310, 210, Model<"VX3">},
    {"RaraVodere-VX3e", 310, 210, Model<"VX3e">},
    {"RaraVodere-VX4", 310, 210, Model<"VX4">},
    {"RaraVodere-VX4x", 310, 210, Model<"VX4x">},
    {"RaraVodere-VX4'16", 310, 210, Model<"VX4'16">},
    {"RaraVodere-VX4e'17", 310, 210, Model<"VX4e'17">},
    {"RaraVodere-VX5e", 310, 210, Model<"VX5e">},
    {"RaraVodere-ZO6", 310, 210, Model<"ZO6">},
    {"RaraVodere-ZO6e", 310, 210, Model<"ZO6e">},
    {"RaraVodere-ZE7", 310, 210, Model<"ZE7">},
    {"RaraVodere-VXK", 310, 210, Model<"VXK">},
    {"RaraVodere-VXK3", 310, 210, Model<"VXKevo">},
    {"RaraVodere-VXK4", 310, 210, Model<"VXK'20">},
    {"RaraVodere-VXKCV", 310, 210, Model<"Corvina">},
    {"Emergency", 240, 240, DrawEmergencyStop},
    {"Halt", 240, 240, [](Canvas& c) { DrawSign(c, "octagon", "pause"); }},
    {"SafetyBusBroken", 240, 240, [](Canvas& c) { DrawSign(c, "shield", "link-variant-off"); }},
    {"Initialize", 200, 160, [](Canvas& c) { DrawLargeButton(c, "power"); }},
    {"Maintenance", 160, 120, [](Canvas& c) { DrawLargeButton(c, "wrench"); }},

    // Movement
    {"Arrow_up", 32, 32, Move<Direction::up>},
    {"Arrow_down", 32, 32, Move<Direction::down>},
    {"Arrow_left", 32, 32, Move<Direction::left>},
    {"Arrow_right", 32, 32, Move<Direction::right>},
    {"Arrow_up_small", 20, 20, Move<Direction::up>},
    {"Arrow_down_small", 20, 20, Move<Direction::down>},
    {"Icon_Home", 32, 32, Symbol<"home">},
    {"Icon_more", 32, 32, Change<true>},
    {"Icon_less", 32, 32, Change<false>},
    {"Icon_Heads_up", 32, 32, Shape<HeadsUp>},
    {"Icon_Heads_down", 32, 32, Shape<HeadsDown>},
    {"Icon_MediaFeed_Less", 51, 30, Shape<Feed, false>},
    {"Icon_MediaFeed_More", 51, 30, Shape<Feed, true>},

    // Menus and commands
    {"Icon_Play", 44, 44, Symbol<"play">},
    {"Icon_Pause", 44, 44, Symbol<"pause">},
    {"Icon_Abort", 44, 44, Symbol<"stop">},
    {"Icon_Poweroff", 44, 44, Symbol<"power">},
    {"Icon_Info", 44, 44, Symbol<"information">},
    {"Icon_Settings", 44, 44, Symbol<"settings">},
    {"Icon_Maint", 44, 44, Symbol<"wrench">},
    {"Icon_Back", 44, 44, Symbol<"reply">},
    {"Icon_Key", 44, 44, Symbol<"account-key">},
    {"Icon_Parameters", 44, 44, Symbol<"tune">},
    {"Icon_Media", 44, 44, Shape<FabricRoll>},
    {"Icon_Cleaning", 44, 44, Shape<HeadCleaning>},
    {"Icon_BeltBack", 44, 44, Shape<BeltBack>},
    {"Icon_Inkset", 44, 44, Shape<Inks>},
    {"Icon_Add", 24, 24, Change<true>},
    {"Icon_Trash", 24, 24, Symbol<"delete">},

    // State of the machine
    {"Icon_Temperature", 36, 36, Symbol<"thermometer">},
    {"Icon_Humidity", 36, 36, Symbol<"water-percent">},
    {"Icon_Speed", 84, 84, SpeedLimit},
    {"Icon_FabricEnd", 84, 84, [](Canvas& c) { DrawWarning(c, FabricEnd()); }},
    {"Icon_FabricDrop", 84, 84, [](Canvas& c) { DrawWarning(c, FabricFold()); }},
    {"Icon_LowInk", 40, 35, [](Canvas& c) { DrawShape(c, LowInk(), danger); }},

    // Units of the machine
    {"Icon_Roll_Loop", 28, 28, Symbol<"autorenew">},
    {"Icon_Roll_Stop", 28, 28, Shape<RollStop>},
    {"Icon_Roll_Auto", 28, 28, Shape<RollRun>},
    {"Icon_Roll_Pendulum", 28, 28, [](Canvas& c) { DrawShape(c, RollSwing(), c.colours.line); }},
    {"Icon_Warm", 28, 28, Symbol<"fire">},
    {"Icon_Cold", 28, 28, Shape<Snowflake>},
    {"Icon_Discharge", 28, 28, Discharge},
    {"Icon_Options", 28, 28, Symbol<"playlist-check">},
    {"Icon_No_Grip", 40, 28, Shape<WidenerOpen>},
    {"icon_selvedge5", 36, 22, Shape<FabricEdges>},
    {"Icon_Dryer", 30, 30, Symbol<"radiator">},
    {"Icon_Warning", 36, 36, [](Canvas& c) { DrawSymbol(c, "alert", c.area, danger); }},
};

}  // namespace

std::span<const Picture> Pictures() {
  return pictures;
}

const Picture& WebLogo() {
  static constexpr Picture logo{"TW-Logo", 200, 60, DrawLogo};
  return logo;
}

const Picture& WebIcon() {
  static constexpr Picture icon{"favicon", 32, 32, Symbol<"printer">};
  return icon;
}

QImage Draw(const Picture& picture, const Palette& colours, const Symbols& symbols) {
  QImage image(picture.width, picture.height, QImage::Format_ARGB32_Premultiplied);
  image.fill(Qt::transparent);
  QPainter painter(&image);
  painter.setRenderHint(QPainter::Antialiasing);
  Canvas canvas{painter, image.rect(), colours, symbols};
  picture.draw(canvas);
  return image;
}
