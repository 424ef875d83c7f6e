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

/// What happens to an open question of the panel when the machine is stopped. A question whose answer begins
/// a movement has to close, and then counts as not answered.
enum class TWFatStop { stays, closes };

/// How the panel looks while a command that takes long is carried out.
struct TWFasyncOptions {
  /// True: the command's control flashes, and no control reacts to a touch until the command has ended.
  bool looksBusy = true;
  /// True: when the command thread is busy, the command waits for its turn instead of being dropped. Its
  /// control does not flash then.
  bool isKept = false;
};

/// The main panel as pages, machine control and the web server see it, without Qt. TWFpanel implements this
/// interface. Any thread may call an operation, unless the operation's comment says otherwise. What needs the
/// GUI thread is posted to it, so the call may return before the work is done.
class TWFpanelApi : public virtual TWFwndApi {
 public:
  // Pages.
  /// Shows the page with that name. An empty name builds the current page again, so that the page can declare
  /// other controls than before. Does nothing when no page has the name.
  virtual void ShowPage(std::string_view name) = 0;
  /// Shows `page` in place of the current page; null leaves the panel without a page.
  virtual void DisplayPage(TWFpage* page) = 0;
  [[nodiscard]] virtual TWFpage* GetCurrentPage() const = 0;
  /// Makes the pages that the panel shows bring their controls up to date. With `timerTick` blinking controls
  /// also change between light and dark.
  virtual void RefreshPages(bool timerTick) = 0;
  /// Builds the pages that are not shown, so that a web client can read their controls, and then shows the
  /// current page again. Builds nothing while no web client follows the panel. Also builds nothing while the
  /// page of remote mode is shown, so that this work does not disturb the print. `widgetId` is the id of a
  /// control to be drawn once more at the end, or -1 for none. The program always passes -1.
  virtual void RefreshAllPages(int widgetId) = 0;
  /// Returns how often the panel's timer has refreshed the pages, which happens every 500 ms. Pages use this
  /// number to blink, or to show several texts by turns.
  [[nodiscard]] virtual std::uint32_t RefreshTicks() const = 0;
  /// True while a web client, which is a browser, follows the panel. The pages that the panel does not show
  /// are then kept up to date too, because web clients read their controls.
  plat::Shared<bool> hasWebClient = false;

  // All pages share one set of widgets, one for each control id.
  /// Returns the widget of that control. For an id out of range this is a blank widget, which ignores all
  /// calls. While the GUI thread refreshes a page out of sight, it also gets the blank widget in place of all
  /// widgets that are not the page's own.
  [[nodiscard]] virtual TWFwidget& Widget(int id) = 0;
  // The next three functions change all controls with the given ids. SetBlink starts or ends their blinking.
  virtual void EnableControls(bool enable, std::initializer_list<int> ids) = 0;
  virtual void ShowControls(bool show, std::initializer_list<int> ids) = 0;
  virtual void SetBlink(bool on, std::initializer_list<int> ids) = 0;
  /// Tells the other programs that follow this control that the control is on or off. The widget itself stays
  /// as it is.
  virtual void SignalWidget(int id, bool on) = 0;
  /// True when the layout editor's option SHOW_ALL_WIDGETS is on. Pages then also declare controls that they
  /// would leave out otherwise.
  [[nodiscard]] virtual bool ShowsAllWidgets() const = 0;

  // Commands that take long.
  /// Hands the command `id` to the command thread, which offers the command to the pages again, now with the
  /// cause TWFcommand::Cause::handedOver. Returns 0 when the command thread has taken the command. If another
  /// command is running there, this function waits up to 500 ms for its end. If that command still runs then,
  /// the new command is dropped, and the id of the running command is returned. With the option `isKept` the
  /// command is not dropped, and the result is 0.
  ///
  /// A momentary control, such as a jog arrow, acts while it is held. Whoever answers its press or release
  /// cannot hand over its command: the release could be dropped, and the axis would go on. Such a call is
  /// refused and logged, and returns `id`.
  virtual int ExecuteAsync(int id, TWFasyncOptions options = {}) = 0;
  /// Returns the id of the command that the command thread is carrying out; 0 for none.
  [[nodiscard]] virtual int GetPendingCommand() const = 0;
  /// Switches the panel's input off or on. While the input is off, no control reacts to a touch. Machine
  /// control keeps the input off while it cleans the heads of an idle machine, or lets them spit.
  virtual void EnableInput(bool enable) = 0;
  /// True when controls react to touches: machine control has not switched the input off, and no command runs
  /// that keeps the controls from reacting.
  [[nodiscard]] virtual bool IsInputEnabled() const = 0;

  // The operator.
  /// What Login does. The two modes that end in "AndShow" also build the current page again, so that its
  /// controls follow the new access level.
  enum LoginMode { loginAndShow = 0, logoutAndShow = 1, loginOnly = 2, logoutOnly = 3 };
  /// Logs an operator in or out; `mode` is a LoginMode. The password alone tells who the operator is. When
  /// `password` is null, the operator types it on the panel's keyboard.
  virtual void Login(int mode, const char* password = nullptr) = 0;

  /// True once EndModal has been called for the panel, which ends the program. The panel's run may still go
  /// on for a while, because the GUI thread may be waiting for a command.
  [[nodiscard]] virtual bool IsEnding() const = 0;

  // Windows over the panel. Each of these functions returns when the operator has answered the window. They
  // are for the GUI thread only, which is asserted. So a command that takes long asks its questions before it
  // is handed to the command thread.
  //
  // A box that a stop of the machine or the program's end has closed answers `unanswered` (-1). So test for
  // the button that says yes, and never for "not the button that says no".
  using Texts = std::vector<std::string>;
  /// The three boxes return the index of the pressed button. The first button stands at the right. `icons`
  /// names a picture for each button, or is empty. `detail` is a line below the text, such as the
  /// identification of an error. InfoBox also shows the picture `messagePicture` (see below), which `dx` and
  /// `dy` move from the middle, in pixels.
  virtual int ConfirmBox(std::string_view text, const Texts& buttons, const Texts& icons = {},
                         TWFatStop atStop = TWFatStop::stays) = 0;
  virtual int ErrorBox(std::string_view text, std::string_view detail, const Texts& buttons,
                       const Texts& icons = {}) = 0;
  virtual int InfoBox(std::string_view text, const Texts& buttons, const Texts& icons = {}, int dx = 0,
                      int dy = 0) = 0;
  /// Shows the error with the buttons that its flags ask for. Returns the flag of the pressed button. Returns
  /// 0 when the button stands for no flag, or when the program's end has closed the box.
  virtual int ShowErrorDialog(const TWFerrorEvent& error) = 0;
  /// Opens the keyboard for a new value of the parameter. Returns true when the operator has accepted the
  /// value with Enter. With `password` the keyboard shows dots in place of the typed characters.
  virtual bool ShowKeyboard(std::string_view prompt, TWFparm& parameter, bool password) = 0;
  /// Shows the page in a frame near the last touch, until the operator touches the panel beside the frame. A
  /// width or height other than 0, in cells, becomes the frame's size from now on.
  virtual void OpenFloatingPage(std::string_view name, double width = 0, double height = 0) = 0;
  /// The picture that InfoBox shows in its boxes for as long as the picture is set here; null for none. GUI
  /// thread.
  TWFimage messagePicture;

  // The log window stands beside the panel (docked), lies over the panel, or is part of a page. Its place
  // within a page is in pixels.
  virtual void DockLogWindow() = 0;
  virtual void OverlayLogWindow() = 0;
  virtual void ShowLogWindow(int x, int y, int width, int height) = 0;

  // The look.
  /// Chooses the skin, which is a set of pictures and fonts. An empty name stands for the skin "Default".
  virtual void SetSkin(std::string_view name) = 0;
  /// The area for which pages are laid out, and the grid of cells in which they place their controls. All
  /// sizes are in pixels. The first cell begins behind the margins.
  struct Grid {
    int width = 800, height = 600, columns = 8, rows = 10;
    int cellWidth = 99, cellHeight = 59, marginX = 4, marginY = 5;
  };
  /// Returns the grid of this panel.
  [[nodiscard]] virtual const Grid& Design() const = 0;

  /// Why the panel's run ends. Whoever ends the run gives one of these values to EndModal, and the
  /// application makes the program's exit code of it.
  enum RunResult {
    sessionEnded = 0,  ///< the GUI thread's event loop has ended without a call of EndModal
    modelChosen = 2,   ///< the simulated machine is to start as another model or with other parameters
    restartWanted = 3,
    closed = 4,         ///< by Escape, the window's frame, the system, or the button that exits to the system
    installWanted = 5,  ///< an installer is about to replace program files
    dataRestored = 7    ///< a backup has replaced data files
  };

  /// The number of control ids. A control may have any of them but 0.
  static constexpr int widgetCount = 2048;
  [[nodiscard]] static constexpr bool IsControlId(int id) { return id > 0 && id < widgetCount; }

 protected:
  ~TWFpanelApi() = default;
};

/// The panel; null while there is none.
extern TWFpanelApi* ThePanel;

/// Returns the word that is 1 while the control with that id is held down, and 0 otherwise. The word exists
/// with or without a panel, and always at the same address. So drivers can be bound to the word, which they
/// read in each cycle. Only the panel writes it.
[[nodiscard]] plat::Shared<std::uint8_t>& UI_PressedState(int id);

/// Opens a list of `choices` that covers the widget. Returns when the operator has chosen an entry or closed
/// the list. GUI thread.
///
/// Without a parameter, returns the number of the chosen entry, counted from 1, or 0 when the list was closed
/// without a choice. With a parameter, writes the choice into the parameter, and returns 1 when its value has
/// changed, else 0. In both cases -1 means that there was nothing to show, or that a stop of the machine or
/// the program's end has closed the list.
///
/// `rowHeight` is in pixels; below 1 the rows have their usual height.
int UI_ShowPopup(TWFwidget* widget, std::string_view title, const std::vector<std::string>& choices,
                 TWFparm* parameter, int rowHeight, TWFatStop atStop = TWFatStop::stays);

/// Return the size in pixels for which pages are laid out. Before there is a panel, this is the size of the
/// screen.
[[nodiscard]] int UI_GetScreenWidth();
[[nodiscard]] int UI_GetScreenHeight();
