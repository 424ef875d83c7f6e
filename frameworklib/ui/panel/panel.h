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

/// The one main window of the operator's interface, the base of the program's own panel. It holds the widgets
/// of all pages by their control ids, shows one page at a time, and is where other threads post to. What it
/// has beyond TWFpanelApi belongs to the GUI thread.
class TWFpanel : public TWFwnd, public TWFpanelApi {
 public:
  TWFpanel();
  ~TWFpanel() override;

  /// ThePanel, for the framework's own windows.
  [[nodiscard]] static TWFpanel& Instance() { return static_cast<TWFpanel&>(*ThePanel); }

  // What the program's panel does of its own, besides OnCommand.
  /// The window, its fonts and pictures exist; parameters and pages' values do not yet.
  virtual void OnStart() {}
  /// The run is over but for the long command that may still be under way: the panel waits for its end.
  virtual void OnEnd() {}
  virtual void OnErrorRecord(const TWFerrorEvent& error) { ShowErrorDialog(error); }
  /// True when the key is used up.
  virtual bool OnKey(int /*key*/) { return false; }
  /// Called again and again while the thread waits for a command, for what must not wait for the command's
  /// end, and for each touch that is dropped because of a long command. `touched`: the control that is
  /// touched; 0 for none. True when the touch is used up.
  virtual bool OnWait(int /*touched*/) { return false; }

  // The run.
  void SetDesignSize(int width, int height, int columns, int rows);
  void SetWindowSize(int width, int height);
  void SetShowCursor() { showCursor_ = true; }
  /// Both return the RunResult.
  int RunWindowed(std::string_view title);
  int RunFullScreen();
  /// Fonts and pictures come from the chosen skin; with the pictures come the layouts of the pages.
  void LoadFonts();
  void LoadSkinImages();
  /// Listens at port 9200 + `portOffset`; see TWFrpanel.
  void StartRemotePanel(int portOffset);

  // Pages without a display.
  /// Makes the page (empty: the current one) current and creates its widgets beside those that there are. No
  /// page is left or entered, and its background is not drawn.
  void BuildPage(std::string_view name);
  /// Makes the widgets of the page's controls invisible, and draws nothing.
  void HidePageControls(std::string_view name);

  // For the windows over the panel.
  /// Notes an open message box: commands for "the topmost popup" go to the last that was noted. False when
  /// there are `mostModalBoxes` already; the box is then open without getting them.
  bool AddModalBox(TWFwnd& box);
  void RemoveModalBox(TWFwnd& box);
  [[nodiscard]] TWFwnd* GetTopModalBox() const;
  static constexpr std::size_t mostModalBoxes = 5;
  [[nodiscard]] TWFpressFilter& PressFilter() { return pressFilter_; }
  /// The button that a flag of an error offers.
  struct ErrorAction {
    unsigned flag;
    const char* button;
  };
  /// `ownActions`: the buttons that the program's panel offers besides those of the framework.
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
  void CloseLogOverlay();  ///< a page that holds the log keeps it
  void OverlayLogWindow() override;
  void ShowLogWindow(int x, int y, int width, int height) override;
  void SetSkin(std::string_view name) override;
  [[nodiscard]] const Grid& Design() const override { return grid_; }

  // TWFwnd.
  void EndModal(int result) override;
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
  void ParseOptions();
  int Run();
  /// False for a key that is none of the monitors' or the editor's.
  bool ServeToolKey(const QKeyEvent& event);

  // Pages.
  void LeavePages();
  void MakeCurrent(TWFpage& page);
  void NoteBlinking(const std::vector<TWFcontrol>& controls);
  void Blink();
  void BuildHiddenPages();
  void RefreshHiddenPages();

  // What other threads post.
  void ServePosts();
  void ServeUpdate(int command, int parameter);
  void ServeRemoteButton(int id, int press);

  // The widget of a long command.
  void BeginBusyLook(int id);
  void FlashBusyWidget(int id);
  void EndBusyLook(int id);

  [[nodiscard]] bool LogIn(const char* password);

  Grid grid_;
  TWFsize window_{800, 600};
  int logWidth_ = 0;  ///< of the log beside the design
  TWFpoint corner_;   ///< of the full-screen window on the desktop
  bool showCursor_ = false;
  bool skinLoaded_ = false;
  std::atomic<bool> isEnding_ = false;
  std::unique_ptr<TWFlogwnd> logWindow_;  ///< from the start of the run
  std::unique_ptr<TWFrpanel> remotePanel_;
  UIeditor editor_{*this};

  std::vector<TWFwidget> widgets_;  ///< by control id; the first stays blank
  plat::Shared<TWFpage*> currentPage_ = nullptr;
  plat::Shared<std::uint32_t> refreshTicks_ = 0;
  std::set<int> blinking_;  ///< control ids; under the drawing lock
  bool blinkPhase_ = false;
  std::atomic<bool> worksOutOfSight_ = false;
  const TWFpage* hiddenPage_ = nullptr;  ///< the page that is being refreshed out of sight
  bool allPagesBuilt_ = false;

  std::vector<TWFwnd*> modalBoxes_;  ///< in the order of their opening
  TWFerrorQueue errors_{[this] { return modalBoxes_.size() < mostModalBoxes; },
                        [this](const TWFerrorEvent& error) { OnErrorRecord(error); }};

  TWFpressFilter pressFilter_;
  std::atomic<bool> machineLocksInput_ = false;
  TWFtimers busyTimers_{[this](int id) { FlashBusyWidget(id); }};  ///< by control id
  TWFcommandThread commandThread_;

  TWFpostRunner postRunner_;
};
