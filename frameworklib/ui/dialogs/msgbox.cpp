#include "frameworklib/ui/dialogs/msgbox.h"

#include <QImage>
#include <algorithm>
#include <array>

#include "frameworklib/core/app.h"
#include "frameworklib/core/error_flags.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/controls/style.h"
#include "frameworklib/ui/drawing/image.h"
#include "frameworklib/ui/panel/panel.h"
#include "platform/text.h"

namespace {

constexpr std::size_t mostButtons = 8;
/// The last id that OnCommand turns into the index of a button. A box has eight buttons at most, so the last
/// two of these ids can only come from another thread that has posted them. The result of the box is then an
/// index for which it has no button.
constexpr int lastButton = TWFmsgbox::firstButton + 9;

// Where the message and the detail below it stand within the picture of the box, in pixels. The detail is a
// line such as the number of an error.
constexpr int textLeft = 300;
constexpr int textTop = 165;
constexpr int textWidth = 430;
constexpr int textHeight = 180;
constexpr int linePitch = textHeight / 5;  ///< the usual distance from line to line
constexpr int detailTop = 305;
constexpr int detailWidth = 425;
constexpr int detailHeight = 25;

/// Texts with more characters than this start with a smaller font.
constexpr std::size_t longestBigText = 80;

/// Cuts the next line off `text`, and returns that line. It has as many words as fit into `width` pixels, but
/// at least one.
std::string_view TakeLine(const TWFdc& dc, std::string_view& text, int width) {
  std::size_t end = text.find(' ');
  while (end != std::string_view::npos) {
    const std::size_t next = text.find(' ', end + 1);
    if (dc.GetTextExtent(text.substr(0, next)).width > width) break;
    end = next;
  }
  const std::string_view line = text.substr(0, end);
  text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
  return line;
}

/// Breaks the text into lines. A line ends at a line break, at '|', and where the next word does not fit.
std::vector<std::string_view> Wrap(const TWFdc& dc, std::string_view text, int width) {
  std::vector<std::string_view> lines;
  for (;;) {
    const std::size_t end = text.find_first_of("\n|");
    std::string_view paragraph = text.substr(0, end);
    do lines.push_back(TakeLine(dc, paragraph, width));
    while (!paragraph.empty());
    if (end == std::string_view::npos) return lines;
    text.remove_prefix(end + 1);
  }
}

using Action = TWFpanel::ErrorAction;
/// The buttons that the framework can offer for an error, in their order on the screen from the right to the
/// left. The first "<Restart>" restarts machine control, and the second one the whole program.
constexpr std::array errorActions = {
    Action{errorRetryButton, "<Retry>"},
    Action{errorRestartButton, "<Restart>"},
    Action{errorPowerOffButton, "<Power off>"},
    Action{errorIgnoreButton, "<Ignore>"},
    Action{errorMaintenanceButton, "<Maintenance>"},
    Action{errorContinueButton, "<Continue>"},
    Action{errorRestartProgramButton, "<Restart>"},
    Action{errorResetButton, "<Reset>"},
    Action{errorReinitButton, "<Reinit>"},
};

/// Shows a box and returns its result. While the box is open, other threads can answer it by a command that
/// they post for the topmost box. `atStop` tells whether a stop of the machine closes the box. Only the GUI
/// thread can show a box. A call on any other thread is refused, and returns `unanswered`.
int Ask(TWFmsgbox::Kind kind, const TWFmsgbox::Content& content, TWFatStop atStop = TWFatStop::stays) {
  if (!TWFmodal::MayOpen()) return TWFwnd::unanswered;
  TWFmsgbox box(kind, content);
  TWFpanel::Instance().AddModalBox(box);  // so that the panel finds the box for a posted command
  // Browsers that follow the machine get its status now, and not only with the next regular update.
  SSE_NotifyChannel(sseStatus);
  const int answer = box.Run(atStop);
  TWFpanel::Instance().RemoveModalBox(box);
  return answer;
}

}  // namespace

TWFmsgbox::Area TWFmsgbox::LayoutArea() {
  constexpr int areaWidth = 800;
  constexpr int mostHeight = 480;
  // A panel that is no wider than `areaWidth` is used as a whole. On a wider panel, the box gets an area in
  // the middle with cells of 120 by 60 pixels.
  const TWFpanel::Grid& design = ThePanel->Design();
  if (design.width <= areaWidth) {
    return {0, 0, design.width, design.height, design.cellWidth, design.cellHeight};
  }
  const int height = std::min(design.height, mostHeight);
  return {(design.width - areaWidth) / 2, (design.height - height) / 2, areaWidth, height, 120, 60};
}

TWFmsgbox::TWFmsgbox(Kind kind, const Content& content) {
  // The tests read these two texts to learn what the box says.
  setAccessibleName(QString::fromStdString(TheApp->Translate(content.text).text));
  setAccessibleDescription(QString::fromUtf8(content.detail));
  // The pictures are loaded here and not with the skin: they are large, and the panel starts sooner without
  // them.
  const std::string look = kind == Kind::confirm ? "TWF/Confirm"
                           : kind == Kind::error ? "TWF/Error"
                                                 : "TWF/Info";
  constexpr int blurRadius = 5;
  DrawVeiledScreen(UI_LoadImage(look + "_ground"), blurRadius);
  const TWFimage frame = UI_LoadImage(look + "_frame");

  const Area area = LayoutArea();
  TWFdc& ground = Background();
  const int frameWidth = frame->width(), frameHeight = frame->height();
  const int x = area.left + (area.width - frameWidth) / 2;
  // The two lowest rows of the area are for the buttons. The frame stands in the middle of the rows above
  // them.
  const int room = (area.height / area.cellHeight - 2) * area.cellHeight;
  // Some pixels always stay free between the frame and the buttons. So a frame that is too high for the rows
  // above the buttons reaches out of them at the top.
  constexpr int aboveButtons = 20;
  const int y = area.top + std::min((room - frameHeight) / 2, room - frameHeight - aboveButtons);
  constexpr int shadowRadius = 10;
  ground.DrawBitmapShadow(x, y, frame, shadowRadius, TWFdc::downRight, TWFdc::fromAlpha);
  ground.DrawBitmap(x, y, frame, 255);

  ground.SetTextColor(0);
  // The untranslated text is measured, so the message begins with the same font in every language.
  const bool isLong = plat::wide(content.text).size() > longestBigText;
  // The message ends above the detail, if there is one.
  const int messageHeight = content.detail.empty() ? textHeight : detailTop - textTop;
  DrawMessage(TheApp->Translate(content.text).text, isLong ? UI_FONT_MEDIUM : UI_FONT_BIG, x + textLeft,
              y + textTop, messageHeight);
  ground.SelectStyleFont(UI_FONT_MEDIUM);
  ground.DrawTextBox(content.detail, x + textLeft, y + detailTop, detailWidth, detailHeight,
                     DT_RIGHT | DT_VCENTER | DT_SINGLELINE);
  if (content.picture) {
    const QSize size = content.picture->size();
    ground.DrawBitmap(area.left + area.width / 2 - size.width() / 2 + content.dx,
                      area.top + area.height / 2 + content.dy - size.height() / 2, content.picture, 255);
  }
  RestoreBackground(0, 0, 0, 0);  // the whole window

  CreateButtons(area, content);
  RedrawWidgets();
}

void TWFmsgbox::DrawMessage(const std::string& text, std::uint32_t font, int x, int y, int height) {
  TWFdc& ground = Background();
  // The font becomes smaller until all lines fit. The codes of the fonts are multiples of UI_FONT_TINY. Lines
  // keep their usual distance while there is room, and then move closer together.
  std::vector<std::string_view> lines;
  int pitch = 0;
  for (;; font -= UI_FONT_TINY) {
    ground.SelectStyleFont(font);
    lines = Wrap(ground, text, textWidth);
    pitch = std::min(linePitch, height / static_cast<int>(lines.size()));
    const bool fits = std::ranges::all_of(lines, [&](std::string_view line) {
      const TWFsize size = ground.GetTextExtent(line);
      return size.width <= textWidth && size.height <= pitch;
    });
    if (fits || font == UI_FONT_TINY) break;
  }

  // `height` is less than `textHeight` when there is a detail below the message. A single line always stands
  // in the middle of `textHeight`, so the detail does not move it up.
  if (lines.size() == 1) {
    constexpr int raised = 10;  // pixels above the exact middle
    ground.DrawTextBox(lines[0], x, y - raised, textWidth, textHeight,
                       DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    return;
  }
  // In the smallest font the message may still be too long. The lines then stand as close as the font allows,
  // and the last lines are left out.
  pitch = std::max(pitch, ground.GetTextExtent(text).height);
  const auto room = static_cast<std::size_t>(height / pitch);
  for (std::size_t i = 0; i < std::min(lines.size(), room); ++i, y += pitch) {
    // The last line that has room is drawn together with the text that follows. So this line ends with an
    // ellipsis when lines are left out.
    const char* const end = i + 1 == room ? text.data() + text.size() : lines[i].data() + lines[i].size();
    ground.DrawTextBox({lines[i].data(), end}, x, y, textWidth, pitch,
                       DT_LEFT | DT_VCENTER | DT_SINGLELINE | DT_END_ELLIPSIS);
  }
}

void TWFmsgbox::CreateButtons(const Area& area, const Content& content) {
  // Buttons are 1.6 cells wide. The first button begins 2.25 cells before the right edge of the area, and
  // each further button 1.75 cells before its neighbour. A row has `inRow` buttons, as many as there is room
  // for up to the left edge of the screen.
  const int width = area.cellWidth * 8 / 5;
  const double firstLeft = area.left + area.width - 2.25 * area.cellWidth;
  const double step = 1.75 * area.cellWidth;
  const int inRow = static_cast<int>(firstLeft / step) + 1;
  const bool hasIcons = !content.icons.empty();
  const std::uint32_t style = UI_BUTTON | UI_SHADOW | (hasIcons ? UI_RIGHT | UI_ICON_LEFT : UI_CENTER);

  const std::size_t count = std::min(content.buttons.size(), mostButtons);
  for (std::size_t i = 0; i < count; ++i) {
    const int number = static_cast<int>(i);
    const int x = static_cast<int>(firstLeft - number % inRow * step);
    // The first row of buttons begins two cells above the lower edge of the area, the second row one cell.
    const int y = area.top + area.height - (2 - number / inRow) * area.cellHeight;
    const std::string icon = i < content.icons.size() ? content.icons[i] : "";
    NewWidget({.id = firstButton + number,
               .style = style | UI_FONT_MEDIUM,
               .x = InPixels(x),
               .y = InPixels(y),
               .width = InPixels(width),
               .height = InPixels(area.cellHeight),
               .icon = icon,
               .caption = content.buttons[i]});
  }
}

void TWFmsgbox::OnCommand(const TWFcommand& command) {
  const int id = command.id;
  EndModal(id >= firstButton && id <= lastButton ? id - firstButton : id);
}

// The panel's boxes.

int TWFpanel::ConfirmBox(std::string_view text, const Texts& buttons, const Texts& icons, TWFatStop atStop) {
  return Ask(TWFmsgbox::Kind::confirm, {.text = text, .buttons = buttons, .icons = icons}, atStop);
}

int TWFpanel::ErrorBox(std::string_view text, std::string_view detail, const Texts& buttons,
                       const Texts& icons) {
  // The log window may cover the panel. So the log window is closed first, and the operator sees the panel
  // after the box.
  CloseLogOverlay();
  return Ask(TWFmsgbox::Kind::error, {.text = text, .detail = detail, .buttons = buttons, .icons = icons});
}

int TWFpanel::InfoBox(std::string_view text, const Texts& buttons, const Texts& icons, int dx, int dy) {
  // `messagePicture` is a member of the panel. Whoever calls this function can put a picture for the box
  // there, but nothing in the program does so.
  return Ask(
      TWFmsgbox::Kind::info,
      {.text = text, .buttons = buttons, .icons = icons, .picture = messagePicture, .dx = dx, .dy = dy});
}

/// Shows the error in a box. The flags of the error say which buttons the box has: those of the framework
/// stand in `errorActions`, and those of the program's own panel in `ownActions`. Returns the flag of the
/// pressed button. Returns 0 when the box was closed without an answer, or when the error asks for no button
/// and the box had only "<Continue>".
int TWFpanel::ShowErrorDialog(const TWFerrorEvent& error, std::span<const ErrorAction> ownActions) {
  std::vector<Action> known(errorActions.begin(), errorActions.end());
  known.insert(known.end(), ownActions.begin(), ownActions.end());
  Texts buttons;
  std::vector<unsigned> actions;  // the flag of each button, in the order of the buttons
  for (const Action& action : known) {
    if ((error.flags & action.flag) == 0) continue;
    buttons.emplace_back(action.button);
    actions.push_back(action.flag);
  }
  // An error that asks for no button gets one all the same, so that the box can be closed.
  if (buttons.empty()) buttons.emplace_back("<Continue>");

  // A box that was closed without an answer gives -1, which becomes larger than any index here.
  const auto pressed = static_cast<std::size_t>(ErrorBox(error.text, error.idText, buttons));
  return pressed < actions.size() ? static_cast<int>(actions[pressed]) : 0;
}
