#include "frameworklib/ui/controls/widget.h"

#include <QImage>
#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "frameworklib/core/app.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/monitors/editor.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "frameworklib/ui/window/wnd.h"
#include "platform/text.h"

namespace {

/// The width and height of a lamp without UI_SMALL, in pixels. The widths and places of lamps are worked out
/// with this number, also those of small lamps.
constexpr int largeLamp = 17;

/// Returns the first `count` characters of the text, which can be more bytes than that.
std::string FirstCharacters(std::string_view text, std::size_t count) {
  if (text.size() <= count) return std::string(text);
  return plat::utf8(plat::wide(text).substr(0, count));
}

}  // namespace

void TWFwidget::Create(TWFwnd& newWindow, const TWFcontrol& control) {
  const auto lock = newWindow.LockDrawing();
  Attach(newWindow, control);
  rawCaption_ = control.caption;
  Translate(control.caption, true);
  if (Kind() == UI_EDIT && parameter) valueText_ = parameter->Format(TWFparm::forDisplay);

  const TWFpoint place = newWindow.ComputePosition(control.x, control.y);
  TWFsize size = newWindow.ComputeSize(control.width, control.height);
  // A control without a width or height of its own fits its caption.
  TWFsize text;
  if ((control.width == 0 || control.height == 0) && !caption_.empty()) {
    TWFdc& dc = newWindow.Composition();
    const TWFfont before = dc.Font();
    dc.SelectFont(UI_StyleFont(style));
    text = dc.GetTextExtent(caption_);
    dc.SelectFont(before);
    // The caption gets 14 pixels of space in a button or scroll bar, which both have the bit UI_BUTTON. In
    // all other controls it gets 10 pixels.
    if (control.width == 0) size.width = text.width + ((style & UI_BUTTON) != 0 ? 14 : 10);
    if (control.height == 0) size.height = text.height;
  }
  x = place.x;
  y = place.y;
  width = size.width;
  height = size.height;
  // The next control begins here if its declared place is -1. A lamp or an icon can still change the widget's
  // size further down in this function. That does not count for the next control.
  newWindow.SetLastPlaced(x + width, y + height);

  if (Kind() == UI_LED) {
    state_ = 1;  // a lamp is lit from the beginning
    if (control.width == 0) width = caption_.empty() ? largeLamp : text.width + largeLamp + 10;
    if (control.height == 0) height = std::max(text.height, LampSize());
    x -= Overhang(style, width);
    return;
  }

  if (Kind() == UI_BUTTON) margins_ = {7, 5};  // pixels
  if (!control.icon.empty()) {
    iconName_ = control.icon;
    icon_ = UI_LoadImage(iconName_);
    // If the width or height of a control is left open, the control is as large as its icon, even if it also
    // has a caption.
    if (icon_ && (control.width == 0 || control.height == 0)) {
      width = icon_->width();
      height = icon_->height();
    }
  }
  if (Kind() == UI_BUTTON && (style & UI_SHADOW) != 0) DrawFaceShadow();
}

int TWFwidget::Overhang(std::uint32_t style, int width) {
  return (style & UI_KIND_MASK) == UI_LED && (style & lampAtRight) != 0 ? width - largeLamp : 0;
}

void TWFwidget::Install(TWFwnd& newWindow, plat::Shared<std::uint8_t>& pressed) {
  window = &newWindow;
  pressed_ = &pressed;
}

void TWFwidget::ClearVisible() {
  const auto lock = Lock();
  visible_ = false;
}

void TWFwidget::SyncState() {
  if (id == 0 || !listed) return;
  const auto lock = Lock();
  TakeState(state_);
}

void TWFwidget::Attach(TWFwnd& newWindow, const TWFcontrol& control) {
  const auto lock = newWindow.LockDrawing();
  // `window` never changes once it is set, because other threads read it.
  if (!window) window = &newWindow;
  id = control.id;
  name = control.name;
  style = control.style;
  // A control shows and edits the parameter that has the same id, if there is one.
  TWFparm& bound = TWFparm::GetById(control.id);
  parameter = bound.IsValid() ? &bound : nullptr;
  ownerPage = control.ownerPage;
  // `linked` is the widget that lies on this one, and `below_` the widget under this one. The window sets the
  // first when it makes the upper widget, and drawing sets the second.
  linked = nullptr;
  below_ = nullptr;
  scrollPosition = rowsVisible = pageStep = rowsTotal = 0;
  scrollPart_ = ScrollPart::none;
  blinkOff = false;
  busyLook = 0;
  state_ = 0;
  visible_ = false;
  enabled_ = true;
  // For a widget of the panel, `pressed_` leads to a word outside the widget, to which drivers can be bound.
  // `owesRelease_` stays as it is, so that a press that is still held gets its release.
  *pressed_ = 0;
  valueText_.clear();
  iconName_.clear();
  icon_ = nullptr;
  faces_ = {};
  textColour_.reset();
  fill_.reset();
  columns_.clear();
  margins_ = {};
  // The place and the caption stay as they were. Create sets them afterwards, and a page out of sight needs
  // neither.
}

void TWFwidget::Translate(std::string_view text, bool withFirstLine) {
  const TWFtranslated translated = TheApp->Translate(text);
  // The text has a colour only while the program checks its translations (see TWFlanguages). The colour then
  // shows whether the text is translated.
  if (translated.colour != 0) textColour_ = translated.colour;
  if (!withFirstLine) {
    caption_ = translated.text;
    return;
  }
  const std::size_t lineBreak = translated.text.find('\n');
  const bool hasTwoLines = lineBreak != std::string::npos;
  firstLine_ = hasTwoLines ? translated.text.substr(0, lineBreak) : "";
  caption_ = hasTwoLines ? translated.text.substr(lineBreak + 1) : translated.text;
}

int TWFwidget::SetText(const char* format, ...) {
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  if (length < 0) return -1;
  // vsnprintf has already cut the text to this length, so plat::cut only makes a view of it. The last
  // character may be cut in half. Nobody sees that, because PutText keeps 159 characters at most.
  const std::string_view kept = plat::cut(text, sizeof text - 1);
  PutText(kept, true);
  return static_cast<int>(kept.size());
}

void TWFwidget::ShowText(std::string_view text) {
  PutText(text, false);
}

void TWFwidget::PutText(std::string_view text, bool writeParameter) {
  if (id == 0) return;
  const bool isField = Kind() == UI_EDIT;
  const std::string kept = FirstCharacters(text, isField ? 79 : 159);  // the most that a control may show
  bool isNew = false;
  TWFparm* bound = nullptr;
  {
    const auto lock = Lock();
    if (isField && writeParameter) bound = parameter;
    std::string& shown = isField ? valueText_ : rawCaption_;
    isNew = kept != shown;
    // An unchanged text is drawn only if the widget is stale: its last drawing was left out while pages were
    // built out of sight.
    if (!isNew && !stale_) return;
    shown = kept;
    if (!isField) Translate(kept, /*withFirstLine=*/false);  // the upper line of a caption stays
  }
  // The parameter and the window are called without the lock.
  if (isNew && bound) {
    bound->SetText(kept);
    // A window can override OnValuesChanged to learn of changed values. Here the window is told only of
    // parameters that are known elsewhere: those that have a name, or that other programs follow.
    const bool isKnownElsewhere = !bound->name().empty() || !bound->subscribers.IsEmpty();
    if (isKnownElsewhere) window->OnValuesChanged();
  }
  Redraw();
}

void TWFwidget::SetCaption(std::string_view text, bool force) {
  // Fields and scroll bars are the kinds with the bit UI_EDIT.
  if (id == 0 || ((style & UI_EDIT) == 0 && !force)) return;
  const auto lock = Lock();
  rawCaption_ = text;
  Translate(text, true);
}

void TWFwidget::RefreshValue() {
  TWFparm* const bound = parameter;
  if (id == 0 || !listed || !bound) return;
  bound->LoadBound();  // the program may have written a new value into the bound variable
  const std::string value = bound->Format(TWFparm::forDisplay);
  SSE_NotifyChannel(sseParameters);  // tells browsers that a parameter may have changed

  const auto lock = Lock();
  // The widget is drawn again when the text of its value or its state has changed. Fields show the text, and
  // buttons and lamps show the state.
  const bool isNew = value != valueText_;
  valueText_ = value;
  // TakeState reads the state from the parameter too, except in fields and in widgets with a list of choices.
  if (TakeState(state_) || isNew) Redraw();
}

template <class Field, class T>
void TWFwidget::Change(Field& field, const T& value) {
  if (id == 0) return;
  const auto lock = Lock();
  if (field == value && !stale_) return;
  field = value;
  Redraw();
}

void TWFwidget::Enable(bool enable) {
  if (listed || IsBuiltOutOfSight()) Change(enabled_, enable);
}

void TWFwidget::Show(bool show) {
  // A widget is `listed` while it belongs to what its window shows. Any other widget can be shown or
  // hidden only while the panel builds or refreshes hidden pages for browsers.
  if (id == 0 || (!listed && !IsBuiltOutOfSight())) return;
  const auto lock = Lock();
  // While the layout editor shows all widgets, none can be hidden.
  if (const UIeditor* editor = window->Editor(); editor && editor->ShowsAllWidgets()) show = true;
  // A widget that stays visible is drawn only if its last drawing was left out. A widget that stays hidden is
  // not drawn, because that would wipe what is shown in its place.
  if (visible_ == show && !(show && stale_)) return;
  visible_ = show;
  // Draw also wipes a widget that has just been hidden. While the GUI thread builds the window, nothing is
  // drawn here, because the window draws its visible widgets afterwards.
  if (!IsBeingBuilt()) Draw();
}

void TWFwidget::SetState(int state) {
  if (id == 0) return;
  const auto lock = Lock();
  // In the state 1, any `state` but 0 counts as 1. SetStateEx can set the state 2 then.
  if (TakeState(state != 0 && state_ == 1 ? 1 : state)) Redraw();
}

void TWFwidget::SetStateEx(int state, int ledColour, bool blink) {
  if (id == 0) return;
  // PutBlink may have to wait for the panel's lock, so it is called before this function takes a lock.
  PutBlink(blink);
  const auto lock = Lock();
  const std::uint32_t before = style;
  if (ledColour != 0) {
    style = (style & ~UI_LED_COLOUR_MASK) | (static_cast<std::uint32_t>(ledColour) & UI_LED_COLOUR_MASK);
  }
  if (TakeState(state) || style != before) Redraw();
}

bool TWFwidget::TakeState(int state) {
  const int before = state_;
  state_ = state;
  if (parameter && Kind() != UI_EDIT && !HasChoices()) state_ = parameter->GetInt();
  return state_ != before || stale_;
}

void TWFwidget::PutBlink(bool blink) {
  if (blink != ((style & UI_BLINK) != 0)) ThePanel->SetBlink(blink, {id});
}

void TWFwidget::SetIcon(std::string_view newName, bool blink) {
  if (id == 0) return;
  // PutBlink may have to wait for the panel's lock, so it is called before this function takes a lock.
  PutBlink(blink);
  const auto lock = Lock();
  // An unchanged icon is drawn only if the widget's last drawing was left out (`stale_`).
  if (newName == iconName_ && !stale_) return;
  iconName_ = newName;
  icon_ = newName.empty() ? nullptr : UI_LoadImage(newName);
  Redraw();
}

void TWFwidget::ModifyStyle(std::uint32_t set, std::uint32_t clear) {
  const auto lock = Lock();
  Change(style, set | (style & ~clear));
}

void TWFwidget::SetTextColor(int red, int green, int blue) {
  Change(textColour_, std::optional(UI_RGB(red, green, blue)));
}

void TWFwidget::SetFillColor(int red, int green, int blue, int alpha) {
  Change(fill_, red < 0 ? std::nullopt : std::optional(Fill{red, green, blue, alpha}));
}

void TWFwidget::SetColumns(std::vector<Column> columns) {
  Change(columns_, columns);
}

void TWFwidget::SetMargins(int newX, int newY) {
  Change(margins_, Margins{newX, newY});
}

void TWFwidget::LoadStateImages(std::string_view newName) {
  if (id == 0) return;
  // One name for each TWFlook, in the same order. TWFlook has two looks for an enabled widget, which both
  // show the picture "enabled".
  static constexpr std::array states = {"disabled", "enabled", "enabled", "pressed", "hilight"};
  const auto lock = Lock();
  for (std::size_t i = 0; i < states.size(); ++i) {
    faces_[i] = UI_LoadImage(std::string(newName) + "_" + states[i]);
  }
}

int TWFwidget::State() const {
  const auto lock = Lock();
  return state_;
}

bool TWFwidget::IsVisible() const {
  const auto lock = Lock();
  return visible_;
}

bool TWFwidget::IsEnabled() const {
  const auto lock = Lock();
  return enabled_;
}

bool TWFwidget::IsAccessible() const {
  const int needed = static_cast<int>((style & UI_LEVEL_MASK) >> UI_LEVEL_SHIFT);
  const auto level = [](const TWFlogin& login) { return login.userLevel; };
  return window && (needed == 0 || TheApp->login.with(level) >= needed);
}

std::string TWFwidget::GetCaption() const {
  const auto lock = Lock();
  return firstLine_.empty() ? caption_ : firstLine_ + "\n" + caption_;
}

std::string TWFwidget::GetRawCaption() const {
  const auto lock = Lock();
  return rawCaption_;
}

std::string TWFwidget::GetValueText() const {
  const auto lock = Lock();
  return valueText_;
}

std::string TWFwidget::GetIconName() const {
  const auto lock = Lock();
  return iconName_;
}

std::unique_lock<std::recursive_mutex> TWFwidget::Lock() const {
  return window ? window->LockDrawing() : std::unique_lock<std::recursive_mutex>();
}

bool TWFwidget::IsBuiltOutOfSight() const {
  return window && window->WorksOutOfSight();
}

bool TWFwidget::IsBeingBuilt() const {
  return window && !window->IsReady() && UI_IsGuiThread();
}

bool TWFwidget::HasChoices() const {
  return parameter && parameter->choices();
}

/// A hidden widget is not drawn, because another one may be shown in its place.
void TWFwidget::Redraw() {
  const auto lock = Lock();
  if (IsShown() && !IsBeingBuilt()) Draw();
}
