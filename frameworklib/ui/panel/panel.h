#pragma once

#include <QBasicTimer>
#include <atomic>
#include <deque>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/core/errors.h"
#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "frameworklib/ui/window/timers.h"
#include "frameworklib/ui/window/wnd.h"
#include "platform/shared.h"
#include "platform/thread.h"
#include "platform/wait.h"

class TWFlogwnd;
class TWFparm;

/// The one main window of the operator's interface, the base of the program's own panel. It holds the widgets
/// of all pages by their control ids, shows one page at a time, and is where other threads post to.
class TWFpanel : public TWFwnd {
 public:
  static constexpr int widgetCount = 2048;  ///< control ids are 1 to 2047

  TWFpanel();
  ~TWFpanel() override;

  // What the program's panel does of its own.
  /// The window, its fonts and pictures exist; parameters and pages' values do not yet.
  virtual void OnStart() {}
  virtual void OnErrorRecord(const TWFerrorEvent& error) { ShowErrorDialog(error); }
  /// True when the key is used up.
  virtual bool OnKey(int /*key*/) { return false; }

  // The run.
  /// What ended it; the application makes the program's exit code of that.
  enum RunResult {
    sessionEnded = 0,
    modelChosen = 2,
    restartWanted = 3,
    closed = 4,  ///< by Escape, by its frame or by the system
    pauseWanted = 5,
    dataRestored = 7
  };
  void SetDesignSize(int width, int height, int columns, int rows);
  void SetWindowSize(int width, int height);
  void SetShowCursor() { showCursor_ = true; }
  /// Both return the RunResult.
  int RunWindowed(std::string_view title);
  int RunFullScreen();
  void SetSkin(std::string_view name);  ///< empty: "Default"; any thread

  // Pages. Off the GUI thread these post themselves.
  void ShowPage(std::string_view name);  ///< empty: builds the current page again
  void DisplayPage(TWFpage* page);
  [[nodiscard]] TWFpage* GetCurrentPage() const;
  void RefreshPages(TWFwnd& window, bool timerTick = false);
  /// Builds all pages without showing them, for a web client that follows them; then redraws `widgetId`.
  void RefreshAllPages(int widgetId);
  /// Set while a web client follows the panel: then the pages that are not shown are kept up to date too.
  plat::Shared<bool> hasWebClient = false;
  /// True while pages are built out of sight: no page can be shown then.
  [[nodiscard]] bool IsLocked() const { return locked_; }

  // Widgets by control id; 0 for ids out of range.
  [[nodiscard]] static constexpr bool IsControlId(int id) { return id >= 0 && id < widgetCount; }
  [[nodiscard]] TWFwidget& Widget(int id);
  void EnableControls(bool enable, std::initializer_list<int> ids);
  void ShowControls(bool show, std::initializer_list<int> ids);
  void SetBlink(bool on, std::initializer_list<int> ids);
  void SignalWidget(int id, bool on);

  // Long commands.
  /// Hands the command to the command thread, which offers it to the pages. Returns 0, or the id that is
  /// still running after 500 ms: then the new one is dropped. `fromWidget`: its widget looks busy, and no
  /// widget answers until the command has ended.
  int ExecuteAsync(int id, bool fromWidget);
  [[nodiscard]] int GetPendingCommand() const;
  /// Drops the presses that were made up to now and wait for the GUI thread: they were meant for what the
  /// screen showed then. Releases are never dropped.
  void DropWaitingPresses();
  [[nodiscard]] bool DropsPresses() const { return roundsWithoutPresses_ > 0; }
  /// For presses that are posted, by their time in ms.
  [[nodiscard]] bool IsStale(std::int64_t pressed) const { return pressed < pressesCountFrom_; }
  /// For machine control, any thread: no widget answers while it is off.
  void EnableInput(bool enable);
  [[nodiscard]] bool IsInputEnabled() const;

  // The operator.
  enum LoginMode { loginAndShow = 0, logoutAndShow = 1, loginOnly = 2, logoutOnly = 3 };
  /// Without a text the operator is asked for the password.
  void Login(int mode, const char* password = nullptr);

  // Windows over the panel. Each returns when it was answered.
  using Texts = std::vector<std::string>;
  /// The index of the pressed button; the first is the rightmost. `icons` may be empty.
  int ConfirmBox(std::string_view text, const Texts& buttons, const Texts& icons = {});
  int ErrorBox(std::string_view text, std::string_view detail, const Texts& buttons, const Texts& icons = {});
  int InfoBox(std::string_view text, const Texts& buttons, const Texts& icons = {}, int dx = 0, int dy = 0);
  /// The action of the pressed button, as a bit of the error's flags.
  int ShowErrorDialog(const TWFerrorEvent& error);
  /// True when the value was accepted with Enter.
  bool ShowKeyboard(std::string_view prompt, TWFparm& parameter, bool password);
  /// A page in a frame near the last touch. A width or height of 0 (in cells) is the page's own.
  void OpenFloatingPage(std::string_view name, double width = 0, double height = 0);
  /// The message boxes that are open: commands for "the topmost popup" go to the last. False when there are
  /// `mostModalBoxes`; the box then goes without.
  bool AddModalBox(TWFwnd& box);
  void RemoveModalBox(TWFwnd& box);
  [[nodiscard]] TWFwnd* GetTopModalBox() const;
  static constexpr std::size_t mostModalBoxes = 5;
  /// Shown in the next information box.
  TWFimage messagePicture;

  // The log window: beside the panel, over it, or inside a page.
  void DockLogWindow();
  void OverlayLogWindow();
  void ShowLogWindow(int x, int y, int width, int height);

  // The design, in pixels.
  struct Grid {
    int width = 800, height = 600, columns = 8, rows = 10;
    int cellWidth = 99, cellHeight = 59, marginX = 4, marginY = 5;
  };
  [[nodiscard]] const Grid& Design() const { return grid_; }

  void OnCommand(int id, int param, bool onCommandThread) override = 0;

 protected:
  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;
  void timerEvent(QTimerEvent* event) override;
  void OnRefreshTimer() override;
  [[nodiscard]] bool AcceptsInput() const override { return !commandLocksInput_ && !machineLocksInput_; }

 private:
  struct Command {
    int id = 0;
    bool fromWidget = false;
    std::vector<TWFpage*> pages;  ///< shown when it was given
  };

  // The run.
  void ParseOptions();
  int Run();
  void LoadSkin();

  // Pages.
  void LeavePages();
  void BuildHiddenPages();
  void RefreshHiddenPages();

  // What other threads post.
  void ServePosts();
  void ServeUpdate(int command, int parameter);
  void ServeRemoteButton(int id, int press);
  void ServeError(const TWFerrorEvent& error);
  void ShowWaitingErrors();

  // Long commands.
  void CommandThread();
  void EndCommandThread();
  void FlashBusyWidget(int id);
  void EndBusyLook(int id);

  [[nodiscard]] bool LogIn(const char* password);

  Grid grid_;
  TWFsize window_{800, 600};
  int logWidth_ = 0;  ///< of the log beside the design
  Point corner_;      ///< of the full-screen window on the desktop
  bool showCursor_ = false;
  bool skinLoaded_ = false;
  std::unique_ptr<TWFlogwnd> logWindow_;  ///< from the start of the run

  std::vector<TWFwidget> widgets_;
  std::mutex blinkLock_;
  std::set<int> blinking_;  ///< control ids
  bool blinkPhase_ = false;
  std::atomic<bool> locked_ = false;
  bool allPagesBuilt_ = false;

  std::vector<TWFwnd*> modalBoxes_;     ///< in the order of their opening
  std::deque<std::string> errorTexts_;  ///< shown now
  std::deque<TWFerrorEvent> waitingErrors_;

  int roundsWithoutPresses_ = 0;  ///< of the event loop, that are still to come
  QBasicTimer roundTimer_;
  std::int64_t pressesCountFrom_ = 0;  ///< ms

  // The command thread starts with the first command.
  mutable std::mutex commandLock_;
  Command command_;
  std::atomic<bool> commandLocksInput_ = false, machineLocksInput_ = false;
  std::atomic<bool> endCommandThread_ = false;
  plat::Event commandGiven_;
  plat::Event commandEnded_{plat::Event::Reset::manual, true};
  TWFtimers busyTimers_{[this](int id) { FlashBusyWidget(id); }};  ///< by control id
  plat::Thread commandThread_;

  TWFpostRunner postRunner_;
};

/// The panel; null before it is made.
extern TWFpanel* ThePanel;

/// Opens the list of `choices` under a widget. With a parameter: writes the choice into it and returns 1 when
/// it changed. Without: the place of the choice, from 1. 0: dismissed; -1: nothing to show.
int UI_ShowPopup(TWFwidget* widget, std::string_view title, const std::vector<std::string>& choices,
                 TWFparm* parameter, int rowHeight);

/// The design's size in pixels; before there is a panel, that of the screen.
[[nodiscard]] int UI_GetScreenWidth();
[[nodiscard]] int UI_GetScreenHeight();
