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

constexpr int largeLamp = 17;  ///< the width and height of a lamp without UI_SMALL, in pixels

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
    // The caption gets 14 or 10 pixels of space. Scroll bars have the bit UI_BUTTON too.
    if (control.width == 0) size.width = text.width + ((style & UI_BUTTON) != 0 ? 14 : 10);
    if (control.height == 0) size.height = text.height;
  }
  x = place.x;
  y = place.y;
  width = size.width;
  height = size.height;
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
    // The icon's size comes last, so it counts more than that of the caption.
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
  TWFparm& bound = TWFparm::GetById(control.id);
  parameter = bound.IsValid() ? &bound : nullptr;
  ownerPage = control.ownerPage;
  linked = nullptr;
  below_ = nullptr;
  scrollPosition = rowsVisible = pageStep = rowsTotal = 0;
  scrollPart_ = ScrollPart::none;
  blinkOff = false;
  busyLook = 0;
  state_ = 0;
  visible_ = false;
  enabled_ = true;
  *pressed_ = 0;  // owesRelease_ stays: a press that is still held gets its release in any case
  valueText_.clear();
  iconName_.clear();
  icon_ = nullptr;
  faces_ = {};
  textColour_.reset();
  fill_.reset();
  columns_.clear();
  margins_ = {};
}

void TWFwidget::Translate(std::string_view text, bool withFirstLine) {
  const TWFtranslated translated = TheApp->Translate(text);
  // The colour is there only while the program shows which texts are translated.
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
    if (!isNew && !stale_) return;
    shown = kept;
    if (!isField) Translate(kept, false);
  }
  // The parameter and the window are called without the lock.
  if (isNew && bound) {
    bound->SetText(kept);
    if (!bound->name().empty() || !bound->subscribers.IsEmpty()) window->OnValuesChanged();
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
  SSE_NotifyChannel(sseParameters);

  const auto lock = Lock();
  const bool isNew = value != valueText_;
  valueText_ = value;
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
  if (id == 0 || (!listed && !IsBuiltOutOfSight())) return;
  const auto lock = Lock();
  // While the layout editor shows all widgets, none can be hidden.
  if (const UIeditor* editor = window->Editor(); editor && editor->ShowsAllWidgets()) show = true;
  // A widget that stays hidden is not drawn, because that would wipe what is shown in its place.
  if (visible_ == show && !(show && stale_)) return;
  visible_ = show;
  if (!IsBeingBuilt()) Draw();
}

void TWFwidget::SetState(int state) {
  if (id == 0) return;
  const auto lock = Lock();
  // A widget in state 1 stays there until state 0 is set.
  if (TakeState(state != 0 && state_ == 1 ? 1 : state)) Redraw();
}

void TWFwidget::SetStateEx(int state, int ledColour, bool blink) {
  if (id == 0) return;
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
  PutBlink(blink);
  const auto lock = Lock();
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
  // By TWFlook, which has two looks for an enabled widget.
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
