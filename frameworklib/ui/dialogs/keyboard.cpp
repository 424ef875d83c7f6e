#include "frameworklib/ui/dialogs/keyboard.h"

#include <fmt/format.h>

#include <QKeyEvent>
#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/controls/style.h"
#include "frameworklib/ui/drawing/fit_text.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/panel/panel.h"
#include "platform/text.h"

namespace {

// The ids of the keys' widgets. A pressed key gives the command with its own id. The id of a character's key
// is the code of the character plus `characters`.
constexpr int prompt = 4999;  ///< the label above the value
constexpr int enter = 10000;
constexpr int escape = 10001;
constexpr int setDefault = 10002;
constexpr int backspace = 10003;
constexpr int clear = 10005;
constexpr int capsLock = 10006;
constexpr int leftShift = 10007;
constexpr int rightShift = 10008;
constexpr int characters = 10009;

/// A part of a row of keys. It is either one key for each character of `lower`, or a single key with an id of
/// its own.
struct Keys {
  std::string_view lower;       ///< the characters; the caption when this is a single key
  std::string_view upper = {};  ///< the characters of the upper layer, in the same places; may be empty
  int id = 0;                   ///< the id of a single key; 0 when there is a key for each character
  std::string_view icon = {};
  std::uint32_t style = UI_FONT_BIG;
  double width = 1;  ///< in keys
  int height = 1;    ///< in rows
};
struct KeyRow {
  Keys keys[4];
  double indent = 0;  ///< the free space before the first key, in keys
};

// These two return `keys` with another width or height.
constexpr Keys Wide(double width, Keys keys) {
  keys.width = width;
  return keys;
}
constexpr Keys High(int height, Keys keys) {
  keys.height = height;
  return keys;
}

constexpr std::uint32_t greenLamp = 1;  ///< the style bit that gives a key a green lamp
constexpr Keys escKey{.lower = "Esc", .id = escape};
constexpr Keys defKey{.lower = "Def", .id = setDefault};
constexpr Keys clearKey{.lower = "AC", .id = clear};
constexpr Keys eraseKey{.lower = "", .id = backspace, .icon = "TWF/Keyboard_bks"};
constexpr Keys enterKey{.lower = "", .id = enter, .icon = "TWF/Keyboard_enter"};
constexpr Keys capsKey{.lower = "Caps lock", .id = capsLock, .style = UI_FONT_SMALL | greenLamp};
constexpr Keys leftShiftKey{.lower = "Shift", .id = leftShift, .style = UI_FONT_SMALL};
constexpr Keys rightShiftKey{.lower = "Shift", .id = rightShift, .style = UI_FONT_SMALL};

// clang-format off
constexpr std::array numberKeys = {
    KeyRow{{escKey, defKey, clearKey, eraseKey}},
    KeyRow{{{"123-"}}},
    KeyRow{{{"456+"}}},
    KeyRow{{{"789"},          High(2, enterKey)}},
    KeyRow{{Wide(2, {"0"}), {"."}}},
};

constexpr std::array textKeys = {
    KeyRow{{Wide(1.5, escKey),     {"1234567890/"},                 Wide(1.5, eraseKey)}},
    KeyRow{{                {"()qwertyuiop+*", "[]QWERTYUIOP=%"}                      }},
    KeyRow{{Wide(1.5, capsKey),    {"!asdfghjkl#", "?ASDFGHJKL@"},  Wide(1.5, enterKey)}},
    KeyRow{{Wide(2, leftShiftKey), {"'zxcvbnm.-", "'ZXCVBNM:_"},    Wide(2, rightShiftKey)}},
    KeyRow{{                             Wide(7, {" "})                               }, 3.5},
};
// clang-format on

/// The layer of the keyboard in which a key is shown.
enum class Layer { both, lower, upper };

/// A single key of the keyboard. Its place is counted in keys from the top left corner.
struct Key {
  const Keys* look;
  std::string_view caption;
  int id;
  Layer layer;
  double x;
  int row;
};

/// Returns all keys of the keypad for numbers, or of the keyboard for texts. A place whose character differs
/// between the lower and the upper layer has two keys, of which one is shown at a time.
std::vector<Key> AllKeys(bool isNumber) {
  std::vector<Key> all;
  int row = 0;
  for (const KeyRow& keyRow : isNumber ? std::span<const KeyRow>(numberKeys) : textKeys) {
    double x = keyRow.indent;
    for (const Keys& keys : keyRow.keys) {
      // `keys` is a part of the row. A part with an id is a single key. Any other part has a key for each of
      // its characters. The id of such a key is the code of its character plus `characters`.
      if (keys.id != 0) {
        all.push_back({&keys, keys.lower, keys.id, Layer::both, x, row});
        x += keys.width;
        continue;
      }
      for (std::size_t i = 0; i < keys.lower.size(); ++i, x += keys.width) {
        const auto add = [&](std::string_view layer, Layer which) {
          all.push_back({&keys, layer.substr(i, 1), characters + layer[i], which, x, row});
        };
        const bool differs = !keys.upper.empty() && keys.upper[i] != keys.lower[i];
        add(keys.lower, differs ? Layer::lower : Layer::both);
        if (differs) add(keys.upper, Layer::upper);
      }
    }
    ++row;
  }
  return all;
}

constexpr int keysAcrossNumbers = 4;
constexpr int keysAcrossText = 14;
constexpr int firstKeyRow = 3;  ///< the rows above hold the prompt and the value

// On a panel that is wider than this, the keyboard is a sheet in the middle of the panel. All sizes are in
// pixels.
constexpr int widestFullPanel = 1024;
constexpr TWFsize sheetCell{100, 60};
constexpr TWFsize numberSheet{550, 550};
constexpr TWFsize textSheet{1024, 550};

// Results of the window.
constexpr int accepted = 1;
constexpr int cancelled = 0;

}  // namespace

TWFkeyboard::TWFkeyboard(std::string_view title, TWFparm& parameter, bool password)
    : parameter_(parameter), password_(password), isNumber_(parameter.digitsOnly()) {
  // The tests tell by this name which window is open.
  setAccessibleName(QString::fromStdString(TheApp->Translate(title).text));
  // Changes of parameters with a name are logged. Passwords must not get into the log. `change_` is
  // the first part of the log's line, with the old value. Accept adds the new one.
  if (!password && !parameter.name().empty()) {
    change_ = fmt::format("{} changed from {} to", parameter.name(), parameter.Format(TWFparm::forDisplay));
  }
  if (TWFpage* const page = parameter.page()) page_.emplace(*page, *this);
  Place();
  DrawGround();

  NewWidget({.id = prompt,
             .style = UI_LABEL | UI_SHADOW | UI_CENTER | UI_FONT_MEDIUM,
             .x = InPixels(0),
             .y = InPixels(ThePanel->Design().marginY),
             .width = InPixels(width_),
             .height = 1,  // a cell of the grid
             .caption = std::string(title)});
  CreateKeys();
  // The edit begins before the page is shown, because the page may look at the typed value at once.
  text_ = parameter.BeginEdit();
  if (page_) page_->Show();
  DrawValue();
  RedrawWidgets();
}

TWFkeyboard::~TWFkeyboard() {
  // The edit is still open when the program's end has closed the keyboard. What was typed so far does not
  // count then. After Accept or Cancel the edit is closed, and this call does nothing.
  parameter_.CancelEdit();
}

bool TWFkeyboard::IsSheet() const {
  return UI_GetScreenWidth() > widestFullPanel;
}

void TWFkeyboard::Place() {
  const TWFpanel::Grid& panel = ThePanel->Design();
  if (IsSheet()) {
    cell_ = sheetCell;
    TWFsize sheet = isNumber_ ? numberSheet : textSheet;
    // The sheet grows as far as the page beside the keys needs. The page's controls are placed from the
    // corner of the keyboard, so Right and Bottom count from there too. The page itself declares them where
    // they are clear of the keys.
    if (page_) {
      const auto right = static_cast<int>(cell_.width * (*page_)->Right());
      const auto bottom = static_cast<int>(cell_.height * (*page_)->Bottom());
      constexpr int edge = 20;  // pixels by which the sheet is wider than the usual sheet or the page
      sheet = {std::max(sheet.width, right) + edge, std::max(sheet.height, bottom + 2 * panel.marginY)};
    }
    width_ = std::min(sheet.width, panel.width);
    height_ = std::min(sheet.height, panel.height);
    x_ = (panel.width - width_) / 2;
    y_ = (panel.height - height_) / 2;
  } else {
    cell_ = {panel.cellWidth, panel.cellHeight};
    width_ = panel.width;
    height_ = panel.height;
  }
  // From now on, places in this window count from the corner of the keyboard, and its cells have this size.
  SetGrid(x_, y_, cell_.width, cell_.height);
}

void TWFkeyboard::DrawGround() {
  // On a wide panel only the sheet is drawn. The page beside the keys draws no background then, because that
  // would fill the whole window.
  if (IsSheet()) return DrawFloatingSheet(x_, y_, width_, height_);
  // Otherwise the keyboard takes the whole panel. The four zeros say that RestoreBackground wipes the whole
  // window with the new background. A page beside the keys then draws its own background over that of the
  // keyboard.
  Background().DrawBitmapStretched(x_, y_, width_, height_, UI_Skin()->keyboardGround, 255);
  RestoreBackground(0, 0, 0, 0);
  if (page_) (*page_)->Draw(*this);
}

void TWFkeyboard::CreateKeys() {
  // On a sheet, the keys for texts leave some pixels free at the left and right.
  const int edges = IsSheet() ? 60 : 0;
  const int keyWidth = isNumber_ ? cell_.width : (width_ - edges) / keysAcrossText;
  // The keys stand in the middle, also when the sheet has grown for a page. The page's controls stand beside
  // and below them.
  const int left = (width_ - (isNumber_ ? keysAcrossNumbers : keysAcrossText) * keyWidth) / 2;
  const int top = ThePanel->Design().marginY + firstKeyRow * cell_.height;

  for (const Key& key : AllKeys(isNumber_)) {
    // Both edges of a key are rounded down, so that neighbours touch each other.
    const auto from = static_cast<int>(key.x * keyWidth);
    const auto to = static_cast<int>((key.x + key.look->width) * keyWidth);
    TWFwidget& widget = NewWidget({.id = key.id,
                                   .style = UI_BUTTON | UI_CENTER | key.look->style,
                                   .x = InPixels(left + from),
                                   .y = InPixels(top + key.row * cell_.height),
                                   .width = InPixels(to - from),
                                   .height = InPixels(key.look->height * cell_.height),
                                   .icon = std::string(key.look->icon),
                                   .caption = std::string(key.caption)},
                                  {.shown = key.layer != Layer::upper});
    // A key works only if the parameter can take its character.
    if (key.id >= characters) widget.Enable(!parameter_.RejectsChar(key.id - characters));
  }
}

// Typing.

void TWFkeyboard::OnCommand(const TWFcommand& command) {
  // The page beside the keys is offered every command, because its buttons are in this window too.
  if (page_) (*page_)->OnCommand(command);
  const int id = command.id;
  switch (id) {
    case enter:
      return Accept();
    case escape:
      return Cancel();
    case setDefault:
      parameter_.ResetToDefault();
      return ShowTakenValue();
    case backspace:
      return EraseLast();
    case clear:
      return Clear();
    case capsLock:
      capsLock_ = !capsLock_;
      return ShowLayer();
    case leftShift:
    case rightShift:
      shift_ = !shift_;
      return ShowLayer();
    default:
      if (id < characters) return;
      Type(static_cast<wchar_t>(id - characters));
      // Shift holds for one character only. OnButtonUp switches it off when the character's key is released.
      shiftUsed_ = shift_;
  }
}

void TWFkeyboard::keyPressEvent(QKeyEvent* event) {
  event->accept();  // Qt would offer a key that is not accepted to the window below
  switch (event->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
      return Accept();
    case Qt::Key_Escape:
      return Cancel();
    case Qt::Key_Backspace:
      return EraseLast();
    default:
      for (const wchar_t character : event->text().toStdWString()) Type(character);
  }
}

void TWFkeyboard::Type(wchar_t character) {
  constexpr wchar_t firstPrintable = 32;
  // Keys such as Tab give characters below the first printable one. These are no text.
  if (character < firstPrintable || parameter_.RejectsChar(character)) return;
  // A number can have a sign in front only.
  const bool isSign = character == '+' || character == '-';
  if (isSign && isNumber_ && !text_.empty()) return;
  const std::string typed = plat::utf8({&character, 1});
  // Both sides count bytes, and a character can have several.
  if (text_.size() + typed.size() > static_cast<std::size_t>(parameter_.maxLength())) return;
  text_ += typed;
  ReadText();
}

void TWFkeyboard::EraseLast() {
  // `cut` removes whole characters, also when the last one has several bytes.
  if (!text_.empty()) text_ = plat::cut(text_, text_.size() - 1);
  ReadText();
}

void TWFkeyboard::Clear() {
  text_.clear();
  ReadText();
}

void TWFkeyboard::ReadText() {
  valid_ = parameter_.SetText(text_);
  DrawValue();
}

void TWFkeyboard::SetParmValue(int value) {
  parameter_.SetValue(value, /*notify=*/true);
  ShowTakenValue();
}

void TWFkeyboard::ShowTakenValue() {
  // The operator can go on typing at the end of a text that is shown. A number is typed anew, so that the
  // next key does not add a digit to the number that is shown.
  text_ = parameter_.type() == TWFparm::text ? parameter_.GetText() : "";
  valid_ = true;
  DrawValue();
}

void TWFkeyboard::Accept() {
  if (!valid_) return;
  parameter_.EndEdit();
  if (!change_.empty()) {
    // `change_` tells the name of the parameter and its old value. The new value follows. For a password, or
    // a parameter without a name, `change_` is empty, and nothing is logged.
    TWFlogger::Printf(TWFlogger::RegisterChannel("Parms"), "%s %s", change_.c_str(),
                      parameter_.Format(TWFparm::forDisplay).c_str());
  }
  EndModal(accepted);
}

void TWFkeyboard::Cancel() {
  parameter_.CancelEdit();
  EndModal(cancelled);
}

void TWFkeyboard::OnButtonDown(int /*kind*/, int x, int y) {
  const TWFrect icon = ClearIcon();
  if (!isNumber_ && x >= icon.left && x <= icon.right && y >= icon.top && y <= icon.bottom) Clear();
}

/// Shift holds for one character. When the key of this character is released, the layer from before comes
/// back.
void TWFkeyboard::OnButtonUp(bool /*notOnWidget*/, int /*x*/, int /*y*/) {
  if (!shiftUsed_) return;
  shift_ = shiftUsed_ = false;
  ShowLayer();
}

void TWFkeyboard::ShowLayer() {
  const auto drawing = LockDrawing();
  // Each of Shift and Caps lock asks for the upper layer, and both together for the lower.
  const bool isUpper = shift_ != capsLock_;
  // The screen does not change until all keys have changed.
  SetReady(false);
  for (const Key& key : AllKeys(isNumber_)) {
    if (key.layer != Layer::both) GetWidget(key.id).Show((key.layer == Layer::upper) == isUpper);
  }
  GetWidget(capsLock).SetState(capsLock_);
  GetWidget(leftShift).SetState(shift_);
  GetWidget(rightShift).SetState(shift_);
  RedrawWidgets();
  SetReady(true);
  Present(0, 0, 0, 0);  // the whole window
}

void TWFkeyboard::OnRefreshTimer() {
  // Only the page beside the keys changes with time.
  if (page_) (*page_)->Refresh(/*timerTick=*/true);
}

// The value.

// The field with the value stands in the second row, below the prompt. For a number the field is as wide as
// the keypad, and for a text two cells narrower than the keyboard.
TWFrect TWFkeyboard::Field() const {
  const int columns = isNumber_ ? keysAcrossNumbers : width_ / cell_.width - 2;
  const int width = columns * cell_.width;
  const int left = x_ + (width_ - width) / 2;
  const int top = y_ + ThePanel->Design().marginY + cell_.height;
  return {left, top, left + width, top + cell_.height};
}

TWFrect TWFkeyboard::ClearIcon() const {
  constexpr int size = 40;   // pixels
  constexpr int inset = 50;  // pixels from the left edge of the icon to the right edge of the field
  const TWFrect field = Field();
  const int left = field.right - inset, top = field.top + (cell_.height - size) / 2;
  return {left, top, left + size, top + size};
}

void TWFkeyboard::DrawValue() {
  DrawField();
  GetWidget(enter).Enable(valid_);
  if (page_) (*page_)->Refresh(/*timerTick=*/false);
}

void TWFkeyboard::DrawField() {
  const auto drawing = LockDrawing();
  TWFdc& dc = Composition();
  const auto [left, top, right, bottom] = Field();
  // The area that is drawn anew reaches this many pixels beyond the field. Less would do, because the field
  // is drawn within its edges. The limits "Max" and "Min" of a number stand at the left of the number, at
  // least as many pixels away.
  constexpr int around = 10;
  const int areaWidth = right - left + 2 * around, areaHeight = bottom - top + 2 * around;
  RestoreBackground(left - around, top - around, areaWidth, areaHeight);
  dc.DrawSkinImage(left, top, right - left, bottom - top, /*bevel=*/0, /*filled=*/true);
  dc.SetTextColor(0);

  // The value keeps some pixels away from the edges of the field. At the right of a text there is also room
  // for the icon that clears the text.
  TWFrect place{left + 10, top + 3, right - (isNumber_ ? 20 : 60), bottom - 6};
  // Two equal limits mean that the parameter has none. Else the limits stand at the left of the value, the
  // highest in a small line at the top of the field and the lowest at its bottom.
  if (isNumber_ && parameter_.min() != parameter_.max()) {
    dc.SelectStyleFont(UI_FONT_SMALL);
    const std::string highest = "Max: " + parameter_.FormatNumber(parameter_.max());
    const std::string lowest = "Min: " + parameter_.FormatNumber(parameter_.min());
    const int width = std::max(dc.GetTextExtent(highest).width, dc.GetTextExtent(lowest).width);
    dc.DrawTextBox(highest, place.left, top + 3, width, 18, DT_LEFT | DT_VCENTER | DT_SINGLELINE);
    dc.DrawTextBox(lowest, place.left, bottom - 23, width, 20, DT_LEFT | DT_VCENTER | DT_SINGLELINE);
    place.left += width + around;
  }

  std::string value = parameter_.Format(TWFparm::forDisplay);
  if (password_) {
    std::string bullets;
    for (std::size_t i = plat::wide(value).size(); i > 0; --i) bullets += "•";
    value = bullets;
  }
  const int room = place.right - place.left;
  UI_FittingFont(dc, value, room, UI_FONT_HUGE);
  // A number stands at the right of the field. So does a text that is too long even in the smallest font: it
  // is then cut off at its beginning, and the operator sees the end, where he types.
  const bool isAtRight = isNumber_ || dc.GetTextExtent(value).width > room;
  dc.DrawText(value, place, (isAtRight ? DT_RIGHT : DT_LEFT) | DT_VCENTER | DT_SINGLELINE);
  if (!isNumber_ && !text_.empty()) {
    const TWFrect icon = ClearIcon();
    dc.DrawBitmap(icon.left, icon.top, UI_LoadImage("TWF/Icon_CloseWnd[40, 40]"), 255);
  }
  Present(left - around, top - around, areaWidth, areaHeight);
}

bool TWFpanel::ShowKeyboard(std::string_view title, TWFparm& parameter, bool password) {
  if (!TWFmodal::MayOpen() || TWFkeyboard(title, parameter, password).Run() != accepted) return false;
  OnValuesChanged();  // tells the panel of the new value, which the program's own panel ignores
  return true;
}
