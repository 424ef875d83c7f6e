#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/window/wnd_api.h"
#include "platform/threads/shared.h"

class TWFpage;
class TWFparm;
struct TWFerrorEvent;

/// What a stop of the machine does to an open question. A question whose answer begins a movement must close,
/// and then counts as not answered.
enum class TWFatStop { stays, closes };

struct TWFasyncOptions {
  /// The command's widget flashes, and no widget answers until the command has ended.
  bool looksBusy = true;
};

/// The main panel as pages, machine control and the web server see it, without Qt. TWFpanel implements it.
/// Any thread, unless an operation says otherwise: what needs the GUI thread posts itself there.
class TWFpanelApi : public virtual TWFwndApi {
 public:
  // Pages.
  virtual void ShowPage(std::string_view name) = 0;  ///< empty: builds the current page again
  virtual void DisplayPage(TWFpage* page) = 0;
  [[nodiscard]] virtual TWFpage* GetCurrentPage() const = 0;
  /// Refreshes the pages that are shown. `timerTick`: what blinks takes its next phase.
  virtual void RefreshPages(bool timerTick) = 0;
  /// Builds all pages without showing them, for a web client that follows them; then redraws `widgetId`.
  virtual void RefreshAllPages(int widgetId) = 0;
  /// Grows by one every 500 ms: pages take turns and blink by it.
  [[nodiscard]] virtual std::uint32_t RefreshTicks() const = 0;
  /// Set while a web client follows the panel: then the pages that are not shown are kept up to date too.
  plat::Shared<bool> hasWebClient = false;

  // Widgets by control id. A blank one stands in for an id out of range and, while a page is refreshed out of
  // sight, for all that are not that page's own.
  [[nodiscard]] virtual TWFwidget& Widget(int id) = 0;
  virtual void EnableControls(bool enable, std::initializer_list<int> ids) = 0;
  virtual void ShowControls(bool show, std::initializer_list<int> ids) = 0;
  virtual void SetBlink(bool on, std::initializer_list<int> ids) = 0;
  virtual void SignalWidget(int id, bool on) = 0;
  /// The layout editor's SHOW_ALL_WIDGETS: pages declare their hidden service controls as well.
  [[nodiscard]] virtual bool ShowsAllWidgets() const = 0;

  // Long commands.
  /// Hands the command to the command thread, which offers it to the pages. Returns 0, or the id that is
  /// still running after 500 ms: then the new one is dropped. The command of a momentary control is refused
  /// and logged, and its own id returned: its release could be dropped otherwise.
  virtual int ExecuteAsync(int id, TWFasyncOptions options = {}) = 0;
  [[nodiscard]] virtual int GetPendingCommand() const = 0;
  /// Called by machine control: no widget answers while the input is off.
  virtual void EnableInput(bool enable) = 0;
  [[nodiscard]] virtual bool IsInputEnabled() const = 0;

  // The operator.
  enum LoginMode { loginAndShow = 0, logoutAndShow = 1, loginOnly = 2, logoutOnly = 3 };
  /// Without a text the operator is asked for the password.
  virtual void Login(int mode, const char* password = nullptr) = 0;

  /// True once EndModal was called, though the GUI thread may still wait for a command.
  [[nodiscard]] virtual bool IsEnding() const = 0;

  // Windows over the panel. Each returns when it was answered, so they are for the GUI thread only, which is
  // asserted: a command that takes time asks before it is handed over. When the program ends, boxes answer
  // `unanswered` (-1): test for the button that says yes, never for "not the one that says no".
  using Texts = std::vector<std::string>;
  /// The index of the pressed button; the first is the rightmost. `icons` may be empty.
  virtual int ConfirmBox(std::string_view text, const Texts& buttons, const Texts& icons = {},
                         TWFatStop atStop = TWFatStop::stays) = 0;
  virtual int ErrorBox(std::string_view text, std::string_view detail, const Texts& buttons,
                       const Texts& icons = {}) = 0;
  virtual int InfoBox(std::string_view text, const Texts& buttons, const Texts& icons = {}, int dx = 0,
                      int dy = 0) = 0;
  /// The action of the pressed button, as a bit of the error's flags; 0: none.
  virtual int ShowErrorDialog(const TWFerrorEvent& error) = 0;
  /// True when the value was accepted with Enter.
  virtual bool ShowKeyboard(std::string_view prompt, TWFparm& parameter, bool password) = 0;
  /// A page in a frame near the last touch. A width or height (in cells) other than 0 becomes the page's
  /// floating size.
  virtual void OpenFloatingPage(std::string_view name, double width = 0, double height = 0) = 0;
  /// Shown in the next information box. GUI thread.
  TWFimage messagePicture;

  // The log window: beside the panel, over it, or inside a page.
  virtual void DockLogWindow() = 0;
  virtual void OverlayLogWindow() = 0;
  virtual void ShowLogWindow(int x, int y, int width, int height) = 0;

  // The look.
  virtual void SetSkin(std::string_view name) = 0;  ///< empty: "Default"
  /// In pixels.
  struct Grid {
    int width = 800, height = 600, columns = 8, rows = 10;
    int cellWidth = 99, cellHeight = 59, marginX = 4, marginY = 5;
  };
  [[nodiscard]] virtual const Grid& Design() const = 0;

  /// What ends the panel's run, for EndModal. The application makes the program's exit code of it.
  enum RunResult {
    sessionEnded = 0,
    modelChosen = 2,
    restartWanted = 3,
    closed = 4,  ///< by Escape, by its frame or by the system
    pauseWanted = 5,
    dataRestored = 7
  };

  static constexpr int widgetCount = 2048;
  [[nodiscard]] static constexpr bool IsControlId(int id) { return id > 0 && id < widgetCount; }

 protected:
  ~TWFpanelApi() = default;
};

/// The panel; null while there is none.
extern TWFpanelApi* ThePanel;

/// 1 while the panel's control of that id is held down. The word is there, at the same address, with or
/// without a panel: drivers bind to it and read it on the cycle. Only the panel writes it.
[[nodiscard]] plat::Shared<std::uint8_t>& UI_PressedState(int id);

/// Opens the list of `choices` under a widget. With a parameter: writes the choice into it and returns 1 when
/// it changed. Without: the place of the choice, from 1. 0: dismissed; -1: nothing to show, or the program
/// ends. GUI thread.
int UI_ShowPopup(TWFwidget* widget, std::string_view title, const std::vector<std::string>& choices,
                 TWFparm* parameter, int rowHeight, TWFatStop atStop = TWFatStop::stays);

/// The design's size in pixels; before there is a panel, that of the screen.
[[nodiscard]] int UI_GetScreenWidth();
[[nodiscard]] int UI_GetScreenHeight();
