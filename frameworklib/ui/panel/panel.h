#pragma once

#include <atomic>
#include <initializer_list>
#include <memory>
#include <set>
#include <string_view>
#include <vector>

#include "frameworklib/ui/monitors/editor.h"
#include "frameworklib/ui/panel/command_thread.h"
#include "frameworklib/ui/panel/error_queue.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "frameworklib/ui/window/press_filter.h"
#include "frameworklib/ui/window/timers.h"
#include "frameworklib/ui/window/wnd.h"

class TWFlogwnd;
class TWFrpanel;

/// The one main window of the operator's interface, and the base of the program's own panel. It holds one
/// widget for each control id, which all pages share, and shows one page at a time. Work that other threads
/// post to the operator's interface arrives here. Only the GUI thread may call what this class has beyond
/// TWFpanelApi, unless a comment says otherwise.
class TWFpanel : public TWFwnd, public TWFpanelApi {
 public:
  TWFpanel();
  ~TWFpanel() override;

  /// Returns ThePanel as a TWFpanel, for the framework's other windows.
  [[nodiscard]] static TWFpanel& Instance() { return static_cast<TWFpanel&>(*ThePanel); }

  // What the program's own panel, which is derived from this class, can do in its own way. That panel also
  // has to define OnCommand, which answers the commands that no page has answered.
  /// Called once at the beginning of the run. The window, its fonts and its pictures exist then; parameters
  /// do not yet.
  virtual void OnStart() {}
  /// Called when the run is over. A command that takes long may still be under way: the panel waits for its
  /// end after this call.
  virtual void OnEnd() {}
  /// Called for each error that the operator has to answer. Returns when he has done so.
  virtual void OnErrorRecord(const TWFerrorEvent& error) { ShowErrorDialog(error); }
  /// Called with the character of each typed key, or 27 for Escape. Returns true when the panel itself is to
  /// ignore the key.
  virtual bool OnKey(int /*key*/) { return false; }
  /// Lets the program's panel do what must not wait for the end of a command, such as to stop a running feed.
  /// Called again and again while the GUI thread waits for a command, with 0 for `touched`. Also called for
  /// each touch that would otherwise be dropped, because the panel's input is off or because a command held
  /// up the GUI thread. `touched` is then the control under the finger, or 0 for none. Returns true when the
  /// touch has been answered. The touch then has no other effect.
  virtual bool OnWait(int /*touched*/) { return false; }
  /// Returns true when a touch of this control counts although the GUI thread still waits for another
  /// command. The touched control's command is then given as soon as that other command has ended. Asked only
  /// for touches that are made while the other command has a TWFrevocable, or just after that.
  [[nodiscard]] virtual bool CountsLater(int /*control*/) const { return false; }

  // The run.
  /// Sets the area for which pages are laid out, in pixels, and the number of cells in it.
  void SetDesignSize(int width, int height, int columns, int rows);
  /// Sets the size in pixels of the full-screen window, without the area for the log. SetDesignSize sets this
  /// size too, and so has to be called before. A larger window does not enlarge the pages.
  void SetWindowSize(int width, int height);
  /// Keeps the mouse pointer visible in the full-screen window.
  void SetShowCursor() { showCursor_ = true; }
  /// Runs the panel in a window with a frame, until EndModal is called. Returns what EndModal was given,
  /// which is a RunResult.
  int RunWindowed(std::string_view title);
  /// Runs the panel in a window without a frame, which also has room for the log at its right. Returns what
  /// EndModal was given, as RunWindowed does.
  int RunFullScreen();
  /// Load the fonts and pictures of the chosen skin. The changed layouts of the pages are part of the skin,
  /// and are loaded with the pictures.
  void LoadFonts();
  void LoadSkinImages();
  /// Opens the port 9200 + `portOffset`, which is meant for programs that show the panel elsewhere. The port
  /// has no login, so nobody is served there. The log only tells who has tried to connect.
  void StartRemotePanel(int portOffset);

  // Building pages without showing them. The program itself uses neither BuildPage nor HidePageControls.
  /// Makes the page the current one and creates its widgets, but draws nothing. An empty name builds the
  /// current page again. The page that was current before is not told that it is left. Also switches the
  /// refreshes of hidden pages off, which RefreshAllPages switches on again.
  void BuildPage(std::string_view name);
  /// Marks the widgets of the page's controls as invisible, but draws nothing. So the screen keeps showing
  /// them until something else is drawn in their place.
  void HidePageControls(std::string_view name);

  // For the windows over the panel.
  /// Adds an open message box to the panel's list of boxes. A command that another thread posts for the
  /// topmost box goes to the box that was added last. The list has room for `mostModalBoxes` boxes. When it
  /// is full, this function returns false. The new box is shown all the same, but gets no posted commands.
  bool AddModalBox(TWFwnd& box);
  void RemoveModalBox(TWFwnd& box);
  /// Returns the box that was added last; null when the list is empty.
  [[nodiscard]] TWFwnd* GetTopModalBox() const;
  static constexpr std::size_t mostModalBoxes = 5;
  /// Returns the filter that drops the touches made while a command held up the GUI thread.
  [[nodiscard]] TWFpressFilter& PressFilter() { return pressFilter_; }
  /// A button that the box of an error can have, and the flag of the error that asks for this button.
  struct ErrorAction {
    unsigned flag;
    const char* button;
  };
  /// Shows the error as ShowErrorDialog of TWFpanelApi does. `ownActions` are buttons that the program's
  /// panel offers besides those of the framework.
  int ShowErrorDialog(const TWFerrorEvent& error, std::span<const ErrorAction> ownActions);

  // TWFpanelApi.
  void ShowPage(std::string_view name) override;
  void DisplayPage(TWFpage* page) override;
  [[nodiscard]] TWFpage* GetCurrentPage() const override { return currentPage_; }
  void RefreshPages(bool timerTick) override;
  void RefreshAllPages(int widgetId) override;
  [[nodiscard]] std::uint32_t RefreshTicks() const override { return refreshTicks_; }
  [[nodiscard]] TWFwidget& Widget(int id) override;
  void EnableControls(bool enable, std::initializer_list<int> ids) override;
  void ShowControls(bool show, std::initializer_list<int> ids) override;
  void SetBlink(bool on, std::initializer_list<int> ids) override;
  void SignalWidget(int id, bool on) override;
  [[nodiscard]] bool ShowsAllWidgets() const override { return editor_.ShowsAllWidgets(); }
  int ExecuteAsync(int id, TWFasyncOptions options = {}) override;
  [[nodiscard]] int GetPendingCommand() const override { return commandThread_.Pending(); }
  void EnableInput(bool enable) override { machineLocksInput_ = !enable; }
  [[nodiscard]] bool IsInputEnabled() const override { return AcceptsInput(); }
  void Login(int mode, const char* password = nullptr) override;
  [[nodiscard]] bool IsEnding() const override { return isEnding_; }
  int ConfirmBox(std::string_view text, const Texts& buttons, const Texts& icons = {},
                 TWFatStop atStop = TWFatStop::stays) override;
  int ErrorBox(std::string_view text, std::string_view detail, const Texts& buttons,
               const Texts& icons = {}) override;
  int InfoBox(std::string_view text, const Texts& buttons, const Texts& icons = {}, int dx = 0,
              int dy = 0) override;
  int ShowErrorDialog(const TWFerrorEvent& error) override { return ShowErrorDialog(error, {}); }
  bool ShowKeyboard(std::string_view prompt, TWFparm& parameter, bool password) override;
  void OpenFloatingPage(std::string_view name, double width = 0, double height = 0) override;
  void DockLogWindow() override;
  /// Takes the log window away when it lies over the panel. When it is part of a page, it goes back there.
  void CloseLogOverlay();
  void OverlayLogWindow() override;
  void ShowLogWindow(int x, int y, int width, int height) override;
  void SetSkin(std::string_view name) override;
  [[nodiscard]] const Grid& Design() const override { return grid_; }

  // TWFwnd.
  /// Ends the panel's run, and so the program. `result` is a RunResult. Any thread may call.
  void EndModal(int result) override;
  // Any thread may call the next three functions.
  [[nodiscard]] bool WorksOutOfSight() const override { return worksOutOfSight_; }
  [[nodiscard]] bool Shows(const TWFpage& page) override;
  [[nodiscard]] TWFwidget& WidgetOf(const TWFpage& page, int id) override;
  [[nodiscard]] UIeditor* Editor() final { return &editor_; }

 protected:
  void mouseMoveEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;
  void moveEvent(QMoveEvent* event) override;
  void OnRefreshTimer() override;
  [[nodiscard]] bool AcceptsInput() const override {
    return !commandThread_.LocksInput() && !machineLocksInput_;
  }
  TWFwidget& MakeWidget(const TWFcontrol& control) override;

 private:
  // The run.
  /// Tidies up the log files of earlier runs, and begins those of this run unless the command line forbids
  /// it. Also reads the command line's options for the window.
  void ParseOptions();
  /// Shows the window and runs the panel until EndModal is called. Returns what EndModal was given. Both
  /// RunWindowed and RunFullScreen call this function, once they have chosen the window's frame and size.
  int Run();
  /// Carries out the keys of the monitors and the layout editor. Returns false for any other key, and for the
  /// repeats of F1 to F4 while such a key is held down.
  bool ServeToolKey(const QKeyEvent& event);

  // Pages.
  /// Tells the pages shown that they are left, and forgets them and their widgets.
  void LeavePages();
  /// Makes the page the current one, and has it declare its controls. The pages that it embeds are then shown
  /// too.
  void MakeCurrent(TWFpage& page);
  /// Adds to `blinking_` those of the controls that are declared to blink.
  void NoteBlinking(const std::vector<TWFcontrol>& controls);
  /// Changes all blinking controls between light and dark.
  void Blink();
  // Hidden pages are those that the panel does not show. Web clients read their controls.
  /// Creates the widgets of all hidden pages.
  void BuildHiddenPages();
  /// Makes the hidden pages bring their controls up to date.
  void RefreshHiddenPages();

  // Messages that other threads post to the panel. TWFpanelPost describes them.
  /// Carries out all messages that are waiting.
  void ServePosts();
  /// Carries out a posted command. `command` can also be one of the two special values of TWFpanelPost.
  void ServeUpdate(int command, int parameter);
  /// Presses or releases a control as a touch would. `press` is 0 for the release, 1 for a press, and 2 for a
  /// press that counts at once even if the control wants to be held for some seconds.
  void ServeRemoteButton(int id, int press);

  // A control flashes while the command thread carries out its command, if the command was handed over with
  // TWFasyncOptions::looksBusy. `id` is the id of the control, and also of its command.
  void BeginBusyLook(int id);
  /// Called every 150 ms while the control flashes. Changes the control's look.
  void FlashBusyWidget(int id);
  /// Called on the GUI thread some time after the command has ended. Gives the control its usual look again.
  void EndBusyLook(int id);

  /// Logs in whoever the password belongs to. When `password` is null, the operator is asked for it. A wrong
  /// password logs the present operator out. Returns false when the operator has closed the keyboard without
  /// a password. Nothing has changed then.
  [[nodiscard]] bool LogInByPassword(const char* password);

  Grid grid_;
  // The full-screen window, in pixels: its size without the log, the width of the log at its right, and its
  // place on the desktop.
  TWFsize window_{800, 600};
  int logWidth_ = 0;
  TWFpoint corner_;
  bool showCursor_ = false;
  bool skinLoaded_ = false;
  std::atomic<bool> isEnding_ = false;
  std::unique_ptr<TWFlogwnd> logWindow_;  ///< null before the run
  std::unique_ptr<TWFrpanel> remotePanel_;
  UIeditor editor_{*this};

  /// The widget of each control id. The first belongs to no control and stays blank.
  std::vector<TWFwidget> widgets_;
  plat::Shared<TWFpage*> currentPage_ = nullptr;
  plat::Shared<std::uint32_t> refreshTicks_ = 0;
  std::set<int> blinking_;   ///< ids of the blinking controls; under the drawing lock
  bool blinkPhase_ = false;  ///< true while blinking controls are dark
  /// True while hidden pages are built or refreshed. The screen does not change meanwhile.
  std::atomic<bool> worksOutOfSight_ = false;
  const TWFpage* hiddenPage_ = nullptr;  ///< the hidden page that is being refreshed; else null
  /// While this is true and a web client follows the panel, the refresh timer also refreshes the hidden
  /// pages. Set by RefreshAllPages, and reset by BuildPage.
  bool refreshesHiddenPages_ = false;

  std::vector<TWFwnd*> modalBoxes_;  ///< the open message boxes, in the order of their opening
  TWFerrorQueue errors_{[this] { return modalBoxes_.size() < mostModalBoxes; },
                        [this](const TWFerrorEvent& error) { OnErrorRecord(error); }};

  TWFpressFilter pressFilter_;
  std::atomic<bool> machineLocksInput_ = false;  ///< true while EnableInput has the input switched off
  TWFtimers busyTimers_{[this](int id) { FlashBusyWidget(id); }};  ///< a timer for each flashing control
  TWFcommandThread commandThread_;

  TWFpostRunner postRunner_;  ///< runs the work that is posted to the GUI thread
};
